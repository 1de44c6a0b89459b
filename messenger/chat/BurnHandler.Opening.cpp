// Opening disappearing chats: the server knows which of them are left, and for how long.

#include <utility>
#include <vector>

#include "messenger/chat/BurnHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

struct OpenedChats {
    std::vector<std::string> gone;
    std::vector<std::pair<std::string, int64_t>> live;  // with its deadline
};

namespace {

constexpr int kMostAtOnce = 50;

CChatDB::BurnDeadlines ReadDeadlines(const Json::Value& item, const Json::Value& reply) {
    const Json::Value& burn = JsonGetMember(item, "burn");
    const int64_t serverTime = JsonGetInt64(burn, "serverTime");
    return {.hard = JsonGetInt64(burn, "hardDeadline"),
            .room = JsonGetInt64(burn, "roomDeadline"),
            .expire = JsonGetInt64(burn, "expireAt"),
            .serverTime = serverTime != 0 ? serverTime : JsonGetInt64(reply, "serverTime")};
}

OpenedChats StoreOpenChatItems(CChatDB& store, const std::string& channelCode, const Json::Value& reply) {
    OpenedChats opened;
    const Json::Value& items = JsonGetMember(reply, "items");
    if (!items.isArray()) return opened;
    for (const Json::Value& item : items) {
        const std::string chatCode = JsonGetString(item, "chatCode");
        const std::string state = JsonGetString(item, "state");
        if (state == "GONE" && store.RedactChat(channelCode, chatCode)) opened.gone.push_back(chatCode);
        if (state != "LIVE") continue;

        const CChatDB::BurnDeadlines deadlines = ReadDeadlines(item, reply);
        store.MergeBurnDeadlines(channelCode, chatCode, deadlines);
        const Json::Value& chat = JsonGetMember(item, "chat");
        if (!JsonGetBool(chat, "redacted")) {
            store.RestoreBurnContents(channelCode, chatCode, JsonGetString(chat, "contents"));
        }
        // One that nobody has opened yet has only the hard deadline.
        const bool isOpen = deadlines.room > 0 || deadlines.expire > 0;
        if (isOpen) opened.live.emplace_back(chatCode, deadlines.GetEarliest());
    }
    return opened;
}

// In one transaction. Also when it fails, the chats are on the screen: the sweeps see to them.
OpenedChats ApplyOpenChatItems(CChatDB& store, const std::string& channelCode, const Json::Value& reply) {
    OpenedChats opened;
    store.RunInTransaction([&] {
        opened = StoreOpenChatItems(store, channelCode, reply);
        return true;
    });
    store.CheckpointIfRequested();
    return opened;
}

}  // namespace

void CBurnHandler::openChat(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    const Json::Value& chatCodes = JsonGetMember(request, "chatCodes");
    if (channelCode.empty() || !chatCodes.isArray() || chatCodes.empty() || chatCodes.size() > kMostAtOnce) {
        return Refuse(context, -1, "invalid parameter");
    }
    const QString docGen = WindowCapsRegistry::Instance().GetWindowDocGen(context.sourceWindow);
    const bool canBurn = !docGen.isEmpty() && connection_ && connection_->promoted;
    if (!canBurn) return Refuse(context, -4, "burn not promoted");

    Json::Value body;
    body["channelCode"] = channelCode;
    body["chatCodes"] = chatCodes;
    router_->SendRaw(
        KelCommand::OpenChat, body, InSession([=, this](const Json::Value& reply) {
            if (!IsErrorCodeZero(reply)) {
                return Refuse(context, GetJsonErrorCode(reply), JsonGetCString(reply, "errorMessage"));
            }
            AskStore<CChatDB>(
                GetSession(), [=](CChatDB& store) { return ApplyOpenChatItems(store, channelCode, reply); },
                [=, this](const OpenedChats& opened) {
                    ReplyOpenChat(context, channelCode, docGen, reply, opened);
                });
        }),
        InSession([=, this](int code, const QString& message) { Refuse(context, code, message); }));
}

void CBurnHandler::ReplyOpenChat(const JsRequestContext& context, const std::string& channelCode,
                                 const QString& docGen, const Json::Value& reply, const OpenedChats& opened) {
    for (const std::string& chatCode : opened.gone) EmitSelfDestruct(channelCode, chatCode);
    for (const auto& [chatCode, deadline] : opened.live) {
        CBurnCaptureGuard::Instance().Acquire(channelCode, chatCode, deadline);
    }
    ScheduleNextDeadline();
    if (WindowCapsRegistry::Instance().GetWindowDocGen(context.sourceWindow) != docGen) {
        context.Settle();
        return DebugLog("[Burn] openChat 응답 폐기 — 요청한 문서가 바뀜");
    }
    // The other windows' pages may not know what they must not keep.
    bridge_->ResolveToSource(context, reply);
}
