#include <utility>

#include "messenger/common/Log.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/KelRequests.h"

namespace {

constexpr int kSessionEnded = 1223;

CHiResponse MakeHiFailure(int code, const QString& message) {
    CHiResponse reply;
    reply.code = code;
    reply.message = message;
    return reply;
}

}  // namespace

KelClient::KelClient(IKelTransport& transport) : transport_(transport) {
    transport_.SetListener(this);
}

KelClient::~KelClient() {
    transport_.SetListener(nullptr);
    transport_.Disconnect();
}

void KelClient::HiAsync(const QString& host, int port, const QString& userId, const QString& accessToken,
                        HiCallback onResult) {
    onHiResult_ = nullptr;
    CloseLine();
    FailAllPending(kSessionEnded, "HiAsync로 기존 세션 해제");

    loggingIn_ = true;
    hi_ = {.userId = userId, .accessToken = accessToken, .syncOffer = {}};
    onHiResult_ = std::move(onResult);
    const QString handshake = getHandshakeSetting_ ? getHandshakeSetting_().trimmed() : QString();
    attempt_ = transport_.Connect({.host = host,
                                   .port = port,
                                   .expectWelcome = true,
                                   .sendHello = handshake.compare("true", Qt::CaseInsensitive) == 0});
}

void KelClient::Disconnect(const QString& cause) {
    const bool wasConnected = connected_;
    onHiResult_ = nullptr;
    CloseLine();
    FailAllPending(kSessionEnded, "연결 해제");
    if (wasConnected) SessionLog("[SessionEnd] cause=" + (cause.isEmpty() ? "EXPLICIT" : cause));
    if (listener_) listener_->OnConnectionState(KelConnection::Down);
}

void KelClient::CloseLine() {
    attempt_ = 0;
    connected_ = loggingIn_ = signedIn_ = false;
    transport_.Disconnect();
}

void KelClient::OnTransportState(ConnectAttempt attempt, KelTransportState state) {
    if (attempt == attempt_) {
        if (state == KelTransportState::Connected) OnConnectResult(true);
        if (state == KelTransportState::Failed) OnConnectResult(false);
        if (state == KelTransportState::Disconnected) OnNetworkLost();
    }
    if (listener_) listener_->OnTransportStatus(state);
}

void KelClient::OnTransportError(ConnectAttempt, int code, const QString&) {
    if (listener_) listener_->OnTransportError(code);
}

void KelClient::OnConnectResult(bool connected) {
    if (!connected) {
        loggingIn_ = false;
        ReportHi(false, MakeHiFailure(-1, "바이너리 서버 연결 실패"));
        return;
    }
    connected_ = true;
    if (listener_) listener_->OnConnectionState(KelConnection::Up);
    if (buildHiOffer_) hi_.syncOffer = buildHiOffer_();
    SendRequest<CHiResponse>(
        KelCommand::HI, BuildHiRequestJson(hi_),
        [this](const CHiResponse& reply) { OnHiAsyncResponse(reply); },
        [this](int code, const QString& text) { OnHiAsyncError(code, text); });
}

void KelClient::OnHiAsyncResponse(const CHiResponse& reply) {
    if (!reply.IsOk()) {
        FailLogin("HI 거부");
        ReportHi(false, reply);
        return;
    }
    loggingIn_ = false;
    signedIn_ = true;
    if (onAccessToken_ && !reply.accessToken.isEmpty()) onAccessToken_(reply.accessToken);
    ReportHi(true, reply);
}

void KelClient::OnHiAsyncError(int code, const QString& text) {
    FailLogin("HiAsync HI 전송 에러");
    ReportHi(false, MakeHiFailure(code, text));
}

void KelClient::FailLogin(const QString& reason) {
    if (!loggingIn_) return;
    CloseLine();
    FailAllPending(kSessionEnded, reason);
    SessionLog("[Login] 실패 — " + reason);
    if (listener_) listener_->OnConnectionState(KelConnection::LoginFailed);
}

void KelClient::ReportHi(bool ok, const CHiResponse& reply) {
    const HiCallback onResult = std::exchange(onHiResult_, nullptr);
    if (onResult) onResult(ok, reply);
}

void KelClient::OnNetworkLost() {
    const QString detail = transport_.GetDisconnectReasonText();
    SessionLog(loggingIn_ ? QString("[Login] 실패 — 연결 끊김 (%1)").arg(detail)
                          : QString("[SessionEnd] cause=NETWORK_LOST detail=%1").arg(detail));
    CloseLine();
    FailAllPending(kSessionEnded, "서버 연결 끊김");
    if (listener_) listener_->OnConnectionState(KelConnection::Down);
}
