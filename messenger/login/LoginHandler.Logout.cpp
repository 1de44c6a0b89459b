#include "messenger/login/LoginHandler.h"
#include "messenger/common/Log.h"

void CLoginHandler::Logout(const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->EnterLoginLayout();
    credentials_.DeleteRefreshToken();
    ClearSessionCredential();
    bridge_->ResetSessionState();

    const QString cause = sessionEndCause_.isEmpty() ? "USER_LOGOUT" : sessionEndCause_;
    // The bridge completes the sign-out when it hears of the end.
    if (kelClient_.IsConnected() || kelClient_.IsLoggingIn()) return kelClient_.Disconnect(cause);
    SessionLog("[Logout] 로그아웃 처리 — 세션 이미 끊김 (cause=" + cause + ")");
    bridge_->CompleteLogout();
}

void CLoginHandler::OnTokenExpired(const QString& reason) {
    const QString shownReason = reason.isEmpty() ? "?" : reason;
    sessionEndCause_ = "TOKEN_EXPIRED(" + shownReason + ")";
    SessionLog("[Session] 자격 만료/거부 — " + shownReason + " → 강제 로그아웃");
    bridge_->BroadcastEvent(R"({"event":"forceLogout","message":"Token expired","reason":"TOKEN_EXPIRED"})");
    Logout({});
}

bool CLoginHandler::OnPush(int, const Json::Value&) {
    return false;
}

void CLoginHandler::ClearSessionCredential() {
    if (sessionRefreshToken_.isEmpty() && sessionUserId_.isEmpty()) return;
    DebugLog("[SessionCred] 메모리 재연결 자격 폐기");
    sessionRefreshToken_.clear();
    sessionUserId_.clear();
}
