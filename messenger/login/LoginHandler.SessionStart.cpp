// The road that all sign-ins share, from the access token to the page's answer.

#include <utility>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/login/ServerConfig.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/ClientSecurityPolicy.h"
#include "messenger/page/TrustedServers.h"
#include "messenger/store/DBMgr.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "messenger/sync/SyncSeqEngine.h"

namespace {

// Since when the server's settings are known; 0 asks for all of them.
int64_t GetLastConfigTime() {
    for (const char* key :
         {"quorvel.server.bridge.host", "quorvel.server.bridge.port", "quorvel.rest.base-url"}) {
        if (!GetConfig(key).isEmpty()) continue;
        DebugLog(QString("[Flow]   필수 서버 설정 누락 (%1) → SyncConfig lastSyncTime=0 강제").arg(key));
        return 0;
    }
    return DBMgr::GetInstance().GetSyncVersion(SyncVersionKind::ServerConfig);
}

// The log can do without the values, which may be secret.
QString ListKeys(const Json::Value& configs) {
    QStringList keys;
    for (const std::string& key : configs.getMemberNames()) keys += Utf8StringToCString(key);
    return keys.join(", ");
}

}  // namespace

void CLoginHandler::RunSyncConfig(const LoginAttempt& attempt) {
    FetchClientSecurityPolicy(httpClient_, attempt.userId);
    CSyncConfigRequest request;
    // Elsewhere than they say, they are wrong, or the server has changed.
    request.lastSyncTime = IsOpenAsConfigured(httpClient_) ? GetLastConfigTime() : 0;
    SendSignInRequest(
        httpClient_, CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::SyncConfig), request.ToJson()),
        MakeHttpResponseHandler<CSyncConfigResponse>(
            [this, attempt](const CSyncConfigResponse& reply) { OnSyncConfigResponse(attempt, reply); },
            [this, attempt](int code, const QString& text) { OnSyncConfigHttpError(attempt, code, text); }));
}

void CLoginHandler::OnSyncConfigResponse(LoginAttempt attempt, const CSyncConfigResponse& reply) {
    if (!IsCurrent(attempt)) return;
    LogFlow(QString("← Server  SyncConfig (errorCode=%1, %2 keys, resp lastSyncTime=%3)")
                .arg(reply.code)
                .arg(reply.configs.size())
                .arg(reply.lastSyncTime));
    DebugLog("[Flow]   " + ListKeys(reply.configs));
    if (!reply.IsOk()) return RejectLogin(attempt, ErrorAnswer(reply.code, "SyncConfig failed"));

    ApplyServerSettings(reply);
    attempt.bridgeHost = GetBridgeHostFromConfigs(reply.configs, attempt.bridgeHost);
    attempt.bridgePort = GetBridgePortFromConfigs(reply.configs, attempt.bridgePort);
    DBMgr::GetInstance().WhenAccountStoresOpen(
        [this, attempt, handler = anchor_.GetTarget()](const QString& trouble) {
            if (!handler.IsAlive() || !IsCurrent(attempt)) return;
            if (!trouble.isEmpty()) return RejectLogin(attempt, ErrorAnswer(-1, trouble));
            ConnectKel(attempt);
        });
}

void CLoginHandler::OnSyncConfigHttpError(const LoginAttempt& attempt, int code, const QString& text) {
    if (!IsCurrent(attempt)) return;
    RejectLogin(attempt, ErrorAnswer(code, text.isEmpty() ? "SyncConfig request failed" : text));
}

void CLoginHandler::ConnectKel(const LoginAttempt& attempt) {
    LogFlow(QString("→ Server  Binary Connect + HI (%1:%2)").arg(attempt.bridgeHost).arg(attempt.bridgePort));
    kelClient_.HiAsync(
        attempt.bridgeHost, attempt.bridgePort, attempt.userId, attempt.accessToken,
        [this, attempt](bool ok, const CHiResponse& reply) { OnHiResult(attempt, ok, reply); });
}

void CLoginHandler::OnHiResult(const LoginAttempt& attempt, bool ok, const CHiResponse& reply) {
    if (!IsCurrent(attempt)) {
        if (ok) kelClient_.Disconnect("STALE_LOGIN");  // nobody wants this session any more
        return;
    }
    LogFlow(QString("← Server  HI ") + (ok ? "OK" : "실패"));
    if (!ok) return RejectLogin(attempt, ErrorAnswer(-1, "HI failed"));

    hasSession_ = true;
    RecordTrustedServer(QString::fromStdString(httpClient_.GetOrigin()));
    SyncCacheV3Tracker& syncCache = GetSyncCacheV3Tracker();
    syncCache.SetAdvertisedSyncDomains(reply.syncCacheV3Domains);
    syncEngine_.OnHiResponse(reply.syncSeq);
    bridge_->OnSessionStarted();
    syncCache.SendBegin([this](const Json::Value& begin, auto onReply, auto onFail) {
        kelClient_.SendNoopWithBody(begin, std::move(onReply), std::move(onFail));
    });
    lastLoginResult_ = MakeLoginResult(attempt, reply);
    if (IMainWindow* window = bridge_->GetMainWindow()) window->EnterMainLayout();
    Json::Value answer = lastLoginResult_;
    if (!attempt.target.isEmpty()) answer["target"] = attempt.target.toStdString();
    ResolveLogin(answer);
    StartAutoSyncOnPage();
}

Json::Value CLoginHandler::MakeLoginResult(const LoginAttempt& attempt, const CHiResponse& reply) {
    Json::Value result = reply.raw.isObject() ? reply.raw : Json::objectValue;
    if (!result.isMember("userId")) result["userId"] = attempt.userId.toStdString();
    const Json::Value disabledFeatures = TakeDisabledFeatures(attempt.userId);
    if (disabledFeatures.isArray()) result["disabledFeatures"] = disabledFeatures;
    return result;
}

// The new settings may have moved the front end. The page has its answer by now, so it can go.
void CLoginHandler::StartAutoSyncOnPage() {
    IMainWindow* window = bridge_->GetMainWindow();
    autoSyncDeferred_ = window && window->NavigateToIndexIfChanged();
    if (autoSyncDeferred_) {
        LogFlow("  SPA URL 변경 → Navigate 실행 (AutoSync 는 새 문서가 물어 올 때)");
    } else if (autoSyncStarter_) {
        autoSyncStarter_();
    }
}

void CLoginHandler::StartDeferredAutoSync() {
    if (!autoSyncDeferred_) return;
    autoSyncDeferred_ = false;
    LogFlow("  새 문서 준비 → AutoSync 시작");
    if (autoSyncStarter_) autoSyncStarter_();
}

void CLoginHandler::ResolveLogin(const Json::Value& answer) {
    for (const QString& name : std::exchange(replyNames_, {})) {
        LogFlow("→ JS      _" + name + "Resolve 발사");
        Answer({.action = name}, answer);
    }
}

void CLoginHandler::RejectLogin(const LoginAttempt& attempt, const Json::Value& error) {
    for (const QString& name : std::exchange(replyNames_, {})) {
        LogFlow("→ JS      _" + name + "Reject 발사");
        bridge_->Reject({.action = name}, error);
    }
    if (!attempt.isAutoLogin) return bridge_->ResetSessionState();  // whoever was here before has made room
    // A session that has only lost its line goes on with what is stored.
    if (!hasSession_) LeaveAccount();
    bridge_->OnReconnectAttemptFailed();
}
