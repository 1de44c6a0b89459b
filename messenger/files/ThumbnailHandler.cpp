#include "messenger/files/ThumbnailHandler.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/files/CollectionThumbnails.h"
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

void CThumbnailHandler::OnReset() {
    for (const auto& [address, request] : std::exchange(requests_, {})) transfers_.Cancel(request);
    queue_.clear();
    waiters_.clear();
    CollectionThumbnails::Instance().ClearCollectionThumbnails();
}

void CThumbnailHandler::getThumbnail(const JsRequestContext& context, const Json::Value& request) {
    if (!std::exchange(isCachePruned_, true)) {
        StartDetachedJobThread([] { PruneThumbnailCache(kMaxCachedThumbnails, kMaxCachedBytes); });
    }
    const QString address = JsonGetCString(request, "thumbnail");
    if (!IsServerMediaPath(address, MediaKind::Thumbnail)) return Answer(context, ErrorAnswer(kUnfitPath));

    std::vector<JsRequestContext>& waiting = waiters_[address];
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
            queue_.push_back(address);
            RequestThumbnails();
        });
}

void CThumbnailHandler::RequestThumbnails() {
    while (!queue_.empty() && requests_.size() < kThumbnailsAtOnce) {
        const QString address = queue_.front();
        queue_.pop_front();
        std::optional<HttpRequest> request = transfers_.MakeRequest("GET", address);
        if (!request) {
            AnswerThumbnail(address, ThumbnailFrom::Nowhere);
            continue;
        }
        request->limits.silence = kLongestSilence;
        const auto make = [request = *request] { return request; };
        requests_[address] = transfers_.Send(make, InSession([=, this](const HttpAnswer& answer) {
                                                 requests_.erase(address);
                                                 RequestThumbnails();
                                                 SaveThumbnail(address, answer);
                                             }));
    }
}

void CThumbnailHandler::SaveThumbnail(const QString& address, const HttpAnswer& answer) {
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
bool CThumbnailHandler::IsForCollectionAlone(const QString& address) const {
    return std::ranges::all_of(waiters_.at(address), [this](const JsRequestContext& context) {
        return bridge_->GetPopups().FindWindowType(context.sourceWindow) == PopupWindowType::Collect;
    });
}

void CThumbnailHandler::AnswerThumbnail(const QString& address, ThumbnailFrom source) {
    Json::Value answer = ErrorAnswer(kNotFetched);
    if (source != ThumbnailFrom::Nowhere) {
        answer = SuccessAnswer();
        answer["cached"] = source == ThumbnailFrom::Cache;
        const QString url = source == ThumbnailFrom::Memory
                                ? CollectionThumbnails::Instance().LookupCollectionThumbnail(address)
                                : GetThumbnailUrl(address);
        answer["src"] = url.toStdString();
    }
    const auto waiting = waiters_.extract(address);
    for (const JsRequestContext& context : waiting.mapped()) Answer(context, answer);
}
