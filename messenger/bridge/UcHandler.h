// What the pages' view of the telephone system (UC) gets of the program: the server's pushes for it, and a
// narrow way to its own REST paths. Calls themselves are the page's affair. The bridge owns it. UI thread.
#pragma once

#include "messenger/net/HttpClient.h"
#include "messenger/page/ICommandHandler.h"

// Whether this is a path of the view's own, below "/api/uc/".
bool IsUcApiPath(const QString& url);

class CUcHandler final : public ICommandHandler {
public:
    // The client outlives it.
    explicit CUcHandler(CHttpClient& httpClient) : httpClient_(httpClient) {}

    void getNativeCallCapabilities(const JsRequestContext& context, const Json::Value& request);
    // Tells the view whether there is a session, and that it has to begin anew.
    void ucViewReady(const JsRequestContext& context, const Json::Value& request);

    // An "httpRequest" of the view. Answered by one event "httpResponse", to the window that asked.
    void SendUcRequest(const JsRequestContext& context, const Json::Value& request);

    // Tells the pages itself.
    bool OnPush(int commandCode, const Json::Value& body) override;

private:
    bool HasSession() const;
    void OnUcPush(int commandCode, const Json::Value& body) const;
    void OnUcResponse(const JsRequestContext& context, const std::string& requestTag,
                      const CHttpResponse& response) const;
    void FailUcRequest(const JsRequestContext& context, const std::string& requestTag, int status,
                       const char* text) const;
    void Tell(const JsRequestContext& context, const Json::Value& event) const;

    CHttpClient& httpClient_;
};
