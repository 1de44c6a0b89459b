#include "messenger/update/UpdaterGuard.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "messenger/update/UpdateTrace.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Installation.h"
#include "platform/update/Package.h"
#include "platform/update/Signature.h"

namespace {

// Empty when there is none.
QString FindNewestPackage(const QString& folder) {
    QString newest;
    for (const QString& file : QDir(folder).entryList(QDir::Files)) {
        const QString version = GetPackageVersion(file);
        if (!version.isEmpty() && IsVersionAtLeast(version, GetPackageVersion(newest))) newest = file;
    }
    return newest.isEmpty() ? QString() : folder + "/" + newest;
}

}  // namespace

void UpdaterGuard(const QString& programDir) {
    const QFileInfo program(programDir);
    if (program.fileName() != "current") return;  // nobody has installed it
    const Installation installation{program.path()};
    const QByteArray key = installation.GetPublicKey();
    const QString updater = installation.GetUpdater();
    if (VerifyFileSignature(updater, key)) return;

    const QString package = FindNewestPackage(installation.GetPackagesDir());
    const QString found = updater + ".new";
    const bool isRestored =
        !package.isEmpty() && UnpackFile(package, "Update", found) && VerifyFileSignature(found, key) &&
        rename(QFile::encodeName(found).constData(), QFile::encodeName(updater).constData()) == 0;
    if (!isRestored) QFile::remove(found);
    UpdateTrace(QString("UpdaterGuard: updater missing or unsigned -> ") +
                (isRestored ? "restored from " + package : "can't be restored"));
}
