#include "messenger/chat/ChatHandler.h"

#include "messenger/common/Json.h"

CChatHandler::CChatHandler(CChannelCache& channelCache, const CUserDirectory& userDirectory,
                           CChannelSyncHandler& channels, CSyncSeqEngine& syncEngine, CHttpClient& httpClient)
    : channelCache_(channelCache),
      userDirectory_(userDirectory),
      channels_(channels),
      syncEngine_(syncEngine),
      httpClient_(httpClient) {}

void CChatHandler::OnReset() {
    sendQueue_.Clear();
    changeQueue_.Clear();
    readsInFlight_.clear();
    readsTrailing_.clear();
    dialogs_.CloseAll();
}

void CChatHandler::ChangeInTurn(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                                std::function<void(const Json::Value& reply)> onAccepted) {
    changeQueue_.Add(JsonGetString(body, "channelCode"), [=, this](const auto& done) {
        const auto refuse = [=, this](int code, const QString& message) {
            done();
            Refuse(context, code, message);
        };
        router_->Send<CRestJsonResponse>(command, body, InSession([=, this](const CRestJsonResponse& reply) {
                                             onAccepted(reply.raw);  // the next one builds on what it stores
                                             syncEngine_.OnOwnChange(JsonGetString(body, "channelCode"));
                                             done();
                                         }),
                                         InSession(refuse));
    });
}

void CChatHandler::AttachSenderNames(Json::Value& chats) const {
    for (Json::Value& chat : chats) {
        const std::string name = userDirectory_.GetUserName(JsonGetString(chat, "sendUserId"));
        if (!name.empty()) chat["sendUserName"] = name;
    }
}
