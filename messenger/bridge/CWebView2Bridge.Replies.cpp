#include <QStringBuilder>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/BurnRedaction.h"

namespace {

// Calls the page function of this name, where there is one. The JSON text goes in as it stands: a reply may
// hold anything, "%1" too.
QString BuildCallbackScript(const QString& name, const QString& json) {
    const QString function = "window[" + JsStringLiteral(name) + "]";
    return "if(" % function % ")" % function % "(" % json % ")";
}

// Sign-in answers belong to the main window alone, and the log tells whether they arrived.
bool IsLoginCallbackName(const QString& name) {
    return name.startsWith("_login") || name.startsWith("_autoLogin") || name.startsWith("_ssoLogin");
}

}  // namespace

void CWebView2Bridge::ResolveCtx(const JsRequestContext& context, const QString& defaultName,
                                 const Json::Value& value) {
    ExecuteCallback(context.CallbackName(defaultName, Outcome::Resolve), JsonToCString(value));
}

void CWebView2Bridge::Resolve(const QString& defaultName, const Json::Value& value) {
    ResolveCtx(currentRequest_, defaultName, value);
}

void CWebView2Bridge::ResolveRaw(const QString& defaultName, const std::string& json) {
    ExecuteCallback(currentRequest_.CallbackName(defaultName, Outcome::Resolve),
                    QString::fromStdString(json));
}

void CWebView2Bridge::RejectCtx(const JsRequestContext& context, const QString& defaultName,
                                const Json::Value& value) {
    ExecuteCallback(context.CallbackName(defaultName, Outcome::Reject), JsonToCString(value));
}

void CWebView2Bridge::Reject(const QString& defaultName, const Json::Value& value) {
    RejectCtx(currentRequest_, defaultName, value);
}

void CWebView2Bridge::RejectCtxError(const JsRequestContext& context, const QString& defaultName, int code,
                                     const QString& message) {
    Json::Value error;
    error["errorCode"] = code;
    if (!message.isEmpty()) error["errorMessage"] = message.toStdString();
    RejectCtx(context, defaultName, error);
}

void CWebView2Bridge::RejectError(const QString& defaultName, int code, const QString& message) {
    RejectCtxError(currentRequest_, defaultName, code, message);
}

void CWebView2Bridge::ResolveInMain(const QString& defaultName, const Json::Value& value) {
    const QString name = currentRequest_.CallbackName(defaultName, Outcome::Resolve);
    const QString json = RedactBurnForWindow(kMainWindow, JsonToCString(value));
    ExecuteScriptInMain(BuildCallbackScript(name, json));
}

void CWebView2Bridge::ExecuteCallback(const QString& name, const QString& json) {
    const QString script = BuildCallbackScript(name, RedactBurnForWindow(kMainWindow, json));
    if (IsLoginCallbackName(name)) {
        DeliverLoginCallback(name, script);
    } else {
        ExecuteScriptEverywhere(script);
    }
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
}

void CWebView2Bridge::ExecuteScriptInMain(const QString& script) {
    if (mainPage_) mainPage_->RunScript(script);
}

void CWebView2Bridge::PostToMain(const QString& json) {
    if (mainPage_) mainPage_->PostJson(RedactBurnForWindow(kMainWindow, json));
}

void CWebView2Bridge::BroadcastEvent(const QString& json) {
    PostToMain(json);
}

// Only the main window has a page so far; one that isn't there any more has none.
PageHost* CWebView2Bridge::FindSourcePage(const JsRequestContext& context) const {
    return context.HasSourceWindow() ? nullptr : mainPage_;
}

bool CWebView2Bridge::PostToSource(const JsRequestContext& context, const QString& json) {
    PageHost* page = FindSourcePage(context);
    if (page) page->PostJson(RedactBurnForWindow(context.sourceWindow, json));
    return page;
}

bool CWebView2Bridge::ResolveToSource(const JsRequestContext& context, const QString& defaultName,
                                      const Json::Value& value) {
    return CallInSource(context, context.CallbackName(defaultName, Outcome::Resolve), value);
}

bool CWebView2Bridge::RejectToSource(const JsRequestContext& context, const QString& defaultName,
                                     const Json::Value& value) {
    return CallInSource(context, context.CallbackName(defaultName, Outcome::Reject), value);
}

bool CWebView2Bridge::CallInSource(const JsRequestContext& context, const QString& name,
                                   const Json::Value& value) {
    PageHost* page = FindSourcePage(context);
    if (page) page->RunScript(BuildCallbackScript(name, JsonToCString(value)));
    return page;
}
