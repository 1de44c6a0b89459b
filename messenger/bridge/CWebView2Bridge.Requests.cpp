#include <QScopeGuard>
#include <exception>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"

namespace {

// Pages number their requests or name them; both end up in the name of the function to call.
QString GetCallbackId(const Json::Value& request) {
    const Json::Value& id = JsonGetMember(request, "_callbackId");
    if (id.isString()) return JsonGetCString(request, "_callbackId");
    return id.isNumeric() || id.isBool() ? JsonToCString(id) : QString();
}

QString WindowKind(const JsRequestContext& context) {
    return context.HasSourceWindow() ? "POPUP" : "MAIN";
}

// Tells which window asked for a direct chat that then opened empty.
void LogChannelRequest(const JsRequestContext& context) {
    DebugLog("[EmptyDM] getChannel dispatch from=" + WindowKind(context) +
             " (hwnd=" + QString::number(context.sourceWindow) + ", cb=" + context.callbackId + ")");
}

}  // namespace

void CWebView2Bridge::DispatchMessage(const QString& request) {
    DispatchWithContext({}, request);
}

void CWebView2Bridge::DispatchWithContext(const JsRequestContext& origin, const QString& text) {
    const Json::Value request = ParseJsonText(text);
    if (!request.isObject()) return;

    JsRequestContext context = origin;
    if (!context.HasCallbackId()) context.callbackId = GetCallbackId(request);

    const auto restore = qScopeGuard([this, outer = currentRequest_] { currentRequest_ = outer; });
    currentRequest_ = context;

    const QString action = JsonGetCString(request, "action");
    if (action == "getChannel") LogChannelRequest(context);
    RunCommand(context, action, request);
}

void CWebView2Bridge::RunCommand(const JsRequestContext& context, const QString& action,
                                 const Json::Value& request) {
    const auto command = commandTable_.find(action);
    if (command == commandTable_.end()) return RejectUnknownAction(context, action);

    const auto reject = [&](const char* reason) {
        DebugLog("[Bridge] 명령 실행 중 예외: " + action + " — " + QString::fromUtf8(reason));
        RejectCtxError(context, "_" + action + "Reject", -1, {});
    };
    try {
        command->second(context, request);
    } catch (const std::exception& error) {
        reject(error.what());
    } catch (...) {
        reject("?");
    }
}

void CWebView2Bridge::RejectUnknownAction(const JsRequestContext& context, const QString& action) {
    DebugLog("[Bridge] 미지 명령 즉시 거절: " + action + " (cb=" + context.callbackId + ")");
    Json::Value error;
    error["errorCode"] = -404;
    error["errorMessage"] = "Unhandled action: " + action.toStdString();
    error["action"] = action.toStdString();
    RejectCtx(context, "_" + action + "Reject", error);
}

void CWebView2Bridge::jsLog(const JsRequestContext& context, const Json::Value& request) {
    DebugLog("[JS:" + WindowKind(context) + "] " + JsonGetCString(request, "msg"));
    Resolve("_jsLogResolve", true);
}
