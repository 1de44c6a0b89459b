// The notification box: what the organisation's other systems tell the user. The bridge owns the handler. UI
// thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CNotiHandler final : public ICommandHandler {
public:
    void syncNoti(const JsRequestContext& context, const Json::Value& request);
    void getNotiCounts(const JsRequestContext& context, const Json::Value& request);
    void loadMoreNotis(const JsRequestContext& context, const Json::Value& request);
    void readNoti(const JsRequestContext& context, const Json::Value& request);
    void readAllNotis(const JsRequestContext& context, const Json::Value& request);
    void deleteNoti(const JsRequestContext& context, const Json::Value& request);
};
