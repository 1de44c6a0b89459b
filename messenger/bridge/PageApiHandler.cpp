#include "messenger/bridge/PageApiHandler.h"

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/PageHttp.h"

namespace {

constexpr int kNoUsableAnswer = -999;

// Pages may leave "/api" out.
QString GetFullPath(const QString& path) {
    if (path.startsWith("/api")) return path;
    return (path.startsWith('/') ? "/api" : "/api/") + path;
}

}  // namespace

void CPageApiHandler::apiPost(const JsRequestContext& context, const Json::Value& request) {
    const QString givenPath = JsonGetCString(request, "path");
    const QString path = GetFullPath(givenPath);
    if (GetOwnUserId().isEmpty() && !IsSignInUrl(path)) return Refuse(context, -1, "not connected");

    const Json::Value& given = JsonGetMember(request, "body");
    const Json::Value body = given.isObject() ? given : Json::objectValue;
    const uint16_t command = router_->FindCommandByPath(givenPath);
    if (IsProjectServiceCommand(command)) {
        projects_.ApiPost(context, command, body);
    } else if (IsProjectLocalReadCommand(command)) {
        projects_.ReadThread(context, command, body, [=, this] { Post(context, path, body); });
    } else if (command) {
        SendCommand(context, command, body);
    } else {
        Post(context, path, body);
    }
}

// Pages know HTTP's own codes.
void CPageApiHandler::SendCommand(const JsRequestContext& context, uint16_t command,
                                  const Json::Value& body) const {
    router_->SendRaw(command, body,
                     InSession([=, this](const Json::Value& reply) { Answer(context, reply); }),
                     InSession([=, this](int code, const QString&) {
                         const bool isHttpStatus = 100 <= code && code < 600;
                         RefusePost(context, isHttpStatus ? code : kNoUsableAnswer);
                     }));
}

void CPageApiHandler::Post(const JsRequestContext& context, const QString& path,
                           const Json::Value& body) const {
    CHttpRequest http = CHttpRequest::MakePost(path, body);
    AllowTokenRefresh(http);
    httpClient_.Send(std::move(http),
                     InSession([=, this](const CHttpResponse& response) { OnPosted(context, response); }));
}

// The server's own error is an answer, too.
void CPageApiHandler::OnPosted(const JsRequestContext& context, const CHttpResponse& response) const {
    if (!response.body.isObject()) return RefusePost(context, response.GetFailureCode());
    Json::Value answer = response.body;
    if (!response.IsHttpSuccess() && !answer.isMember("errorCode")) answer["errorCode"] = response.status;
    Answer(context, answer);
}
