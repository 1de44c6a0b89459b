#include <QStringBuilder>

#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/BurnRedaction.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"

namespace {

// To hand over a longer text takes its time, in each window anew. Few but the one that has asked want it.
constexpr qsizetype kLongAnswer = 16 * 1024;

QString NamePageFunction(const QString& name) {
    return "window[" + JsStringLiteral(name) + "]";
}

// Calls the page function of this name, where there is one. The arguments, JSON texts, go in as they stand: a
// reply may hold anything, "%1" too.
QString BuildCallbackScript(const QString& name, const QString& arguments) {
    const QString function = NamePageFunction(name);
    return "if(" % function % ")" % function % "(" % arguments % ")";
}

// Sign-in answers belong to the main window alone, and the log tells whether they arrived.
bool IsLoginCallbackName(const QString& name) {
    return name.startsWith("_login") || name.startsWith("_autoLogin") || name.startsWith("_ssoLogin");
}

}  // namespace

void CWebView2Bridge::Resolve(const JsRequestContext& context, const Json::Value& value) {
    context.Settle();
    ExecuteCallback(context, Outcome::Resolve, JsonToCString(value));
}

void CWebView2Bridge::ResolveRaw(const JsRequestContext& context, const std::string& json) {
    context.Settle();
    ExecuteCallback(context, Outcome::Resolve, QString::fromStdString(json));
}

void CWebView2Bridge::Reject(const JsRequestContext& context, const Json::Value& error) {
    context.Settle();
    ExecuteCallback(context, Outcome::Reject, JsonToCString(error));
}

void CWebView2Bridge::ResolveInMain(const JsRequestContext& context, const Json::Value& value) {
    context.Settle();
    const QString json = RedactBurnForWindow(kMainWindow, JsonToCString(value));
    ExecuteScriptInMain(BuildCallbackScript(context.CallbackName(Outcome::Resolve), json));
}

void CWebView2Bridge::RunRequestIdCallback(const QString& function, const QString& requestId,
                                           const Json::Value& value) {
    const QString id = JsStringLiteral(requestId);
    ExecuteInEachWindow(JsonToCString(value),
                        [&](const QString& json) { return BuildCallbackScript(function, id % "," % json); });
}

void CWebView2Bridge::ExecuteCallback(const JsRequestContext& context, Outcome outcome, const QString& json) {
    const QString name = context.CallbackName(outcome);
    const auto buildScript = [&](const QString& shown) { return BuildCallbackScript(name, shown); };
    if (IsLoginCallbackName(name)) {
        return DeliverLoginCallback(name, buildScript(RedactBurnForWindow(kMainWindow, json)));
    }
    if (json.size() > kLongAnswer) return ExecuteWhereKnown(name, json, context.sourceWindow);
    ExecuteInEachWindow(json, buildScript);
}

// The window that has asked gets the text at once, any other only when it says that it has the function.
void CWebView2Bridge::ExecuteWhereKnown(const QString& name, const QString& json, WindowId asker) {
    const QString isKnown = "typeof " % NamePageFunction(name) % "=='function'";
    const auto scriptFor = [=](WindowId window) {
        return [=] { return BuildCallbackScript(name, RedactBurnForWindow(window, json)); };
    };
    if (asker == kMainWindow) {
        ExecuteScriptInMain(scriptFor(kMainWindow)());
    } else if (mainPage_) {
        mainPage_->RunScriptIf(isKnown, scriptFor(kMainWindow));
    }
    popups_.ForEachWindow([&](CChildFrame& frame) {
        const auto makeScript = scriptFor(frame.GetId());
        asker == frame.GetId() ? frame.ExecuteScript(makeScript())
                               : frame.ExecuteScriptIf(isKnown, makeScript);
    });
    toast_.ExecuteScriptIf(isKnown, [=] { return BuildCallbackScript(name, RedactBurnText(json)); });
}

void CWebView2Bridge::ExecuteInEachWindow(
    const QString& json, const std::function<QString(const QString& shownJson)>& buildScript) {
    if (!MayContainBurnContent(json)) return ExecuteScriptEverywhere(buildScript(json));
    const auto buildFor = [&](WindowId window) { return buildScript(RedactBurnForWindow(window, json)); };
    ExecuteScriptInMain(buildFor(kMainWindow));
    popups_.ForEachWindow([&](CChildFrame& frame) { frame.ExecuteScript(buildFor(frame.GetId())); });
    toast_.ExecuteScript(buildScript(RedactBurnText(json)));
}

void CWebView2Bridge::DeliverLoginCallback(const QString& name, const QString& script) {
    if (!mainPage_) return DebugLog("[Flow] [LoginCb] " + name + " — 메인 WebView 없음 → 미전달");

    const QString reporting = "(function(){var h=(typeof window[" + JsStringLiteral(name) +
                              "]===\"function\");try{" + script +
                              "}catch(e){return \"THREW:\"+e}return h?\"OK\":\"MISSING\"})()";
    mainPage_->RunScript(reporting, [name](const QString& resultJson) {
        DebugLog("[Flow] [LoginCb] " + name + " → " + (resultJson.isEmpty() ? "(null)" : resultJson));
    });
}

void CWebView2Bridge::ExecuteScriptEverywhere(const QString& script) {
    ExecuteScriptInMain(script);
    popups_.ExecuteScriptAll(script);
    toast_.ExecuteScript(script);
}

void CWebView2Bridge::ExecuteScriptInMain(const QString& script) {
    if (mainPage_) mainPage_->RunScript(script);
}

void CWebView2Bridge::PostToMain(const QString& json) {
    if (mainPage_) mainPage_->PostJson(RedactBurnForWindow(kMainWindow, json));
}

void CWebView2Bridge::BroadcastEvent(const QString& json) {
    PostToMain(json);
    popups_.PostToAll(json);
}

void CWebView2Bridge::EmitKelPush(const Json::Value& command, const Json::Value& data) {
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = command;
    event["data"] = data;
    BroadcastEvent(JsonToCString(event));
}

bool CWebView2Bridge::PostToSource(const JsRequestContext& context, const QString& json) {
    if (!context.HasSourceWindow()) {
        PostToMain(json);
        return mainPage_;
    }
    CChildFrame* popup = popups_.FindByHwnd(context.sourceWindow);
    if (popup) popup->PostToPage(json);
    return popup;
}

bool CWebView2Bridge::ResolveToSource(const JsRequestContext& context, const Json::Value& value) {
    return CallInSource(context, Outcome::Resolve, value);
}

bool CWebView2Bridge::RejectToSource(const JsRequestContext& context, const Json::Value& error) {
    return CallInSource(context, Outcome::Reject, error);
}

bool CWebView2Bridge::CallInSource(const JsRequestContext& context, Outcome outcome,
                                   const Json::Value& value) {
    context.Settle();
    const QString script = BuildCallbackScript(context.CallbackName(outcome), JsonToCString(value));
    if (!context.HasSourceWindow()) {
        ExecuteScriptInMain(script);
        return mainPage_;
    }
    CChildFrame* popup = popups_.FindByHwnd(context.sourceWindow);
    if (popup) popup->ExecuteScript(script);
    return popup;
}
