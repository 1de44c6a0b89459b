// The pages' general way to the organisation's REST server: any method and path, with the session's token.
// The bridge owns it. UI thread.
#pragma once

#include "messenger/bridge/UcHandler.h"
#include "messenger/net/HttpClient.h"
#include "messenger/page/ICommandHandler.h"

class CHttpRouteHandler final : public ICommandHandler {
public:
    // Both outlive it.
    CHttpRouteHandler(CHttpClient& httpClient, CUcHandler& uc) : httpClient_(httpClient), uc_(uc) {}

    // Answered by one event "httpResponse", to the window that asked. While nobody is signed in, only what
    // signing in needs is sent.
    void httpRequest(const JsRequestContext& context, const Json::Value& request);

private:
    void OnHttpRouteResponse(const JsRequestContext& context, const std::string& requestTag,
                             const CHttpResponse& response) const;
    void Tell(const JsRequestContext& context, const Json::Value& event) const;

    CHttpClient& httpClient_;
    CUcHandler& uc_;
    UiAnchor anchor_;
};
