// What the pages show beside each room's name: its last chat and the number of those that wait to be read.

#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

struct Summaries {
    Json::Value channels = Json::arrayValue;
    std::string answer = R"({"errorCode":0,"offsets":[])";  // all that comes before the channels
};

// Counts anew, and keeps the counts: a read mark that comes later finds them stored.
Summaries CountUnreadChats(CChatDB& store, const std::string& ownUserId) {
    const Summaries summaries = {store.GetChannelSummariesJson(ownUserId),
                                 R"({"errorCode":0,"offsets":)" + store.GetAllOffsetsJson()};
    WriteRepeatably(store, [&] {
        for (const Json::Value& room : summaries.channels) {
            store.SetUnreadCount(JsonGetString(room, "channelCode"), JsonGetInt(room, "unreadCount"));
        }
    });
    return summaries;
}

}  // namespace

void CRoomHandler::getChannelSummaries(const JsRequestContext& context, const Json::Value&) {
    AskStore<CChatDB>(
        GetSession(),
        [userId = GetOwnUserId().toStdString()](CChatDB& store) { return CountUnreadChats(store, userId); },
        [this, context, revision = channelCache_.GetRevision()](Summaries summaries) {
            for (Json::Value& room : summaries.channels) TakeUnreadCount(room, revision);
            summaries.answer += R"(,"channels":)" + JsonToUtf8(summaries.channels) + "}";
            bridge_->ResolveRaw(context, summaries.answer);
        });
}

void CRoomHandler::TakeUnreadCount(Json::Value& room, int revision) {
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
