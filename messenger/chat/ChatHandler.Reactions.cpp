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

void CChatHandler::ChangeChat(const JsRequestContext& context, uint16_t command, const Json::Value& request,
                              const char* member) {
    const Json::Value body = BuildForwardedRequest(request, GetOwnUserId());
    ChangeInTurn(context, command, body, [=, this](const Json::Value& reply) {
        if (reply.isMember(member)) {
            PostStoreJob<CChatDB>([=](CChatDB& store) {
                store.SetChatAdditionalMember(JsonGetString(body, "channelCode"),
                                              JsonGetString(body, "chatCode"), member, reply[member]);
            });
        }
        Answer(context, reply);
    });
}

// Whether the others see it matters to nobody.
void CChatHandler::typingChat(const JsRequestContext& context, const Json::Value& request) {
    router_->SendRaw(KelCommand::TypingChat, BuildForwardedRequest(request),
                     InSession([=, this](const Json::Value& reply) { Answer(context, reply); }),
                     InSession([=, this](int, const QString&) { Answer(context); }));
}
