// The server's paths for pictures and files in chats, as pages hand them in, and the small pictures of them
// that this machine keeps. Any thread.
#pragma once

#include <QString>
#include <string>
#include <vector>

// Whether the path leads to a file on the REST server, or to a thumbnail, and nowhere else.
enum class MediaKind { File, Thumbnail };
bool IsServerMediaPath(const QString& path, MediaKind kind);

// ---- The thumbnails that were fetched once. The pages load them from here.

QString GetThumbnailCacheFolder();                          // made when it is missing
QString GetThumbnailCacheFileName(const QString& address);  // empty for an empty address

bool IsThumbnailCached(const QString& address);

// Where pages load it: a host of the local scheme.
inline constexpr char kThumbnailHost[] = "thumbnails";
QString GetThumbnailUrl(const QString& address);

// Keeps the picture that the server has sent for this address. False when it can't be written.
bool CacheThumbnail(const std::string& picture, const QString& address);

// The picture at `path` is what the server would send for this address: it needn't be fetched.
void CacheThumbnailForUrl(const QString& path, const QString& address);

// Deletes the oldest until the rest keeps both limits. Takes its time.
void PruneThumbnailCache(int maxFiles, int64_t maxBytes);

// Deletes those of chats or notes that are gone. Any text may stand for an address.
void DeleteCachedThumbnails(const std::vector<std::string>& addresses);
// The same for those that the contents show ("data-thumb").
void DeleteThumbnailsOfContents(const std::vector<std::string>& contents);
