// Offers files to the other end that somebody copies on this one. Each set once; not what was there before
// the session, nor what has come from another PC, be it in another program's session.
//
// Lives on the thread of the file channel. The clipboard answers later and elsewhere.
#pragma once

#include <QStringList>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/Clipboard.h"

namespace rcfile {

// Puts files on the clipboard. True when exactly these can be pasted now.
bool WriteClipboardFiles(Clipboard& clipboard, const QStringList& paths);

// Whether these files, written here, are still there, on the clipboard and on the disk.
bool ClipboardHoldsExactly(const Clipboard& clipboard, const QStringList& paths);

class StagingArea;

class ClipboardOfferPump {
public:
    // Runs a call on the pump's thread, or drops it. Asked also when the pump is gone: the clipboard may
    // answer late.
    using Post = std::function<void(std::function<void()> call)>;
    ClipboardOfferPump(Clipboard& clipboard, const StagingArea& staging, Post post);

    // When a session begins: what lies on the clipboard now is not for it.
    void Prime();

    // About once a second. `offer` is asked to send a new set, and again at each tick while it is busy.
    enum class Send { Sent, Busy, Refused };
    void Tick(const std::function<Send(const QStringList& paths)>& offer);

    // For a set that couldn't be sent after all. One that was copied meanwhile comes before it.
    void OfferAgain(const QStringList& paths);

    // Received files were put on the clipboard.
    void NoteWritten(const QStringList& paths, const std::string& streamDigest);

    // Whether the files of this very container are still what the clipboard holds.
    bool IsLastPublished(const std::string& streamDigest) const;

private:
    void Read(std::function<void(const QStringList& paths)> onRead);
    void Check(QStringList paths);

    Clipboard& clipboard_;
    const StagingArea& staging_;  // received files
    const Post post_;
    uint64_t changeCount_ = 0;  // when the clipboard was last looked at
    std::string seen_;          // fingerprint of the files that lay there
    QStringList pending_;       // still to be offered
    std::string publishedDigest_;
    QStringList publishedPaths_;
    const std::shared_ptr<const bool> life_ = std::make_shared<const bool>(true);
};

}  // namespace rcfile
