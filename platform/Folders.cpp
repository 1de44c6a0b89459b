#include "platform/Folders.h"

#include <ftw.h>
#include <sys/stat.h>

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QSaveFile>
#include <QStandardPaths>
#include <cerrno>
#include <cstdio>

namespace {

QString FolderFrom(const char* variable, const char* belowHome) {
    const QString folder = qEnvironmentVariable(variable);
    return QDir::isAbsolutePath(folder) ? QDir::cleanPath(folder) : QDir::homePath() + belowHome;
}

}  // namespace

QString GetAppDataDir() {
    return FolderFrom("XDG_CONFIG_HOME", "/.config");
}
QString GetLocalAppDataDir() {
    return FolderFrom("XDG_DATA_HOME", "/.local/share");
}

QString GetSharedDataDir() {
    return GetLocalAppDataDir() + "/org.morvane.talk";
}

QString GetUserProfileDir() {
    const QString home = QDir::homePath();
    return QFileInfo(home).isDir() ? home : QDir::tempPath();
}

QString GetProgramPath() {
    static const QString path = QFileInfo("/proc/self/exe").symLinkTarget();
    return path;
}

QString GetProgramDir() {
    return QFileInfo(GetProgramPath()).path();
}

void CreateDirectoryTree(const QString& path) {
    for (qsizetype end = path.indexOf('/', 1); end != -1; end = path.indexOf('/', end + 1)) {
        mkdir(QFile::encodeName(path.left(end)).constData(), 0700);
    }
    mkdir(QFile::encodeName(path).constData(), 0700);
}

QByteArray ReadFile(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

int ReplaceFile(const QString& path, QByteArrayView content) {
    QSaveFile file(path);
    errno = 0;
    // commit() alone would put a part in the file's place when the disk is full.
    const bool isReplaced = file.open(QIODevice::WriteOnly) &&
                            file.write(content.data(), content.size()) == content.size() && file.flush() &&
                            file.commit();
    if (isReplaced) return 0;
    return errno != 0 ? errno : EIO;
}

bool RemoveTree(const QString& path) {
    constexpr int kOpenFolders = 16;
    const auto removeOne = [](const char* one, const struct stat*, int, FTW*) {
        remove(one);
        return 0;  // what can't be deleted doesn't save the rest
    };
    // Qt would leave files whose names aren't UTF-8, and the folders that they lie in.
    nftw(QFile::encodeName(path).constData(), removeOne, kOpenFolders, FTW_DEPTH | FTW_PHYS);
    return !QFile::exists(path);
}

bool DeleteFolderTree(const QString& path) {
    const QString folder = QDir::cleanPath(path);
    // A running program knows its own folder by the path without links.
    const auto resolve = [](const QString& root) { return QFileInfo(root).canonicalFilePath(); };
    for (const QString& root :
         {GetAppDataDir(), GetLocalAppDataDir(), resolve(GetAppDataDir()), resolve(GetLocalAppDataDir())}) {
        if (root.isEmpty() || !folder.startsWith(root + "/")) continue;
        const QFileInfo found(folder);
        if (!found.exists() && !found.isSymLink()) return true;
        const QString whereItShouldBe = QFileInfo(root).canonicalFilePath() + folder.mid(root.size());
        return found.canonicalFilePath() == whereItShouldBe && RemoveTree(folder);
    }
    return false;
}
