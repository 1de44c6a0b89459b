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
    readsInFlight_.clear();
    readsTrailing_.clear();
    dialogs_.CloseAll();
}

void CChatHandler::AttachSenderNames(Json::Value& chats) const {
    for (Json::Value& chat : chats) {
        const std::string name = userDirectory_.GetUserName(JsonGetString(chat, "sendUserId"));
        if (!name.empty()) chat["sendUserName"] = name;
    }
}
