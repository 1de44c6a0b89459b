#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/store/StoreJson.h"

namespace {

QString RoomOf(const Json::Value& chat) {
    return JsonGetCString(chat, "channelCode");
}

bool HasCodes(const Json::Value& chat) {
    return !JsonGetString(chat, "channelCode").empty() && !JsonGetString(chat, "chatCode").empty();
}

// ---- For the lane. Each stores what it can: what it can't comes again with the next synchronisation.

void StorePush(CChatDB& store, const char* name, const Json::Value& body, const std::string& userId) {
    RoomChangeSet changes;
    store.ApplyRoomPush(name, body, userId, changes);
}

void StoreChatAgain(CChatDB& store, const Json::Value& chat, const std::string& userId) {
    const std::string channelCode = JsonGetString(chat, "channelCode");
    if (store.GetChatSendDate(channelCode, JsonGetString(chat, "chatCode")) == 0) {
        StorePush(store, "SendChatEvent", chat, userId);
    } else {
        store.RefreshLastChat(channelCode);
    }
}

void StoreEdit(CChatDB& store, const Json::Value& chat) {
    const std::string channelCode = JsonGetString(chat, "channelCode");
    const std::string chatCode = JsonGetString(chat, "chatCode");
    store.EditChatContents(channelCode, chatCode, chat);
    if (store.IsNewestChat(channelCode, chatCode)) store.RefreshLastChat(channelCode);
}

// Without waiting for the disk: a large room tells of a thousand readers at once.
template <typename Write>
void PostRepeatableJob(Write write) {
    PostDbJob(CChatDB::kLane, [write = std::move(write)] {
        CChatDB* store = DBMgr::GetInstance().Get<CChatDB>();
        if (store) WriteRepeatably(*store, [&] { write(*store); });
    });
}

}  // namespace

bool CChatHandler::OnPush(int commandCode, const Json::Value& body) {
    switch (commandCode) {
        case KelPush::SendChatEvent:
            if (HasCodes(body)) OnSendChatPush(body);
            return true;
        case KelPush::ModChatEvent:
            channels_.OnChatChanged();
            if (HasCodes(body)) OnModChatPush(body);
            return true;
        case KelPush::DeleteChatEvent:
        case KelPush::ReactionChatEvent:
        case KelPush::VoteEvent:
        case KelPush::CloseVoteEvent:
            channels_.OnChatChanged();
            [[fallthrough]];
        case KelPush::ReadChatEvent:
            PostRepeatableJob([name = GetPushEventName(static_cast<uint16_t>(commandCode)), body,
                               userId = GetOwnUserId().toStdString()](CChatDB& store) {
                StorePush(store, name, body, userId);
            });
            if (commandCode == KelPush::DeleteChatEvent) bridge_->RescheduleBurnDeadline();
            return true;
        default:
            return false;
    }
}

void CChatHandler::OnSendChatPush(const Json::Value& chat) {
    const std::string channelCode = JsonGetString(chat, "channelCode");
    DebugLog(QString::fromStdString("[EmptyDM] push SendChatEvent ch=" + channelCode +
                                    " chat=" + JsonGetString(chat, "chatCode") +
                                    " sender=" + JsonGetString(chat, "sendUserId")));
    if (!JsonGetString(chat, "sendUserId").empty()) AddSelfToDirectRoom(channelCode);
    EmitFirstChatOfEmptyDm(channelCode);
    UpdateRoomLastChat(chat);
    CheckRoomOfChat(chat);
}

void CChatHandler::CheckRoomOfChat(const Json::Value& chat) {
    // On the lane, where a room that has come just before is stored by now.
    AskStore<CChatDB>(
        GetSession(),
        [chat, userId = GetOwnUserId().toStdString()](CChatDB& store) {
            return !store.CanApplySendChat(chat, userId);
        },
        [this, chat](bool isRoomMissing) {
            if (isRoomMissing) RestoreRoomOfChat(chat);
        });
}

void CChatHandler::RestoreRoomOfChat(const Json::Value& chat) {
    DebugLog("[ChanRestore] push: 본인 멤버 행 없음 → GetChannelInfo ch=" + RoomOf(chat));
    channels_.FetchRoom(RoomOf(chat), CChannelSyncHandler::StoredMembers::StayAsTheyAre,
                        [this, chat](const Json::Value& room) {
                            if (room.isNull()) return channels_.OnRoomNotFetched();
                            // Now there is a room whose last chat it is.
                            UpdateRoomLastChat(chat, Storing::Again);
                            DebugLog("[ChanRestore] push: 복원 OK → 메시지 재저장 큐잉 ch=" + RoomOf(chat));
                            bridge_->EmitKelPush("MakeChannelEvent", room);
                        });
}

void CChatHandler::OnModChatPush(const Json::Value& chat) {
    PostRepeatableJob([chat](CChatDB& store) { StoreEdit(store, chat); });
    if (IsBurnChat(ChatTypeFromJson(chat))) return bridge_->RescheduleBurnDeadline();

    const Json::Value* channel = channelCache_.Find(RoomOf(chat));
    const int64_t sendDate = JsonGetInt64(chat, "sendDate");
    if (!channel || !JsonHasNonNull(chat, "contents") || sendDate <= 0) return;
    if (sendDate != JsonGetInt64(*channel, "lastChatDate")) return;
    Json::Value change;
    change["lastChatContents"] = chat["contents"];
    channelCache_.Merge(RoomOf(chat), change);
}

void CChatHandler::AddSelfToDirectRoom(const std::string& channelCode) {
    const QString code = QString::fromStdString(channelCode);
    const Json::Value* channel = channelCache_.Find(code);
    if (channel && IsDirectRoom(*channel)) channelCache_.AddMembers(code, {GetOwnUserId().toStdString()});
}

// Pages don't list a direct room in which nobody has written yet.
void CChatHandler::EmitFirstChatOfEmptyDm(const std::string& channelCode) {
    const QString code = QString::fromStdString(channelCode);
    const Json::Value* room = channelCache_.Find(code);
    if (!room) {
        return DebugLog("[EmptyDM] notify skip: 캐시에 채널 없음 ch=" + code + " → MakeChannelEvent 미발행");
    }
    if (!IsDirectRoom(*room)) return;
    CChatDB* store = DBMgr::GetInstance().Get<CChatDB>();
    if (!store) return DebugLog("[EmptyDM] notify skip: chatDB null ch=" + code);
    if (store->RoomHasChats(channelCode)) {
        return DebugLog("[EmptyDM] notify skip: 이미 chats 있음 ch=" + code + " (첫 chat 아님 판정)");
    }
    Json::Value channel;
    channel["channelCode"] = channelCode;
    bridge_->EmitKelPush("MakeChannelEvent", channel);
    DebugLog("[EmptyDM] MakeChannelEvent 발행 (빈 DM 첫 chat) ch=" + code + " → React getChannel 호출 기대");
}

void CChatHandler::UpdateRoomLastChat(const Json::Value& chat, Storing storing) {
    if (!HasCodes(chat)) return;
    const QString code = RoomOf(chat);
    const int64_t sendDate = JsonGetInt64(chat, "sendDate");
    const Json::Value* channel = channelCache_.Find(code);
    if (channel && sendDate >= JsonGetInt64(*channel, "lastChatDate")) {
        Json::Value change;
        change["lastChatDate"] = Json::Int64(sendDate);
        change["lastChatContents"] = ChatPreviewText(chat);
        channelCache_.Merge(code, change);
    }
    PostRepeatableJob([chat, storing, userId = GetOwnUserId().toStdString()](CChatDB& store) {
        storing == Storing::Again ? StoreChatAgain(store, chat, userId)
                                  : StorePush(store, "SendChatEvent", chat, userId);
    });
    if (IsBurnChat(ChatTypeFromJson(chat))) bridge_->RescheduleBurnDeadline();
}
