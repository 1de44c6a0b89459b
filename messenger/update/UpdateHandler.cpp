#include "messenger/update/UpdateHandler.h"

#include <QFile>
#include <utility>

#include "messenger/common/Instance.h"
#include "messenger/common/Json.h"
#include "messenger/common/Version.h"
#include "messenger/update/UpdateSplash.h"
#include "messenger/update/UpdateTrace.h"
#include "platform/DetachedProgram.h"
#include "platform/Folders.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kFirstCheck = 1s;
constexpr auto kCheckPeriod = 20min;
constexpr auto kPatience = 30s;
// With a login that the server is renewing. The user sees only the splash, and can sign in by himself.
constexpr auto kHandoffPatience = 10s;

// Empty for a program that nobody has installed.
QString GetInstalledVersion(const UpdateManagerFactory& makeManager, const QString& updateUrl) {
    try {
        return makeManager(updateUrl)->GetCurrentVersion();
    } catch (const UpdateError&) {
        return {};
    }
}

}  // namespace

CUpdateHandler::Program CUpdateHandler::Program::Get() {
    return {GetProgramDir(), GetProgramVersion(), MakeUpdateManager,
            [](const QStringList& arguments) { return StartDetached(GetProgramPath(), arguments); }};
}

CUpdateHandler::CUpdateHandler(Program program) : program_(std::move(program)) {}

CUpdateHandler::~CUpdateHandler() = default;

void CUpdateHandler::OnAppStart() {
    if (!checkTimer_.IsActive()) checkTimer_.StartOnce(kFirstCheck);
}

void CUpdateHandler::CheckPeriodically() {
    UpdateTrace("OnAppStart: warm policy check triggered");
    checkTimer_.StartOnce(kCheckPeriod);
    if (LoadUpdateConfig() && !config_->policyUrl.isEmpty()) StartPolicyFetch();
}

bool CUpdateHandler::LoadUpdateConfig() {
    if (config_) return true;
    const QString installed = program_.folder + "/update.json";
    config_ = UpdateConfig::Read(QFile::exists(installed) ? installed : GetDataFilePath("update.json"));
    if (!config_) return false;
    UpdateTrace("LoadUpdateConfig: OK  updateUrl=" + config_->updateUrl +
                "  policyUrl=" + config_->policyUrl + "  vendor=" + config_->vendor);
    return true;
}

void CUpdateHandler::checkForUpdate(const JsRequestContext&, const Json::Value&) {
    if (!LoadUpdateConfig() || config_->policyUrl.isEmpty()) return EmitError("update config not loaded");
    isAskedFor_ = true;
    StartPolicyFetch();
}

void CUpdateHandler::StartPolicyFetch() {
    if (fetch_) return UpdateTrace("Policy fetch skip — already in flight");
    UpdateTrace("Policy fetch start: " + config_->policyUrl);
    fetch_ = std::make_unique<HttpPool>();
    HttpGetText(*fetch_, config_->policyUrl, kPatience,
                [this, handler = anchor_.GetTarget(), makeManager = program_.makeManager,
                 updateUrl = config_->updateUrl](const std::optional<std::string>& body) {
                    const auto policy = body ? VersionPolicy::Parse(*body) : std::nullopt;
                    const QString installedVersion = GetInstalledVersion(makeManager, updateUrl);
                    PostToUi(handler, [=, this] { OnPolicyFetched(policy, installedVersion); });
                });
}

void CUpdateHandler::OnPolicyFetched(const std::optional<VersionPolicy>& policy,
                                     const QString& installedVersion) {
    fetch_.reset();
    const bool isAskedFor = std::exchange(isAskedFor_, false);
    if (policy) {
        policy_ = *policy;
        return EvaluatePolicy(installedVersion, isAskedFor);
    }
    UpdateTrace("Policy fetch FAIL");
    if (isAskedFor) EmitError("policy fetch failed");
}

void CUpdateHandler::EvaluatePolicy(const QString& installedVersion, bool isAskedFor) {
    const bool isInstalled = !installedVersion.isEmpty();
    if (!isInstalled) UpdateTrace("EvaluatePolicy: curVer empty (dev mode or unmanaged) -> skip");
    // The running program's own version counts, as an update may have stopped half-way.
    const bool isMandatory = isInstalled && !policy_.Supports(program_.version);
    const bool hasNewer = isInstalled && policy_.HasNewerThan(program_.version);
    UpdateTrace(QString("EvaluatePolicy: current=%1  latest=%2  min=%3  mandatory=%4  hasNewer=%5")
                    .arg(program_.version, QString::fromStdString(policy_.latestVersion),
                         QString::fromStdString(policy_.minSupportedVersion))
                    .arg(isMandatory)
                    .arg(hasNewer));
    if (isMandatory) return EmitPush("forceUpdate", BuildUpdateInfo(true));
    if (hasNewer) return EmitPush("updateAvailable", BuildUpdateInfo(false));
    if (isAskedFor) EmitPush("updateNotFound", Json::objectValue);
}

Json::Value CUpdateHandler::BuildUpdateInfo(bool isMandatory) const {
    Json::Value info;
    info["currentVersion"] = program_.version.toStdString();
    info["latestVersion"] = policy_.latestVersion;
    info["minSupportedVersion"] = policy_.minSupportedVersion;
    info["releaseNotes"] = policy_.releaseNotes;
    info["mandatory"] = isMandatory;
    return info;
}

void CUpdateHandler::EmitPush(const char* event, const Json::Value& data) const {
    UpdateTrace(QString("EmitPush: event=%1  data=").arg(event) + JsonToCString(data));
    bridge_->EmitKelPush(event, data);
}

void CUpdateHandler::EmitError(const char* message) const {
    Json::Value error;
    error["code"] = -1;
    error["message"] = message;
    EmitPush("updateError", error);
}

void CUpdateHandler::getAppVersion(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    answer["currentVersion"] = program_.version.toStdString();
    answer["latestVersion"] = policy_.latestVersion;
    answer["minSupportedVersion"] = policy_.minSupportedVersion;
    answer["vendor"] = LoadUpdateConfig() ? config_->vendor.toStdString() : "";
    Answer(context, answer);
}

void CUpdateHandler::applyUpdate(const JsRequestContext&, const Json::Value&) {
    if (!LoadUpdateConfig()) return EmitError("update config not loaded");
    if (splash_) return;
    UpdateTrace("ApplyUpdate: trigger restart (defer download+swap to cold start)");
    if (IMainWindow* window = bridge_->GetMainWindow()) window->HideWindow();
    splash_ = std::make_unique<UpdateSplash>(program_.folder);
    handoffPatience_.StartOnce(kHandoffPatience);
    loginHandoff_.keep([this, handler = anchor_.GetTarget()](const QString& resumeArgument) {
        // The end destroys the page whose request may be running, so it waits until that is through.
        PostToUi(handler, [=, this] {
            if (handoffPatience_.IsActive()) Restart(resumeArgument);
        });
    });
}

void CUpdateHandler::MakeWay() {
    loginHandoff_.keep([this, handler = anchor_.GetTarget()](const QString&) {
        PostToUi(handler, [this] {
            if (IMainWindow* window = bridge_->GetMainWindow()) window->RequestExit();
        });
    });
}

void CUpdateHandler::Restart(const QString& resumeArgument) {
    handoffPatience_.Stop();
    UpdateTrace(QString("ApplyUpdate: login handoff=%1").arg(!resumeArgument.isEmpty()));
    IMainWindow* window = bridge_->GetMainWindow();
    if (!window) return;  // the program ends already
    QStringList arguments(kRestartAfterUpdate);
    if (!resumeArgument.isEmpty()) arguments += resumeArgument;
    if (program_.start(arguments)) return window->RequestExit();

    UpdateTrace("ApplyUpdate: the new process can't start");
    loginHandoff_.drop();
    splash_.reset();
    window->ShowAndActivateWindow();
    EmitError("restart failed");
}
