// The small pictures that the collection's window has fetched. People scroll through hundreds of them, so
// they stay in memory and out of the cache on the disk. With the setting collectThumbDiskSave they get there
// after all, but one by one, at a pace that nobody notices.
//
// One for the process; CThumbnailHandler fills and clears it. UI thread.
#pragma once

#include <QByteArray>
#include <QIODevice>
#include <QString>
#include <QUrl>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>

#include "platform/Timer.h"
#include "platform/UiThread.h"

class CollectionThumbnails {
public:
    static CollectionThumbnails& Instance();

    // The picture that the server has at this address. Returns where pages can load it. The oldest make room.
    QString StoreCollectionThumbnail(const QString& address, const QByteArray& picture);

    // Where pages can load it; empty when it isn't here.
    QString LookupCollectionThumbnail(const QString& address) const;

    void ClearCollectionThumbnails();

    // ---- For the host that answers the pages (OriginalFiles.h)

    // Empty when the page wants something else.
    static QString ParseName(const QUrl& address);
    std::unique_ptr<QIODevice> Open(const QString& name) const;  // none when it isn't here

private:
    struct Entry {
        QString address;
        QByteArray picture;
    };
    void Erase(const QString& name);
    void SaveNext();
    void EndSaving();

    std::map<QString, Entry> entries_;  // by their names, which are those of the cache's files
    std::deque<QString> names_;         // the oldest first, without the one that is being saved
    int64_t totalBytes_ = 0;

    Timer saveTimer_{[this] { SaveNext(); }};
    bool isSaving_ = false;
    struct Counts {
        int saved = 0;
        int skipped = 0;
        int discarded = 0;
    } counts_;
    std::unique_ptr<UiAnchor> session_ = std::make_unique<UiAnchor>();
};
