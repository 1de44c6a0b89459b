// Signs the user in and out, and keeps the session's tokens fresh.
//
// A password, a refresh token from an earlier sign-in, the company portal's ticket or the token of a QR
// sign-in gives an access token over REST. From there all roads are one: RunSyncConfig() fetches the server's
// settings, ConnectKel() starts the Kel session with HI, and the page gets its answer. Every attempt has a
// number, and the replies of an older one change nothing.
//
// A refresh token lies in up to two places: in memory for as long as the session, and in the keyring when the
// user wants to stay signed in. The server replaces it with every use, so only one request at a time may
// carry it, and the new one goes wherever the old one lay.
//
// The bridge owns it. UI thread.
//
// A topic a file: LoginHandler.cpp (password, end of a session), .SessionStart.cpp (settings, HI, the
// answer), .Settings.cpp (applying them; disabled features), .Logout.cpp (sign-out, expiry, kick),
// .Refresh.cpp (access tokens), .AutoLogin.cpp, .Portal.cpp (portal tickets; panels), .QrLogin.cpp and
// .Credentials.cpp (the page's credential commands).
#pragma once

#include <json/value.h>

#include <QPointer>
#include <QString>
#include <cstdint>
#include <functional>
#include <vector>

#include "messenger/directory/UserDirectory.h"
#include "messenger/login/CredentialStore.h"
#include "messenger/login/SettingsRefetch.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/KelResponses.h"
#include "messenger/page/ICommandHandler.h"
#include "platform/UiThread.h"

class CSyncSeqEngine;
class QMessageBox;

class CLoginHandler final : public ICommandHandler {
public:
    // All of them must outlive it.
    CLoginHandler(KelClient& kelClient, CHttpClient& httpClient, CUserDirectory& userDirectory,
                  CredentialStore& credentials, CSyncSeqEngine& syncEngine)
        : kelClient_(kelClient),
          httpClient_(httpClient),
          userDirectory_(userDirectory),
          credentials_(credentials),
          syncEngine_(syncEngine) {}

    // Starts the synchronisation that follows a sign-in, when the page has had its answer.
    void SetAutoSyncStarter(std::function<void()> startAutoSync) {
        autoSyncStarter_ = std::move(startAutoSync);
    }

    // ---- The pages' commands. The bridge enables or disables reconnecting before it calls them.

    void Login(const Json::Value& request);
    // Also what the reconnect scheduler calls, with an empty request. Who asks while a sign-in is under way
    // shares its outcome.
    void AutoLogin(const JsRequestContext& context, const Json::Value& request);
    void Logout(const Json::Value& request);

    // Signs in by the portal's ticket, if one waits. Otherwise the answer tells who is signed in, or that
    // there was no ticket.
    void CheckPortalTicket(const JsRequestContext& context, const Json::Value& request);
    // Signs in by a refresh token that the page got from its QR sign-in ("ssoLogin"). Only the newest of
    // several requests is answered.
    void QrLogin(const JsRequestContext& context, const Json::Value& request);
    // Tells a panel whether it can use the main window's session.
    void GetClientState(const JsRequestContext& context, const Json::Value& request);

    // Whether the user wants to stay signed in. The page says so after the sign-in.
    void SetCredential(const JsRequestContext& context, const Json::Value& request);
    // Whom the sign-in page offers, and whether it may sign in by itself. Answers when the keyring has.
    void GetCredential(const JsRequestContext& context, const Json::Value& request);

    // Keeps a login that isn't saved for the process that takes this one's place, and calls back with the
    // argument that tells it so, empty when there is nothing to hand over. Waits for new tokens that are on
    // their way, since the old ones are worth nothing any more.
    void GetRestartResumeCredential(std::function<void(const QString& argument)> onDone);

    // ---- While signed in

    // Gets a new access token; who asks while one is on its way shares the outcome. The REST client's refresh
    // runner.
    void RefreshAccessToken(CHttpClient::RefreshCallback onDone);

    // The server has refused the session's refresh token: signs out and tells the pages.
    void OnTokenExpired(const QString& reason);

    // Whether somebody is signed in, be the line up or down.
    bool HasSession() const { return hasSession_; }

    bool IsFeatureDisabled(const QString& feature) const;

    // How the current session was made, for the log, and when its sign-in began, by TickMs().
    const QString& GetLoginMethodText() const { return loginMethodLabel_; }
    int64_t GetLoginStartTick() const { return loginStartTick_; }

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

protected:
    void OnReset() override { ResetSession(); }

private:
    // One sign-in on its way from the access token to the page's answer.
    struct LoginAttempt {
        uint64_t number = 0;
        QString loginId;  // as the user typed it, or as the keyring has it
        QString userId;
        QString accessToken;
        QString bridgeHost;  // of the Kel server
        int bridgePort = 0;
        bool isAutoLogin = false;  // a failure counts for the reconnect scheduler
        QString target = {};       // where in the front end the portal wants the user to go
    };

    // A ticket or token is with the server, which says whose it is. Until it is accepted nothing else
    // changes.
    struct Exchange {
        uint32_t number = 0;  // only the newest one's reply counts
        QString replyName;    // who waits for it; empty when none is on its way
    };
    struct QrLoginRequest {
        uint32_t number = 0;
        QString userId;
        QString loginId;
        QString refreshToken;
    };

    // A refresh token with which the program can sign in by itself.
    struct ReconnectCredential {
        QString userId;
        QString refreshToken;
        bool IsComplete() const { return !userId.isEmpty() && !refreshToken.isEmpty(); }
    };

    // The configuration's key for the id of who has signed in here last. A kept login is his, and has only
    // the name that he typed.
    static constexpr char kLastUser[] = "client.last-user";

    // LoginHandler.cpp
    void SignInByPassword(const Json::Value& request);
    void OnRestLoginResponse(const LoginAttempt& attempt, const CHttpResponse& response);
    // The session's tokens are there. `source` names the reply in the log.
    void EnterWithTokens(LoginAttempt attempt, const CLoginResponse& reply, const QString& source);
    void ResetSession();

    // Begins a sign-in that the page asked for under this name. One that is still under way is abandoned.
    LoginAttempt StartAttempt(const QString& replyName);
    void NameAttempt(const QString& methodLabel);
    bool IsCurrent(const LoginAttempt& attempt) const { return attempt.number == lastAttempt_; }
    bool IsSigningIn() const { return !replyNames_.isEmpty(); }
    void AbandonAttempt();
    void AbandonExchanges();
    void EndOldLine();
    // The same for a sign-in of which it is known already whose it is.
    void TakeOverLine(LoginAttempt& attempt, const QString& userId);
    // The access token is there: from here on this is the user, and the stores are the account's.
    void EnterAccount(const LoginAttempt& attempt);
    void LeaveAccount();
    void SignOutOtherUser(LoginAttempt& attempt);
    void LogFlow(const QString& text) const;  // with the time since the sign-in began
    // Tells the server the machine's address, where it has one. Every REST request for a token does.
    static void AddClientIp(Json::Value& body);

    // LoginHandler.SessionStart.cpp
    void RunSyncConfig(const LoginAttempt& attempt);
    void OnSyncConfigResponse(LoginAttempt attempt, const CSyncConfigResponse& reply);
    void OnSyncConfigHttpError(const LoginAttempt& attempt, int code, const QString& text);
    void ConnectKel(const LoginAttempt& attempt);
    void OnHiResult(const LoginAttempt& attempt, bool ok, const CHiResponse& reply);
    Json::Value MakeLoginResult(const LoginAttempt& attempt, const CHiResponse& reply);
    void StartAutoSyncOnPage();
    void StartDeferredAutoSync();
    void ResolveLogin(const Json::Value& answer);
    void RejectLogin(const LoginAttempt& attempt, const Json::Value& error);

    // LoginHandler.Settings.cpp
    void ApplyServerSettings(const CSyncConfigResponse& reply);
    // What a login or token reply says of disabled features: kept until HI, or applied to the session at
    // once.
    void StashDisabledFeatures(const Json::Value& reply, const QString& userId, const QString& label);
    void UpdateDisabledFeatures(const Json::Value& reply, const QString& label);
    // The list for the sign-in's result, null when none is known.
    Json::Value TakeDisabledFeatures(const QString& userId);

    // LoginHandler.Logout.cpp
    void EndSession(const QString& cause);
    void OnDualConnectionKick(const Json::Value& body);
    void ClearSessionCredential();

    // LoginHandler.Refresh.cpp
    void OnRefreshResponse(const CHttpResponse& response);
    ReconnectCredential GetReconnectCredential() const;
    // The request that exchanges the refresh token for new ones. Its end is SettleRefresh().
    CHttpRequest BeginRefresh(const ReconnectCredential& credential);
    bool StoreTokens(const CRefreshTokenResponse& reply);
    TokenRefresh GetRefusal() const;
    void SettleRefresh(TokenRefresh outcome);

    // LoginHandler.AutoLogin.cpp
    void SignInByToken(LoginAttempt attempt);
    void OnAutoLoginRefreshResponse(LoginAttempt attempt, const CRefreshTokenResponse& reply);
    void OnAutoLoginRefreshHttpError(const LoginAttempt& attempt, int code, const QString& text);
    void EndDeadLogin(const LoginAttempt& attempt, const Json::Value& error, const QString& reason);

    // LoginHandler.Portal.cpp
    void AnswerWithoutTicket(const JsRequestContext& context);
    void SendSsoLogin(const QString& ticket);
    void OnSsoLoginResponse(const CHttpResponse& response);
    void AskForOtherAccount(const CLoginResponse& reply, const QString& target);
    void KeepSession(const QString& target);  // which may lead the page elsewhere
    void ContinueSsoLogin(const CLoginResponse& reply, const QString& target);
    Json::Value GetLastLoginResult() const;  // with the newest access token

    // LoginHandler.QrLogin.cpp
    bool IsWaiting(const QrLoginRequest& request) const;
    void SendQrToken(const QrLoginRequest& request);
    void OnQrTokenExchange(const QrLoginRequest& request, const CHttpResponse& response);
    void ContinueQrLogin(const QrLoginRequest& request, CLoginResponse reply);
    void RefuseQrLogin(int code, const QString& text);

    // LoginHandler.Credentials.cpp
    void AnswerGetCredential(const JsRequestContext& context);

    KelClient& kelClient_;
    CHttpClient& httpClient_;
    CUserDirectory& userDirectory_;
    CredentialStore& credentials_;
    CSyncSeqEngine& syncEngine_;
    std::function<void()> autoSyncStarter_;

    uint64_t lastAttempt_ = 0;
    // Who waits for the sign-in under way: "login" stands for the page functions _loginResolve and
    // _loginReject.
    QStringList replyNames_;
    int64_t loginStartTick_ = 0;
    QString loginMethodLabel_;  // "수동", "자동(저장 토큰)", ...
    Exchange ticketExchange_;
    QPointer<QMessageBox> accountQuestion_;  // whether the ticket's account takes the place of the user's
    Exchange qrExchange_;

    // The refresh token in memory, and whose it is.
    QString sessionRefreshToken_;
    QString sessionUserId_;

    QString exchangedToken_;  // the refresh token that is with the server just now, or empty
    std::vector<CHttpClient::RefreshCallback> refreshWaiters_;

    // The answer that the page got last, for one that was loaded anew: HI's reply with "userId" and
    // "disabledFeatures".
    Json::Value lastLoginResult_;
    Json::Value pendingDisabledFeatures_;  // an array, or null
    QString pendingDisabledFeaturesUserId_;

    bool hasSession_ = false;        // a sign-in has succeeded, and no sign-out has followed
    bool autoSyncDeferred_ = false;  // the main page is being loaded anew, and will ask for it

    SettingsRefetch settingsRefetch_{kelClient_, httpClient_};

    UiAnchor anchor_;  // a sign-in outlives the session before it
};
