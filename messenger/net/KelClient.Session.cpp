#include <utility>

#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"
#include "platform/UiThread.h"

namespace {

constexpr int kCancelled = 1223;

CHiResponse MakeHiFailure(int code, const QString& message) {
    CHiResponse reply;
    reply.code = code;
    reply.message = message;
    return reply;
}

}  // namespace

KelClient::KelClient(IKelTransport& transport, std::chrono::milliseconds second)
    : transport_(transport), second_(second) {
    transport_.SetListener(this);
}

KelClient::~KelClient() {
    transport_.SetListener(nullptr);
    transport_.Disconnect();
}

void KelClient::HiAsync(const QString& host, int port, const QString& userId, const QString& accessToken,
                        HiCallback onResult) {
    ExpectUiThread();
    const bool wasConnected = IsConnected();
    const SignIn earlier = std::exchange(signIn_, {});
    CloseLine();
    FailAllPending("HiAsync로 기존 세션 해제");
    if (wasConnected) TellListener(KelConnection::LoginFailed);
    if (earlier.onResult) earlier.onResult(false, MakeHiFailure(kCancelled, "HiAsync로 기존 로그인 취소"));

    const QString handshake = getHandshakeSetting_ ? getHandshakeSetting_().trimmed() : QString();
    state_ = State::Connecting;
    signIn_ = {.request = {.userId = userId, .accessToken = accessToken, .syncOffer = {}},
               .onResult = onResult ? std::move(onResult) : [](bool, const CHiResponse&) {}};
    connectStartMs_ = TickMs();
    attempt_ = transport_.Connect({.host = host,
                                   .port = port,
                                   .expectWelcome = true,
                                   .sendHello = handshake.compare("true", Qt::CaseInsensitive) == 0});
}

void KelClient::Disconnect(const QString& cause) {
    ExpectUiThread();
    const bool wasConnected = IsConnected();
    const SignIn signIn = std::exchange(signIn_, {});
    CloseLine();
    FailAllPending("연결 해제");
    if (wasConnected) SessionLog("[SessionEnd] cause=" + (cause.isEmpty() ? "EXPLICIT" : cause));
    TellListener(KelConnection::Down);
    if (signIn.onResult) signIn.onResult(false, MakeHiFailure(kCancelled, "연결 해제"));
}

void KelClient::CloseLine() {
    state_ = State::Idle;
    attempt_ = 0;
    signIn_ = {};
    hiTimer_.Stop();
    heartbeat_.Stop();
    ackWatchdog_.Stop();
    probeReason_.clear();
    transport_.Disconnect();
}

void KelClient::TellListener(KelConnection connection) {
    if (listener_) listener_->OnConnectionState(connection);
}

void KelClient::OnTransportState(ConnectAttempt attempt, KelTransportState state) {
    if (attempt == attempt_ && state != KelTransportState::Connecting) {
        if (IsConnected()) {
            OnNetworkLost(transport_.GetDisconnectReasonText());
        } else {
            OnConnectResult(state == KelTransportState::Connected);
        }
    }
    if (listener_) listener_->OnTransportStatus(state);
}

void KelClient::OnTransportError(ConnectAttempt, int code, const QString&) {
    if (listener_) listener_->OnTransportError(code);
}

void KelClient::OnConnectResult(bool connected) {
    DebugLog(QString("[Flow]   TCP+TLS Connect %1 — %2ms 소요")
                 .arg(connected ? "성공" : "실패")
                 .arg(TickMs() - connectStartMs_));
    SignIn signIn = std::exchange(signIn_, {});
    if (connected) {
        SendHi(std::move(signIn));
    } else {
        CloseLine();
        signIn.onResult(false, MakeHiFailure(-1, "바이너리 서버 연결 실패"));
    }
}

void KelClient::SendHi(SignIn signIn) {
    state_ = State::Greeting;
    const ConnectAttempt attempt = attempt_;
    TellListener(KelConnection::Up);
    if (buildHiOffer_) signIn.request.syncOffer = buildHiOffer_();
    hiInvokeId_ = SendRequest<CHiResponse>(
        KelCommand::HI, BuildHiRequestJson(signIn.request),
        [this, onResult = signIn.onResult](const CHiResponse& reply) { OnHiAsyncResponse(reply, onResult); },
        [this, attempt, onResult = signIn.onResult](int code, const QString& text) {
            // Otherwise HI has failed because its line was closed; by now there may be another one.
            if (attempt == attempt_) FailLogin("HiAsync HI 전송 에러");
            onResult(false, MakeHiFailure(code, text));
        });
    if (hiInvokeId_) hiTimer_.StartOnce(answerLimit_);
}

void KelClient::OnHiAsyncResponse(const CHiResponse& reply, const HiCallback& onResult) {
    const bool isAccepted = reply.IsOk() && reply.raw.isObject();
    if (isAccepted) {
        hiTimer_.Stop();
        state_ = State::Online;
        if (onAccessToken_ && !reply.accessToken.isEmpty()) onAccessToken_(reply.accessToken);
        StartHeartbeat();
        SendTime();
    } else {
        FailLogin("HI 거부");
    }
    onResult(isAccepted, reply);
}

void KelClient::FailLogin(const QString& reason) {
    CloseLine();
    FailAllPending(reason);
    SessionLog("[Login] 실패 — " + reason);
    TellListener(KelConnection::LoginFailed);
}

void KelClient::OnNetworkLost(const QString& detail) {
    if (onLineLost_) onLineLost_();
    if (IsLoggingIn()) return FailLogin("연결 끊김 (" + detail + ")");
    SessionLog("[SessionEnd] cause=NETWORK_LOST detail=" + detail);
    CloseLine();
    FailAllPending("서버 연결 끊김");
    TellListener(KelConnection::Down);
}

void KelClient::SendTime() {
    const auto onTimeResponse = [](const CTimeResponse& reply) {
        if (reply.IsOk() && reply.nowTime > 0) SetServerClock(reply.nowTime);
    };
    SendRequest<CTimeResponse>(KelCommand::timeRequest, BuildTimeRequestJson(), onTimeResponse, {});
}
