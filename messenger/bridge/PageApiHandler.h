// The pages' POST calls by their path ("apiPost"). What the program knows better than a plain REST call goes
// to who knows it: the project service, say. UI thread; the bridge owns it.
#pragma once

#include <json/value.h>

#include "messenger/net/HttpClient.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/projects/ProjectSync.h"

class CPageApiHandler final : public ICommandHandler {
public:
    // Both must outlive it.
    CPageApiHandler(CProjectSync& projects, CHttpClient& httpClient)
        : projects_(projects), httpClient_(httpClient) {}

    // While nobody is signed in, only what signing in needs is sent.
    void apiPost(const JsRequestContext& context, const Json::Value& request);

private:
    void SendCommand(const JsRequestContext& context, uint16_t command, const Json::Value& body) const;
    void Post(const JsRequestContext& context, const QString& path, const Json::Value& body) const;
    void OnPosted(const JsRequestContext& context, const CHttpResponse& response) const;
    void RefusePost(const JsRequestContext& context, int code) const { Refuse(context, code, "요청 실패"); }

    CProjectSync& projects_;
    CHttpClient& httpClient_;
};
