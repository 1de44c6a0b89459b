#include <QRandomGenerator>
#include <algorithm>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"

namespace {

// How many seconds a NOOP may go unanswered.
constexpr int kHeartbeatPatience = 17;
constexpr int kProbePatience = 5;

}  // namespace

// At random times, so that the clients of a restarted server don't all speak at once.
void KelClient::StartHeartbeat() {
    const int shortest = 45 * second_.count(), longest = 60 * second_.count();
    heartbeat_.StartOnce(
        std::chrono::milliseconds(QRandomGenerator::global()->bounded(shortest, longest + 1)));
}

void KelClient::OnHeartbeatTimer() {
    StartHeartbeat();
    SweepTimeouts();
    if (!IsSignedIn()) return;  // the error callback of a late request has ended the session

    const int64_t silenceMs = TickMs() - lastReceivedMs_;
    if (silenceMs >= 90 * second_.count()) {
        DropDeadConnection(QString("%1초 무수신").arg(silenceMs / 1000));
    } else {
        SendNoop(kHeartbeatPatience * second_);
    }
}

void KelClient::SendNoop(std::chrono::milliseconds patience) {
    const Json::Value check = buildNoopCheck_ ? buildNoopCheck_() : Json::Value();
    ackWatchdog_.StartOnce(patience);  // first: a NOOP that can't be sent stops it before SendRequest returns
    SendRequest<CNoopResponse>(
        KelCommand::noop, BuildNoopRequestJson(check),
        [this](const CNoopResponse& reply) { OnNoopResponse(reply); },
        [this](int, const QString&) { OnNoopError(); });
}

void KelClient::OnNoopResponse(const CNoopResponse& reply) {
    ackWatchdog_.Stop();
    const QString probe = std::exchange(probeReason_, {});
    if (!probe.isEmpty()) {
        DebugLog(QString("[Probe] %1 프로브 ACK — 연결 생존, 하트비트 재개").arg(probe));
        StartHeartbeat();
    }
    if (!reply.IsOk()) return;
    if (onAccessToken_ && !reply.accessToken.isEmpty()) onAccessToken_(reply.accessToken);
    if (onNoopCheckResponse_ && reply.syncCache.isObject()) onNoopCheckResponse_(reply.syncCache);
}

void KelClient::OnNoopError() {
    ackWatchdog_.Stop();
    probeReason_.clear();
}

void KelClient::OnAckWatchdogTimer() {
    DropDeadConnection(
        probeReason_.isEmpty()
            ? QString("NOOP 응답 %1초 미도달").arg(kHeartbeatPatience)
            : QString("%1 NOOP 프로브 %2초 미도달").arg(probeReason_, QString::number(kProbePatience)));
}

void KelClient::DropDeadConnection(const QString& reason) {
    DebugLog(QString("[NetWatchdog] %1 — 연결을 끊고 재접속 경로로 보냄").arg(reason));
    OnNetworkLost("응답 없음 — " + reason);
}

void KelClient::SendNoopWithBody(const Json::Value& syncCache, JsonCallback onReply,
                                 std::function<void()> onFail) {
    const auto fail = [onFail = std::move(onFail)] {
        if (onFail) onFail();
    };
    if (!syncCache.isObject() || syncCache.empty()) return fail();
    SendRequest<CNoopResponse>(
        KelCommand::noop, BuildNoopRequestJson(syncCache),
        [onReply = std::move(onReply), fail](const CNoopResponse& reply) {
            if (!reply.syncCache.isObject()) return fail();
            if (onReply) onReply(reply.syncCache);
        },
        [fail](int, const QString&) { fail(); });
}

void KelClient::OnSessionUnlock() {
    Probe("잠금 해제", Throttle::Yes);
}

void KelClient::OnForeground() {
    Probe("포그라운드 복귀", Throttle::Yes);
}

void KelClient::OnNetworkChange(const QString& detail) {
    Probe(QString("네트워크 변경(%1)").arg(detail), Throttle::No);
}

void KelClient::OnResume() {
    Probe("절전 복귀", Throttle::No);
}

void KelClient::OnSuspend() {
    const auto waiting = std::ranges::count(pending_, TimeOut::Yes,
                                            [](const auto& request) { return request.second.timeOut; });
    DebugLog(QString("[SleepWake] 절전 진입 — 하트비트 정지 + 대기 요청 %1건 실패 처리 (connected=%2)")
                 .arg(waiting)
                 .arg(IsConnected()));
    heartbeat_.Stop();
    ackWatchdog_.Stop();
    probeReason_.clear();
    FailAllPending("절전 진입");
}

void KelClient::Probe(const QString& reason, Throttle throttle) {
    const auto log = [&](const QString& text) { DebugLog(QString("[Probe] %1 — %2").arg(reason, text)); };
    if (!IsConnected()) return log("연결 없음, 재연결 경로에 맡김");
    if (IsLoggingIn()) return log("로그인 진행 중, 생략");
    if (!probeReason_.isEmpty()) return log("프로브 진행 중, 생략");
    const int64_t sinceLastMs = TickMs() - lastProbeMs_;
    if (throttle == Throttle::Yes && lastProbeMs_ != 0 && sinceLastMs < 60 * second_.count()) {
        return log(QString("throttle (%1초 전 발신), 생략").arg(sinceLastMs / 1000));
    }

    lastProbeMs_ = TickMs();
    probeReason_ = reason;
    log(QString("NOOP 프로브 발신 (%1초 대기)").arg(kProbePatience));
    StartHeartbeat();
    SendNoop(kProbePatience * second_);
}
