#include <QScopeGuard>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/sync/SyncCacheV3Tracker.h"

void CWebView2Bridge::login(const Json::Value& request) {
    reconnect_.Enable();
    login_.Login(request);
}

void CWebView2Bridge::autoLogin(const Json::Value& request) {
    reconnect_.Enable();
    login_.AutoLogin(request);
}

void CWebView2Bridge::logout(const JsRequestContext& context, const Json::Value& request) {
    const auto forget = qScopeGuard([this] { logoutRequest_ = {}; });
    logoutRequest_ = context;
    reconnect_.Disable();
    login_.Logout(request);
}

void CWebView2Bridge::OnConnectionState(KelConnection connection) {
    if (connection == KelConnection::Up) {
        reconnect_.OnConnectionUp();
        return BroadcastEventName("kelConnected");
    }
    GetSyncCacheV3Tracker().OnDisconnected();
    if (isShutDown_ || GetAppExitingFlag()) return;
    BroadcastEventName("kelDisconnected");
    if (connection == KelConnection::LoginFailed) return;
    if (reconnect_.IsDisabled()) {
        CompleteLogout();
    } else {
        reconnect_.Schedule();
    }
}

void CWebView2Bridge::OnSessionStarted() {
    SessionLog("[Session] 온라인 (로그인=" + login_.GetLoginMethodText() + ")");
    reconnect_.OnSuccess();
}

void CWebView2Bridge::ForceLogout(const QString& reason) {
    reconnect_.Disable();
    login_.OnTokenExpired(reason);
}

void CWebView2Bridge::ResetSessionState() {
    CSubscribeMgr::GetInstance().Clear();
    for (ICommandHandler* handler : handlers_) handler->Reset();
}

void CWebView2Bridge::CompleteLogout() {
    readyEvents_.clear();
    for (ICommandHandler* handler : handlers_) handler->Reset();
    ResolveCtx(logoutRequest_, "_logoutResolve", Json::objectValue);
}

void CWebView2Bridge::SignalReadyOnce(const QString& eventName) {
    if (!readyEvents_.contains(eventName)) EmitReadyEvent(eventName);
}

void CWebView2Bridge::EmitReadyEvent(const QString& eventName) {
    readyEvents_.insert(eventName);
    Json::Value event;
    event["event"] = eventName.toStdString();
    PostToMain(JsonToCString(event));
}

void CWebView2Bridge::BroadcastEventName(const char* name) {
    Json::Value event;
    event["event"] = name;
    BroadcastEvent(JsonToCString(event));
}

void CWebView2Bridge::OnTransportStatus(KelTransportState state) {
    Json::Value event;
    event["event"] = "status";
    event["status"] = static_cast<int>(state);
    PostToMain(JsonToCString(event));
}

void CWebView2Bridge::OnTransportError(int code) {
    Json::Value event;
    event["event"] = "error";
    event["code"] = code;
    event["message"] = "네트워크 오류";
    PostToMain(JsonToCString(event));
}
