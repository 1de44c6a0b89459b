// The client of the organisation's REST servers: knows their address and the tokens, and turns requests into
// answers. When a token has run out, it holds back the answers 401 and 403 of requests that allow it, has the
// token refreshed once for all of them, and sends them again.
//
// The server session owns it. UI thread; answers arrive there too, each exactly once unless CancelAll() or
// Reset() runs first. Nothing is retried except after a token refresh.
//
// A topic a file: HttpClient.cpp, and HttpClient.Refresh.cpp for the refresh cycle and the deadlines.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "messenger/net/HttpRequest.h"
#include "messenger/net/ResponseHandlers.h"
#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "platform/net/HttpMessages.h"

enum class TokenRefresh {
    Done,     // the new tokens have been given to SetTokens()
    Refused,  // the login is dead
    Failed,   // this time; worth another try
};

class CHttpClient {
public:
    // How requests reach the network: HttpPool::Send. The answer may come on any thread.
    using Sender = std::function<void(HttpRequest request, std::function<void(HttpAnswer)> onAnswer)>;
    explicit CHttpClient(Sender send) : send_(std::move(send)) {}

    // Turns to the server at this base URL. False when that is no address; then, as with an empty one,
    // requests fail until the next Open().
    bool Open(const QString& baseUrl);
    const std::string& GetOrigin() const { return origin_; }  // "https://host:443"; empty without one

    // The result is the request's id, or 0 when its deadline has passed already: then it was answered
    // ("deadline") before this returns.
    uint32_t Send(CHttpRequest request, HttpCallback onAnswer);

    // The typed form: a success without an error code reaches `onOk`, everything else `onError` (see
    // GetRequestFailure).
    template <typename Response>
    uint32_t Send(CHttpRequest request, ResponseCallback<Response> onOk, ErrorCallback onError) {
        auto onAccepted = WithoutRefusals(std::move(onOk), onError);
        return Send(std::move(request),
                    MakeHttpResponseHandler<Response>(std::move(onAccepted), std::move(onError)));
    }

    // Forgets every request. Those that wait for a token refresh get the answer that was held back; the
    // others are not called any more.
    void CancelAll();

    // The user has signed out: CancelAll(), and both tokens are gone.
    void Reset();
    void ForgetTokens();

    // The access token travels with every request that has no "Authorization" of its own.
    void SetTokens(const QString& accessToken, const QString& refreshToken);
    void SetAccessToken(const QString& accessToken);
    const QString& GetAccessToken() const { return accessToken_; }
    const QString& GetRefreshToken() const { return refreshToken_; }

    // Called when a new access token, not an empty one, has taken the place of another.
    void SetOnTokenChanged(std::function<void(const QString& accessToken)> onTokenChanged) {
        onTokenChanged_ = std::move(onTokenChanged);
    }

    // Who refreshes the token. It calls back exactly once, maybe before it returns. Without one, 401 and 403
    // are answers like all others.
    using RefreshCallback = std::function<void(TokenRefresh outcome)>;
    void SetRefreshRunner(std::function<void(RefreshCallback onDone)> runRefresh) {
        runRefresh_ = std::move(runRefresh);
    }

    // Called when a refresh was refused, before the requests that waited for it are answered.
    void SetOnRefreshRefused(std::function<void()> onRefused) { onRefreshRefused_ = std::move(onRefused); }

    // For others who got a 401 on a connection of their own: calls back when the refresh that runs now, or
    // one that begins now, has ended. False: there is no new token, or the user has signed out meanwhile.
    using JoinedCallback = std::function<void(bool refreshed)>;
    void JoinRefresh(JoinedCallback onDone);

private:
    struct WaitingRequest {
        CHttpRequest request;
        HttpCallback onAnswer;
        QString accessToken;  // that it was sent with

        // Others may wait to be answered after this one.
        void Answer(CHttpResponse response) const {
            if (onAnswer) RunGuarded([&] { onAnswer(std::move(response)); });
        }
    };
    struct HeldRequest {
        WaitingRequest waiting;
        CHttpResponse answer;  // 401 or 403

        void Answer() const { waiting.Answer(answer); }
    };
    // One refresh of the token, repeated until it is done or refused, and all who wait for it.
    struct RefreshCycle {
        uint64_t number = 0;  // 0: none runs
        uint64_t generation = 0;
        std::vector<HeldRequest> held;
        std::vector<JoinedCallback> joined;
    };

    HttpRequest MakeHttpRequest(const CHttpRequest& request) const;
    void OnComplete(uint32_t id, CHttpResponse response);

    bool NeedsNewToken(const CHttpRequest& request, int status) const;
    void HoldForRefresh(WaitingRequest waiting, const CHttpResponse& answer);
    void StartRefreshCycle(const QString& reason);
    void RunRefresh();
    void OnRefreshDone(uint64_t cycle, TokenRefresh outcome);
    void OnCooldownTimer();
    void ReplayHeld(RefreshCycle cycle);
    void FailHeld(const RefreshCycle& cycle);
    void SettleJoined(const RefreshCycle& cycle, TokenRefresh outcome);
    void CancelRefresh();

    void WatchDeadlines();
    void OnDeadlineTimer();
    void AnswerOverdueRequests();
    void AnswerOverdueHeld();

    Sender send_;
    std::string origin_;  // "https://host:443"; empty: closed
    QString accessToken_;
    QString refreshToken_;
    std::function<void(const QString&)> onTokenChanged_;

    uint32_t nextRequestId_ = 1;
    std::map<uint32_t, WaitingRequest> waiting_;  // for their answers, by request id
    Timer deadlineTimer_{[this] { OnDeadlineTimer(); }};

    std::function<void(RefreshCallback)> runRefresh_;
    std::function<void()> onRefreshRefused_;
    uint64_t generation_ = 1;  // one more with every CancelAll()
    uint64_t lastCycle_ = 0;
    RefreshCycle cycle_;
    Timer cooldownTimer_{[this] { OnCooldownTimer(); }};

    UiAnchor anchor_;
};
