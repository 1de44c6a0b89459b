// The page's own preferences: texts by name, kept on this machine for each user. The bridge owns it. UI
// thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CLocalPrefsHandler final : public ICommandHandler {
public:
    // Named like their actions. Never refused: "errorCode" and "ok" tell how it went.
    void getLocalPrefs(const JsRequestContext& context, const Json::Value& request);
    // Those that the request doesn't name stay, and null deletes one.
    void setLocalPrefs(const JsRequestContext& context, const Json::Value& request);

private:
    bool IsReady() const;
    // An empty message says that it went well.
    void ReplyResult(const JsRequestContext& context, const QString& message) const;
};
