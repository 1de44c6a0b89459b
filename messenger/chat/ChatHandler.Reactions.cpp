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

// Each answer and each push has the whole state, and a colleague's push may overtake the answer.
void CChatHandler::ChangeChat(const JsRequestContext& context, uint16_t command, const Json::Value& request,
                              const char* member) {
    const Json::Value body = BuildForwardedRequest(request, GetOwnUserId());
    const std::string channelCode = JsonGetString(body, "channelCode");
    const std::string chatCode = JsonGetString(body, "chatCode");
    const auto readState = [=](CChatDB& store) {
        return JsonGetMember(store.GetChatAdditional(channelCode, chatCode), member);
    };
    CChatDB* openStore = DBMgr::GetInstance().Get<CChatDB>();
    const Json::Value before = openStore ? readState(*openStore) : Json::Value();
    ChangeInTurn(context, command, body, [=, this](const Json::Value& reply) {
        // The sync engine gets the user's own changes, too, all in their order.
        if (reply.isMember(member) && !syncEngine_.IsNegotiated("room")) {
            AskStore<CChatDB>(GetSession(), readState, [=, this](const Json::Value& stored) {
                const bool isOvertaken = stored != before && stored != reply[member];
                if (isOvertaken) channels_.SyncOnceMore();  // only the server knows which is newer
            });
            PostStoreJob<CChatDB>([=](CChatDB& store) {
                store.SetChatAdditionalMember(channelCode, chatCode, member, reply[member]);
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
