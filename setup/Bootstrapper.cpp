#include "setup/Bootstrapper.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLockFile>
#include <QMessageBox>
#include <QProcess>
#include <QTemporaryDir>
#include <QUuid>
#include <algorithm>
#include <cerrno>

#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "platform/update/Installation.h"
#include "platform/update/Package.h"
#include "platform/update/Signature.h"
#include "setup/FolderLockers.h"
#include "setup/Renames.h"
#include "setup/UserSettings.h"

namespace {

constexpr char kMenuEntry[] = "MorvaneTalk.desktop";
// Where there is the Debian package, the messenger's entries end with it.
constexpr char kPackagedSetup[] = "/usr/lib/morvanetalk/MorvaneTalk-Setup.run";
constexpr char kAside[] = "_uninst_";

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
    QString ExtractPayload() const;
    void NoteRunningPrograms();
    bool ClearInstallFolder();
    int MoveInstallFolderAside();
    int RunUpdater(const QString& updater) const;
    void RegisterPrograms() const;
    void StartPrograms() const;
    void ShowError(const QString& text) const;

    const bool isSilent_;
    const Installation installation_ = Installation::GetDefault();
    // Not where temporary files lie: organisations may let no program start from there.
    const QTemporaryDir extracted_{GetLocalAppDataDir() + "/MorvaneTalk-Setup-XXXXXX"};
    // The new installation until it is ready, and then the old one.
    const QString aside_ = MakeAsideName();
    QStringList wereRunning_;  // file names: an update may have moved what runs
};

int Bootstrapper::Run() {
    QLockFile onlyOne(installation_.folder + "-setup.lock");
    if (!onlyOne.tryLock()) return 1;

    NoteRunningPrograms();  // the remote control ends by itself as soon as it has started this
    CleanUninstallLeftovers();
    if (IsInstalled() && !AskForReinstall()) return 0;

    const QString updater = ExtractPayload();
    if (updater.isEmpty()) {
        ShowError("설치 파일 추출에 실패했습니다.\n\n다시 다운로드한 뒤 실행해주세요.");
        return 1;
    }
    // The old installation stays in its place until the new one is ready: this may be killed at any moment.
    const int exitCode = RunUpdater(updater);
    if (exitCode != 0) ShowError("설치 파일 실행에 실패했습니다.");
    if (exitCode != 0 || !ClearInstallFolder()) {
        DeleteFolderTree(aside_);
        return exitCode != 0 ? exitCode : 1;
    }
    RetireOldInstallation(aside_);
    ResetSessionLog(GetAppDataDir() + "/MorvaneTalk/app.ini");
    RegisterPrograms();
    StartPrograms();
    return 0;
}

// Of earlier runs. One that was killed half-way may have left the user without a messenger.
void Bootstrapper::CleanUninstallLeftovers() {
    // Does nothing where there is a program. Else an updater was killed.
    QDir().rename(installation_.GetReplacedDir(), installation_.GetCurrentDir());
    const QDir root(GetLocalAppDataDir());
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

// False when the user, or a silent installation, gives up.
bool Bootstrapper::ClearInstallFolder() {
    if (isSilent_) {
        NoteRunningPrograms();
        EndProgramsIn(installation_.folder);
    }
    while (const int error = MoveInstallFolderAside()) {
        if (isSilent_) {
            StartPrograms();
            return false;
        }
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

int Bootstrapper::RunUpdater(const QString& updater) const {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start(updater, {kInstall, GetProgramPath(), aside_});
    const bool hasEnded = process.waitForFinished(-1) && process.exitStatus() == QProcess::NormalExit;
    return hasEnded ? process.exitCode() : 1;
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

// Who installs the messenger wants to use it. A silent installation starts what has run.
void Bootstrapper::StartPrograms() const {
    if (!isSilent_) {
        QProcess::startDetached(installation_.GetProgram(), {kFirstRun});
        return;
    }
    for (const QString& program :
         {installation_.GetProgram(), FindRemoteProgram(installation_.GetCurrentDir())}) {
        if (wereRunning_.contains(QFileInfo(program).fileName())) QProcess::startDetached(program, {});
    }
}

void Bootstrapper::ShowError(const QString& text) const {
    if (!isSilent_) QMessageBox::critical(nullptr, "MorvaneTalk 설치 오류", text);
}

}  // namespace

int RunBootstrapper(const QStringList& arguments) {
    CreateDirectoryTree(GetLocalAppDataDir());
    return Bootstrapper(arguments.contains("/SILENT")).Run();
}
