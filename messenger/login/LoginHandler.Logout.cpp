// Every way in which a session ends for good.

#include "messenger/login/LoginHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"

void CLoginHandler::Logout(const Json::Value&) {
    credentials_.DeleteRefreshToken();
    EndSession("USER_LOGOUT");
}

void CLoginHandler::OnTokenExpired(const QString& reason) {
    const QString shownReason = reason.isEmpty() ? "?" : reason;
    SessionLog("[Session] 자격 만료/거부 — " + shownReason + " → 강제 로그아웃");
    // A token that the keyring hasn't shown us can't be the refused one: it may serve at the next start.
    if (credentials_.HasSavedRefreshToken()) credentials_.DeleteRefreshToken();
    bridge_->BroadcastEvent(R"({"event":"forceLogout","message":"Token expired","reason":"TOKEN_EXPIRED"})");
    EndSession("TOKEN_EXPIRED(" + shownReason + ")");
}

bool CLoginHandler::OnPush(int commandCode, const Json::Value& body) {
    if (commandCode == KelPush::setConfig) settingsRefetch_.OnFrontendVersionSignal(body);
    if (commandCode != KelPush::DualConnectionKickEvent) return false;
    OnDualConnectionKick(body);
    return true;
}

// The account has signed in elsewhere. The page tells the user where, from the push itself.
void CLoginHandler::OnDualConnectionKick(const Json::Value& body) {
    const QString newDevice = JsonGetCString(body, "newDeviceType");
    DebugLog(QString("[Flow] ← Push    DualConnectionKickEvent (newDevice=%1, ip=%2, kickedAt=%3)")
                 .arg(newDevice, JsonGetCString(body, "newDeviceIp"))
                 .arg(JsonGetInt64(body, "kickedAt")));
    SessionLog("[Session] 중복 로그인 kick 수신 (newDevice=" + newDevice + ")");
    credentials_.DeleteRefreshToken();
    bridge_->DisableReconnect();
    EndSession("DUAL_KICK");
}

void CLoginHandler::EndSession(const QString& cause) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->EnterLoginLayout();
    ClearSessionCredential();
    bridge_->ResetSessionState();

    // The bridge completes the sign-out when it hears of the end, as reconnecting is disabled.
    if (!kelClient_.IsIdle()) return kelClient_.Disconnect(cause);
    SessionLog("[Logout] 로그아웃 처리 — 세션 이미 끊김 (cause=" + cause + ")");
    bridge_->CompleteLogout();
}

void CLoginHandler::ClearSessionCredential() {
    if (sessionRefreshToken_.isEmpty() && sessionUserId_.isEmpty()) return;
    DebugLog("[SessionCred] 메모리 재연결 자격 폐기");
    SecureWipeCString(sessionRefreshToken_);
    sessionUserId_.clear();
}
