#include "messenger/notes/MessageHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/StoreJobs.h"

namespace {

bool IsMessagePush(int commandCode) {
    return commandCode == KelPush::SendMessageEvent || commandCode == KelPush::ReadMessageEvent ||
           commandCode == KelPush::DeleteMessageEvent || commandCode == KelPush::RetrieveMessageEvent;
}

// Lane.
MessagePushEffects StorePush(CMessageDB& store, const std::string& name, const Json::Value& push,
                             bool isOwnRead) {
    MessagePushEffects effects;
    bool isApplied = false;
    const bool isStored = store.RunRepeatableTransaction([&] {
        const int token = store.GetBatchToken();
        isApplied = store.ApplyMessagePush(name, push, {.ownRead = isOwnRead}, effects);
        return store.IsTransactionStillOpen(token);
    });
    if (!isStored) effects.removedContents.clear();
    if (!isStored || !isApplied) {
        DebugLog(QString::fromStdString("[MsgPush] " + name +
                                        " 반영 실패 msg=" + JsonGetString(push, "messageCode")));
    }
    return effects;
}

}  // namespace

bool CMessageHandler::HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done) {
    if (!IsMessagePush(commandCode)) return false;
    if (JsonGetString(push, "messageCode").empty()) {
        done();
        return true;
    }
    sync_.OnChanged();
    const std::string name = GetPushEventName(static_cast<uint16_t>(commandCode));
    const bool isOwnRead = JsonGetCString(push, "readUserId") == GetOwnUserId();
    AskStore<CMessageDB>(
        GetSession(),
        [name, push, isOwnRead](CMessageDB& store) {
            MessagePushEffects effects = StorePush(store, name, push, isOwnRead);
            DeleteThumbnailsOfContents(effects.removedContents);
            return effects;
        },
        [=, this](const MessagePushEffects& effects) {
            CheckMessageRole(commandCode, push, !effects.noRoleEvidence);
            done();
        });
    return true;
}

void CMessageHandler::CheckPushRole(int commandCode, const Json::Value& push) {
    CheckMessageRole(commandCode, push, true);
}

void CMessageHandler::CheckMessageRole(int commandCode, const Json::Value& push, bool hasRoleEvidence) {
    if (commandCode != KelPush::SendMessageEvent) return;
    if (!hasRoleEvidence) {
        DebugLog("[MsgRole] push SendMessageEvent 역할 증거 없음 msg=" + JsonGetCString(push, "messageCode") +
                 " → 비트 미설정, 델타 sync 복구");
        RequestMessageSync();
    }
    const QString sender = JsonGetCString(push, "sendUserId");
    if (!sender.isEmpty()) CSubscribeMgr::GetInstance().AddRef(sender, Subscribe::Now);
}
