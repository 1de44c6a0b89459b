#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"

void CChatHandler::deleteChat(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const std::string chatCode = JsonGetString(request, "chatCode");
    if (channelCode.empty() || chatCode.empty()) return Refuse(context, -1, "channelCode/chatCode 누락");
    const Json::Value body = BuildDeleteChatRequest(channelCode, chatCode, GetOwnUserId());
    ChangeInTurn(context, KelCommand::DeleteChat, body,
                 [=, this](const Json::Value&) { OnDeleteChatResponse(context, body); });
}

// The server tells the others; here it is as if it had told us.
void CChatHandler::OnDeleteChatResponse(const JsRequestContext& context, Json::Value deletion) {
    const std::string channelCode = JsonGetString(deletion, "channelCode");
    const std::string chatCode = JsonGetString(deletion, "chatCode");
    deletion["deleteDate"] = Json::Int64(ServerNowMs());
    deletion["state"] = kChatDeleted;
    CBurnCaptureGuard::Instance().Release(channelCode, chatCode);
    OnPush(KelPush::DeleteChatEvent, deletion);
    AskStore<CChatDB>(
        GetSession(), [=](CChatDB& store) { return store.GetChatSendDate(channelCode, chatCode); },
        [=, this](int64_t sendDate) mutable {
            if (sendDate > 0) deletion["sendDate"] = Json::Int64(sendDate);
            bridge_->EmitKelPush("DeleteChatEvent", deletion);
            Answer(context);
        });
}

struct CChatHandler::LocalDeletion {
    std::string channelCode = {};
    std::string chatCode = {};
    int cacheRevision = 0;  // when the user asked for it
    bool isStored = false;
    Json::Value lastChat = {};  // the room's new one, when it was the last

    void Store(CChatDB& store) {
        isStored = store.RunInTransaction([&] {
            const int token = store.GetBatchToken();
            const bool wasLast = store.IsNewestChat(channelCode, chatCode);
            store.DeleteChatHere(channelCode, chatCode);
            if (wasLast) lastChat = store.RefreshLastChat(channelCode);
            return store.IsTransactionStillOpen(token);
        });
        store.CheckpointIfRequested();
    }
};

void CChatHandler::deleteChatLocal(const JsRequestContext& context, const Json::Value& request) {
    LocalDeletion deletion{.channelCode = JsonGetString(request, "channelCode"),
                           .chatCode = JsonGetString(request, "chatCode"),
                           .cacheRevision = channelCache_.GetRevision()};
    if (deletion.channelCode.empty() || deletion.chatCode.empty()) {
        return Refuse(context, -1, "channelCode/chatCode 누락");
    }
    AskStore<CChatDB>(
        GetSession(),
        [deletion](CChatDB& store) mutable {
            deletion.Store(store);
            return deletion;
        },
        [this, context](const LocalDeletion& done) { ReplyDeleteChatLocal(context, done); });
}

void CChatHandler::ReplyDeleteChatLocal(const JsRequestContext& context, const LocalDeletion& deletion) {
    if (!deletion.isStored) return Refuse(context, -2, "local chat update failed");
    CBurnCaptureGuard::Instance().Release(deletion.channelCode, deletion.chatCode);
    bridge_->RescheduleBurnDeadline();
    // Pages listen under this name alone.
    Answer(context.WithoutCallbackId());
    if (deletion.lastChat.isNull()) return;

    const QString channelCode = QString::fromStdString(deletion.channelCode);
    const bool isKnown = channelCache_.Find(channelCode);
    if (isKnown && !channelCache_.HasChangedSince(deletion.cacheRevision, channelCode, "lastChatDate")) {
        Json::Value change;
        change["lastChatDate"] = deletion.lastChat["lastChatDate"];
        change["lastChatContents"] = deletion.lastChat["lastChat"];
        channelCache_.Merge(channelCode, change);
    }
    Json::Value event = deletion.lastChat;
    event["channelCode"] = deletion.channelCode;
    bridge_->EmitKelPush("DeleteChatLocalEvent", event);
}
