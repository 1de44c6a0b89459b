#include "messenger/files/CollectionHandler.h"

#include <QFileInfo>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/files/OriginalFiles.h"
#include "messenger/files/ScriptValues.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Clock.h"

namespace {

constexpr int kNotReadable = -1;
constexpr int kNotSignedIn = -2;
constexpr int kNoMember = -4;

struct Collection {
    int errorCode = kNotReadable;
    CollectionPage page = {};
};

int CheckMembership(CChatDB& store, const std::string& channelCode, const std::string& userId) {
    const OwnMembership membership = store.GetOwnMembership(channelCode, userId);
    if (membership == OwnMembership::Unreadable) return kNotReadable;
    const bool isMember = membership == OwnMembership::Member && store.ChannelExists(channelCode);
    return isMember ? 0 : kNoMember;
}

CollectionFilter CollectionFilterOfKind(CollectionKind kind) {
    if (kind == CollectionKind::Link) return CollectionFilter::Links;
    return kind == CollectionKind::Vote ? CollectionFilter::Votes : CollectionFilter::Attachments;
}

Collection ReadCollection(CChatDB& store, const std::string& channelCode, const CollectionRequest& request) {
    const std::string& userId = request.viewer.userId;
    if (const int error = CheckMembership(store, channelCode, userId)) return {.errorCode = error};
    std::optional<std::vector<CollectionRow>> rows{std::in_place};
    if (request.kind) {
        rows = store.QueryCollectionChats(channelCode, userId, CollectionFilterOfKind(*request.kind));
    }
    if (!rows) return {};
    return {.errorCode = 0, .page = BuildCollectionPage(std::move(*rows), request)};
}

bool IsSavedFile(const CollectionItem& item) {
    const QFileInfo file(item.localPath);
    return file.isFile() && (item.fileSize <= 0 || file.size() == item.fileSize);
}

// Without a check, files are where the store says, and thumbnails are asked for.
void ApplyLocalPresence(CollectionPage& page, CollectionKind kind, bool diskCheck) {
    for (CollectionItem& item : page.items) {
        // Once a file has gone, another may have taken its name.
        if (diskCheck && !IsSavedFile(item)) item.localPath.clear();
        if (kind == CollectionKind::File) {
            if (!item.localPath.isEmpty()) item.json["localPath"] = item.localPath.toStdString();
        } else if (diskCheck && IsServerMediaPath(item.thumbnail, MediaKind::Thumbnail) &&
                   IsThumbnailCached(item.thumbnail)) {
            item.json["localThumbPath"] = GetThumbnailUrl(item.thumbnail).toStdString();
        }
    }
}

void RegisterPhotos(CollectionPage& page, const QString& downloadFolder) {
    for (CollectionItem& item : page.items) {
        const QString address =
            OriginalFiles::Instance().RegisterOriginalFile(item.localPath, downloadFolder);
        if (!address.isEmpty()) item.json["localPath"] = address.toStdString();
    }
}

Json::Value BuildCollectionReply(const CollectionPage& page, const Json::Value& request) {
    Json::Value reply = SuccessAnswer();
    if (request.isMember("kind")) reply["kind"] = request["kind"];
    reply["page"] = JsonNumberOrNull(page.page);
    reply["pageSize"] = NormalizedJsonNumber(page.pageSize);
    reply["total"] = page.total;
    reply["localComplete"] = true;
    reply["items"] = Json::arrayValue;
    for (const CollectionItem& item : page.items) reply["items"].append(item.json);
    return reply;
}

}  // namespace

void CCollectionHandler::OnReset() {
    OriginalFiles::Instance().ClearOriginalFileRegistry();
}

void CCollectionHandler::OnChatCollection(const JsRequestContext& context, const Json::Value& request) {
    const std::string userId = GetOwnUserId().toStdString();
    if (userId.empty()) return Refuse(context, kNotSignedIn, "not logged in");
    const std::string channelCode = JsonGetString(request, "channelCode");
    const CollectionRequest wanted = {.kind = CollectionKindFromJson(JsonGetMember(request, "kind")),
                                      .page = JsonGetMember(request, "page"),
                                      .pageSize = JsonGetMember(request, "pageSize"),
                                      .viewer = {userId, ServerNowMs()}};
    const auto answer = [=, this, askedAt = TickMs()](const CollectionPage& page) {
        DebugLog(QString("[Collect] chat.collection kind=%1 page=%2 total=%3 items=%4 %5ms")
                     .arg(JsonGetCString(request, "kind"))
                     .arg(page.page)
                     .arg(page.total)
                     .arg(page.items.size())
                     .arg(TickMs() - askedAt));
        Answer(context, BuildCollectionReply(page, request));
    };
    AskStore<CChatDB>(
        GetSession(), [=](CChatDB& store) { return ReadCollection(store, channelCode, wanted); },
        [=, this](Collection found) {
            if (found.errorCode) {
                DebugLog(QString("[Collect] chat.collection 거절 errorCode=%1 (ch=%2)")
                             .arg(found.errorCode)
                             .arg(QString::fromStdString(channelCode)));
                return Answer(context, ErrorAnswer(found.errorCode));
            }
            const bool hasFiles = wanted.kind == CollectionKind::Photo || wanted.kind == CollectionKind::File;
            hasFiles ? FindFiles(std::move(found.page), *wanted.kind, answer) : answer(found.page);
        });
}

// They may lie on a drive that is far away.
void CCollectionHandler::FindFiles(CollectionPage page, CollectionKind kind,
                                   const std::function<void(const CollectionPage&)>& onFound) {
    struct Found {
        CollectionPage page;
        QString downloadFolder;
    };
    auto look = [=, page = std::move(page), diskCheck = AppSettings::Get().IsCollectDiskCheckEnabled(),
                 companyCode = people_.GetCompanyCode(GetOwnUserId())]() mutable -> Found {
        ApplyLocalPresence(page, kind, diskCheck);
        return {std::move(page), GetDownloadFolder(companyCode)};
    };
    RunDetachedWithReply(GetSession(), std::move(look), [=](Found found) {
        if (kind == CollectionKind::Photo) RegisterPhotos(found.page, found.downloadFolder);
        onFound(found.page);
    });
}

void CCollectionHandler::OnChatCollectionFetchOlder(const JsRequestContext& context,
                                                    const Json::Value& request) {
    const std::string userId = GetOwnUserId().toStdString();
    if (userId.empty()) return Refuse(context, kNotSignedIn, "not logged in");
    const std::string channelCode = JsonGetString(request, "channelCode");
    AskStore<CChatDB>(
        GetSession(),
        [=](CChatDB& store) -> Collection {
            return {.errorCode = CheckMembership(store, channelCode, userId)};
        },
        [=, this](const Collection& found) {
            Json::Value answer = ErrorAnswer(found.errorCode);
            if (!found.errorCode) {
                answer["added"] = 0;
                answer["localComplete"] = true;
            }
            Answer(context, answer);
        });
}
