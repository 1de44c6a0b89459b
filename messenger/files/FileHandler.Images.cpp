#include <algorithm>
#include <chrono>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/files/CollectionThumbnails.h"
#include "messenger/files/FileHandler.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/DbReply.h"

namespace {

constexpr int kMaxCachedThumbnails = 5000;
constexpr int64_t kMaxCachedBytes = 200 * 1024 * 1024;

// Each more needs a connection of its own first, which takes longer than to wait for one of these.
constexpr size_t kThumbnailsAtOnce = 4;

// One that never comes holds up all that wait behind it.
constexpr std::chrono::seconds kLongestSilence{10};

// Sixty threads for sixty small files would take longer than the files.
constexpr auto kLane = DBQueue::Lane::General;

constexpr int kUnfitPath = -1;
constexpr int kNotFetched = -2;

// A proxy's page and the server's own errors can come with the status of a success.
bool IsPicture(const HttpAnswer& answer) {
    const std::string_view type = answer.GetHeader("Content-Type");
    return IsSuccess(answer) && !answer.body.empty() && !type.starts_with("text/") &&
           !type.starts_with("application/json");
}

}  // namespace

void CFileHandler::getThumbnail(const JsRequestContext& context, const Json::Value& request) {
    if (!std::exchange(isCachePruned_, true)) {
        StartDetachedJobThread([] { PruneThumbnailCache(kMaxCachedThumbnails, kMaxCachedBytes); });
    }
    const QString address = JsonGetCString(request, "thumbnail");
    if (!IsServerMediaPath(address, MediaKind::Thumbnail)) return Answer(context, ErrorAnswer(kUnfitPath));

    std::vector<JsRequestContext>& waiting = thumbnailWaiters_[address];
    waiting.push_back(context);
    if (waiting.size() > 1) return;
    PostDbJobWithReply(
        GetSession(), kLane, [=] { return IsThumbnailCached(address); },
        [=, this](bool isCached) {
            if (isCached) return AnswerThumbnail(address, ThumbnailFrom::Cache);
            const bool isInMemory =
                !CollectionThumbnails::Instance().LookupCollectionThumbnail(address).isEmpty();
            if (isInMemory && IsForCollectionAlone(address))
                return AnswerThumbnail(address, ThumbnailFrom::Memory);
            thumbnailQueue_.push_back(address);
            RequestThumbnails();
        });
}

void CFileHandler::RequestThumbnails() {
    while (!thumbnailQueue_.empty() && thumbnailRequests_.size() < kThumbnailsAtOnce) {
        const QString address = thumbnailQueue_.front();
        thumbnailQueue_.pop_front();
        if (httpClient_.GetOrigin().empty()) {
            AnswerThumbnail(address, ThumbnailFrom::Nowhere);
            continue;
        }
        const auto make = [=, this] {
            HttpRequest request = transfers_.MakeRequest("GET", address).value_or(HttpRequest());
            request.limits.silence = kLongestSilence;
            return request;
        };
        thumbnailRequests_[address] = transfers_.Send(make, InSession([=, this](const HttpAnswer& answer) {
                                                          thumbnailRequests_.erase(address);
                                                          RequestThumbnails();
                                                          SaveThumbnail(address, answer);
                                                      }));
    }
}

void CFileHandler::SaveThumbnail(const QString& address, const HttpAnswer& answer) {
    if (!IsPicture(answer)) return AnswerThumbnail(address, ThumbnailFrom::Nowhere);
    if (IsForCollectionAlone(address)) {
        CollectionThumbnails::Instance().StoreCollectionThumbnail(address,
                                                                  QByteArray::fromStdString(answer.body));
        return AnswerThumbnail(address, ThumbnailFrom::Memory);
    }
    PostDbJobWithReply(
        GetSession(), kLane, [=, picture = answer.body] { return CacheThumbnail(picture, address); },
        [=, this](bool isSaved) {
            AnswerThumbnail(address, isSaved ? ThumbnailFrom::Server : ThumbnailFrom::Nowhere);
        });
}

// The collection's window shows hundreds at a time, which stay in memory.
bool CFileHandler::IsForCollectionAlone(const QString& address) const {
    return std::ranges::all_of(thumbnailWaiters_.at(address), [this](const JsRequestContext& context) {
        return bridge_->GetPopups().FindWindowType(context.sourceWindow) == PopupWindowType::Collect;
    });
}

void CFileHandler::AnswerThumbnail(const QString& address, ThumbnailFrom source) {
    Json::Value answer = ErrorAnswer(kNotFetched);
    if (source != ThumbnailFrom::Nowhere) {
        answer = SuccessAnswer();
        answer["cached"] = source == ThumbnailFrom::Cache;
        const QString url = source == ThumbnailFrom::Memory
                                ? CollectionThumbnails::Instance().LookupCollectionThumbnail(address)
                                : GetThumbnailUrl(address);
        answer["src"] = url.toStdString();
    }
    const auto waiting = thumbnailWaiters_.extract(address);
    for (const JsRequestContext& context : waiting.mapped()) Answer(context, answer);
}
