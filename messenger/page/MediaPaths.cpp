#include "messenger/page/MediaPaths.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include "messenger/common/Digest.h"
#include "messenger/common/Instance.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/FrontendUrls.h"
#include "platform/Folders.h"

namespace {

constexpr char kFiles[] = "/api/media/file/download/";
constexpr char kThumbnails[] = "/api/media/file/download/thumb/";

QString GetCachePath(const QString& address) {
    return GetThumbnailCacheFolder() + "/" + GetThumbnailCacheFileName(address);
}

}  // namespace

bool IsServerMediaPath(const QString& path, MediaKind kind) {
    static const QRegularExpression unfit(R"(\.\.|[\\?#%]|/$)");
    const bool isThumbnail = path.startsWith(kThumbnails);
    if (isThumbnail != (kind == MediaKind::Thumbnail)) return false;
    return path.startsWith(kFiles) && !path.contains(unfit);
}

QString GetThumbnailCacheFolder() {
    const QString folder = GetLocalAppDataDir() + "/" + GetInstanceName() + "/thumbs";
    CreateDirectoryTree(folder);
    return folder;
}

QString GetThumbnailCacheFileName(const QString& address) {
    return address.isEmpty() ? QString() : Sha256Hex(address) + ".jpg";
}

bool IsThumbnailCached(const QString& address) {
    return QFileInfo(GetCachePath(address)).size() > 0;
}

QString GetThumbnailUrl(const QString& address) {
    return MakeLocalUrl(kThumbnailHost, GetThumbnailCacheFileName(address));
}

bool CacheThumbnail(const std::string& picture, const QString& address) {
    const qint64 size = picture.size();
    QFile file(MakeTempFilePath("thumb", ".jpg"));
    const bool isWritten =
        file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && file.write(picture.data(), size) == size;
    file.close();
    if (isWritten && MoveOver(file.fileName(), GetCachePath(address))) return true;
    file.remove();
    return false;
}

void CacheThumbnailForUrl(const QString& path, const QString& address) {
    if (address.isEmpty()) return;
    const QString copy = MakeTempFilePath("thumb", ".jpg");
    if (!QFile::copy(path, copy) || !MoveOver(copy, GetCachePath(address))) QFile::remove(copy);
}

void PruneThumbnailCache(int maxFiles, int64_t maxBytes) {
    const QFileInfoList files =
        QDir(GetThumbnailCacheFolder()).entryInfoList(QDir::Files, QDir::Time | QDir::Reversed);
    int64_t bytes = 0;
    for (const QFileInfo& file : files) bytes += file.size();
    qsizetype count = files.size();
    for (const QFileInfo& file : files) {
        if (count <= maxFiles && bytes <= maxBytes) return;
        if (!QFile::remove(file.filePath())) continue;
        --count;
        bytes -= file.size();
    }
}

void DeleteCachedThumbnails(const std::vector<std::string>& addresses) {
    for (const std::string& text : addresses) {
        const QString address = QString::fromStdString(text);
        if (IsServerMediaPath(address, MediaKind::Thumbnail)) QFile::remove(GetCachePath(address));
    }
}

void DeleteThumbnailsOfContents(const std::vector<std::string>& contents) {
    static const QRegularExpression shown(R"re(data-thumb="([^"]*)")re");
    std::vector<std::string> addresses;
    for (const std::string& text : contents) {
        for (auto match = shown.globalMatch(QString::fromStdString(text)); match.hasNext();) {
            addresses.push_back(match.next().captured(1).toStdString());
        }
    }
    DeleteCachedThumbnails(addresses);
}
