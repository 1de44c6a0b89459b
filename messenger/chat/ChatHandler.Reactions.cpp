// What the members of a room do with its chats besides reading them. Pages word these requests themselves.

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

void CChatHandler::toggleReaction(const JsRequestContext& context, const Json::Value& request) {
    ChangeChat(context, KelCommand::ReactionChat, request, "reactions");
}

void CChatHandler::toggleVote(const JsRequestContext& context, const Json::Value& request) {
    ChangeChat(context, KelCommand::ToggleVote, request, "vote");
}

void CChatHandler::closeVote(const JsRequestContext& context, const Json::Value& request) {
    ChangeChat(context, KelCommand::CloseVote, request, "vote");
}

// Each answer and each push has the whole state, and a colleague's push may overtake the answer: only the
// server knows then which is newer.
void CChatHandler::ChangeChat(const JsRequestContext& context, uint16_t command, const Json::Value& request,
                              const char* member) {
    const Json::Value body = BuildForwardedRequest(request, GetOwnUserId());
    const std::string channelCode = JsonGetString(body, "channelCode");
    const std::string chatCode = JsonGetString(body, "chatCode");
    const auto readState = [=](CChatDB& store) {
        return JsonGetMember(store.GetChatAdditional(channelCode, chatCode), member);
    };
    const auto before = std::make_shared<Json::Value>();  // the lane's, from when the request goes
    changeQueue_.Add(channelCode, [=, this](const auto& done) {
        AskStore<CChatDB>(
            GetSession(), [=](CChatDB& store) { *before = readState(store); }, [] {});
        done();
    });
    ChangeInTurn(context, command, body, [=, this](const Json::Value& reply) {
        const auto storeUnlessOvertaken = [=, state = JsonGetMember(reply, member)](CChatDB& store) {
            const Json::Value stored = readState(store);
            const bool isOvertaken = stored != *before && stored != state;
            if (!isOvertaken) store.SetChatAdditionalMember(channelCode, chatCode, member, state);
            return isOvertaken;
        };
        const auto askServer = [=, this](bool isOvertaken) {
            if (!isOvertaken) return;
            channels_.SyncOnceMore();
            syncEngine_.CheckRoom(channelCode);
        };
        if (reply.isMember(member)) AskStore<CChatDB>(GetSession(), storeUnlessOvertaken, askServer);
        Answer(context, reply);
    });
}

// Whether the others see it matters to nobody.
void CChatHandler::typingChat(const JsRequestContext& context, const Json::Value& request) {
    router_->SendRaw(KelCommand::TypingChat, BuildForwardedRequest(request),
                     InSession([=, this](const Json::Value& reply) { Answer(context, reply); }),
                     InSession([=, this](int, const QString&) { Answer(context); }));
}
