#include "remote/runner/files/ClipboardOfferPump.h"

#include <QFileInfo>
#include <algorithm>

#include "remote/runner/files/Digest.h"
#include "remote/runner/files/FileSet.h"
#include "remote/runner/files/StagingArea.h"

namespace rcfile {

namespace {

// Empty when they can't be sent.
std::string GetFingerprint(const QStringList& paths) {
    const CollectedEntries collected = CollectEntries(paths);
    return collected.fault == CollectFault::None ? FileSetFingerprint(collected.manifest) : std::string();
}

}  // namespace

bool WriteClipboardFiles(Clipboard& clipboard, const QStringList& paths) {
    return !paths.isEmpty() && clipboard.WriteFiles(paths) && ClipboardHoldsExactly(clipboard, paths);
}

bool ClipboardHoldsExactly(const Clipboard& clipboard, const QStringList& paths) {
    return clipboard.HoldsFiles(paths) &&
           std::ranges::all_of(paths, [](const QString& path) { return QFileInfo::exists(path); });
}

ClipboardOfferPump::ClipboardOfferPump(Clipboard& clipboard, const StagingArea& staging, Post post)
    : clipboard_(clipboard), staging_(staging), post_(std::move(post)) {}

void ClipboardOfferPump::Prime() {
    seen_.clear();
    pending_.clear();
    publishedDigest_.clear();
    Read([this](const QStringList& paths) { seen_ = GetFingerprint(paths); });
}

void ClipboardOfferPump::Tick(const std::function<Send(const QStringList& paths)>& offer) {
    if (clipboard_.GetChangeCount() != changeCount_) {
        Read([this](const QStringList& paths) { Check(paths); });
    }
    if (!pending_.isEmpty() && offer(QStringList(pending_)) != Send::Busy) pending_.clear();
}

// What is read while the clipboard changes again may be the old or the new: the next tick reads once more.
void ClipboardOfferPump::Read(std::function<void(const QStringList& paths)> onRead) {
    changeCount_ = clipboard_.GetChangeCount();
    clipboard_.ReadFiles([this, post = post_, life = std::weak_ptr(life_), readAt = changeCount_,
                          onRead = std::move(onRead)](const QStringList& paths) {
        post([=, this] {
            if (!life.expired() && readAt == changeCount_ && readAt == clipboard_.GetChangeCount())
                onRead(paths);
        });
    });
}

void ClipboardOfferPump::Check(QStringList paths) {
    erase_if(paths, [this](const QString& path) { return staging_.Holds(path); });
    if (paths.isEmpty()) {
        seen_.clear();
        pending_.clear();
        return;
    }
    const std::string fingerprint = GetFingerprint(paths);
    if (fingerprint.empty() || fingerprint == seen_) return;
    seen_ = fingerprint;
    pending_ = paths;
}

void ClipboardOfferPump::OfferAgain(const QStringList& paths) {
    if (pending_.isEmpty()) pending_ = paths;
}

void ClipboardOfferPump::NoteWritten(const QStringList& paths, const std::string& streamDigest) {
    pending_.clear();
    publishedDigest_ = streamDigest;
    publishedPaths_ = paths;
}

bool ClipboardOfferPump::IsLastPublished(const std::string& streamDigest) const {
    return DigestsEqual(streamDigest, publishedDigest_) && ClipboardHoldsExactly(clipboard_, publishedPaths_);
}

}  // namespace rcfile
