#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// Lane, so that a chat that has just come is stored already. True when the user has read all that is there;
// then no badge stays on the room either.
bool IsRoomRead(CChatDB& store, const std::string& channelCode, const std::string& userId) {
    const auto state = store.GetLastSendDateAndOffset(channelCode, userId);
    if (!state || state->offsetDate < state->lastSendDate) return false;
    const auto unread = store.GetChannelField(channelCode, CChatDB::ChannelField::UnreadCount);
    if (unread && *unread != "0") store.SetUnreadCount(channelCode, 0);
    return true;
}

}  // namespace

void CChatHandler::readChat(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    if (!readsInFlight_.insert(channelCode).second) {
        readsTrailing_.insert(channelCode);
        DebugLog("[Flow]   readChat in-flight → trailing 예약 (ch=" + QString::fromStdString(channelCode) +
                 ")");
        return ResolveReadChat(context, channelCode);
    }
    AskStore<CChatDB>(
        GetSession(),
        [channelCode, userId = GetOwnUserId().toStdString()](CChatDB& store) {
            return IsRoomRead(store, channelCode, userId);
        },
        [this, context, channelCode](bool isRead) {
            if (!isRead) return SendReadChat(context, channelCode);
            ClearCachedUnreadCount(channelCode);
            ResolveReadChat(context, channelCode);
            ResendTrailingRead(channelCode);
        });
}

void CChatHandler::SendReadChat(const JsRequestContext& context, const std::string& channelCode) {
    router_->Send<CReadChatResponse>(KelCommand::ReadChat, BuildReadChatRequest(channelCode, GetOwnUserId()),
                                     InSession([=, this](const CReadChatResponse& reply) {
                                         FinishRead(context, channelCode, reply.dateTime);
                                     }),
                                     InSession([=, this](int code, const QString& text) {
                                         OnReadChatError(context, channelCode, code, text);
                                     }));
}

void CChatHandler::FinishRead(const JsRequestContext& context, const std::string& channelCode,
                              int64_t readDate) {
    const std::string userId = GetOwnUserId().toStdString();
    Json::Value event;
    event["channelCode"] = channelCode;
    event["readUserId"] = userId;
    if (readDate > 0) {
        event["readDate"] = Json::Int64(readDate);
        PostStoreJob<CChatDB>([=](CChatDB& store) {
            store.UpsertChannelOffset(channelCode, userId, readDate);
            store.SetUnreadCount(channelCode, 0);
        });
        ClearCachedUnreadCount(channelCode);
    }
    ResolveReadChat(context, channelCode);
    bridge_->EmitKelPush("ReadChatEvent", event);
    ResendTrailingRead(channelCode);
}

void CChatHandler::OnReadChatError(const JsRequestContext& context, const std::string& channelCode, int code,
                                   const QString& text) {
    if (channelCache_.IsOnlyHere(QString::fromStdString(channelCode), code)) {
        return FinishRead(context, channelCode, ServerNowMs());
    }
    Refuse(context, code, text);
    ResendTrailingRead(channelCode);
}

void CChatHandler::ResendTrailingRead(const std::string& channelCode) {
    readsInFlight_.erase(channelCode);
    if (readsTrailing_.erase(channelCode) == 0) return;
    DebugLog("[Flow]   readChat trailing 재전송 (ch=" + QString::fromStdString(channelCode) + ")");
    Json::Value request;
    request["channelCode"] = channelCode;
    readChat({.action = "readChat"}, request);
}

void CChatHandler::ResolveReadChat(const JsRequestContext& context, const std::string& channelCode) {
    Json::Value answer;
    answer["channelCode"] = channelCode;
    Answer(context, answer);
}

void CChatHandler::ClearCachedUnreadCount(const std::string& channelCode) {
    const QString code = QString::fromStdString(channelCode);
    if (!channelCache_.Find(code)) return;
    Json::Value change;
    change["unreadCount"] = 0;
    channelCache_.Merge(code, change);
}
