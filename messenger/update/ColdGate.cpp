#include "messenger/update/ColdGate.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMessageBox>
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/CrashHandler.h"
#include "messenger/common/Version.h"
#include "messenger/update/UpdateSplash.h"
#include "messenger/update/UpdateTrace.h"
#include "messenger/update/UpdaterGuard.h"
#include "platform/Folders.h"

using namespace std::chrono_literals;

namespace {

// A server may say nothing at all. The update handler asks it again when the program runs.
constexpr auto kPatience = 1s;
constexpr auto kPatienceForUpdate = 20s;

constexpr char kSwapFailed[] =
    "업데이트 적용에 실패했습니다.\n프로그램은 기존 버전으로 실행됩니다.\n\n"
    "(백신 격리 또는 파일 잠금이 원인일 수 있습니다.\n문제가 계속되면 관리자에게 문의해 주세요.)";
constexpr char kNotSupported[] =
    "이 버전은 더 이상 지원되지 않습니다.\n업데이트가 필요하지만 적용에 실패했습니다.\n\n"
    "네트워크 연결을 확인한 후 앱을 다시 실행해주세요.\n"
    "계속 동일한 메시지가 표시되면 설치 파일(MorvaneTalk-Setup.run)을 다시 실행해주세요.";

void ShowMessage(QMessageBox::Icon icon, const QString& title, const QString& text) {
    QMessageBox box(icon, title, text);
    box.addButton("확인", QMessageBox::AcceptRole);
    box.exec();
}

// The version that the last update was to bring, beside the program's folder.
QString GetSwapAttemptMarker(const QString& programDir) {
    return QFileInfo(programDir).path() + "/mt_swap_attempt.txt";
}

// The last version that couldn't be applied here. To try it again at each start would keep people waiting.
QString GetFailureNote(const QString& programDir) {
    return QFileInfo(programDir).path() + "/mt_failed_update.txt";
}

// Lies there while the program starts. One that is found was left by a start that hung or was killed.
QString GetStartMark(const QString& programDir) {
    return QFileInfo(programDir).path() + "/mt_start.txt";
}

void WriteVersion(const QString& path, const QString& version) {
    QFile file(path);
    if (file.open(QIODevice::WriteOnly)) file.write(version.toUtf8());
}

// Empty when there was no update.
QString TakeSwapAttemptMarker(const QString& programDir) {
    QFile marker(GetSwapAttemptMarker(programDir));
    if (!marker.open(QIODevice::ReadOnly)) return {};
    const QString version = QString::fromUtf8(marker.read(63));
    marker.remove();
    return version;
}

// The updater itself, or the program that it has started.
bool IsUpdaterAlive(const QString& programDir) {
    const QString installation = QFileInfo(programDir).path() + "/";
    const QFileInfoList processes = QDir("/proc").entryInfoList({"[0-9]*"}, QDir::Dirs);
    return std::ranges::any_of(processes, [&](const QFileInfo& process) {
        const QString folder = process.filePath();
        return QFile::symLinkTarget(folder + "/exe").startsWith(installation) &&
               ReadFile(folder + "/cmdline").split('\0').contains(kStartedByUpdater);
    });
}

}  // namespace

std::chrono::seconds GetTimeForUpdater(const QString& programDir) {
    constexpr auto kLongestUpdate = 60s;
    const QFileInfo marker(GetSwapAttemptMarker(programDir));
    if (!marker.exists()) return 0s;
    const std::chrono::seconds age(marker.lastModified().secsTo(QDateTime::currentDateTime()));
    const bool isRecent = age >= 0s && age < kLongestUpdate;  // the clock may have been set back
    return isRecent && IsUpdaterAlive(programDir) ? kLongestUpdate - age : 0s;
}

ColdGate::Program ColdGate::Program::Get() {
    return {GetProgramDir(), GetProgramVersion(), MakeUpdateManager};
}

ColdGate::ColdGate(Start start, Program program)
    : start_(start),
      program_(std::move(program)),
      config_(UpdateConfig::Read(program_.folder + "/update.json")) {
    if (config_ && config_->policyUrl.isEmpty()) config_.reset();
    if (!config_) return;
    const bool hasStartFailed = QFile::exists(GetStartMark(program_.folder));
    isAfterCrash_ = hasStartFailed || QFile::exists(GetCrashBufferPath());
    // Its user wants another try, or there may be no other way out.
    if (hasStartFailed || start_ == Start::ForUpdate) QFile::remove(GetFailureNote(program_.folder));
    WriteVersion(GetStartMark(program_.folder), program_.version);
    http_ = std::make_unique<HttpPool>();
    const auto policy = std::make_shared<std::promise<std::optional<std::string>>>();
    policy_ = policy->get_future();
    HttpGetText(*http_, config_->policyUrl, start == Start::ForUpdate ? kPatienceForUpdate : kPatience,
                [policy](std::optional<std::string> body) { policy->set_value(std::move(body)); });
    found_ = std::async(std::launch::async, [this] { return LookAround(); });
}

ColdGate::~ColdGate() {
    if (config_) QFile::remove(GetStartMark(program_.folder));
}

ColdGate::Found ColdGate::LookAround() const {
    UpdaterGuard(program_.folder);
    try {
        const std::unique_ptr<IUpdateManager> manager = program_.makeManager(config_->updateUrl);
        return {manager->GetCurrentVersion(), manager->GetPendingRestart()};
    } catch (const std::exception& error) {
        UpdateTrace(QString("ColdGate: pending check EXCEPTION ") + error.what() + " -> normal flow");
        return {};
    }
}

bool ColdGate::Decide(const RestartArguments& getArguments, const BeforeRestart& beforeRestart) {
    if (!config_) return false;
    const Found found = found_.get();
    if (found.installedVersion.isEmpty()) {
        UpdateTrace("ColdGate: curVer empty -> normal startup");
        return false;
    }
    const bool mayUpdate = !TellOfFailedUpdate();
    const std::optional<VersionPolicy> policy = GetPolicy();
    const QString latest = policy ? QString::fromStdString(policy->latestVersion) : QString();
    const bool isBehind = policy && policy->HasNewerThan(program_.version);
    const bool isSupported = !policy || policy->Supports(program_.version);

    // What is downloaded needs no server, but one that answers may hold it back by now.
    const bool mayApply = mayUpdate && found.pending &&
                          (latest.isEmpty() || IsVersionAtLeast(latest, found.pending->version)) &&
                          !HasFailedLately(found.pending->version);
    if (mayApply && Apply(found.pending, getArguments, beforeRestart)) return true;

    const bool needsUpdate = isBehind && mayUpdate && (!isSupported || !HasFailedLately(latest));
    UpdateTrace(QString("ColdGate: needUpdate=%1 (current<latest? %2, skipGuard=%3)")
                    .arg(needsUpdate)
                    .arg(isBehind)
                    .arg(!mayUpdate));
    if (needsUpdate && Apply(Download(latest), getArguments, beforeRestart)) return true;

    splash_.reset();
    if (!isSupported) {
        UpdateTrace("ColdGate: BLOCKED -> MessageBox + exit");
        ShowMessage(QMessageBox::Critical, "MorvaneTalk - 업데이트 필요", kNotSupported);
        return true;
    }
    const bool isMissed = start_ == Start::ForUpdate && mayUpdate && (isBehind || !policy);
    if (isMissed) ShowMessage(QMessageBox::Warning, AppSettings::Get().GetDisplayName(), kSwapFailed);
    return false;
}

bool ColdGate::HasFailedLately(const QString& version) const {
    constexpr qint64 kPauseSeconds = 24 * 60 * 60;
    const QFileInfo note(GetFailureNote(program_.folder));
    const QFileInfo crash(GetCrashBufferPath());  // stays until a server has taken it
    const bool hasCrashedSince = crash.exists() && crash.lastModified() > note.lastModified();
    // The clock may have been set back since.
    return note.exists() && !hasCrashedSince &&
           std::abs(note.lastModified().secsTo(QDateTime::currentDateTime())) < kPauseSeconds &&
           IsVersionAtLeast(QString::fromUtf8(ReadFile(note.filePath())), version);
}

bool ColdGate::TellOfFailedUpdate() const {
    const QString target = TakeSwapAttemptMarker(program_.folder);
    if (target.isEmpty() || IsVersionAtLeast(program_.version, target)) return false;
    UpdateTrace("ColdGate: SwapLoopGuard HIT (exe=" + program_.version + " < target=" + target +
                ") -> warn once, skip update this boot");
    WriteVersion(GetFailureNote(program_.folder), target);
    ShowMessage(QMessageBox::Warning, AppSettings::Get().GetDisplayName(), kSwapFailed);
    return true;
}

std::optional<VersionPolicy> ColdGate::GetPolicy() {
    if (start_ == Start::ForUpdate) RunBehindSplash([this](std::atomic<int>&) { policy_.wait(); });
    const std::optional<std::string> body = policy_.get();
    const std::optional<VersionPolicy> policy = body ? VersionPolicy::Parse(*body) : std::nullopt;
    UpdateTrace(policy ? "ColdGate: policy  latest=" + QString::fromStdString(policy->latestVersion) +
                             "  min=" + QString::fromStdString(policy->minSupportedVersion)
                       : QString("ColdGate: policy %1 FAIL -> normal startup").arg(body ? "parse" : "fetch"));
    return policy;
}

// Nothing when the feed has no newer release, or it couldn't be had.
std::optional<Release> ColdGate::Download(const QString& latest) {
    std::optional<Release> release;
    const bool isDownloaded = RunBehindSplash([&](std::atomic<int>& percent) {
        const std::unique_ptr<IUpdateManager> manager = program_.makeManager(config_->updateUrl);
        release = manager->CheckForUpdates(latest);
        if (release) manager->Download(*release, [&](int done) { percent = done; });
    });
    return isDownloaded ? release : std::nullopt;
}

bool ColdGate::Apply(const std::optional<Release>& release, const RestartArguments& getArguments,
                     const BeforeRestart& beforeRestart) {
    const bool isApplied =
        release && RunBehindSplash([&, arguments = getArguments()](std::atomic<int>& percent) {
            percent = 100;
            beforeRestart();
            program_.makeManager(config_->updateUrl)->WaitExitThenApply(*release, arguments);
        });
    if (!isApplied) {
        // A damaged package is gone by now, and fetched anew.
        const bool isWhole = release && program_.makeManager(config_->updateUrl)->GetPendingRestart();
        if (isWhole) WriteVersion(GetFailureNote(program_.folder), release->version);
        UpdateTrace("ColdGate: update FAILED -> fall through to min gate");
        return false;
    }
    UpdateTrace("ColdGate: SUCCESS -> exit app, Update will swap + restart as " + release->version);
    WriteVersion(GetSwapAttemptMarker(program_.folder), release->version);
    return true;
}

bool ColdGate::RunBehindSplash(const std::function<void(std::atomic<int>& percent)>& work) {
    std::atomic<int> percent = 0;
    std::future<void> done = std::async(std::launch::async, [&] { work(percent); });
    if (!splash_) splash_ = std::make_unique<UpdateSplash>(program_.folder);
    while (done.wait_for(30ms) != std::future_status::ready) {
        splash_->SetProgress(percent);
        QCoreApplication::processEvents();
    }
    try {
        done.get();
        return true;
    } catch (const std::exception& error) {
        UpdateTrace(QString("ColdGate: worker EXCEPTION ") + error.what());
        return false;
    }
}
