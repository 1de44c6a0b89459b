// What the viewer sees: the user's choices, his own wishes among them, and what he is told.
#include <algorithm>
#include <limits>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/runner/host/ControlCommands.h"
#include "remote/runner/host/HostSession.h"

namespace rc {

namespace {

constexpr int64_t kScopePollMs = 100;
constexpr int64_t kChoicePollMs = 5000;

constexpr char kChoiceGone[] = "선택한 공유 대상이 사라졌거나 전환 중입니다 — 다시 연결해 주세요";

bool IsAmong(const std::vector<ShareTarget>& targets, const ShareTarget& target) {
    return std::ranges::any_of(targets, [&](const ShareTarget& one) { return one.IsSame(target); });
}

}  // namespace

// ---- UI thread

void HostSession::SelectSource(const ShareTarget& selected, const std::vector<ShareTarget>& approved) {
    {
        const std::lock_guard guard(lock_);
        shared_.switching = true;  // from now on nothing is typed; the worker lets go of the keys
        shared_.approvedSource = selected;
        shared_.approvedSources = approved;
        ++shared_.approvedGeneration;
        shared_.holdForSource = false;
    }
    StateName();
}

bool HostSession::CanShowWindows() {
    const std::lock_guard guard(lock_);
    return shared_.selection ? shared_.selection->Has("webrtcVideo") : HasPublisher();
}

void HostSession::KeepCardOffSharedWindow() {
    ShareTarget shown;
    {
        const std::lock_guard guard(lock_);
        shown = shared_.shown;
    }
    if (shown.IsWindow()) MoveOwnWindowsOffSharedWindow(shown.window);
}

// ---- The channel "ctrl"

void HostSession::OnShareScopeRequest(uint32_t id, const rcjson::Value& body) {
    const std::optional<ShareTarget> wanted = ReadWantedTarget(body);
    if (terms_.mode != HostMode::OwnDevice && !(wanted && MayShow(*wanted))) return RefuseScope(id, kNotNow);
    const bool isPossible = wanted && (!wanted->IsWindow() || IsWebRtcVideo());
    if (!isPossible) return RefuseScope(id, kNotPossible);
    std::optional<ScopeChange> overtaken = ScopeChange{.target = *wanted, .replyId = static_cast<int>(id)};
    Post([&](PendingChanges& pending) { std::swap(overtaken, pending.scopeChange); });
    if (overtaken) RefuseScope(overtaken->replyId, kNotNow);
}

void HostSession::RefuseScope(uint32_t id, int code) {
    Answer(RC_SHARE_SCOPE, id, rcjson::Object{{"errorCode", code}});
}

// The viewer names a monitor by the number that he was last told.
std::optional<ShareTarget> HostSession::ReadWantedTarget(const rcjson::Value& body) {
    const std::string scope = body.GetString("scope");
    if (scope == "full") return ShareTarget{};
    if (scope == "window") {
        const int64_t handle = body.GetInt("windowId");
        if (handle == 0) return {};
        const std::lock_guard guard(lock_);
        for (const ShareTarget& source : shared_.approvedSources) {
            if (source.IsWindow() && source.window.handle == handle) return source;
        }
        return ShareTarget::Of(WindowEntry{.handle = handle});
    }
    const std::lock_guard guard(lock_);
    const DisplayInfo* display = FindDisplay(shared_.announcedDisplays, body.GetInt("displayId", -1));
    return scope == "display" && display ? std::optional(ShareTarget::Of(*display)) : std::nullopt;
}

// Whether the user has allowed it. A guest has allowed every monitor, but no window.
bool HostSession::MayShow(const ShareTarget& target) {
    if (terms_.mode == HostMode::OwnDevice) return true;
    if (terms_.mode == HostMode::Guest) return target.kind == ShareTarget::Kind::Display;
    const std::lock_guard guard(lock_);
    return IsAmong(shared_.approvedSources, target);
}

// ---- The worker

void HostSession::ApplyScopeChange(const ScopeChange& change) {
    if (change.isLocal) {
        const auto guard = InterruptInput();
        ReleaseInput();
    } else if (!CanControl()) {
        return RefuseScope(change.replyId, kNotNow);
    }
    if (IsWebRtcVideo()) {
        ApplyWebRtcScope(change);
    } else {
        ApplyRelayScope(change);
    }
}

void HostSession::ApplyRelayScope(const ScopeChange& change) {
    if (change.target.IsWindow()) return ReportError(kWindowNeedsWebRtc);
    // Only then may the capture open the screen again.
    if (change.isLocal) FinishLocalChoice(change);
    const bool isOpen = encoder_.IsOpen();
    // Before that, the capture begins with the new target.
    const bool isOneDisplay = change.target.kind == ShareTarget::Kind::Display;
    const bool isAllowed = change.isLocal || MayShow(change.target);  // the user may have chosen anew since
    const bool isDone =
        isAllowed &&
        (!isOpen || duplicator_.SelectDisplay(isOneDisplay ? change.target.display.name : "").empty());
    if (!isDone && change.isLocal) {
        if (duplicator_.IsArmed()) return ReportError(kDisplayGone);
        // He has chosen anew meanwhile, or nobody may see anything now: it is opened when somebody may.
        duplicator_.Close();
        return SetTarget(change.target);
    }
    if (isDone) SetTarget(change.target);
    if (!isOpen && change.isLocal) return;

    rcjson::Object answer{{"errorCode", isDone ? kDone : kNotPossible}};
    if (isDone) answer["scope"] = isOneDisplay ? "display" : "full";
    if (isDone && isOneDisplay) answer["displayId"] = change.target.display.id;
    Answer(RC_SHARE_SCOPE, change.replyId, answer);
    if (!isDone) return;
    encoder_.RequestKeyFrame();
    ApplyShareScope(0);
}

bool HostSession::IsNewestChoice(const ScopeChange& change) {
    const std::lock_guard guard(lock_);
    return change.generation == shared_.approvedGeneration;
}

// The choice is there: the viewer may see it.
void HostSession::FinishLocalChoice(const ScopeChange& change) {
    {
        const std::lock_guard guard(lock_);
        shared_.appliedGeneration = change.generation;
        shared_.switching = shared_.IsChoicePending();  // a newer one is on its way
    }
    StateName();
}

void HostSession::SetTarget(const ShareTarget& target) {
    target_ = target;
    if (!target.IsWindow()) lastDisplay_ = target;
    // From every monitor he points at all of them, and where a window is, is asked for each event.
    if ((target.IsWindow() || inputTarget_.IsWindow()) && !target.IsSame(inputTarget_)) {
        const auto guard = InterruptInput();
        inputTarget_ = target;
    }
    const std::lock_guard guard(lock_);
    shared_.shown = target;
}

void HostSession::ApplyWebRtcScope(const ScopeChange& change) {
    SettleMonitors();
    ShareTarget target = change.target;
    bool isPossible =
        target.kind == ShareTarget::Kind::Display && FindDisplay(displays_, target.display.name);
    if (target.IsWindow()) {
        const std::optional<WindowEntry> window = LookupShareableWindow(target.window.handle, geometry_);
        isPossible = window.has_value();
        target.window = window.value_or(WindowEntry{});
    }
    bool isStarted = false;
    {
        const std::lock_guard guard(lock_);
        isStarted = shared_.publisherStarted;
        isPossible = isPossible && shared_.scopeGeneration < std::numeric_limits<int32_t>::max();
    }
    if (!isPossible || !MayShow(target)) {
        if (change.isLocal && !IsNewestChoice(change)) return;  // he has chosen anew meanwhile
        if (change.isLocal) return ReportError(kChoiceGone);
        // Nobody has asked for the way back from a window that has gone. It is tried again.
        if (change.replyId == 0) return;
        return RefuseScope(change.replyId, kNotPossible);
    }

    if (target.IsWindow()) RaiseWindowNoActivate(target.window.handle);
    if (!isStarted || !target.IsSame(target_)) return SwitchTo(target, change);
    SetTarget(target);
    if (target.IsWindow()) MoveOwnWindowsOffSharedWindow(target.window);
    if (change.isLocal) FinishLocalChoice(change);
    ApplyShareScope(change.replyId);
}

void HostSession::SwitchTo(const ShareTarget& target, const ScopeChange& change) {
    const bool isPeerRelay = IsPeerRelay();
    bool isStarted = false;
    {
        const std::lock_guard guard(lock_);
        shared_.switching = true;
        isStarted = shared_.publisherStarted;
    }
    {
        const auto guard = InterruptInput();
        ReleaseInput();
    }
    if (isStarted && isPeerRelay) StopPublisher();
    lastScopePollMs_ = 0;
    SetTarget(target);
    if (target.IsWindow()) MoveOwnWindowsOffSharedWindow(target.window);

    // The answer waits until the viewer's end has the new picture.
    {
        const std::lock_guard guard(lock_);
        if (isStarted) shared_.switchReplyId = change.replyId;
        if (change.isLocal) shared_.appliedGeneration = change.generation;
        if (!isStarted || isPeerRelay) shared_.switching = shared_.IsChoicePending();
    }
    StateName();
    if (!isStarted) return ApplyShareScope(change.replyId);
    if (isPeerRelay) return StartPublisher();
    const int64_t epoch = surroundings_.counters.publishEpoch;
    {
        const std::lock_guard guard(lock_);
        shared_.publishedSize = {};
    }
    surroundings_.publisher->SwitchDisplay(epoch, MakePublishParams(epoch));
}

void HostSession::ApplyShareScope(int replyId) {
    const bool isWebRtc = IsWebRtcVideo();
    if (isWebRtc) FollowMonitors();
    const std::vector<DisplayInfo> displays = isWebRtc ? displays_ : ListMonitors();
    if (displays.empty()) return;  // the desktop's user has still to say yes
    if (stopRequested_ || !HasFeature("shareScope") || (isWebRtc && !OnMonitorsChanged())) return;
    rcjson::Object state{{"displays", DescribeDisplays(displays)}};
    if (target_.IsWindow()) {
        rcjson::Object window = DescribeRect(target_.window.place).AsObject();
        window["id"] = target_.window.handle;
        state["scope"] = "window";
        state["windowId"] = target_.window.handle;
        state["window"] = std::move(window);
    } else if (target_.kind == ShareTarget::Kind::Display) {
        const DisplayInfo* display = FindDisplay(displays, target_.display.name);
        state["scope"] = "display";
        state["displayId"] = display ? display->id : target_.display.id;
    } else {
        state["scope"] = "full";
    }

    const EncodeConfig& picture = encoder_.GetConfig();
    QSize size(picture.width, picture.height);
    {
        std::unique_lock guard(lock_);
        if (shared_.switching) {
            guard.unlock();
            // The user has chosen anew, which the viewer is told once it is there.
            if (replyId != 0) RefuseScope(replyId, kNotNow);
            return;
        }
        if (shared_.selection->Has("peerRelayV1")) {
            if (!shared_.IsSeen()) {
                if (replyId == 0) return;
                // The answer waits for that, in the place of one to an older wish.
                const int overtaken = std::exchange(shared_.switchReplyId, replyId).value_or(0);
                guard.unlock();
                if (overtaken != 0) RefuseScope(overtaken, kNotNow);
                return;
            }
            state["errorCode"] = kDone;
            state["scopeGeneration"] = shared_.scopeGeneration;
        }
        if (isWebRtc) {
            size = shared_.publishedSize;
            state["choices"] = DescribeAllowedChoices();
        }
        shared_.announcedDisplays = displays;
    }
    if (isWebRtc) {
        state["desktopBounds"] = DescribeRect(geometry_.screen);
    } else {
        announcedSize_ = size;
    }
    if (!size.isEmpty()) state["frame"] = rcjson::Object{{"width", size.width()}, {"height", size.height()}};
    Answer(RC_SHARE_SCOPE, replyId, state);
}

// In the order in which the user has allowed them.
rcjson::Value HostSession::DescribeAllowedChoices() const {
    if (terms_.mode != HostMode::Host) return DescribeChoices(displays_, ownDeviceWindows_);
    std::vector<DisplayInfo> displays;
    std::vector<WindowEntry> windows;
    for (const ShareTarget& source : shared_.approvedSources) {
        if (source.IsWindow()) {
            windows.push_back(source.window);
        } else if (const DisplayInfo* display = FindDisplay(displays_, source.display.name)) {
            displays.push_back(*display);
        }
    }
    return DescribeChoices(displays, windows);
}

bool HostSession::PollShareScope() {
    if (TickMs() - lastScopePollMs_ >= kScopePollMs) {
        lastScopePollMs_ = TickMs();
        if (!OnMonitorsChanged() || (target_.IsWindow() && !FollowSharedWindow())) return false;
    }
    if (terms_.mode == HostMode::OwnDevice && IsPeerRelay()) RefreshOwnDeviceChoices();
    return true;
}

bool HostSession::FollowSharedWindow() {
    const Related related = terms_.mode == HostMode::OwnDevice ? Related::Yes : Related::No;
    const SharedWindowState window = RefreshSharedWindow(target_.window, geometry_, related);
    const bool wasInFront = std::exchange(wasWindowInFront_, window.foreground);
    if (!window.exists || (wasInFront && !window.foreground)) {
        const auto guard = InterruptInput();
        if (!CheckWindowScope(window)) return false;
        ReleaseInput();
    }
    if (window.window.place != target_.window.place) {
        SetTarget(ShareTarget::Of(window.window));
        MoveOwnWindowsOffSharedWindow(window.window);
        ApplyShareScope(0);
    }
    return true;
}

void HostSession::RefreshOwnDeviceChoices() {
    if (lastChoicePollMs_ != 0 && TickMs() - lastChoicePollMs_ < kChoicePollMs) return;
    lastChoicePollMs_ = TickMs();
    std::vector<WindowEntry> windows = ListShareableWindows(geometry_);
    const bool isSame = std::ranges::is_permutation(windows, ownDeviceWindows_, {}, &WindowEntry::handle,
                                                    &WindowEntry::handle);
    ownDeviceWindows_ = std::move(windows);
    if (!isSame) ApplyShareScope(0);
}

// The worker, or under inputLock_. The positions of the viewer's input and his choices are those of the
// monitors at the beginning.
bool HostSession::OnMonitorsChanged() {
    const auto isSame = [](const DisplayInfo& one, const DisplayInfo& other) {
        return one.name == other.name && one.place == other.place;
    };
    if (std::ranges::equal(ListMonitors(), displays_, isSame)) return true;
    {
        const std::lock_guard guard(lock_);
        if (std::exchange(shared_.endAnnounced, true)) return false;
    }
    Log(LogLevel::Warn, "[webrtc] 모니터 구성 변경 — 세션 스냅숏 좌표를 더 쓰지 않고 종료");
    SendControl(RC_END_SESSION, rcjson::Object{{"reason", "error"}});
    ReportError("모니터 구성이 바뀌어 원격 제어를 끝냈습니다 — 다시 연결해 주세요");
    return false;
}

}  // namespace rc
