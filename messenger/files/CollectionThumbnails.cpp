#include "messenger/files/CollectionThumbnails.h"

#include <QBuffer>
#include <chrono>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/files/OriginalFiles.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/DbReply.h"

namespace {

constexpr size_t kMostThumbnails = 600;
constexpr int64_t kMostBytes = 64 * 1024 * 1024;
constexpr std::chrono::milliseconds kSavePause(500);
constexpr char kFolder[] = "t/";

QString GetUrl(const QString& name) {
    return MakeLocalUrl(OriginalFiles::kHost, kFolder + name);
}

}  // namespace

CollectionThumbnails& CollectionThumbnails::Instance() {
    static CollectionThumbnails thumbnails;
    return thumbnails;
}

QString CollectionThumbnails::StoreCollectionThumbnail(const QString& address, const QByteArray& picture) {
    const QString name = GetThumbnailCacheFileName(address);
    if (entries_.contains(name)) return GetUrl(name);
    while (!names_.empty() &&
           (entries_.size() >= kMostThumbnails || totalBytes_ + picture.size() > kMostBytes)) {
        Erase(names_.front());
        names_.pop_front();
        ++counts_.discarded;
    }
    entries_[name] = {address, picture};
    names_.push_back(name);
    totalBytes_ += picture.size();
    const bool isKept = AppSettings::Get().IsCollectThumbDiskSaveEnabled();
    if (isKept && !isSaving_ && !saveTimer_.IsActive()) saveTimer_.StartOnce(kSavePause);
    return GetUrl(name);
}

void CollectionThumbnails::Erase(const QString& name) {
    totalBytes_ -= entries_[name].picture.size();
    entries_.erase(name);
}

QString CollectionThumbnails::LookupCollectionThumbnail(const QString& address) const {
    const QString name = GetThumbnailCacheFileName(address);
    return entries_.contains(name) ? GetUrl(name) : QString();
}

void CollectionThumbnails::ClearCollectionThumbnails() {
    session_ = std::make_unique<UiAnchor>();
    saveTimer_.Stop();
    isSaving_ = false;
    entries_.clear();
    names_.clear();
    totalBytes_ = 0;
    counts_ = {};
}

QString CollectionThumbnails::ParseName(const QUrl& address) {
    const QString path = address.path().mid(1);
    return path.startsWith(kFolder) ? path.sliced(qstrlen(kFolder)) : QString();
}

std::unique_ptr<QIODevice> CollectionThumbnails::Open(const QString& name) const {
    const auto entry = entries_.find(name);
    if (entry == entries_.end()) return {};
    auto picture = std::make_unique<QBuffer>();
    picture->setData(entry->second.picture);
    picture->open(QIODevice::ReadOnly);
    return picture;
}

// What is in the cache needn't stay in memory.
void CollectionThumbnails::SaveNext() {
    const QString name = names_.front();
    names_.pop_front();
    isSaving_ = true;
    const auto save = [entry = entries_[name]] {
        return !IsThumbnailCached(entry.address) &&
               CacheThumbnail(entry.picture.toStdString(), entry.address);
    };
    PostDbJobWithReply(session_->GetTarget(), DBQueue::Lane::General, save, [=, this](bool isSaved) {
        isSaving_ = false;
        ++(isSaved ? counts_.saved : counts_.skipped);
        Erase(name);
        names_.empty() ? EndSaving() : saveTimer_.StartOnce(kSavePause);
    });
}

void CollectionThumbnails::EndSaving() {
    DebugLog(QString("[Thumb] 모아보기 썸네일 느린 저장 끝 — 저장 %1개, 건너뜀 %2개, 버림 %3개 (저장 사이 "
                     "간격 %4ms 이상)")
                 .arg(counts_.saved)
                 .arg(counts_.skipped)
                 .arg(counts_.discarded)
                 .arg(kSavePause.count()));
    counts_ = {};
}
