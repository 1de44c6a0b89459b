#include "setup/Bootstrapper.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLockFile>
#include <QMessageBox>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>
#include <QUuid>
#include <algorithm>
#include <cerrno>

#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "platform/SingleInstance.h"
#include "platform/update/Installation.h"
#include "platform/update/Package.h"
#include "platform/update/Signature.h"
#include "setup/FolderLockers.h"
#include "setup/Renames.h"
#include "setup/UserSettings.h"

using namespace std::chrono_literals;

namespace {

constexpr char kMenuEntry[] = "MorvaneTalk.desktop";
// Where there is the Debian package, the messenger's entries end with it.
constexpr char kPackagedSetup[] = "/usr/lib/morvanetalk/MorvaneTalk-Setup.run";
constexpr char kAside[] = "_uninst_";
constexpr char kExtracted[] = "MorvaneTalk-Setup-";
constexpr char kCannotRun[] = "설치 파일 실행에 실패했습니다.";

constexpr auto kMessengersAnswer = 5s;  // it may be busy, and so is the disk
constexpr auto kMessengersEnd = 12s;    // it keeps its user's login, which a server may be renewing
constexpr auto kLateEnd = 5s;           // of a program that ends already

class Bootstrapper {
public:
    explicit Bootstrapper(bool isSilent) : isSilent_(isSilent) {}
    int Run();

private:
    void CleanUninstallLeftovers();
    void RetireOldInstallation(const QString& aside) const;
    bool IsInstalled() const;
    bool AskForReinstall() const;
    QString MakeAsideName() const;
    int InstallAnew();
    QString ExtractPayload() const;
    QString GetMessengerName() const { return QFileInfo(installation_.GetProgram()).fileName(); }
    void NoteRunningPrograms();
    void EndPrograms();
    bool ClearInstallFolder();
    int MoveInstallFolderAside();
    bool RunUpdater(const QString& updater) const;
    void RegisterPrograms() const;
    void StartPrograms() const;
    bool HasEnded(const QString& program) const;
    int Fail(const QString& text) const;  // the exit code

    const bool isSilent_;
    const Installation installation_ = Installation::GetDefault();
    // Not where temporary files lie: organisations may let no program start from there.
    const QTemporaryDir extracted_{GetLocalAppDataDir() + "/" + kExtracted + "XXXXXX"};
    // The new installation until it is ready, and then the old one.
    const QString aside_ = MakeAsideName();
    // What is to run again. File names: an update may have moved what runs.
    QStringList wereRunning_;
};

int Bootstrapper::Run() {
    NoteRunningPrograms();  // the remote control ends by itself as soon as it has started this
    wereRunning_.removeAll(GetMessengerName());  // whoever closes it meanwhile doesn't want it back
    QLockFile onlyOne(installation_.folder + "-setup.lock");
    const bool isOnlyOne = onlyOne.tryLock();
    if (onlyOne.error() == QLockFile::LockFailedError) return 1;  // another one runs
    if (isOnlyOne) {
        CleanUninstallLeftovers();
        if (IsInstalled() && !AskForReinstall()) return 0;
    }
    const int exitCode = isOnlyOne ? InstallAnew() : Fail(kCannotRun);  // the disk may be full
    if (exitCode == 0 || isSilent_) StartPrograms();
    return exitCode;
}

int Bootstrapper::InstallAnew() {
    const QString updater = ExtractPayload();
    if (updater.isEmpty()) {
        return Fail("설치 파일 추출에 실패했습니다.\n\n다시 다운로드한 뒤 실행해주세요.");
    }
    // The old installation stays in its place until the new one is ready: this may be killed at any moment.
    const bool isReady = RunUpdater(updater);
    if (!isReady || !ClearInstallFolder()) {
        DeleteFolderTree(aside_);
        return isReady ? 1 : Fail(kCannotRun);
    }
    RetireOldInstallation(aside_);
    ResetSessionLog(GetAppDataDir() + "/MorvaneTalk/app.ini");
    RegisterPrograms();
    return 0;
}

// Of earlier runs. One that was killed half-way may have left the user without a messenger.
void Bootstrapper::CleanUninstallLeftovers() {
    // Does nothing where there is a program. Else an updater was killed.
    QDir().rename(installation_.GetReplacedDir(), installation_.GetCurrentDir());
    const QDir root(GetLocalAppDataDir());
    for (const QString& name : root.entryList({kExtracted + QString("*")}, QDir::Dirs)) {
        if (root.filePath(name) != extracted_.path()) DeleteFolderTree(root.filePath(name));
    }
    for (const QString& name : root.entryList({"MorvaneTalk" + QString(kAside) + "*"}, QDir::Dirs)) {
        const QString leftover = root.filePath(name);
        const bool isNeeded = installation_.GetCurrentVersion().isEmpty() &&
                              !Installation{leftover}.GetCurrentVersion().isEmpty();
        if (isNeeded && DeleteFolderTree(installation_.folder)) {
            QFile::rename(leftover, installation_.folder);
        } else {
            RetireOldInstallation(leftover);
        }
    }
}

// What the program has stored beside itself goes over to the new one: the pages' data, with the login.
void Bootstrapper::RetireOldInstallation(const QString& aside) const {
    if (QFileInfo(aside).isSymLink()) {  // to another disk, where anything else may lie, too
        QFile::remove(aside);
        return;
    }
    const Installation old{aside};
    for (const QString& folder : {old.GetNextDir(), old.GetReplacedDir()}) DeleteFolderTree(folder);
    const auto kind = QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot;
    for (const QString& name : QDir(aside).entryList(kind)) {
        QDir().rename(aside + "/" + name, installation_.folder + "/" + name);  // replaces nothing
    }
    DeleteFolderTree(aside);
}

bool Bootstrapper::IsInstalled() const {
    return QFile::exists(installation_.GetProgram()) ||
           QFile::exists(GetLocalAppDataDir() + "/applications/" + kMenuEntry);
}

bool Bootstrapper::AskForReinstall() const {
    return isSilent_ ||
           QMessageBox::question(nullptr, "MorvaneTalk 설치",
                                 "이미 설치되어 있습니다.\n\n재설치를 진행하시겠습니까?") == QMessageBox::Yes;
}

QString Bootstrapper::MakeAsideName() const {
    return installation_.folder + kAside + QUuid::createUuid().toString().toUpper();
}

// The updater, ready to start; empty when this program has been damaged on its way here.
QString Bootstrapper::ExtractPayload() const {
    const QString self = GetProgramPath();
    const QByteArray settings = ReadPackagedFile(self, "update.json");
    const QString key = QJsonDocument::fromJson(settings)["publicKey"].toString();
    const QString updater = extracted_.filePath("MorvaneTalk-Setup");
    const bool isWhole = VerifyFileSignature(self, QByteArray::fromBase64(key.toLatin1())) &&
                         UnpackFile(self, "Update", updater);
    return isWhole ? updater : QString();
}

void Bootstrapper::NoteRunningPrograms() {
    for (const FolderLocker& locker : ListFolderLockers(installation_.folder)) {
        if (!locker.program.isEmpty()) wereRunning_ += locker.label;
    }
}

void Bootstrapper::EndPrograms() {
    NoteRunningPrograms();
    if (wereRunning_.contains(GetMessengerName())) {
        SingleInstance messenger(GetAppDataDir() + "/MorvaneTalk");
        if (messenger.HandOver(kMakeWay, kMessengersAnswer)) messenger.KeepOthersOut(kMessengersEnd);
    }
    EndProgramsIn(installation_.folder);
}

// False when the user, or a silent installation, gives up.
bool Bootstrapper::ClearInstallFolder() {
    if (isSilent_) EndPrograms();
    while (const int error = MoveInstallFolderAside()) {
        if (isSilent_) return false;
        const std::vector<FolderLocker> lockers = DropChildLockers(ListFolderLockers(installation_.folder));
        const auto answer =
            QMessageBox::critical(nullptr, "MorvaneTalk 설치 오류", BuildLockedFolderMessage(lockers, error),
                                  QMessageBox::Retry | QMessageBox::Cancel);
        if (answer != QMessageBox::Retry) return false;
    }
    return true;
}

// The new installation takes its place. 0, or the system's error code. A folder can be moved whatever is open
// in it: look first.
int Bootstrapper::MoveInstallFolderAside() {
    if (!QFile::exists(installation_.folder)) return Rename(aside_, installation_.folder) ? 0 : errno;
    if (!ListFolderLockers(installation_.folder).empty()) return EBUSY;
    return ExchangeFolders(installation_.folder, aside_, MakeAsideName()) ? 0 : errno;
}

bool Bootstrapper::RunUpdater(const QString& updater) const {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start(updater, {kInstall, GetProgramPath(), aside_});
    return process.waitForFinished(-1) && process.exitStatus() == QProcess::NormalExit &&
           process.exitCode() == 0;
}

void Bootstrapper::RegisterPrograms() const {
    const QString needed = QFile::exists(kPackagedSetup) ? kPackagedSetup : QString();
    WriteDesktopEntry(kMenuEntry, {.name = "MorvaneTalk",
                                   .icon = installation_.GetCurrentDir() + "/icon.png",
                                   .program = installation_.GetProgram(),
                                   .schemes = {"varnetalk"},
                                   .neededProgram = needed,
                                   .actions = {{.id = "uninstall",
                                                .name = "제거",
                                                .program = installation_.GetUpdater(),
                                                .arguments = {kUninstall}}}});
    const QString remote = FindRemoteProgram(installation_.GetCurrentDir());
    if (!remote.isEmpty()) RegisterRemoteProgram(remote, needed);
}

// Who installs the messenger wants to use it. Else what ran is to run again, also when a silent installation
// has failed.
void Bootstrapper::StartPrograms() const {
    const QString messenger = installation_.GetProgram();
    const QString remote = FindRemoteProgram(installation_.GetCurrentDir());
    if (!isSilent_) {
        QProcess::startDetached(messenger, {kFirstRun});
    } else if (HasEnded(messenger)) {
        QProcess::startDetached(messenger, {});
    }
    // Its user has closed it for this, and it may have waited for him in the tray.
    const QStringList arguments = isSilent_ ? QStringList() : QStringList(kRemoteInTray);
    if (HasEnded(remote)) QProcess::startDetached(remote, arguments);
}

// Whether it ran, and doesn't any more.
bool Bootstrapper::HasEnded(const QString& program) const {
    const QString name = QFileInfo(program).fileName();
    const auto isRunning = [&] {
        return std::ranges::any_of(ListFolderLockers(installation_.folder), [&](const FolderLocker& locker) {
            return !locker.program.isEmpty() && locker.label == name;
        });
    };
    if (!wereRunning_.contains(name)) return false;
    const QDeadlineTimer deadline(kLateEnd);
    while (isRunning()) {
        if (deadline.hasExpired()) return false;
        QThread::msleep(100);
    }
    return true;
}

int Bootstrapper::Fail(const QString& text) const {
    if (!isSilent_) QMessageBox::critical(nullptr, "MorvaneTalk 설치 오류", text);
    return 1;
}

}  // namespace

int RunBootstrapper(const QStringList& arguments) {
    CreateDirectoryTree(GetLocalAppDataDir());
    return Bootstrapper(arguments.contains("/SILENT")).Run();
}
