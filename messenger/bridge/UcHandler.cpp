#include "messenger/bridge/UcHandler.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/PageHttp.h"

namespace {

constexpr size_t kLargestPush = 256 * 1024;

Json::Value MakeUcSyncRequired(const char* reason) {
    Json::Value notice;
    notice["schemaVersion"] = 1;
    notice["source"] = "native";
    notice["reason"] = reason;
    notice["clearViews"] = true;
    return notice;
}

QString GetApiBase() {
    QString base = GetRestBaseUrl();
    while (base.endsWith('/')) base.chop(1);
    return base + "/api";
}

std::string GetPushCommand(int commandCode, const Json::Value& body) {
    if (commandCode == KelPush::UcPhone) return "UcPhone";
    const std::string ownName = JsonGetString(body, "command");
    return ownName.empty() ? "UcEvent" : ownName;
}

}  // namespace

bool IsUcApiPath(const QString& url) {
    return !url.contains("://") && IsPathBelow(url, "/api/uc/");
}

void CUcHandler::getNativeCallCapabilities(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer = SuccessAnswer();
    answer["protocolVersion"] = 1;
    answer["supported"] = false;
    Answer(context, answer);
}

void CUcHandler::ucViewReady(const JsRequestContext& context, const Json::Value&) {
    const bool isAttached = HasSession();
    const Json::Value notice = MakeUcSyncRequired(isAttached ? "viewAttached" : "sessionUnavailable");
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = "UcSyncRequired";
    event["data"] = notice;
    bridge_->PostToSource(context, JsonToCString(event));

    Json::Value answer = SuccessAnswer();
    answer["ucSyncRequired"] = notice;
    if (isAttached) {
        Json::Value& transport = answer["ucTransport"];
        transport["version"] = 1;
        transport["userId"] = CStringToUtf8String(GetOwnUserId());
        transport["apiBase"] = CStringToUtf8String(GetApiBase());
        DebugLog("[UC] ucViewReady → viewAttached (apiBase=" + GetApiBase() + ")");
    } else {
        DebugLog("[UC] ucViewReady → sessionUnavailable (로그인 세션 없음)");
    }
    Answer(context, answer);
}

bool CUcHandler::HasSession() const {
    return !GetOwnUserId().isEmpty() && !httpClient_.GetOrigin().empty();
}

bool CUcHandler::OnPush(int commandCode, const Json::Value& body) {
    if (commandCode != KelPush::UcEvent && commandCode != KelPush::UcPhone) return false;
    OnUcPush(commandCode, body);
    return true;
}

void CUcHandler::OnUcPush(int commandCode, const Json::Value& body) const {
    const QString push = QString::asprintf("push 0x%04X ", commandCode);
    if (GetOwnUserId().isEmpty()) return DebugLog("[UC] " + push + "버림 — 로그인 세션 없음");
    const size_t size = JsonToUtf8(body).size();
    if (size > kLargestPush) {
        return DebugLog("[UC] " + push + QString("버림 — body %1 bytes > 256KiB").arg(size));
    }
    const std::string command = GetPushCommand(commandCode, body);
    DebugLog("[UC] ← push " + Utf8StringToCString(command) + QString(" (%1 bytes)").arg(size));
    bridge_->EmitKelPush(command, body);
}

void CUcHandler::SendUcRequest(const JsRequestContext& context, const Json::Value& request) {
    const std::string requestTag = JsonGetString(request, "requestTag");
    const QString url = JsonGetCString(request, "url");
    const QString method = JsonGetCString(request, "method");
    const auto refuse = [&](int status, const char* text) {
        FailUcRequest(context, requestTag, status, text);
    };
    if (!IsUcApiPath(url)) return refuse(400, "UC URL outside selected server");
    if (!FindHttpMethod(method)) return refuse(405, "UC method not allowed");
    const bool isRead = FindHttpMethod(method) == HttpMethod::Get;
    if (!isRead && !JsonGetBool(request, "uc")) return refuse(405, "UC transport capability required");
    if (!HasSession()) return refuse(503, "UC transport unavailable");

    CHttpRequest http = MakePageHttpRequest(request);
    http.noRedirect = true;
    DebugLog("[UC] → " + method + " " + url.section('?', 0, 0).section('#', 0, 0));
    httpClient_.Send(std::move(http), InSession([=, this](const CHttpResponse& response) {
                         OnUcResponse(context, requestTag, response);
                     }));
}

void CUcHandler::OnUcResponse(const JsRequestContext& context, const std::string& requestTag,
                              const CHttpResponse& response) const {
    Json::Value event = MakeHttpResponseEvent(requestTag, response.status);
    if (response.IsTransportError() || IsForeignPage(response)) {
        event["error"] = "UC response unavailable";
    } else if (!response.body.isNull()) {
        event["data"] = response.body;
    }
    DebugLog(QString("[UC] ← status=%1 body=%2")
                 .arg(response.status)
                 .arg(response.body.isNull() ? "none" : "json"));
    Tell(context, event);
}

void CUcHandler::FailUcRequest(const JsRequestContext& context, const std::string& requestTag, int status,
                               const char* text) const {
    Json::Value event = MakeHttpResponseEvent(requestTag, status);
    event["error"] = text;
    event["notSent"] = true;
    DebugLog(QString("[UC] 미발사 status=%1 (%2)").arg(status).arg(text));
    Tell(context, event);
}

void CUcHandler::Tell(const JsRequestContext& context, const Json::Value& event) const {
    context.Settle();
    if (!bridge_->PostToSource(context, JsonToCString(event))) DebugLog("[UC] 송신자 창 없음 — 응답 skip");
}
