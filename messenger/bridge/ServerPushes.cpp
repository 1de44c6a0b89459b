#include "messenger/bridge/ServerPushes.h"

#include <QRegularExpression>
#include <algorithm>

#include "messenger/bridge/UcHandler.h"
#include "messenger/channels/ChannelCache.h"
#include "messenger/chat/BurnHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/KelCommands.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageJson.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "messenger/sync/SyncSeqEngine.h"

namespace {

// For the log, whose reader must not get into anybody's session.
Json::Value MaskSecrets(Json::Value value) {
    static const QRegularExpression secretNames("code|nonce|token|password|secret|key",
                                                QRegularExpression::CaseInsensitiveOption);
    for (auto member = value.begin(); member != value.end(); ++member) {
        const bool isSecret = QString::fromStdString(member.name()).contains(secretNames);
        *member = isSecret ? Json::Value("***") : MaskSecrets(*member);
    }
    return value;
}

// The users are ids, or objects that have one.
bool HasUser(const Json::Value& users, const std::string& userId) {
    return users.isArray() && std::any_of(users.begin(), users.end(), [&](const Json::Value& user) {
               return user == userId || JsonGetString(user, "userId") == userId;
           });
}

// 0 when the chat isn't stored here.
int64_t GetChatSendDate(const Json::Value& push) {
    CChatDB* store = DBMgr::GetInstance().Get<CChatDB>();
    return store ? store->GetChatSendDate(JsonGetString(push, "channelCode"), JsonGetString(push, "chatCode"))
                 : 0;
}

// The server may go on naming chats that are gone, with their texts.
void CleanPins(Json::Value& push) {
    CChatDB* store = DBMgr::GetInstance().Get<CChatDB>();
    if (!store) return;
    Json::Value& room = JsonGetMember(push, "vo").isObject() ? push["vo"] : push;
    const std::string channelCode = JsonGetString(room, "channelCode");
    store->CleanPins(channelCode, room);
    if (room.isMember("additional")) store->CleanPins(channelCode, room["additional"]);
}

// Whether each push arrives is checked with the server.
void CountPush(int commandCode, const Json::Value& push) {
    SyncCacheV3Tracker& tracker = GetSyncCacheV3Tracker();
    const std::string domain = SyncCacheDomainOfCommand(commandCode);
    if (!tracker.IsAdvertisedSyncDomain(domain)) return;
    if (const auto envelope = ParseSyncCacheEnvelope(push)) {
        tracker.CheckHeldIndex(domain, *envelope);
    } else {
        tracker.OnPushWithoutEnvelope(domain, commandCode);
    }
}

}  // namespace

void CServerPushes::OnPush(int commandCode, const Json::Value& body) {
    if (commandCode == KelPush::RemoteSessionEvent) {
        DebugLog("[Notif] push REMOTE_SESSION_EVENT body=" + JsonToCString(MaskSecrets(body)));
    }
    if (parts_.presence.OnPush(commandCode, body) || parts_.uc.OnPush(commandCode, body)) return;

    const std::string name = GetPushEventName(static_cast<uint16_t>(commandCode));
    if (!name.empty()) {
        const Json::Value push = CompletePush(commandCode, body);
        CountPush(commandCode, push);
        if (commandCode == KelPush::DeleteChatEvent) parts_.burn.OnDeleteChatPush(push);
        if (!PassSyncGate(commandCode, name, push)) FanOutPush(commandCode, name, push);
        return;
    }
    if (ApplyPush(commandCode, body)) return;
    const std::string ownName = JsonGetString(body, "command");
    parts_.bridge.EmitKelPush(ownName.empty() ? Json::Value(commandCode) : Json::Value(ownName), body);
}

Json::Value CServerPushes::CompletePush(int commandCode, Json::Value push) {
    if (!push.isObject()) return push;

    const std::string senderName = parts_.people.GetUserName(JsonGetString(push, "sendUserId"));
    if (!senderName.empty() && !push.isMember("sendUserName")) push["sendUserName"] = senderName;

    CleanPins(push);
    const std::string ownId = GetCurrentUserId().toStdString();
    const bool concernsMe = !ownId.empty() && HasUser(JsonGetMember(push, "users"), ownId);
    switch (commandCode) {
        case KelPush::SendChatEvent:
            if (!push.isMember("unreadCount")) {
                const int others = parts_.rooms.GetMemberCount(JsonGetCString(push, "channelCode")) - 1;
                push["unreadCount"] = std::max(others, 0);
            }
            break;
        case KelPush::SendMessageEvent: {
            const MessageRole role = MessageRoleOf(push);
            push["state"] = Json::Int64(MessageStateFromJson(push, role));
            push["messageType"] = static_cast<int>(role);
            break;
        }
        case KelPush::AddChannelMemberEvent:
            push["selfReadded"] = concernsMe;
            break;
        case KelPush::RemoveChannelMemberEvent:
            push["selfRemoved"] = concernsMe;
            break;
        case KelPush::DeleteChatEvent:
        case KelPush::ModChatEvent:
            if (push.isMember("sendDate")) break;
            if (const int64_t sendDate = GetChatSendDate(push)) push["sendDate"] = Json::Int64(sendDate);
            break;
    }
    return push;
}

bool CServerPushes::PassSyncGate(int commandCode, const std::string& name, const Json::Value& push) {
    if (!parts_.syncEngine.IsActive()) return false;
    const auto onApplied = [=, this] {
        parts_.notes.CheckPushRole(commandCode, push);
        CNotiHandler::OnNotiPushFromBridge(commandCode, push);
        parts_.bridge.EmitKelPush(name, push);
    };
    return parts_.syncEngine.HandlePush(
        commandCode, push,
        {.deliver = [=, this] { FanOutPush(commandCode, name, push); },
         .applied = onApplied,
         .covered = [=] { CNotiHandler::OnNotiPushFromBridge(commandCode, push); }});
}

void CServerPushes::FanOutPush(int commandCode, const std::string& name, const Json::Value& push) {
    const auto emit = [=, this] { EmitStoredPush(commandCode, name, push); };
    if (parts_.notes.HandlePushQueued(commandCode, push, emit)) return;
    if (parts_.projects.HandlePushQueued(commandCode, push, emit)) return;
    RunGuarded([&] { ApplyPush(commandCode, push); });
    emit();
}

bool CServerPushes::ApplyPush(int commandCode, const Json::Value& push) {
    return std::any_of(parts_.handlers.begin(), parts_.handlers.end(),
                       [&](ICommandHandler* handler) { return handler->OnPush(commandCode, push); });
}
