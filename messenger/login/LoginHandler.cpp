#include "messenger/login/LoginHandler.h"

#include <QMessageBox>
#include <utility>

#include "messenger/common/Config.h"
#include "messenger/common/CrashHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/ServerClock.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/page/ClientSecurityPolicy.h"
#include "messenger/page/Preferences.h"
#include "messenger/store/DBMgr.h"
#include "messenger/sync/RepairSyncRegistry.h"
#include "platform/Clock.h"
#include "platform/NetworkWatch.h"
#include "platform/Numbers.h"

namespace {

constexpr char kPasswordLogin[] = "login";

Json::Value MakePasswordLogin(const Json::Value& request) {
    Json::Value body;
    body["loginId"] = JsonGetString(request, "userId");
    body["password"] = JsonGetString(request, "password");
    body["deviceId"] = GetDeviceId().toStdString();
    body["deviceType"] = "pc";
    const std::string selectedUserId = JsonGetString(request, "selectedUserId");
    if (!selectedUserId.empty()) body["selectedUserId"] = selectedUserId;
    return body;
}

}  // namespace

void CLoginHandler::Login(const Json::Value& request) {
    DBMgr::GetInstance().WhenStoresOpen(
        [this, request, handler = anchor_.GetTarget()](const QString& trouble) {
            if (!handler.IsAlive()) return;
            if (!trouble.isEmpty()) return Refuse({.action = kPasswordLogin}, -1, trouble);
            SignInByPassword(request);
        });
}

void CLoginHandler::SignInByPassword(const Json::Value& request) {
    AbandonExchanges();
    ClearSessionCredential();
    LoginAttempt attempt = StartAttempt(kPasswordLogin);
    NameAttempt("수동");
    attempt.loginId = JsonGetCString(request, "userId");
    const QString host = JsonGetCString(request, "host");
    const int port = JsonGetInt(request, "port");
    if (!host.isEmpty()) attempt.bridgeHost = host;
    if (port != 0) attempt.bridgePort = port;

    EndOldLine();

    Json::Value body = MakePasswordLogin(request);
    AddClientIp(body);
    LogFlow("→ Server  REST login (userId=" + attempt.loginId + ", " + GetRestBaseUrl() + ")");
    BeginSignIn(httpClient_, CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::Login), body),
                [this, attempt](const CHttpResponse& response) { OnRestLoginResponse(attempt, response); });
}

void CLoginHandler::OnRestLoginResponse(const LoginAttempt& attempt, const CHttpResponse& response) {
    if (!IsCurrent(attempt)) return;
    CLoginResponse reply;
    reply.Parse(response.body);
    LogFlow(QString("← Server  REST login (HTTP %1, errorCode=%2)").arg(response.status).arg(reply.code));

    // The name fits several accounts; whatever else the reply says, the user chooses one and asks again.
    if (reply.loginStatus == "SELECT_REQUIRED") {
        SessionLog("[Login] 후보 선택 필요 (SELECT_REQUIRED) — FE 가 선택 후 재시도");
        if (replyNames_.removeAll(kPasswordLogin) > 0) Answer({.action = kPasswordLogin}, response.body);
        return AbandonAttempt();  // who only joined it can't choose
    }
    // A page of something that stands between us and the server is no acceptance, whatever its status.
    if (response.IsOk() && !reply.accessToken.isEmpty())
        return EnterWithTokens(attempt, reply, "/auth/login");

    SessionLog(QString("[Login] 실패 — REST login HTTP %1 errorCode=%2")
                   .arg(response.status)
                   .arg(response.GetErrorCode()));
    Json::Value error = response.body.isObject() ? response.body : Json::objectValue;
    if (IsErrorCodeZero(error)) error["errorCode"] = response.GetFailureCode();
    RejectLogin(attempt, error);
}

void CLoginHandler::EnterWithTokens(LoginAttempt attempt, const CLoginResponse& reply,
                                    const QString& source) {
    attempt.userId = reply.userId.isEmpty() ? attempt.loginId : reply.userId;
    attempt.accessToken = reply.accessToken;
    SignOutOtherUser(attempt);
    httpClient_.SetTokens(reply.accessToken, reply.refreshToken);
    if (!reply.refreshToken.isEmpty()) {
        sessionRefreshToken_ = reply.refreshToken;
        sessionUserId_ = attempt.userId;
    }
    StashDisabledFeatures(reply.raw, attempt.userId, source);
    EnterAccount(attempt);
    RunSyncConfig(attempt);
}

CLoginHandler::LoginAttempt CLoginHandler::StartAttempt(const QString& replyName) {
    replyNames_.removeAll(replyName);  // by now, the page functions of this name belong to the newer request
    AbandonAttempt();

    replyNames_ = {replyName};
    loginStartTick_ = TickMs();
    LoginAttempt attempt;
    attempt.number = lastAttempt_;
    attempt.bridgeHost = GetConfig("quorvel.server.bridge.host");
    attempt.bridgePort = ParseIntOrZero(GetConfig("quorvel.server.bridge.port"));
    return attempt;
}

void CLoginHandler::NameAttempt(const QString& methodLabel) {
    loginMethodLabel_ = methodLabel;
    SessionLog("[Login] 시도 (" + methodLabel + ")");
}

// Neither the REST client nor the Kel session tells whoever started what they forget, and the page waits.
void CLoginHandler::AbandonAttempt() {
    ++lastAttempt_;
    for (const QString& name : std::exchange(replyNames_, {})) {
        Refuse({.action = name}, -1, "로그인이 취소되었습니다.");
    }
}

// Somebody has typed a password, or the REST client has forgotten what it was asked. Nor does anybody want a
// ticket then that has come before: any web page can open such a link, and the next page would sign in by it.
void CLoginHandler::AbandonExchanges() {
    delete accountQuestion_.data();
    PendingPortalTicket().clear();
    for (Exchange* exchange : {&ticketExchange_, &qrExchange_}) {
        const QString name = std::exchange(exchange->replyName, {});
        if (!name.isEmpty()) Refuse({.action = name}, -1, "로그인이 취소되었습니다.");
    }
}

void CLoginHandler::EndOldLine() {
    if (!kelClient_.IsIdle()) kelClient_.Disconnect("RELOGIN");
    // The reconnect that this has armed would sign the old user in, or cut the new sign-in off.
    bridge_->DisableReconnect();
    bridge_->EnableReconnect();
}

void CLoginHandler::TakeOverLine(LoginAttempt& attempt, const QString& userId) {
    if (!hasSession_ || GetCurrentUserId() != userId) return EndOldLine();
    // The user's session has only lost its line. It goes on if this sign-in fails, and so does its reconnect.
    attempt.isAutoLogin = true;
    if (!kelClient_.IsIdle()) kelClient_.Disconnect("RELOGIN");
}

// The people, rooms and tokens of whoever was here before are not this user's, whether the line still stood
// or not.
void CLoginHandler::SignOutOtherUser(LoginAttempt& attempt) {
    const QString otherUser = GetCurrentUserId();
    if (otherUser.isEmpty() || otherUser == attempt.userId) return;
    const QStringList replyNames = std::exchange(replyNames_, {});  // this sign-in goes on
    bridge_->DisableReconnect();
    Logout({});
    bridge_->EnableReconnect();
    replyNames_ = replyNames;
    attempt.number = lastAttempt_;
}

void CLoginHandler::EnterAccount(const LoginAttempt& attempt) {
    credentials_.ClearResumeLogin();
    router_->SetLoginId(attempt.loginId);
    router_->SetUserId(attempt.userId);
    router_->SetDefaultMode(RequestRoad::Rest);
    SetCurrentUserId(attempt.userId);
    SetCrashUser(attempt.userId);
    SetAccountUserId(attempt.loginId);
    const int64_t begin = TickMs();
    DBMgr::GetInstance().InitPath(attempt.userId);
    SetConfig(kLastUser, attempt.userId);
    LogFlow(QString("  DBMGR->InitPath: %1ms").arg(TickMs() - begin));
}

// The stores stay open, but nobody may read them any more, nor ask the servers in the user's name.
void CLoginHandler::LeaveAccount() {
    hasSession_ = false;
    httpClient_.ForgetTokens();
    router_->SetLoginId({});
    router_->SetUserId({});
    SetCurrentUserId({});
    SetCrashUser({});
    SetAccountUserId({});
}

void CLoginHandler::ResetSession() {
    AbandonAttempt();
    AbandonExchanges();
    settingsRefetch_.Cancel();
    LeaveAccount();
    ResetClientSecurityPolicy();
    userDirectory_.Clear();
    CSubscribeMgr::GetInstance().Clear();
    GetRepairSyncRegistry().Clear();
    router_->ResetEndpoints();
    httpClient_.Reset();
    SettleRefresh(TokenRefresh::Failed);  // its request was cancelled with the others and calls nobody
    ResetServerClock();
}

void CLoginHandler::AddClientIp(Json::Value& body) {
    const QString address = GetLocalIPv4Address();
    if (!address.isEmpty()) body["clientIp"] = address.toStdString();
}

void CLoginHandler::LogFlow(const QString& text) const {
    DebugLog(QString("[Flow] ") + text + QString(" (T+%1ms)").arg(TickMs() - loginStartTick_));
}
