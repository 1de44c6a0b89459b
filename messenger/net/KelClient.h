// The signed-in session with the Kel server: it connects and says HI, gives every request a number, hands
// each reply to the request it answers and everything else to the listener as a push, and finds out when the
// line is dead. It never reconnects by itself: that is the reconnect scheduler's business.
//
// The server session owns it. UI thread. Every callback may send, sign out or sign in anew: whatever it
// answers has been taken out of the session's lists before. A request that can't be sent fails before its
// call returns.
//
// A topic a file: KelClient.Session.cpp, .Requests.cpp and .Liveness.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>

#include "messenger/net/IKelSessionListener.h"
#include "messenger/net/IKelTransport.h"
#include "messenger/net/KelRequests.h"
#include "messenger/net/KelResponses.h"
#include "messenger/net/ResponseHandlers.h"
#include "platform/Timer.h"
#include "platform/net/WireFrame.h"

class KelClient final : private IKelTransportListener {
public:
    // The transport must outlive it, and is nobody else's. Tests shorten the second, and with it every limit.
    explicit KelClient(IKelTransport& transport, std::chrono::milliseconds second = std::chrono::seconds(1));

    // Closes the line. What still waits for an answer is dropped uncalled: its owners may be gone.
    ~KelClient() override;

    // What the session needs of others; all of it may be missing. Set before the first HiAsync().
    void SetListener(IKelSessionListener* listener) { listener_ = listener; }
    // Takes the access token that HI or a NOOP brings: CHttpClient::SetAccessToken.
    void SetOnAccessToken(std::function<void(const QString& token)> onAccessToken) {
        onAccessToken_ = std::move(onAccessToken);
    }
    // Called first when a line that stood is lost: other connections to the servers may be as dead.
    void SetOnLineLost(std::function<void()> onLineLost) { onLineLost_ = std::move(onLineLost); }
    // The configuration value "HANDSHAKE"; "true" means that the server wants to be greeted.
    void SetHandshakeSetting(std::function<QString()> getHandshakeSetting) {
        getHandshakeSetting_ = std::move(getHandshakeSetting);
    }
    // What HI offers as "syncSeq".
    void SetHiOfferProvider(std::function<Json::Value()> buildHiOffer) {
        buildHiOffer_ = std::move(buildHiOffer);
    }
    // What every NOOP asks as "syncCache", and who takes the answer.
    void SetNoopHooks(std::function<Json::Value()> buildCheck, JsonCallback onCheckResponse) {
        buildNoopCheck_ = std::move(buildCheck);
        onNoopCheckResponse_ = std::move(onCheckResponse);
    }

    // Signs in: connects, says HI, and calls back with the outcome. A failure leaves no connection behind,
    // and neither does a server that hasn't answered HI after 30 seconds.
    //
    // What was there before is ended first. An earlier sign-in that is still under way fails, here as in
    // Disconnect().
    using HiCallback = std::function<void(bool ok, const CHiResponse& reply)>;
    void HiAsync(const QString& host, int port, const QString& userId, const QString& accessToken,
                 HiCallback onResult);

    // Ends the session or the sign-in under way, at once, and says why in the session log ("USER_LOGOUT",
    // say). Closes the line first, then fails what is pending (1223), then tells the listener.
    void Disconnect(const QString& cause);

    // The line stands: frames are taken and sent. Changed on the UI thread alone, in step with what the
    // listener has heard; the network may know better already.
    bool IsConnected() const { return state_ >= State::Greeting; }
    // Neither connected nor on the way there.
    bool IsIdle() const { return state_ == State::Idle; }
    // From HiAsync() to its callback.
    bool IsLoggingIn() const { return state_ == State::Connecting || state_ == State::Greeting; }
    // The server has accepted HI on this line. This, not IsConnected(), answers "is the user signed in?".
    bool IsSignedIn() const { return state_ == State::Online; }

    // Sends a request; the body is sent as it is. The result is its invoke id, 0 when it wasn't sent: then
    // `onError` has been called already (29). Other errors: 1223 when the session ends, 1460 without an
    // answer.
    //
    // SendRaw waits for its answer as long as the session lasts; SendRequest gives up after half a minute to
    // a minute and a half. A reply with an error code reaches `onOk` in both.
    uint32_t SendRaw(uint16_t command, const Json::Value& body, JsonCallback onOk, ErrorCallback onError);
    template <typename Response>
    uint32_t SendRequest(uint16_t command, const Json::Value& body, ResponseCallback<Response> onOk,
                         ErrorCallback onError) {
        return Send(command, body,
                    {MakeKelResponseHandler<Response>(std::move(onOk)), std::move(onError), TimeOut::Yes});
    }

    // A NOOP that carries this "syncCache". Its answer's "syncCache" goes to `onReply`; everything else, a
    // session that isn't connected included, to `onFail`.
    void SendNoopWithBody(const Json::Value& syncCache, JsonCallback onReply, std::function<void()> onFail);

    // What happens to the machine. Each may lead to a probe: a NOOP that must be answered within 5 seconds,
    // or the line counts as dead.
    void OnSessionUnlock();                       // at most one probe a minute
    void OnForeground();                          // ... together with this one
    void OnNetworkChange(const QString& detail);  // always
    void OnSuspend();                             // fails what waits (1223); the line stays open
    void OnResume();                              // always

private:
    enum class State {
        Idle,
        Connecting,
        Greeting,  // HI waits for its answer
        Online,
    };
    struct SignIn {
        HiRequest request;
        HiCallback onResult;
    };
    enum class TimeOut { No, Yes };
    struct PendingRequest {
        JsonCallback onOk;
        ErrorCallback onError;
        TimeOut timeOut = TimeOut::No;
        int64_t sentAtMs = 0;
    };
    enum class Throttle { No, Yes };

    // News of the line. Those of an attempt that isn't the current one change nothing.
    void OnTransportState(ConnectAttempt attempt, KelTransportState state) override;
    void OnTransportFrames(ConnectAttempt attempt, const std::string& frames) override;
    void OnTransportError(ConnectAttempt attempt, int code, const QString& text) override;

    void OnConnectResult(bool connected);
    void SendHi(SignIn signIn);
    void OnHiAsyncResponse(const CHiResponse& reply, const HiCallback& onResult);
    void FailLogin(const QString& reason);
    void OnNetworkLost(const QString& detail);
    void CloseLine();
    void TellListener(KelConnection connection);
    void SendTime();

    uint32_t NextInvokeId();
    uint32_t Send(uint16_t command, const Json::Value& body, PendingRequest request);
    void OnFrame(const WireFrame& frame);
    void FailAllPending(const QString& reason);
    void SweepTimeouts();
    void FailUnanswered(uint32_t invokeId);

    void StartHeartbeat();
    void OnHeartbeatTimer();
    void SendNoop(std::chrono::milliseconds patience);
    void OnNoopResponse(const CNoopResponse& reply);
    void OnNoopError();
    void OnAckWatchdogTimer();
    void DropDeadConnection(const QString& reason);
    void Probe(const QString& reason, Throttle throttle);

    IKelTransport& transport_;
    const std::chrono::milliseconds second_;
    const std::chrono::milliseconds answerLimit_ = 30 * second_;
    IKelSessionListener* listener_ = nullptr;
    std::function<void(const QString&)> onAccessToken_;
    std::function<void()> onLineLost_;
    std::function<QString()> getHandshakeSetting_;
    std::function<Json::Value()> buildHiOffer_;
    std::function<Json::Value()> buildNoopCheck_;
    JsonCallback onNoopCheckResponse_;

    State state_ = State::Idle;
    ConnectAttempt attempt_ = 0;  // 0 while idle: whatever still arrives is old
    int64_t connectStartMs_ = 0;
    SignIn signIn_;  // while connecting
    uint32_t hiInvokeId_ = 0;
    Timer hiTimer_{[this] { FailUnanswered(hiInvokeId_); }};

    uint32_t nextInvokeId_ = 1;
    std::map<uint32_t, PendingRequest> pending_;  // by invoke id

    int64_t lastReceivedMs_ = 0;
    Timer heartbeat_{[this] { OnHeartbeatTimer(); }};
    Timer ackWatchdog_{[this] { OnAckWatchdogTimer(); }};
    QString probeReason_;  // empty: no probe is in flight
    int64_t lastProbeMs_ = 0;
};
