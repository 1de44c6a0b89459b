// Rooms that aren't known here, or not whole: fetched from the server one by one.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

void StoreRestoredRoom(CChatDB& store, const Json::Value& channel,
                       CChannelSyncHandler::StoredMembers stored) {
    Json::Value rooms;
    rooms.append(channel);
    store.UpsertChannelJson(rooms);

    const std::string channelCode = JsonGetString(channel, "channelCode");
    const Json::Value& list = JsonGetMember(channel, "channelMemberList");
    for (const Json::Value& member : list.isArray() ? list : JsonGetMember(channel, "members")) {
        const std::string userId = JsonGetString(member, "userId");
        if (userId.empty()) continue;
        const int64_t registDate = JsonGetInt64(member, "registDate");
        store.AddMemberIfAbsent(channelCode, userId, registDate);
        const bool isIn = stored == CChannelSyncHandler::StoredMembers::AreIn || registDate == 0;
        if (isIn) store.AddMember(channelCode, userId, 0);
    }
}

// Chats that are stored may have been edited or deleted since these events came.
Json::Value SelectEventsOfAbsentChats(CChatDB& store, const std::string& channelCode,
                                      const Json::Value& events) {
    Json::Value selected = Json::arrayValue;
    for (const Json::Value& event : events) {
        const std::string chatCode = JsonGetString(JsonGetMember(event, "chat"), "chatCode");
        if (store.GetChatSendDate(channelCode, chatCode) == 0) selected.append(event);
    }
    return selected;
}

}  // namespace

void CChannelSyncHandler::RestoreChannelFromServer(const QString& channelCode, Done done) {
    FetchRoom(channelCode, StoredMembers::AreIn, [done](const Json::Value& room) { done(!room.isNull()); });
}

void CChannelSyncHandler::FetchRoom(const QString& channelCode, StoredMembers stored,
                                    std::function<void(const Json::Value& room)> then) {
    if (channelCode.isEmpty()) return then({});
    router_->SendRaw(
        KelCommand::GetChannelInfo, BuildGetChannelInfoRequest(GetOwnUserId(), channelCode),
        [=, this, session = GetSession()](const Json::Value& answer) {
            const Json::Value channel = ReadChannelInfo(answer);
            const bool isThisRoom = JsonGetCString(channel, "channelCode") == channelCode;
            if (!session.IsAlive() || !IsErrorCodeZero(answer) || !isThisRoom) return then({});
            channelCache_.Merge(channelCode, channel);
            CountAsListed(channelCode.toStdString());
            // The answer may leave out who made the room.
            Json::Value room = channel;
            room["masterUserId"] = JsonGetMember(*channelCache_.Find(channelCode), "masterUserId");
            PostStoreJob<CChatDB>([=](CChatDB& store) { StoreRestoredRoom(store, room, stored); });
            then(channel);
        },
        [then](int, const QString&) { then({}); });
}

void CChannelSyncHandler::OnRoomNotFetched() {
    if (!syncsTheOrdinaryWay_) return;
    if (channelRun_ || chatRun_) {
        asksOnceMore_ = true;
    } else {
        RepeatLater();
    }
}

void CChannelSyncHandler::RestoreMissingRoom(const std::string& channelCode, const Json::Value& events) {
    const QString code = QString::fromStdString(channelCode);
    DebugLog("[ChanRestore] sync: 채널/멤버 행 없음 → GetChannelInfo ch=" + code);
    RestoreChannelFromServer(code, [this, channelCode, code, events](bool ok) {
        if (!ok) {
            DebugLog("[ChanRestore] sync: 복원 실패 ch=" + code + " — 이번 배치 메시지는 다음 sync 대기");
            return OnRoomNotFetched();
        }
        PostStoreJob<CChatDB>([channelCode, events, userId = GetOwnUserId().toStdString()](CChatDB& store) {
            store.ApplyChatEvents(SelectEventsOfAbsentChats(store, channelCode, events), userId);
            store.RecomputeAllLastChats();
        });
        AfterStoreJobs<CChatDB>(GetSession(), [this, channelCode, code, count = events.size()] {
            AnnounceRoom(channelCode);
            DebugLog(QString("[ChanRestore] sync: 복원 OK → 배치 %1건 재처리 → MakeChannelEvent push ch=%2")
                         .arg(count)
                         .arg(code));
        });
    });
}
