// What the sign-in page asks and says about staying signed in.

#include "messenger/login/LoginHandler.h"
#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "platform/WhileAlive.h"

void CLoginHandler::SetCredential(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value data = JsonGetDataObject(request, "userId");
    const QString userId = JsonGetCString(data, "userId");
    const bool keepLogin = JsonGetBool(data, "autoLogin") || JsonGetDouble(data, "autoLogin") != 0;
    if (!data.isObject() || (keepLogin && userId.isEmpty())) {
        return Answer(context, ErrorAnswer(-1, "userId 없음"));
    }

    const QString refreshToken = httpClient_.GetRefreshToken();
    const bool isSameUser = credentials_.LoadCredentialUserId() == userId;
    if (!keepLogin) {
        credentials_.DeleteCredentialUserId();
        credentials_.DeleteRefreshToken();
    } else {
        credentials_.SaveCredentialUserId(userId);
        if (!refreshToken.isEmpty()) {
            credentials_.SaveRefreshToken(refreshToken);
        } else if (!isSameUser) {
            credentials_.DeleteRefreshToken();
        }
    }

    Answer(context);
}

void CLoginHandler::GetCredential(const JsRequestContext& context, const Json::Value&) {
    credentials_.WhenLoaded([this, context, handler = anchor_.GetTarget()] {
        if (handler.IsAlive()) AnswerGetCredential(context);
    });
}

void CLoginHandler::AnswerGetCredential(const JsRequestContext& context) {
    const bool hasSavedLogin = credentials_.HasSavedLogin();
    if (!hasSavedLogin && credentials_.HasSavedRefreshToken()) {
        DebugLog("[Credential] 고아 refreshToken(userId 항목 없음) 정리 — autoLogin:false 로 응답");
        credentials_.DeleteRefreshToken();
    }
    const std::optional<ResumeLogin> resumed = credentials_.GetPendingResumeLogin();
    if (resumed) {
        DebugLog("[Credential] 업데이트 재시작 — 세션 로그인 넘겨받음");
        sessionRefreshToken_ = resumed->refreshToken;
        sessionUserId_ = resumed->userId;
    }
    // A session that has only lost its line comes back without the user, who may not want it kept.
    const bool isComingBack = hasSession_ && !kelClient_.IsSignedIn();
    QString userId = isComingBack ? router_->GetLoginId() : credentials_.LoadCredentialUserId();
    if (resumed) userId = resumed->userId;
    Json::Value answer;
    answer["userId"] = userId.toStdString();
    answer["password"] = "";  // never kept; the page expects the member
    answer["autoLogin"] = hasSavedLogin || resumed || isComingBack;
    const QString themeId = GetConfig("themeId");
    if (!themeId.isEmpty()) answer["themeId"] = themeId.toStdString();
    Answer(context, answer);
}

void CLoginHandler::GetRestartResumeCredential(std::function<void(const QString& argument)> onDone) {
    if (!exchangedToken_.isEmpty()) {
        return RefreshAccessToken([=, this](TokenRefresh) { GetRestartResumeCredential(onDone); });
    }
    const ResumeLogin login{router_->GetLoginId(), sessionRefreshToken_};
    const bool isSaved =
        credentials_.HasSavedLogin() && credentials_.LoadRefreshToken() == login.refreshToken;
    if (isSaved || login.refreshToken.isEmpty() || login.userId.isEmpty()) return onDone({});
    credentials_.SaveRestartResumeLogin(
        login, WhileAlive(anchor_.GetTarget(), [=, this](const QString& argument) {
            // The keyring may have taken its time: the session has new tokens since, or is over.
            const bool isNewest = exchangedToken_.isEmpty() && sessionRefreshToken_ == login.refreshToken;
            if (isNewest) return onDone(argument);
            credentials_.DeleteRestartResumeLogin();
            GetRestartResumeCredential(onDone);
        }));
}
