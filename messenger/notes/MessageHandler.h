// The notes box: short notes that colleagues send each other, called messages in every name. The bridge owns
// the handler. UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CMessageHandler final : public ICommandHandler {
public:
    void sendMessage(const JsRequestContext& context, const Json::Value& request);
    void syncMessage(const JsRequestContext& context, const Json::Value& request);
    void readMessage(const JsRequestContext& context, const Json::Value& request);
    void readAllMessages(const JsRequestContext& context, const Json::Value& request);
    void deleteMessage(const JsRequestContext& context, const Json::Value& request);
    void retrieveMessage(const JsRequestContext& context, const Json::Value& request);
    void getMessageDetail(const JsRequestContext& context, const Json::Value& request);
    void getMessageCounts(const JsRequestContext& context, const Json::Value& request);
    void searchMessageListByUser(const JsRequestContext& context, const Json::Value& request);
    void openMessageSendWindow(const JsRequestContext& context, const Json::Value& request);
};
