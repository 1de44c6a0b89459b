#include "messenger/chat/ChatHandler.h"

#include "messenger/common/Json.h"

CChatHandler::CChatHandler(CChannelCache& channelCache, const CUserDirectory& userDirectory,
                           CChannelSyncHandler& channels, CSyncSeqEngine& syncEngine)
    : channelCache_(channelCache),
      userDirectory_(userDirectory),
      channels_(channels),
      syncEngine_(syncEngine) {}

void CChatHandler::Reset() {
    session_ = std::make_unique<UiAnchor>();
    readsInFlight_.clear();
    readsTrailing_.clear();
}

void CChatHandler::EmitKelPush(const char* command, const Json::Value& data) {
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = command;
    event["data"] = data;
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CChatHandler::AttachSenderNames(Json::Value& chats) const {
    for (Json::Value& chat : chats) {
        const std::string name = userDirectory_.GetUserName(JsonGetString(chat, "sendUserId"));
        if (!name.empty()) chat["sendUserName"] = name;
    }
}
