// Fetches what links in messages lead to, for their previews: pages can't read other sites themselves. The
// bridge owns the handler. UI thread.
#pragma once

#include "messenger/net/TransferClient.h"
#include "messenger/page/ICommandHandler.h"

class CUrlMetaHandler final : public ICommandHandler {
public:
    // The client outlives it.
    explicit CUrlMetaHandler(CTransferClient& transfers) : transfers_(transfers) {}

    // Answered by one event "httpResponse", to the window that asked.
    void fetchExternal(const JsRequestContext& context, const Json::Value& request);

private:
    void Tell(const JsRequestContext& context, const Json::Value& event) const;

    CTransferClient& transfers_;
    UiAnchor anchor_;
};
