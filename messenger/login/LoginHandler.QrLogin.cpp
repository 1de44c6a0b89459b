// Signing in by a refresh token that the page got from its QR sign-in.

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/login/CallbackId.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/store/DBMgr.h"

namespace {

constexpr int kUnknownFailure = -999;

// What the exchange came to: a code for the page, and the reason for the log, which is empty after a success.
struct QrExchangeVerdict {
    int code = 0;
    QString reason = {};
};

QrExchangeVerdict EvaluateQrExchange(const CHttpResponse& response, const QString& userId) {
    const int status = response.status;
    const Json::Value& errorCode = JsonGetMember(response.body, "errorCode");
    if (status == 401 || status == 403) return {status, "HTTP 401/403"};
    if (status == 503) return {errorCode == -3 ? -3 : status, "HTTP 503"};
    if (status == 408 || status == 429 || (500 <= status && status <= 599))
        return {status, "HTTP 408/429/5xx"};

    if (!response.body.isObject()) return {kUnknownFailure, "응답 본문 없음(전송 실패 포함)"};
    if (!errorCode.isInt()) return {kUnknownFailure, "errorCode 누락"};
    if (errorCode.asInt() != 0) return {errorCode.asInt(), "서버 errorCode"};
    if (JsonGetCString(response.body, "accessToken").isEmpty()) return {kUnknownFailure, "accessToken 누락"};
    const QString confirmedUserId = JsonGetCString(response.body, "userId");
    if (confirmedUserId.isEmpty()) return {kUnknownFailure, "userId 누락"};
    if (confirmedUserId != userId)
        return {kUnknownFailure, "userId 불일치(서버가 확정한 계정 ≠ 화면이 준 계정)"};
    return {};
}

// The id under which the page wants this one answer, its usual one, or the action's name.
QString GetReplyName(const Json::Value& request) {
    const QString loginCallbackId = JsonGetCString(request, "_loginCallbackId");
    if (IsValidCallbackId(loginCallbackId)) return loginCallbackId;
    if (!loginCallbackId.isEmpty()) {
        DebugLog("[QrLogin] _loginCallbackId 계약 위반(^[A-Za-z0-9_]{1,64}$ 불일치) — 요청 id 없이 응답");
    }
    const QString callbackId = JsonGetCString(request, "_callbackId");
    return IsValidCallbackId(callbackId) && callbackId != "autoLogin" ? callbackId : "ssoLogin";
}

}  // namespace

void CLoginHandler::QrLogin(const JsRequestContext& context, const Json::Value& request) {
    qrExchange_ = {.number = qrExchange_.number + 1, .replyName = GetReplyName(request)};
    const QrLoginRequest qrLogin{.number = qrExchange_.number,
                                 .userId = JsonGetCString(request, "userId"),
                                 .loginId = JsonGetCString(request, "loginId"),
                                 .refreshToken = JsonGetCString(request, "refreshToken")};
    if (qrLogin.userId.isEmpty() || qrLogin.refreshToken.isEmpty())
        return RefuseQrLogin(-1, "invalid params");

    DBMgr::GetInstance().WhenStoresOpen(
        [this, qrLogin, context, handler = anchor_.GetTarget()](const QString& trouble) {
            context.Settle();  // it is answered under a name of its own
            if (!handler.IsAlive() || !IsWaiting(qrLogin)) return;
            if (!trouble.isEmpty()) return RefuseQrLogin(-1, trouble);
            SendQrToken(qrLogin);
        });
}

void CLoginHandler::SendQrToken(const QrLoginRequest& request) {
    SessionLog("[Login] 시도 (QR) — 토큰 교환");
    Json::Value body;
    body["refreshToken"] = request.refreshToken.toStdString();
    AddClientIp(body);
    BeginSignIn(httpClient_, CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::RefreshToken), body),
                [this, request](const CHttpResponse& response) { OnQrTokenExchange(request, response); });
}

void CLoginHandler::OnQrTokenExchange(const QrLoginRequest& request, const CHttpResponse& response) {
    if (!IsWaiting(request)) {
        return DebugLog(QString("[QrLogin] 교환 응답 폐기 — 더 새 요청 있음 (seq=%1, 최신=%2, http=%3)")
                            .arg(request.number)
                            .arg(qrExchange_.number)
                            .arg(response.status));
    }
    const QrExchangeVerdict verdict = EvaluateQrExchange(response, request.userId);
    if (!verdict.reason.isEmpty()) {
        SessionLog(QString("[Login] 실패 — QR 토큰 교환 HTTP %1 errorCode=%2")
                       .arg(response.status)
                       .arg(verdict.code));
        DebugLog("[QrLogin] " + verdict.reason);
        return RefuseQrLogin(verdict.code, "QR token exchange failed");
    }
    if (IsSigningIn() || !exchangedToken_.isEmpty()) {
        SessionLog("[Login] 실패 — QR 물러남(다른 로그인 진행 중)");
        return RefuseQrLogin(-1, "login in progress");
    }
    if (!kelClient_.IsSignedIn() || GetCurrentUserId() != request.userId) {
        CLoginResponse reply;
        reply.Parse(response.body);
        return ContinueQrLogin(request, reply);
    }
    UpdateDisabledFeatures(response.body, "/auth/refresh (QR, 같은 계정 연결 중)");
    Answer({.action = std::exchange(qrExchange_.replyName, {})}, GetLastLoginResult());
    StartDeferredAutoSync();
}

void CLoginHandler::ContinueQrLogin(const QrLoginRequest& request, CLoginResponse reply) {
    credentials_.DeleteCredentialUserId();
    credentials_.DeleteRefreshToken();
    ClearSessionCredential();
    LoginAttempt attempt = StartAttempt(std::exchange(qrExchange_.replyName, {}));
    loginMethodLabel_ = "QR";
    attempt.loginId = request.loginId.isEmpty() ? request.userId : request.loginId;
    if (reply.refreshToken.isEmpty()) reply.refreshToken = request.refreshToken;
    TakeOverLine(attempt, request.userId);
    EnterWithTokens(attempt, reply, "/auth/refresh (QR)");
}

bool CLoginHandler::IsWaiting(const QrLoginRequest& request) const {
    return request.number == qrExchange_.number && !qrExchange_.replyName.isEmpty();
}

void CLoginHandler::RefuseQrLogin(int code, const QString& text) {
    Refuse({.action = std::exchange(qrExchange_.replyName, {})}, code, text);
}
