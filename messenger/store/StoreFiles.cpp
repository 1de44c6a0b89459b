#include "messenger/store/StoreFiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <array>

namespace {

constexpr std::array kCompanions = {"-wal", "-shm", "-journal"};

bool IsFree(const QString& path) {
    return !QFile::exists(path) &&
           std::none_of(kCompanions.begin(), kCompanions.end(),
                        [&](const char* ending) { return QFile::exists(path + ending); });
}

void RemoveCompanions(const QString& path) {
    for (const char* ending : kCompanions) QFile::remove(path + ending);
}

// A file or a folder entry is on the disk only after this.
bool SyncToDisk(const QString& path) {
    const int file = open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool synced = fsync(file) == 0;
    close(file);
    return synced;
}

QString BuildingName(const QString& path) {
    return path + ".new";
}

bool RenameWithoutReplacing(const QString& from, const QString& to) {
    const QByteArray source = QFile::encodeName(from);
    const QByteArray target = QFile::encodeName(to);
    if (renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_NOREPLACE) == 0)
        return true;
    // Some file systems can't promise it; the caller has looked, which must do there.
    return errno == EINVAL && rename(source.constData(), target.constData()) == 0;
}

}  // namespace

bool MoveStoreFileAside(const QString& path) {
    QString aside = path + "_bak";
    for (int copy = 1; !IsFree(aside); ++copy) aside = path + QString("_bak (%1)").arg(copy);

    // The companions first: left alone, they would be replayed into the file that follows.
    for (const char* ending : kCompanions) {
        if (QFile::exists(path + ending) && !QFile::rename(path + ending, aside + ending)) return false;
    }
    return QFile::rename(path, aside);
}

QString BeginStoreFile(const QString& path) {
    const QString building = BuildingName(path);
    QFile::remove(building);
    RemoveCompanions(building);
    return building;
}

bool PlaceStoreFile(const QString& path) {
    const QString building = BuildingName(path);
    // A log that is still there holds a part of the content.
    if (QFile::exists(building + "-wal") || QFile::exists(path) || !SyncToDisk(building)) return false;
    RemoveCompanions(path);
    if (RenameWithoutReplacing(building, path)) return SyncToDisk(QFileInfo(path).path());
    QFile::remove(building);
    return false;
}

bool CopyStoreFile(const QString& from, const QString& path) {
    return QFile::copy(from, BeginStoreFile(path)) && PlaceStoreFile(path);
}

QStringList ListStoresBeside(const QStringList& paths) {
    QStringList stores;
    for (const QString& path : paths) {
        const QDir folder = QFileInfo(path).dir();
        for (const QString& name : folder.entryList({"*.db"}, QDir::Files))
            stores.append(folder.filePath(name));
    }
    return stores;
}
