#include "setup/Updater.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMessageBox>
#include <QProcess>
#include <cerrno>

#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "platform/SingleInstance.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Package.h"
#include "setup/FolderLockers.h"
#include "setup/Renames.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kExitPatience = 60s;

bool ExchangeVersions(const Installation& installation) {
    return ExchangeFolders(installation.GetCurrentDir(), installation.GetNextDir(),
                           installation.GetReplacedDir());
}

// The release's own updater does the next update.
bool TakeUpdater(const Installation& installation) {
    const QString taken = installation.GetUpdater() + ".new";
    QFile::remove(taken);
    return QFile::copy(installation.GetCurrentDir() + "/Update", taken) &&
           Rename(taken, installation.GetUpdater());
}

void ExchangeForNext(const Installation& installation) {
    // A second start may have been faster.
    const QString version = installation.GetNextVersion();
    if (version.isEmpty() || IsVersionAtLeast(installation.GetCurrentVersion(), version)) return;
    if (!ExchangeVersions(installation)) return;
    if (CanStart(installation.GetCurrentDir())) {
        TakeUpdater(installation);
    } else if (ExchangeVersions(installation)) {
        RemoveTree(installation.GetNextDir());
    }
}

}  // namespace

int ApplyUpdate(const Installation& installation, const QStringList& arguments) {
    {
        SingleInstance instance(GetAppDataDir() + "/" + QFileInfo(installation.folder).fileName());
        if (instance.KeepOthersOut(kExitPatience)) ExchangeForNext(installation);
    }
    return QProcess::startDetached(installation.GetProgram(), arguments) ? 0 : 1;
}

int Install(const Installation& installation, const QString& package) {
    try {
        const QString version = QString::fromUtf8(ReadPackagedFile(package, "version")).trimmed();
        // It stays, like those of updates: a lost updater is taken from it.
        const QString kept = installation.GetPackagesDir() + "/" + MakePackageName(version);
        CreateDirectoryTree(installation.GetPackagesDir());
        QFile::remove(kept);
        if (!QFile::copy(package, kept)) throw UpdateError("the package can't be kept");
        UnpackPackage(kept, version, installation.GetNextDir());
    } catch (const UpdateError& error) {
        qWarning("%s", error.what());
        return 1;
    }
    const bool isDone = Rename(installation.GetNextDir(), installation.GetCurrentDir()) &&
                        TakeUpdater(installation) && RunHook(installation.GetProgram(), kAfterInstall);
    return isDone ? 0 : 1;
}

int Uninstall(const Installation& installation) {
    // Only a whole installation may lie anywhere, behind a link to another disk: somebody may have copied
    // this program into a folder of his own.
    const bool isWhole = Installation::Find(installation.GetCurrentDir()).has_value();
    const auto remove = isWhole ? &RemoveTree : &DeleteFolderTree;
    const std::vector<FolderLocker> lockers = EndProgramsIn(installation.folder);
    if (!lockers.empty()) {
        QMessageBox::critical(nullptr, "MorvaneTalk 제거",
                              BuildLockedFolderMessage(DropChildLockers(lockers), EBUSY));
        return 1;
    }
    RunHook(installation.GetProgram(), kBeforeUninstall);
    RemoveDesktopEntriesOf(installation.folder);  // of a program that can't start, too
    const bool isApart = GetAppDataDir() != GetLocalAppDataDir();
    if (isApart && DeleteFolderTree(installation.folder)) return 0;
    if (isApart && !isWhole) return 1;
    // The chats lie here, too, where the user keeps both kinds of data in one place; and behind a link there
    // may be all that is on another disk.
    bool isDone = QFile::remove(installation.GetUpdater());
    for (const QString& folder : {installation.GetCurrentDir(), installation.GetNextDir(),
                                  installation.GetReplacedDir(), installation.GetPackagesDir()}) {
        isDone = remove(folder) && isDone;
    }
    const QFileInfo known(Installation::GetDefault().folder);
    const bool hasLedHere = known.isSymLink() && known.canonicalFilePath() == installation.folder;
    if (hasLedHere) QFile::remove(known.filePath());
    QDir().rmdir(installation.folder);  // if it is empty
    return isDone ? 0 : 1;
}
