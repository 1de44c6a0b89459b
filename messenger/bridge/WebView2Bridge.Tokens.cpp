#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/windows/PopupWindowPool.h"

namespace {

// A function of the new token and its user, {"t": ..., "u": ...}. It changes the token in the page's record
// and nothing else, and says what it did.
constexpr char kSyncScript[] =
    "(function(p){try{var r=localStorage.getItem('qz_auth');if(!r)return 'no_qz_auth';var a=JSON.parse(r);"
    "if(!a||typeof a!=='object'||!a.accessToken)return 'malformed';"
    "if(a.userId!==p.u)return 'user_mismatch';"
    "if(a.accessToken===p.t)return 'same';"
    "a.accessToken=p.t;localStorage.setItem('qz_auth',JSON.stringify(a));return 'applied';"
    "}catch(e){return 'error:'+e}})";

// The same for a popup, which was given the token when it opened.
constexpr char kPopupSyncScript[] =
    "(function(p){try{var d=window._kelInitData;if(!d||!d.token)return;if(d.loginUserId!==p.u)return;"
    "d.token=p.t;}catch(e){}})";

// Whose token it is: the "sub" of the JSON between the dots. Empty when there is none.
std::string DecodeTokenSubject(const QString& token) {
    if (token.count('.') < 2) return {};
    const QByteArray payload =
        QByteArray::fromBase64(token.section('.', 1, 1).toLatin1(), QByteArray::Base64UrlEncoding);
    return JsonGetString(ParseJsonUtf8(payload.toStdString()), "sub");
}

}  // namespace

void CWebView2Bridge::SyncTokenToMain(const QString& token) {
    const std::string subject = DecodeTokenSubject(token);
    if (subject.empty()) return DebugLog("[TokenSync] 토큰 주인(sub)을 못 읽음 — FE 토큰 안 바꿈");

    Json::Value news;
    news["t"] = token.toStdString();
    news["u"] = subject;
    const QString argument = "(" + JsonToCString(news) + ")";
    popups_.ExecuteScriptAll(kPopupSyncScript + argument);
    if (!mainPage_) return DebugLog("[TokenSync] 메인 WebView 없음 — qz_auth 안 바꿈");
    mainPage_->RunScript(kSyncScript + argument, [this, bridge = anchor_.GetTarget()](const QString& result) {
        if (bridge.IsAlive()) LogTokenSyncResult(result);
    });
}

// One line for each change: tokens change all day.
void CWebView2Bridge::LogTokenSyncResult(const QString& result) {
    if (result == lastTokenSyncResult_) return;
    lastTokenSyncResult_ = result;
    DebugLog("[TokenSync] 메인 qz_auth → " + (result.isEmpty() ? "(null)" : result));
}
