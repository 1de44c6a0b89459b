#include "messenger/net/ReconnectScheduler.h"

#include <QRandomGenerator>
#include <algorithm>
#include <utility>

#include "messenger/common/Log.h"

CReconnectScheduler::CReconnectScheduler(std::function<void()> autoLogin, std::chrono::milliseconds second)
    : autoLogin_(std::move(autoLogin)), second_(second) {}

void CReconnectScheduler::Schedule() {
    if (disabled_ || state_ == State::Scheduled) return;
    state_ = State::Scheduled;
    previousDelay_ = NextDelay();
    SessionLog(
        QString("[Reconnect] 재접속 예약 #%1 — %2ms 뒤").arg(attemptCount_ + 1).arg(previousDelay_.count()));
    timer_.StartOnce(previousDelay_);
}

// Random, so that the clients of a restarted server don't all come at once.
std::chrono::milliseconds CReconnectScheduler::NextDelay() const {
    const std::chrono::milliseconds longest = std::min(3 * previousDelay_, 60 * second_);
    return std::chrono::milliseconds(
        QRandomGenerator::global()->bounded(int(second_.count()), int(longest.count()) + 1));
}

void CReconnectScheduler::Attempt() {
    timer_.Stop();
    state_ = State::Attempting;
    ++attemptCount_;
    SessionLog(QString("[Reconnect] 재접속 시도 #%1").arg(attemptCount_));
    autoLogin_();
}

void CReconnectScheduler::AttemptNow(const QString& reason) {
    if (state_ != State::Scheduled) return;
    DebugLog(QString("[Reconnect] %1 — 백오프 대기 끊고 즉시 autoLogin").arg(reason));
    SessionLog(QString("[Reconnect] %1 — 대기 중단, 즉시 재접속").arg(reason));
    Attempt();
}

void CReconnectScheduler::OnConnectionUp() {
    if (state_ != State::Scheduled) return;
    timer_.Stop();
    state_ = State::Attempting;
}

void CReconnectScheduler::OnSuccess() {
    if (state_ != State::Idle) {
        SessionLog(QString("[Reconnect] 재접속 성공 (시도 %1회)").arg(attemptCount_));
    }
    Forget();
}

void CReconnectScheduler::OnFailure() {
    if (state_ != State::Attempting) return;
    SessionLog(QString("[Reconnect] 재접속 시도 #%1 실패 → 재예약").arg(attemptCount_));
    Schedule();
}

void CReconnectScheduler::Disable() {
    disabled_ = true;
    Forget();
}

void CReconnectScheduler::Enable() {
    disabled_ = false;
    previousDelay_ = second_;
}

void CReconnectScheduler::Forget() {
    timer_.Stop();
    state_ = State::Idle;
    attemptCount_ = 0;
    previousDelay_ = second_;
}
