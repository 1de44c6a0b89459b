#include "messenger/bridge/HttpRouteHandler.h"

#include <algorithm>
#include <limits>

#include "messenger/bridge/ForgottenRequest.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/PageHttp.h"
#include "platform/Clock.h"

namespace {

constexpr double kLongestWait = 24 * 60 * 60 * 1000;  // ms; pages may name any number

// The page waits for "deadlineMs" in all, and not beyond the time "deadlineAt": its request may have taken a
// while to get here.
double GetTimeLeft(const Json::Value& request) {
    const double until = JsonGetDouble(request, "deadlineAt", std::numeric_limits<double>::infinity());
    const double left = std::min(JsonGetDouble(request, "deadlineMs"), until - UnixMs());
    return std::clamp(left, 0.0, kLongestWait);
}

// Such a page leaves tokens to the program, which refreshes one that has run out.
void SetDeadline(CHttpRequest& http, const Json::Value& request) {
    const double timeLeft = GetTimeLeft(request);
    http.deadline = TickMs() + static_cast<int64_t>(timeLeft);
    AllowTokenRefresh(http);
    if (http.headers.erase("Authorization") > 0) {
        DebugLog("[HttpRoute] SPA Authorization 헤더 무시 — 토큰은 셸이 붙인다 (" +
                 RedactUrlQuery(http.path) + ")");
    }
    DebugLog(QString("[HttpRoute] 기한 %1ms(남은 %2ms) retry=%3 %4 ")
                 .arg(JsonGetDouble(request, "deadlineMs"), 0, 'f', 0)
                 .arg(timeLeft, 0, 'f', 0)
                 .arg(http.replayOn401)
                 .arg(GetHttpMethodName(http.method)) +
             RedactUrlQuery(http.path));
}

}  // namespace

void CHttpRouteHandler::httpRequest(const JsRequestContext& context, const Json::Value& request) {
    const std::string requestTag = JsonGetString(request, "requestTag");
    const auto refuse = [=, this, page = JsRequestContext{context.sourceWindow}](const char* reason) {
        Json::Value refusal = MakeHttpResponseEvent(requestTag, 0);
        refusal["error"] = reason;
        Tell(page, refusal);
    };
    RefuseWhenForgotten(context, anchor_.GetTarget(), [refuse] { refuse("session changed"); });

    const QString url = JsonGetCString(request, "url");
    if (JsonGetBool(request, "uc") || IsUcApiPath(url)) return uc_.SendUcRequest(context, request);
    const bool isSignedOut = GetOwnUserId().isEmpty();
    if (isSignedOut && !IsSignInUrl(url)) return refuse("not connected");

    CHttpRequest http = MakePageHttpRequest(request);
    if (JsonGetDouble(request, "deadlineMs") > 0) SetDeadline(http, request);
    const HttpCallback onAnswer = InSession(
        [=, this](const CHttpResponse& response) { OnHttpRouteResponse(context, requestTag, response); });
    if (isSignedOut) return SendSignInRequest(httpClient_, http, onAnswer);
    httpClient_.Send(std::move(http), onAnswer);
}

void CHttpRouteHandler::OnHttpRouteResponse(const JsRequestContext& context, const std::string& requestTag,
                                            const CHttpResponse& response) const {
    Json::Value event = MakeHttpResponseEvent(requestTag, response.status);
    if (response.IsTransportError()) {
        event["error"] = CStringToUtf8String(response.error);
    } else if (IsForeignPage(response)) {
        event["error"] = CStringToUtf8String(GetBodyFaultText(response));
    } else {
        event[response.IsOk() ? "data" : "error"] = response.body;
    }
    Tell(context, event);
}

void CHttpRouteHandler::Tell(const JsRequestContext& context, const Json::Value& event) const {
    context.Settle();
    if (bridge_->PostToSource(context, JsonToCString(event))) return;
    DebugLog("[HttpRoute] 송신자 창 없음 — httpResponse skip (tag=" + JsonGetCString(event, "requestTag") +
             ")");
}
