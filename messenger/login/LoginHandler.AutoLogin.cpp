// Signing in without the user: when the page starts, and whenever the session was lost.

#include "messenger/login/LoginHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/login/CallbackId.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/store/DBMgr.h"

namespace {

constexpr int kTokenRefused = -2;

constexpr char kSharedReplyName[] = "autoLogin";

// The shared name, or the id under which the page wants this one answer.
QString GetReplyName(const Json::Value& request) {
    const Json::Value& id = JsonGetMember(request, "_loginCallbackId");
    const QString text = JsonGetCString(request, "_loginCallbackId");
    if (IsValidCallbackId(text)) return text;
    if (!id.isNull() && id != "") {
        DebugLog(
            "[AutoLogin] _loginCallbackId 계약 위반(문자열 아님 또는 ^[A-Za-z0-9_]{1,64}$ 불일치) — "
            "공유 이름으로 응답");
    }
    return kSharedReplyName;
}

}  // namespace

void CLoginHandler::AutoLogin(const JsRequestContext& context, const Json::Value& request) {
    const QString replyName = GetReplyName(request);
    if (kelClient_.IsSignedIn()) {
        DebugLog("[Flow] ── AutoLogin 이미 연결됨 → 캐시된 로그인 데이터 resolve");
        Answer(replyName == kSharedReplyName ? context : JsRequestContext{.action = replyName},
               GetLastLoginResult());
        return StartDeferredAutoSync();
    }
    // Beginning anew would cut it off: for ever, when the page asks as soon as it hears that the line stands.
    if (IsSigningIn()) {
        if (!replyNames_.contains(replyName)) replyNames_ += replyName;
        return;
    }
    LoginAttempt attempt = StartAttempt(replyName);
    attempt.isAutoLogin = true;
    DBMgr::GetInstance().WhenStoresOpen(
        [this, attempt, handler = anchor_.GetTarget()](const QString& trouble) {
            if (!handler.IsAlive() || !IsCurrent(attempt)) return;
            if (!trouble.isEmpty()) return RejectLogin(attempt, ErrorAnswer(-1, trouble));
            credentials_.WhenLoaded([this, attempt, handler] {
                if (handler.IsAlive()) SignInByToken(attempt);
            });
        });
}

void CLoginHandler::SignInByToken(LoginAttempt attempt) {
    if (!IsCurrent(attempt)) return;
    if (!exchangedToken_.isEmpty()) {
        return RefreshAccessToken([this, attempt](TokenRefresh outcome) {
            if (outcome == TokenRefresh::Done) return SignInByToken(attempt);
            if (IsCurrent(attempt))
                RejectLogin(attempt, ErrorAnswer(-1, "로그인 정보를 갱신하지 못했습니다."));
        });
    }
    const ReconnectCredential credential = GetReconnectCredential();
    if (!credential.IsComplete()) {
        return EndDeadLogin(attempt, ErrorAnswer(-1, "저장된 credential 없음"), "저장 자격 없음");
    }
    NameAttempt(sessionRefreshToken_.isEmpty() ? "자동(저장 토큰)" : "자동(세션 메모리)");
    attempt.loginId = GetCurrentUserId().isEmpty() ? credential.userId : router_->GetLoginId();
    attempt.userId = credential.userId;
    LogFlow("→ Server  RefreshToken (userId=" + credential.userId + ")");
    BeginSignIn(httpClient_, BeginRefresh(credential),
                MakeHttpResponseHandler<CRefreshTokenResponse>(
                    [this, attempt](const CRefreshTokenResponse& reply) {
                        OnAutoLoginRefreshResponse(attempt, reply);
                    },
                    [this, attempt](int code, const QString& text) {
                        OnAutoLoginRefreshHttpError(attempt, code, text);
                    }));
}

void CLoginHandler::OnAutoLoginRefreshResponse(LoginAttempt attempt, const CRefreshTokenResponse& reply) {
    LogFlow(QString("← Server  RefreshToken (err=%1)").arg(reply.code));
    if (reply.IsOk() && reply.accessToken.isEmpty())
        return OnAutoLoginRefreshHttpError(attempt, -999, "서버 응답에 accessToken 이 없음");
    const bool isStored = reply.IsOk() && StoreTokens(reply);
    SettleRefresh(isStored ? TokenRefresh::Done : TokenRefresh::Failed);
    if (!IsCurrent(attempt)) return;

    const bool isOtherUser = reply.IsOk() && !isStored;
    if (isOtherUser) return EndDeadLogin(attempt, ErrorAnswer(-1, "다른 사용자의 로그인"), "다른 사용자");
    if (reply.code == kTokenRefused) return EndDeadLogin(attempt, reply.raw, "refresh 거부(-2)");
    if (!reply.IsOk()) {
        SessionLog(QString("[Login] 실패 — refresh 오류 errorCode=%1 (일시, 재시도 대상)").arg(reply.code));
        return RejectLogin(attempt, reply.raw);
    }
    if (!reply.userId.isEmpty()) attempt.userId = reply.userId;
    attempt.accessToken = reply.accessToken;
    sessionUserId_ = attempt.userId;
    StashDisabledFeatures(reply.raw, attempt.userId, "/auth/refresh (autoLogin)");
    UpdateDisabledFeatures(reply.raw, "/auth/refresh (autoLogin·재연결)");
    EnterAccount(attempt);
    RunSyncConfig(attempt);
}

void CLoginHandler::OnAutoLoginRefreshHttpError(const LoginAttempt& attempt, int code, const QString& text) {
    LogFlow(QString("← Server  RefreshToken 에러 (status=%1)").arg(code));
    SettleRefresh(TokenRefresh::Failed);
    if (!IsCurrent(attempt)) return;

    const Json::Value error = ParseJsonText(text);
    if (code == 401 && JsonGetInt(error, "errorCode") == kTokenRefused) {
        return EndDeadLogin(attempt, error, "refresh 거부(401,-2)");
    }
    SessionLog(QString("[Login] 실패 — refresh HTTP %1 (일시, 재시도 대상)").arg(code));
    RejectLogin(attempt, ErrorAnswer(code, text));
}

// Nothing that the program can do by itself helps: the user has to sign in.
void CLoginHandler::EndDeadLogin(const LoginAttempt& attempt, const Json::Value& error,
                                 const QString& reason) {
    LogFlow("  " + reason + " — reconnect 중단 + 로그인 화면 전환");
    RejectLogin(attempt, error);
    bridge_->ForceLogout(reason);
}
