#include <QScopeGuard>

#include "messenger/bridge/AutoSyncHandler.h"
#include "messenger/bridge/PopupHandler.h"
#include "messenger/bridge/ServerPushes.h"
#include "messenger/bridge/ServerSession.h"
#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/BurnHandler.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/mentions/MentionHandler.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/page/Preferences.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/IdleClock.h"

bool CWebView2Bridge::IsFeatureDisabled(const QString& feature) {
    return login_->IsFeatureDisabled(feature);
}

void CWebView2Bridge::login(const JsRequestContext&, const Json::Value& request) {
    reconnect_.Enable();
    login_->Login(request);
}

void CWebView2Bridge::autoLogin(const JsRequestContext& context, const Json::Value& request) {
    reconnect_.Enable();
    login_->AutoLogin(context, request);
}

void CWebView2Bridge::logout(const JsRequestContext& context, const Json::Value& request) {
    const auto forget = qScopeGuard([this] { logoutRequest_ = kForcedLogout; });
    logoutRequest_ = context;
    reconnect_.Disable();
    login_->Logout(request);
}

void CWebView2Bridge::getClientState(const JsRequestContext& context, const Json::Value& request) {
    const bool isFromPanel = popups_.FindWindowType(context.sourceWindow) == PopupWindowType::Panel;
    if (!isFromPanel) return RejectUnknownAction(context);  // the others have sign-in commands of their own
    login_->GetClientState(context, request);
}

void CWebView2Bridge::OnConnectionState(KelConnection connection) {
    if (connection == KelConnection::Up) {
        reconnect_.OnConnectionUp();
        presence_->OnConnected();
        BroadcastEventName("kelConnected");
        return mentions_->OnLoggedIn();
    }
    autoSync_->OnConnectionLost();
    presenceMonitor_->OnConnectionLost();
    GetSyncCacheV3Tracker().OnDisconnected();
    syncEngine_->OnDisconnected();
    burn_->OnConnectionLost();
    retention_->OnDisconnected();
    channelSync_->OnConnectionLost();
    notes_->OnConnectionLost();
    notifications_->OnConnectionLost();
    if (isShutDown_ || GetAppExitingFlag()) return;
    BroadcastEventName("kelDisconnected");
    if (connection == KelConnection::LoginFailed) return;
    if (reconnect_.IsDisabled()) {
        CompleteLogout();
    } else {
        reconnect_.Schedule();
    }
}

void CWebView2Bridge::OnPush(int commandCode, const Json::Value& body) {
    pushes_->OnPush(commandCode, body);
}

void CWebView2Bridge::EmitPresenceUpdate(const Json::Value& users) {
    presence_->EmitPresenceUpdate(users);
}

void CWebView2Bridge::SignalReadyOnce(const QString& eventName) {
    autoSync_->SignalReadyOnce(eventName);
}

void CWebView2Bridge::OnSuspend() {
    presenceMonitor_->OnSuspend();
}

void CWebView2Bridge::OnPowerResume() {
    presenceMonitor_->OnResume();
    burn_->OnResume();
    retention_->OnResume();
    syncEngine_->OnResumeFromSleep();
}

void CWebView2Bridge::OnSessionLockChange() {
    presenceMonitor_->OnSessionLockChange();
    if (GetIdleInfo().isLocked) return;
    burn_->OnResume();
    retention_->OnResume();
}

void CWebView2Bridge::OnShutdownCalledOff() {
    if (!login_->HasSession()) return;
    reconnect_.Enable();
    reconnect_.Schedule();
}

void CWebView2Bridge::OnSessionStarted() {
    presenceMonitor_->OnSessionStarted();
    burn_->OnSessionStart();
    retention_->OnSessionStart();
    SessionLog("[Session] 온라인 (로그인=" + login_->GetLoginMethodText() + ")");
    reconnect_.OnSuccess();
    popupHandler_->RestorePostits();
    toast_.Initialize();
    session_.GetCrashReports().UploadCrashReports(GetDeviceId());
    session_.RenewDamagedStore();
}

void CWebView2Bridge::ForceLogout(const QString& reason) {
    reconnect_.Disable();
    login_->OnTokenExpired(reason);
}

void CWebView2Bridge::ResetHandlers() {
    for (ICommandHandler* handler : handlers_) handler->Reset();
    presenceMonitor_->Stop();
}

void CWebView2Bridge::ResetSessionState() {
    presence_->ForgetSubscriptions();
    ResetHandlers();
}

void CWebView2Bridge::RescheduleBurnDeadline() {
    burn_->ScheduleNextDeadline();
}

void CWebView2Bridge::ResetPresenceSubscriptions() {
    presence_->ForgetSubscriptions();
}

void CWebView2Bridge::CompleteLogout() {
    ResetHandlers();
    if (popups_.IsSuspendOnCloseEnabled()) {
        popups_.SuspendAllForLogout();
        toast_.SuspendForLogout();
    } else {
        popups_.DestroyAll();
        toast_.Shutdown();
    }
    if (mainPage_) mainPage_->SetZoomFactor(1);  // the sign-in page is always shown at its own size
    Resolve(logoutRequest_, Json::objectValue);
}

void CWebView2Bridge::BroadcastEventName(const QString& name) {
    Json::Value event;
    event["event"] = name.toStdString();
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
