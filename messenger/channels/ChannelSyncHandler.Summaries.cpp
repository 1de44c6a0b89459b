// What the pages show beside each room's name: its last chat and the number of those that wait to be read.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// Counts anew, and keeps the counts: a read mark that comes later finds them stored.
Json::Value CountUnreadChats(CChatDB& store, const std::string& ownUserId) {
    Json::Value answer = SuccessAnswer();
    answer["channels"] = store.GetChannelSummariesJson(ownUserId);
    answer["offsets"] = Json::arrayValue;
    for (const auto& [channelCode, offsets] : store.GetAllChannelOffsets()) {
        for (const auto& [userId, date] : offsets) {
            Json::Value& offset = answer["offsets"].append(Json::objectValue);
            offset["channelCode"] = channelCode;
            offset["userId"] = userId;
            offset["offsetDate"] = Json::Int64(date);
        }
    }
    store.RunInTransaction([&] {
        for (const Json::Value& room : answer["channels"]) {
            store.SetUnreadCount(JsonGetString(room, "channelCode"), JsonGetInt(room, "unreadCount"));
        }
        return true;
    });
    return answer;
}

}  // namespace

void CChannelSyncHandler::getChannelSummaries(const JsRequestContext& context, const Json::Value&) {
    AskStore<CChatDB>(
        GetSession(),
        [userId = GetOwnUserId().toStdString()](CChatDB& store) { return CountUnreadChats(store, userId); },
        [this, context, revision = channelCache_.GetRevision()](Json::Value answer) {
            for (Json::Value& room : answer["channels"]) TakeUnreadCount(room, revision);
            Answer(context, answer);
        });
}

void CChannelSyncHandler::TakeUnreadCount(Json::Value& room, int revision) {
    const QString channelCode = JsonGetCString(room, "channelCode");
    const Json::Value* known = channelCache_.Find(channelCode);
    if (!known) return;
    if (channelCache_.HasChangedSince(revision, channelCode, "unreadCount")) {
        room["unreadCount"] = JsonGetInt(*known, "unreadCount");
        return;
    }
    const int unreadCount = JsonGetInt(room, "unreadCount");
    if (unreadCount == JsonGetInt(*known, "unreadCount", -1)) return;
    // Not a change of now: another job may have counted later, and its answer comes next.
    Json::Value counted;
    counted.append(*known)["unreadCount"] = unreadCount;
    channelCache_.LoadFromArray(std::move(counted), revision);
}
