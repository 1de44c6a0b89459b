// What the pages show beside each room's name: its last chat and the number of those that wait to be read.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbReply.h"

namespace {

// Counts anew, and keeps the counts: a read mark that comes later finds them stored.
Json::Value CountUnreadChats(const std::string& ownUserId) {
    Json::Value answer;
    answer["errorCode"] = 0;
    answer["channels"] = Json::arrayValue;
    answer["offsets"] = Json::arrayValue;
    CChatDB* store = DBMgr::GetInstance().GetChatDB();
    if (!store) return answer;
    answer["channels"] = store->GetChannelSummariesJson(ownUserId);
    for (const auto& [channelCode, offsets] : store->GetAllChannelOffsets()) {
        for (const auto& [userId, date] : offsets) {
            Json::Value& offset = answer["offsets"].append(Json::objectValue);
            offset["channelCode"] = channelCode;
            offset["userId"] = userId;
            offset["offsetDate"] = Json::Int64(date);
        }
    }
    store->RunInTransaction([&] {
        for (const Json::Value& room : answer["channels"]) {
            store->SetUnreadCount(JsonGetString(room, "channelCode"), JsonGetInt(room, "unreadCount"));
        }
        return true;
    });
    return answer;
}

}  // namespace

void CChannelSyncHandler::getChannelSummaries(const JsRequestContext& context, const Json::Value&) {
    PostDbJobWithReply(
        session_->GetTarget(), DBQueue::Lane::Chat,
        [userId = GetOwnUserId().toStdString()] { return CountUnreadChats(userId); },
        [this, context](const Json::Value& answer) {
            bridge_->ResolveCtx(context, "_getChannelSummariesResolve", answer);
            for (const Json::Value& room : answer["channels"]) {
                const QString channelCode = JsonGetCString(room, "channelCode");
                if (!channelCache_.Find(channelCode)) continue;
                Json::Value change;
                change["unreadCount"] = JsonGetInt(room, "unreadCount");
                channelCache_.Merge(channelCode, change);
            }
        });
}
