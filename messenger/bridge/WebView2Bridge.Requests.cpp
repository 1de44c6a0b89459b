#include <exception>

#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/Answers.h"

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

    JsRequestContext context{.sourceWindow = origin.sourceWindow, .callbackId = origin.callbackId};
    if (!context.HasCallbackId()) context.callbackId = GetCallbackId(request);
    context.action = JsonGetCString(request, "action");
    if (context.action == "getChannel") LogChannelRequest(context);
    context.openRequest = std::make_shared<OpenRequest>(MakeRefusal(context));
    RunCommand(context, request);
    // Who hasn't kept the context has answered, or never will: a page doesn't wait for "mousemove".
    if (context.openRequest.use_count() == 1) context.Settle();
}

std::function<void()> CWebView2Bridge::MakeRefusal(const JsRequestContext& context) {
    return [this, context, bridge = anchor_.GetTarget()] {
        PostToUi(bridge, [this, context] {
            DebugLog("[Bridge] 답 없이 버려진 요청 거절: " + context.action + " (cb=" + context.callbackId +
                     ")");
            Reject(context, ErrorAnswer(-1, "session changed"));
        });
    };
}

void CWebView2Bridge::RunCommand(const JsRequestContext& context, const Json::Value& request) {
    const auto command = commandTable_.find(context.action);
    if (command == commandTable_.end()) return RejectUnknownAction(context);

    const auto reject = [&](const char* reason) {
        DebugLog("[Bridge] 명령 실행 중 예외: " + context.action + " — " + QString::fromUtf8(reason));
        Reject(context, ErrorAnswer(-1));
    };
    try {
        command->second(context, request);
    } catch (const std::exception& error) {
        reject(error.what());
    } catch (...) {
        reject("?");
    }
}

void CWebView2Bridge::RejectUnknownAction(const JsRequestContext& context) {
    DebugLog("[Bridge] 미지 명령 즉시 거절: " + context.action + " (cb=" + context.callbackId + ")");
    Json::Value error = ErrorAnswer(-404, "Unhandled action: " + context.action);
    error["action"] = context.action.toStdString();
    Reject(context, error);
}

void CWebView2Bridge::jsLog(const JsRequestContext& context, const Json::Value& request) {
    DebugLog("[JS:" + WindowKind(context) + "] " + JsonGetCString(request, "msg"));
    Resolve(context, true);
}
