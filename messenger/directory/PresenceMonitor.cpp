#include "messenger/directory/PresenceMonitor.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/AwaySetting.h"
#include "messenger/net/KelCommands.h"
#include "platform/WhileAlive.h"

using namespace std::chrono_literals;

namespace {

constexpr int kOffline = 0;
constexpr int kOnline = 1;
constexpr int kAway = 2;

}  // namespace

void CPresenceMonitor::Start() {
    if (timer_.IsActive()) return;
    inputWatch_.emplace();
    timer_.StartRepeating(1s);
    ShowInTray(state_->currentIcon);
}

void CPresenceMonitor::Stop() {
    timer_.Stop();
    inputWatch_.reset();
    state_.emplace();
    showInTray_(kOffline);
}

void CPresenceMonitor::OnConnectionLost() {
    showInTray_(kOffline);
}

void CPresenceMonitor::OnSessionStarted() {
    if (timer_.IsActive()) ShowInTray(state_->currentIcon);
}

void CPresenceMonitor::Tick() {
    if (state_->isSending) return;
    const IdleInfo user = GetIdleInfo();
    LogIdleSource(user);
    if (IsAutoAway()) {
        ComeBackWithInput(user);
    } else {
        GoAwayWhenIdle(user);
    }
    state_->lastIdle = user.idleTime.value_or(0ms);
}

void CPresenceMonitor::GoAwayWhenIdle(const IdleInfo& user) {
    const int minutes = GetAwayMinutes();
    const auto idleTime = user.idleTime.value_or(0ms);
    const bool isIdle = user.isLocked || idleTime >= std::chrono::minutes(minutes);
    if (minutes <= 0 || !isIdle || state_->currentIcon != kOnline || !CanSend()) return;

    const QString reason = user.isLocked ? "화면 잠금" : "무입력 타임아웃";
    DebugLog(QString("[Presence] %1(idle=%2ms, timeout=%3분) → auto 자리비움 전송 (직전 상태=%4)")
                 .arg(reason)
                 .arg(idleTime.count())
                 .arg(minutes)
                 .arg(state_->currentIcon));
    SessionLog(QString("[Presence] 자동 자리비움 전송 — %1 (무입력 %2초, 기준 %3분)")
                   .arg(reason)
                   .arg(idleTime / 1s)
                   .arg(minutes));
    SendSetIcon(kAway, Auto::Yes);
}

// Where nobody can tell of input, only a lock makes the user go away, and its end is the return.
void CPresenceMonitor::ComeBackWithInput(const IdleInfo& user) {
    if (user.isLocked || state_->isSuspended) return;
    const bool hasInput = !user.idleTime || *user.idleTime < state_->lastIdle;
    if (hasInput && !std::exchange(state_->wantsRestore, true)) state_->pause.Reset();
    if (!state_->wantsRestore || !CanSend()) return;

    DebugLog(QString("[Presence] 입력 재개(idle %1ms < 직전 %2ms) → 상태 복귀 전송 (%3)")
                 .arg(user.idleTime.value_or(0ms).count())
                 .arg(state_->lastIdle.count())
                 .arg(kOnline));
    SessionLog(QString("[Presence] 입력 재개 → 상태 복귀 전송 (→%1)").arg(kOnline));
    SendSetIcon(kOnline, Auto::No);
}

void CPresenceMonitor::OnSessionLockChange() {
    state_->wantsRestore = false;
    state_->pause.Reset();
    if (!timer_.IsActive()) return;
    const IdleInfo user = GetIdleInfo();
    if (!user.isLocked) {
        state_->lastIdle = user.idleTime.value_or(0ms);  // the password isn't yet what brings the user back
        DebugLog(QString("[Presence] 해제 — idle 기준 재설정 %1ms (sending=%2)")
                     .arg(state_->lastIdle.count())
                     .arg(state_->isSending));
    } else if (GetAwayMinutes() > 0 && state_->currentIcon == kOnline && !state_->isSending && CanSend()) {
        DebugLog("[Presence] 잠금 → auto 자리비움 즉시 전송");
        SessionLog("[Presence] 화면 잠금 → 자동 자리비움 즉시 전송");
        SendSetIcon(kAway, Auto::Yes);
    } else {
        DebugLog(
            QString("[Presence] 잠금 — 즉시 전송 보류 (timeout=%1 auto=%2 sending=%3 cur=%4) → Tick 재판정")
                .arg(GetAwayMinutes())
                .arg(IsAutoAway())
                .arg(state_->isSending)
                .arg(state_->currentIcon));
    }
}

void CPresenceMonitor::OnSuspend() {
    state_->isSuspended = true;
    state_->wantsRestore = false;
}

void CPresenceMonitor::OnResume() {
    state_->isSuspended = false;
}

bool CPresenceMonitor::HasLine() const {
    return !router_.CheckMainSocket(KelCommand::SetPresence, {});
}

bool CPresenceMonitor::CanSend() const {
    return !state_->pause.IsWaiting() && HasLine();
}

// An answer by REST may come when the line has gone.
void CPresenceMonitor::ShowInTray(int icon) {
    showInTray_(HasLine() ? icon : kOffline);
}

void CPresenceMonitor::SendSetIcon(int icon, Auto isAuto) {
    Json::Value body;
    body["userId"] = router_.GetUserId().toStdString();
    body["presence"] = icon;
    state_->isSending = true;
    router_.SendRaw(
        KelCommand::SetPresence, body,
        WhileAlive(state_->anchor.GetTarget(),
                   [=, this](const Json::Value& reply) { OnSetIconResponse(icon, isAuto, reply); }),
        WhileAlive(state_->anchor.GetTarget(),
                   [=, this](int code, const QString& text) { OnSetIconError(icon, isAuto, code, text); }));
}

void CPresenceMonitor::OnSetIconResponse(int icon, Auto isAuto, const Json::Value& reply) {
    state_->isSending = false;
    if (FlushPendingManual()) return;
    if (!IsErrorCodeZero(reply)) {
        state_->pause.Schedule();
        return DebugLog(
            QString("[Presence] SET_ICON %1 비즈니스 실패 (err=%2) — 상태 미변경, 다음 tick 재시도")
                .arg(icon)
                .arg(GetJsonErrorCode(reply)));
    }
    DebugLog(QString("[Presence] SET_ICON %1 응답 OK (auto=%2)").arg(icon).arg(isAuto == Auto::Yes));
    state_->currentIcon = icon;
    state_->isAwayOurs = isAuto == Auto::Yes;
    state_->wantsRestore = false;
    state_->pause.Reset();
    ShowInTray(icon);
}

void CPresenceMonitor::OnSetIconError(int icon, Auto isAuto, int code, const QString& text) {
    state_->isSending = false;
    DebugLog(QString("[Presence] SET_ICON %1 전송 실패 (err=%2, %3)").arg(icon).arg(code).arg(text));
    if (FlushPendingManual()) return;
    state_->pause.Schedule();
    // The server may have taken it all the same, and tells so later: a lid that is closed locks the screen
    // and cuts the line in one second.
    if (isAuto == Auto::Yes) state_->isAwayOurs = true;
}

bool CPresenceMonitor::FlushPendingManual() {
    const std::optional<int> icon = std::exchange(state_->pendingManualIcon, std::nullopt);
    if (icon) SendSetIcon(*icon, Auto::No);
    return icon.has_value();
}

void CPresenceMonitor::OnManualStatus(int icon) {
    DebugLog(QString("[Presence] 수동 상태 선택 icon=%1 (이전 cur=%2, auto=%3, sending=%4) → auto 해제")
                 .arg(icon)
                 .arg(state_->currentIcon)
                 .arg(IsAutoAway())
                 .arg(state_->isSending));
    SessionLog(QString("[Presence] 수동 상태 선택 %1 (이전 %2)").arg(icon).arg(state_->currentIcon));
    if (!state_->beforeChoice) state_->beforeChoice = *state_;
    Status& status = *state_;
    status = {.currentIcon = icon};
    if (state_->isSending) state_->pendingManualIcon = icon;
}

void CPresenceMonitor::OnManualStatusAccepted(int icon) {
    state_->beforeChoice.reset();
    state_->currentIcon = icon;
}

void CPresenceMonitor::OnManualStatusRefused() {
    state_->pendingManualIcon.reset();
    Status& status = *state_;
    status = std::exchange(state_->beforeChoice, std::nullopt).value_or(status);
}

void CPresenceMonitor::OnOwnPresence(int icon, const char* source) {
    ShowInTray(icon);
    if (icon == kOffline) {  // said of the line before this one
        return DebugLog(QString("[Presence] %1 본인 icon=0 (세션 생존) → 판정 상태 유지 cur=%2")
                            .arg(source)
                            .arg(state_->currentIcon));
    }
    if (icon != state_->currentIcon || IsAutoAway()) {
        DebugLog(QString("[Presence] %1 본인 icon=%2 (cur %3 → %2, auto=%4)")
                     .arg(source)
                     .arg(icon)
                     .arg(state_->currentIcon)
                     .arg(IsAutoAway()));
    }
    state_->Follow(icon);
    if (state_->beforeChoice) state_->beforeChoice->Follow(icon);
}

void CPresenceMonitor::Status::Follow(int icon) {
    currentIcon = icon;
    if (icon == kAway) return;
    isAwayOurs = false;  // somebody has changed it elsewhere
    wantsRestore = false;
}

bool CPresenceMonitor::IsAutoAway() const {
    return state_->currentIcon == kAway && state_->isAwayOurs;
}

void CPresenceMonitor::LogIdleSource(const IdleInfo& user) {
    if (std::exchange(state_->isIdleFromInput, user.isFromInput) == user.isFromInput) return;
    DebugLog(QString("[Presence] 유휴 출처 = ") +
             (user.isFromInput ? "RAWINPUT(자체 측정)" : "OS — 입력 모니터 불건전"));
}
