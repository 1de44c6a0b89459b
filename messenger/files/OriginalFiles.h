// The pictures on this machine that pages may show without ever learning a path: full-size photos in the
// download folder, and the collection's thumbnails (CollectionThumbnails.h). They have a host of their own
// among the local pages', which answers pictures only: whatever else a page wants with these addresses, it
// gets nothing.
//
// One for the process. UI thread, but for the disk, which may be far away.
#pragma once

#include <QByteArray>
#include <QIODevice>
#include <QString>
#include <QUrl>
#include <functional>
#include <map>
#include <memory>

#include "platform/UiThread.h"

class OriginalFiles {
public:
    static constexpr char kHost[] = "originals";

    static OriginalFiles& Instance();

    // The address at which pages can load the photo for as long as it lies in this folder. Empty when it
    // doesn't, and for what isn't a picture. The same photo keeps its address.
    QString RegisterOriginalFile(const QString& path, const QString& folder);

    // From here on nobody gets any of them.
    void ClearOriginalFileRegistry();

    // Answers a request to the host, now or later: with a picture, or with none. Whoever lets go of the
    // function without calling it has none, either.
    using Answer = std::function<void(const QByteArray& type, std::unique_ptr<QIODevice> picture)>;
    void OnOriginalFileRequest(const QUrl& address, const Answer& answer) const;

private:
    struct Entry {
        QString path;
        QString folder;
    };
    void AnswerWithFile(const Entry& entry, const Answer& answer) const;

    std::map<QUrl, Entry> entries_;
    std::map<QString, QUrl> addresses_;  // by path
    std::unique_ptr<UiAnchor> session_ = std::make_unique<UiAnchor>();
};
