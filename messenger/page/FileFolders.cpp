#include "messenger/page/FileFolders.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QUuid>
#include <cerrno>
#include <cstdio>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Digest.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "platform/Clock.h"
#include "platform/FileNames.h"
#include "platform/Folders.h"

namespace {

QString MakeFolder(const QString& path, const QString& refusal) {
    CreateDirectoryTree(path);
    if (QFileInfo(path).isDir()) return path;
    DebugLog(refusal + ": '" + path + "'");
    return {};
}

QString InTempFolder(const QString& name) {
    const QString folder = GetAppTempFolder();
    return folder.isEmpty() ? QString() : folder + "/" + name;
}

struct FileName {
    QString stem;
    QString extension;  // with its dot
};
FileName SplitName(const QString& name) {
    const qsizetype dot = name.lastIndexOf('.');
    return dot > 0 ? FileName{name.left(dot), name.mid(dot)} : FileName{name, {}};
}

bool MakeEmptyFile(const QString& path) {
    return QFile(path).open(QIODevice::WriteOnly | QIODevice::NewOnly);
}

bool Rename(const QString& path, const QString& target) {
    return rename(QFile::encodeName(path).constData(), QFile::encodeName(target).constData()) == 0;
}

// The folder below this root, for received files. Empty when it can't be made.
QString MakeReceivedFolder(const QString& root) {
    const QString folder = root + "/" + AppSettings::Get().GetDisplayName() + " 받은 파일";
    CreateDirectoryTree(folder);
    return QFileInfo(folder).isDir() ? folder : QString();
}

}  // namespace

QString GetAppTempFolder() {
    return MakeFolder(GetDataFilePath("temp"), "[AppTemp] 폴더 생성 실패");
}

QString GetCaptureTempFolder() {
    return MakeFolder(GetDataFilePath("temp/capture"), "[Capture] 임시 폴더 생성 실패");
}

void DeleteAbandonedTempFiles() {
    const QDateTime limit = QDateTime::currentDateTime().addDays(-30);
    for (const QFileInfo& file : QDir(GetAppTempFolder()).entryInfoList(QDir::Files | QDir::Hidden)) {
        if (file.lastModified() < limit) QFile::remove(file.filePath());
    }
}

QString MakeTempFilePath(const QString& prefix, const QString& extension) {
    const quint32 number = QRandomGenerator::global()->generate();
    return InTempFolder(QString("%1_%2_%3").arg(prefix).arg(TickMs()).arg(number) + extension);
}

bool IsInAppTempFolder(const QString& path) {
    const QString folder = QFileInfo(GetAppTempFolder()).canonicalFilePath();
    return !folder.isEmpty() && QFileInfo(path).canonicalFilePath().startsWith(folder + "/");
}

QString MakePartialDownloadPath(const QString& key) {
    return InTempFolder("mtdl_" + Sha256Hex(key) + ".part");
}

QString GetDownloadFolder(const QString& companyCode) {
    const QString root = AppSettings::Get().GetDownloadRoot(companyCode);
    // A drive that isn't there now mustn't become a folder of that name.
    const QString companyFolder = QFileInfo(root).isDir() ? MakeReceivedFolder(root) : QString();
    if (!root.isEmpty() && companyFolder.isEmpty())
        DebugLog("[FileDl] DownloadDir: override 실패 → Documents 폴백");
    if (!companyFolder.isEmpty()) return companyFolder;
    return MakeReceivedFolder(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
}

QString CleanFileName(const QString& name) {
    static const QRegularExpression unfit(R"([\\/:*?"<>|\x{0}-\x{1f}\x{7f}])");
    const QString clean = QString(name).replace(unfit, "_");
    if (clean.isEmpty() || clean == "." || clean == "..") return "download";
    const auto [stem, extension] = SplitName(clean);
    return JoinFileName(stem, "", extension);
}

QString MoveToFreeName(const QString& path, const QString& folder, const QString& name) {
    if (folder.isEmpty()) return {};  // it couldn't be made, and the name alone would lead to the root
    const auto [stem, extension] = SplitName(CleanFileName(name));
    const QString moved = TakeFreeName(
        folder, stem, extension, [&](const QString& target) { return RenameWithoutReplacing(path, target); });
    if (!moved.isEmpty()) return moved;
    // To another disk by way of an empty file that holds the name. Not always so, since replacing a file
    // waits until the new content is on the disk.
    const QString target = TakeFreeName(folder, stem, extension, MakeEmptyFile);
    if (target.isEmpty() || MoveOver(path, target)) return target;
    QFile::remove(target);
    return {};
}

bool MoveOver(const QString& path, const QString& target) {
    if (Rename(path, target)) return true;
    if (errno != EXDEV) return false;
    // On another disk it is copied first, so that the target is whole or as it was.
    const QString copy =
        QFileInfo(target).path() + "/." + QUuid::createUuid().toString(QUuid::Id128) + ".part";
    if (QFile::copy(path, copy) && Rename(copy, target)) return QFile::remove(path), true;
    QFile::remove(copy);
    return false;
}

bool DecodeBase64ToFile(const std::string& text, const QString& path, QString& error) {
    const std::optional<QByteArray> decoded = DecodeBase64(text);
    if (!decoded) return error = "base64 디코드 실패", false;
    if (decoded->isEmpty()) return error = "base64 디코드 크기 조회 실패", false;

    QFile file(path);
    if (!file.open(QIODevice::WriteOnly)) return error = "파일 생성 실패", false;
    if (file.write(*decoded) == decoded->size() && file.flush()) return true;
    file.remove();
    return error = "파일 쓰기 실패", false;
}
