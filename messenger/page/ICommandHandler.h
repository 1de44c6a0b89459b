// Base of every feature's handler: the object whose methods the pages call. It answers through the bridge and
// asks the servers through the router; both are there before the first command and outlive it. UI thread.
#pragma once

#include <json/value.h>

#include "messenger/net/RequestRouter.h"
#include "messenger/page/IJsBridge.h"

class ICommandHandler {
public:
    virtual ~ICommandHandler() = default;

    // Drops what belongs to the session that ends.
    virtual void Reset() {}

    // Applies a push of the server that is this handler's. Returns whether it did.
    virtual bool OnPush(int /*commandCode*/, const Json::Value& /*body*/) { return false; }

    void SetBridge(IJsBridge* bridge) { bridge_ = bridge; }
    void SetRouter(CRequestRouter* router) { router_ = router; }

protected:
    IJsBridge* bridge_ = nullptr;
    CRequestRouter* router_ = nullptr;
};

// Rejects a request with the "errorCode" and "errorMessage" of a server's answer.
void RejectWithServerError(IJsBridge& bridge, const JsRequestContext& context, const QString& defaultName,
                           const Json::Value& answer);
