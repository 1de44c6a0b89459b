// The viewer's hands on this PC. All of it runs on the channel "ctrl", so that a key is pressed as soon as it
// is there.
#include "remote/runner/host/HostSession.h"

#include "platform/Clock.h"
#include "platform/WhileAlive.h"
#include "remote/runner/host/ControlCommands.h"

namespace rc {

namespace {

constexpr size_t kMaxScopedEvents = 256;
constexpr int64_t kLongestSilenceMs = 10'000;

}  // namespace

void HostSession::OnInput(const rcjson::Value& body) {
    const std::lock_guard guard(inputLock_);
    if (IsPeerRelay() && !CheckScopeGeneration(body)) return;
    if (!CanControl()) return;
    // The viewer's positions are those of the monitors that there were when he first saw something.
    if (IsWebRtcVideo() && !OnMonitorsChanged()) return;
    if (inputTarget_.IsWindow()) {
        ApplyWindowScopedInput(body);
    } else {
        injector_.ApplyMessage(body);
    }
    lastInputMs_ = TickMs();
}

void HostSession::ApplyWindowScopedInput(const rcjson::Value& body) {
    const rcjson::Array& events = body.GetArray("events");
    if (events.size() > kMaxScopedEvents) return;
    for (const rcjson::Value& event : events) {
        if (!ApplyScopedEvent(event)) return;
    }
}

// False when the rest of the message no longer counts.
bool HostSession::ApplyScopedEvent(const rcjson::Value& event) {
    const Related related = terms_.mode == HostMode::OwnDevice ? Related::Yes : Related::No;
    const SharedWindowState window = RefreshSharedWindow(inputTarget_.window, geometry_, related);
    if (!CheckWindowScope(window)) return false;
    const std::optional<rcjson::Value> allowed = inputFilter_.Filter(event, geometry_, window);
    if (inputFilter_.WasBlocked()) ReleaseInput();
    if (!allowed) return true;
    const std::string kind = event.GetString("t");
    const bool isAtPointer = kind == "mb" || kind == "mw";
    if (isAtPointer && !WindowAtPoint(window.window, geometry_, allowed->GetInt("x", -1),
                                      allowed->GetInt("y", -1), related)) {
        ReleaseInput();
        return true;
    }
    // Another window may come to the front while this is on its way.
    injector_.ApplyMessage(rcjson::Object{{"events", rcjson::Array{*allowed}}}, window.window.handle);
    return true;
}

// One's own PC shows its monitor again; anybody else sees nothing more.
bool HostSession::CheckWindowScope(const SharedWindowState& window) {
    if (window.exists) return true;
    ReleaseInput();
    if (terms_.mode == HostMode::OwnDevice) {
        Post([](PendingChanges& pending) { pending.returnToDisplay = true; });
    } else {
        ReportError("공유 중인 창이 닫히거나 최소화되어 원격 공유를 끝냈습니다");
    }
    return false;
}

std::unique_lock<std::mutex> HostSession::InterruptInput() {
    isInputInterrupted_ = true;
    std::unique_lock guard(inputLock_);
    isInputInterrupted_ = false;
    return guard;
}

void HostSession::ReleaseInput() {
    injector_.ReleaseHeldKeys();
    inputFilter_.Reset();
}

// Only the relay knows when his line has dropped, and it waits for him for minutes.
void HostSession::ReleaseForgottenInput() {
    const std::unique_lock guard(inputLock_, std::try_to_lock);  // whoever has it hears from him
    if (guard && TickMs() - lastInputMs_ >= kLongestSilenceMs) ReleaseInput();
}

void HostSession::OnSpecialInput(uint32_t id, const rcjson::Value& body) {
    const std::lock_guard guard(inputLock_);
    if (IsPeerRelay() && !CheckScopeGeneration(body)) return;
    bool isSwitching = false;
    {
        const std::lock_guard sharedGuard(lock_);
        isSwitching = shared_.switching;
    }
    if (inputTarget_.IsWindow() || isSwitching) {
        return Answer(RC_SPECIAL_INPUT, id, rcjson::Object{{"errorCode", kNotNow}});
    }

    const auto answer = [this, id](const std::string& problem) {
        if (problem.empty()) return Answer(RC_SPECIAL_INPUT, id, rcjson::Object{{"errorCode", kDone}});
        const int code = CanControl() ? kFailed : kNotNow;
        Answer(RC_SPECIAL_INPUT, id, rcjson::Object{{"errorCode", code}, {"detail", problem}});
    };
    const std::string action = body.GetString("action");
    if (!CanControl()) return answer("제어 권한 없음");
    if (action == "lockScreen") {
        return surroundings_.lockScreen(WhileAlive(anchor_.GetTarget(), [answer](bool isLocked) {
            answer(isLocked ? "" : "워크스테이션 잠금 실패");
        }));
    }
    if (action != "ctrlAltDel") return answer("미지원 action");
    answer(injector_.PressCtrlAltDel() ? "" : "SAS 미지원");
}

// Whether the input was meant for what is shown now.
bool HostSession::CheckScopeGeneration(const rcjson::Value& body) {
    const std::lock_guard guard(lock_);
    const PeerOffer& offer = shared_.offer;
    return !stopRequested_ && offer.epoch >= 0 && offer.answerApplied &&
           body.GetInt("scopeGeneration") == offer.scopeGeneration;
}

}  // namespace rc
