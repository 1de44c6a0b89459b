#include "messenger/store/StoreFiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <array>

#include "messenger/common/Log.h"
#include "platform/Clock.h"
#include "platform/FileNames.h"
#include "platform/Folders.h"

namespace {

constexpr std::array kLogs = {"-wal", "-shm", "-journal"};
constexpr std::array kNotes = {"-key", "-damage"};  // in the order of StoreNote

bool IsFree(const QString& path) {
    return !QFile::exists(path) && std::none_of(kLogs.begin(), kLogs.end(), [&](const char* ending) {
        return QFile::exists(path + ending);
    });
}

void RemoveCompanions(const QString& path) {
    for (const char* ending : kLogs) QFile::remove(path + ending);
    for (const char* ending : kNotes) QFile::remove(path + ending);
}

// The logs first: left alone, they would be replayed into the file that follows.
bool MoveLogs(const QString& from, const QString& to) {
    return std::all_of(kLogs.begin(), kLogs.end(), [&](const char* ending) {
        return !QFile::exists(from + ending) || QFile::rename(from + ending, to + ending);
    });
}

void MoveNotes(const QString& from, const QString& to) {
    for (const char* ending : kNotes) QFile::rename(from + ending, to + ending);
}

bool MoveStoreFile(const QString& from, const QString& to) {
    if (!MoveLogs(from, to) || !QFile::rename(from, to)) return false;
    MoveNotes(from, to);
    return true;
}

QString GetNotePath(const QString& path, StoreNote note) {
    return path + kNotes[static_cast<int>(note)];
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

}  // namespace

bool MoveStoreFileAside(const QString& path) {
    QString aside = path + "_bak";
    for (int copy = 1; !IsFree(aside); ++copy) aside = path + QString("_bak (%1)").arg(copy);
    return MoveStoreFile(path, aside);
}

bool MoveToBakSubfolder(const QString& path, const QString& subfolder) {
    const QFileInfo file(path);
    const QString folder = file.path() + "/" + subfolder;
    QString target = folder + "/" + file.fileName();
    if (!IsFree(target)) target += "." + QString::number(TickMs());
    CreateDirectoryTree(folder);
    if (MoveStoreFile(path, target)) return true;
    DebugLog(QString("[BakMerge] %1/ 이동 실패: %2").arg(subfolder, file.fileName()));
    return false;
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
    if (!RenameWithoutReplacing(building, path)) {
        QFile::remove(building);
        return false;
    }
    MoveNotes(building, path);
    return SyncToDisk(QFileInfo(path).path());
}

bool HasStoreNote(const QString& path, StoreNote note) {
    return QFile::exists(GetNotePath(path, note));
}

QByteArray ReadStoreNote(const QString& path, StoreNote note) {
    return ReadFile(GetNotePath(path, note));
}

void WriteStoreNote(const QString& path, StoreNote note, const QByteArray& text) {
    QFile file(GetNotePath(path, note));
    if (file.open(QIODevice::WriteOnly)) file.write(text);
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
