// Access tokens run out while people work. The refresh token buys new ones; whoever needs them while it is
// out shares its outcome.

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"

namespace {

// The server knows the refresh token no more, or has ended the login. A server in trouble says neither,
// whatever code it adds, and nor does a page of something that stands between us and the server.
bool IsRefusal(const CHttpResponse& response) {
    const bool isForeign = !response.body.isObject() && !response.rawBody.empty();
    if (response.status >= 500 || isForeign) return false;
    const int errorCode = JsonGetInt(response.body, "errorCode");
    return response.status == 401 || response.status == 403 || errorCode == -1 || errorCode == -2 ||
           errorCode == -4;
}

}  // namespace

void CLoginHandler::RefreshAccessToken(CHttpClient::RefreshCallback onDone) {
    if (!exchangedToken_.isEmpty()) {
        refreshWaiters_.push_back(std::move(onDone));
        return DebugLog(
            QString("[AuthRefresh] 이미 진행 중 — 결과 공유 대기 (대기자 %1명)").arg(refreshWaiters_.size()));
    }
    // The sign-in that is under way will bring new tokens.
    if (IsSigningIn() && sessionRefreshToken_.isEmpty()) return onDone(TokenRefresh::Failed);

    const ReconnectCredential credential = GetReconnectCredential();
    if (!credential.IsComplete()) {
        DebugLog("[AuthRefresh] refreshToken 재료 없음 — 거부로 처리(로그아웃 경로)");
        return onDone(TokenRefresh::Refused);
    }
    refreshWaiters_.push_back(std::move(onDone));
    DebugLog("[AuthRefresh] accessToken 갱신 요청 (userId=" + credential.userId + ")");
    const CHttpRequest request = BeginRefresh(credential);
    const HttpCallback onAnswer = [this](const CHttpResponse& response) { OnRefreshResponse(response); };
    if (kelClient_.IsSignedIn()) {
        httpClient_.Send(request, onAnswer);
    } else {
        BeginSignIn(httpClient_, request, onAnswer);  // a sign-in may wait for the outcome
    }
}

void CLoginHandler::OnRefreshResponse(const CHttpResponse& response) {
    if (!response.IsOk()) {
        const bool isRefused = IsRefusal(response);
        DebugLog(QString("[AuthRefresh] 갱신 실패 (http=%1 errorCode=%2) → %3")
                     .arg(response.status)
                     .arg(response.GetErrorCode())
                     .arg(isRefused ? "거부(로그아웃)" : "일시실패(재시도)"));
        return SettleRefresh(isRefused ? GetRefusal() : TokenRefresh::Failed);
    }
    if (!response.body.isObject()) {
        DebugLog("[AuthRefresh] 성공 응답인데 JSON 객체가 아님 — 일시실패(재시도)");
        return SettleRefresh(TokenRefresh::Failed);
    }
    CRefreshTokenResponse reply;
    reply.Parse(response.body);
    if (reply.accessToken.isEmpty()) {
        DebugLog("[AuthRefresh] 성공 응답인데 accessToken 누락 — 거부로 처리");
        return SettleRefresh(GetRefusal());
    }
    if (!StoreTokens(reply)) return SettleRefresh(GetRefusal());
    UpdateDisabledFeatures(response.body, "/auth/refresh (401 재시도)");
    DebugLog(QString("[AuthRefresh] accessToken 갱신 성공 (회전 refreshToken %1)")
                 .arg(reply.refreshToken.isEmpty() ? "없음" : "있음"));
    SettleRefresh(TokenRefresh::Done);
}

// The session's own comes first: the saved one may be another account's.
CLoginHandler::ReconnectCredential CLoginHandler::GetReconnectCredential() const {
    if (!sessionRefreshToken_.isEmpty()) return {sessionUserId_, sessionRefreshToken_};
    return {credentials_.LoadCredentialUserId(), credentials_.LoadRefreshToken()};
}

CHttpRequest CLoginHandler::BeginRefresh(const ReconnectCredential& credential) {
    // A saved login is this session's from here on, and stays so when the user doesn't want it kept any more.
    sessionUserId_ = credential.userId;
    sessionRefreshToken_ = credential.refreshToken;
    exchangedToken_ = credential.refreshToken;

    Json::Value body;
    body["refreshToken"] = credential.refreshToken.toStdString();
    AddClientIp(body);
    return CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::RefreshToken), body);
}

// False when they aren't the session's: somebody has signed in anew meanwhile, or the saved login that had to
// do for want of another token is another user's.
bool CLoginHandler::StoreTokens(const CRefreshTokenResponse& reply) {
    const QString refreshToken = reply.refreshToken.isEmpty() ? exchangedToken_ : reply.refreshToken;
    if (credentials_.LoadRefreshToken() == exchangedToken_) credentials_.SaveRefreshToken(refreshToken);
    if (sessionRefreshToken_ != exchangedToken_) return false;
    const QString user = GetCurrentUserId();
    if (!user.isEmpty() && !reply.userId.isEmpty() && reply.userId != user) {
        DebugLog("[AuthRefresh] 다른 사용자의 토큰 (userId=" + reply.userId + ") — 쓰지 않음");
        return false;
    }
    sessionRefreshToken_ = refreshToken;
    httpClient_.SetTokens(reply.accessToken, refreshToken);
    return true;
}

// A refused token ends the login that it belongs to, and no other one that has begun meanwhile.
TokenRefresh CLoginHandler::GetRefusal() const {
    return sessionRefreshToken_ == exchangedToken_ ? TokenRefresh::Refused : TokenRefresh::Failed;
}

void CLoginHandler::SettleRefresh(TokenRefresh outcome) {
    exchangedToken_.clear();
    for (const CHttpClient::RefreshCallback& onDone : std::exchange(refreshWaiters_, {})) onDone(outcome);
}
