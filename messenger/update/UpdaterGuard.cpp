#include "messenger/update/UpdaterGuard.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>

#include "messenger/update/UpdateTrace.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Installation.h"
#include "platform/update/Package.h"
#include "platform/update/Signature.h"

namespace {

// The newest first.
QStringList ListPackages(const QString& folder) {
    QStringList packages = QDir(folder).entryList(QDir::Files);
    packages.removeIf([](const QString& file) { return GetPackageVersion(file).isEmpty(); });
    std::ranges::sort(packages, [](const QString& a, const QString& b) {
        return !IsVersionAtLeast(GetPackageVersion(b), GetPackageVersion(a));
    });
    for (QString& package : packages) package.prepend(folder + "/");
    return packages;
}

}  // namespace

void UpdaterGuard(const QString& programDir) {
    const QFileInfo program(programDir);
    if (program.fileName() != "current") return;  // nobody has installed it
    const Installation installation{program.path()};
    const QByteArray key = installation.GetPublicKey();
    const QString updater = installation.GetUpdater();
    if (VerifyFileSignature(updater, key)) return;

    // The newest one may wait for a key that comes with the one before.
    const QString found = updater + ".new";
    const QStringList packages = ListPackages(installation.GetPackagesDir());
    const auto package = std::ranges::find_if(packages, [&](const QString& candidate) {
        return UnpackFile(candidate, "Update", found) && VerifyFileSignature(found, key);
    });
    const bool isRestored = package != packages.end() && rename(QFile::encodeName(found).constData(),
                                                                QFile::encodeName(updater).constData()) == 0;
    if (!isRestored) QFile::remove(found);
    UpdateTrace(QString("UpdaterGuard: updater missing or unsigned -> ") +
                (isRestored ? "restored from " + *package : "can't be restored"));
}
