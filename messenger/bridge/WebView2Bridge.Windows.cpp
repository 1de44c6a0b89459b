// What pages ask about their program, and what one window has all others told.

#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/bridge/BroadcastSender.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/Answers.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/store/DBMgr.h"
#include "messenger/windows/FrameTheme.h"
#include "messenger/windows/PopupWindowPool.h"

void CWebView2Bridge::getAppInfo(const JsRequestContext& context, const Json::Value&) {
    Json::Value info;
    info["platform"] = kPagePlatform;
    info["deviceType"] = "pc";
    ResolveInMain(context, info);
}

void CWebView2Bridge::getPopupContext(const JsRequestContext& context, const Json::Value&) {
    Resolve(context, SuccessAnswer());
}

void CWebView2Bridge::broadcastTheme(const JsRequestContext& context, const Json::Value& request) {
    QString themeId = JsonGetCString(request, "themeId");
    if (themeId.isEmpty()) themeId = "qz-light";
    DBMgr::GetInstance().SetConfig("themeId", themeId);
    BroadcastFrameTheme(request);
    ExecuteScriptEverywhere("try{localStorage.setItem('qz_theme'," + JsStringLiteral(themeId) +
                            ");dispatchEvent(new Event('themeChanged'))}catch(e){}");
    Resolve(context, SuccessAnswer());
}

// For the windows that open from now on.
void CWebView2Bridge::broadcastSkin(const JsRequestContext& context, const Json::Value& request) {
    const QString skinId = JsonGetCString(request, "skinId");
    if (!skinId.isEmpty()) DBMgr::GetInstance().SetConfig("FRONTEND_SKIN", skinId);
    Resolve(context, SuccessAnswer());
}

void CWebView2Bridge::broadcastPush(const JsRequestContext& context, const Json::Value& request) {
    BroadcastSender sender;
    if (!context.HasSourceWindow()) sender.kind = BroadcastSender::Kind::Main;
    if (const CChildFrame* popup = popups_.FindByHwnd(context.sourceWindow)) {
        sender = {.kind = BroadcastSender::Kind::Popup,
                  .page = popup->GetPageName(),
                  .isPanel = popup->GetWindowType().first == PopupWindowType::Panel};
    }

    const QString event = JsonGetCString(request, "event");
    const QString refusal = ClassifyBroadcastSender(event, sender);
    if (!refusal.isEmpty()) {
        return DebugLog("[BroadcastPush] rejected: " + refusal + " event=" + SanitizeForLog(event) +
                        " from=" + DescribeRequestSender(sender));
    }
    const Json::Value& payload = JsonGetMember(request, "payload");
    EmitKelPush(event.toStdString(), payload.isObject() ? payload : Json::objectValue);
}

void CWebView2Bridge::TellPopupChannels() {
    QStringList codes;
    for (const QString& code : popups_.ListWindowsOfType(PopupWindowType::Chat))
        codes += JsStringLiteral(code);
    if (!codes.isEmpty()) ExecuteScriptInMain("window._popupChannelsSet=new Set([" + codes.join(',') + "])");
}

void CWebView2Bridge::ApplyZoomFactor(double factor) {
    if (mainPage_) mainPage_->SetZoomFactor(factor);
    popups_.SetZoomAll(factor);
}

void CWebView2Bridge::getZoomFactor(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    answer["factor"] = GetZoomFactor();
    Resolve(context, answer);
}

void CWebView2Bridge::setZoomFactor(const JsRequestContext& context, const Json::Value& request) {
    const double factor = ClampZoomFactor(JsonGetDouble(request, "factor", 1));
    DBMgr::GetInstance().SetUserConfig("zoomFactor", QString::number(factor, 'f', 2));
    ApplyZoomFactor(factor);
    DebugLog(QString("[Flow]   setZoomFactor %1 적용").arg(factor, 0, 'f', 2));
    Json::Value answer;
    answer["ok"] = true;
    Resolve(context, answer);
}

void CWebView2Bridge::hardReload(const JsRequestContext&, const Json::Value&) {
    ResetPresenceSubscriptions();
    if (mainPage_) mainPage_->Reload();
}
