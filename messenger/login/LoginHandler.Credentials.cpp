// What the sign-in page asks and says about staying signed in.

#include "messenger/login/LoginHandler.h"
#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"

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
    Json::Value answer;
    answer["userId"] = credentials_.LoadCredentialUserId().toStdString();
    answer["password"] = "";  // never kept; the page expects the member
    answer["autoLogin"] = hasSavedLogin;
    const QString themeId = GetConfig("themeId");
    if (!themeId.isEmpty()) answer["themeId"] = themeId.toStdString();
    Answer(context, answer);
}
