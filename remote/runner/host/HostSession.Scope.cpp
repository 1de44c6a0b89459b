// What the viewer sees: the user's choices, his own wishes among them, and what he is told.
#include <algorithm>
#include <limits>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/runner/host/ControlCommands.h"
#include "remote/runner/host/HostSession.h"

namespace rc {

namespace {

constexpr int64_t kWindowPollMs = 100;
constexpr int64_t kChoicePollMs = 5000;

constexpr char kNeedsWebRtc[] = "창 단위 공유는 WebRTC 영상 전송이 필요합니다";
constexpr char kDisplayGone[] = "승인한 모니터를 캡처할 수 없습니다";
constexpr char kWindowGone[] = "공유 중인 창이 닫히거나 최소화되어 원격 공유를 끝냈습니다";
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
    const auto refuse = [&](int code) { Answer(RC_SHARE_SCOPE, id, rcjson::Object{{"errorCode", code}}); };
    if (!CanControl()) return refuse(kNotNow);
    const std::optional<ShareTarget> wanted = ReadWantedTarget(body);
    if (terms_.mode != HostMode::OwnDevice && !(wanted && MayShow(*wanted))) return refuse(kNotNow);
    const bool isPossible = wanted && (!wanted->IsWindow() || IsWebRtcVideo());
    if (!isPossible) return refuse(kNotPossible);
    Post([&](PendingChanges& pending) {
        pending.scopeChange = {.target = *wanted, .replyId = static_cast<int>(id)};
    });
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
    {
        const std::lock_guard guard(inputLock_);
        ReleaseInput();
    }
    if (IsWebRtcVideo()) {
        ApplyWebRtcScope(change);
    } else {
        ApplyRelayScope(change);
    }
}

void HostSession::ApplyRelayScope(const ScopeChange& change) {
    if (change.target.IsWindow()) return ReportError(kNeedsWebRtc);
    // Only then may the capture open the screen again.
    if (change.isLocal) FinishLocalChoice(change);
    std::string error;
    const bool isOpen = encoder_.IsOpen();
    // Before that, the capture begins with the new target.
    const bool isOneDisplay = change.target.kind == ShareTarget::Kind::Display;
    const bool isDone =
        !isOpen || duplicator_.SelectDisplay(isOneDisplay ? change.target.display.name : "", error);
    if (!isDone && !IsActive()) return;  // he has chosen anew meanwhile
    if (!isDone && change.isLocal) return ReportError(kDisplayGone);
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

// The choice is there: the viewer may see it.
void HostSession::FinishLocalChoice(const ScopeChange& change) {
    {
        const std::lock_guard guard(lock_);
        shared_.appliedGeneration = change.generation;
        // A newer one is on its way.
        shared_.switching = shared_.approvedGeneration != change.generation;
    }
    StateName();
}

void HostSession::SetTarget(const ShareTarget& target) {
    target_ = target;
    if (!target.IsWindow()) lastDisplay_ = target;
    {
        const std::lock_guard guard(inputLock_);
        inputTarget_ = target;
        inputFilter_.Reset();
    }
    const std::lock_guard guard(lock_);
    shared_.shown = target;
}

void HostSession::ApplyWebRtcScope(const ScopeChange& change) {
    ShareTarget target = change.target;
    bool isPossible =
        target.kind == ShareTarget::Kind::Display && FindDisplay(displays_, target.display.name);
    if (target.IsWindow()) {
        const std::optional<WindowEntry> window = LookupShareableWindow(target.window.handle, geometry_);
        isPossible = window.has_value();
        target.window = window.value_or(WindowEntry{});
    }
    {
        const std::lock_guard guard(lock_);
        // With a picture that goes from one end to the other, the viewer must first see the last change.
        const PeerOffer& offer = shared_.offer;
        const bool isSettled =
            change.isLocal || !shared_.selection->Has("peerRelayV1") ||
            (offer.epoch >= 0 && offer.answerApplied && offer.scopeGeneration == shared_.scopeGeneration);
        isPossible = isPossible && isSettled && !shared_.switchReplyId &&
                     shared_.scopeGeneration < std::numeric_limits<int32_t>::max();
    }
    if (!isPossible || !MayShow(target)) {
        if (change.isLocal) return ReportError(kChoiceGone);
        return Answer(RC_SHARE_SCOPE, change.replyId, rcjson::Object{{"errorCode", kNotPossible}});
    }

    bool isStarted = false;
    {
        const std::lock_guard guard(lock_);
        isStarted = shared_.publisherStarted;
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
    if (isStarted && isPeerRelay) StopPublisher();
    lastWindowPollMs_ = 0;
    SetTarget(target);
    if (target.IsWindow()) MoveOwnWindowsOffSharedWindow(target.window);

    // The answer waits until the viewer's end has the new picture.
    {
        const std::lock_guard guard(lock_);
        if (isStarted) shared_.switchReplyId = change.replyId;
        if (isStarted && isPeerRelay) ++shared_.scopeGeneration;
        if (change.isLocal) shared_.appliedGeneration = change.generation;
        if (!isStarted || isPeerRelay)
            shared_.switching = shared_.appliedGeneration != shared_.approvedGeneration;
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
    if (stopRequested_ || !HasFeature("shareScope") || (isWebRtc && !OnMonitorsChanged())) return;
    rcjson::Object state{{"scope", target_.IsWindow()                           ? "window"
                                   : target_.kind == ShareTarget::Kind::Display ? "display"
                                                                                : "full"}};
    const std::vector<DisplayInfo> displays = isWebRtc ? displays_ : ListMonitors();
    const EncodeConfig& picture = encoder_.GetConfig();
    QSize size(picture.width, picture.height);
    std::vector<DisplayInfo> choosableDisplays = displays;
    std::vector<WindowEntry> choosableWindows = ownDeviceWindows_;
    {
        const std::lock_guard guard(lock_);
        if (shared_.switching) return;
        if (shared_.selection->Has("peerRelayV1")) {
            const PeerOffer& offer = shared_.offer;
            const bool isSeen = offer.epoch >= 0 && offer.answerApplied &&
                                offer.scopeGeneration == shared_.scopeGeneration && !stopRequested_;
            if (!isSeen) return;
            state["errorCode"] = kDone;
            state["scopeGeneration"] = shared_.scopeGeneration;
        }
        if (isWebRtc) size = shared_.publishedSize;
        if (terms_.mode == HostMode::Host) {
            std::erase_if(choosableDisplays, [&](const DisplayInfo& display) {
                return !IsAmong(shared_.approvedSources, ShareTarget::Of(display));
            });
            for (const ShareTarget& source : shared_.approvedSources) {
                if (source.IsWindow()) choosableWindows.push_back(source.window);
            }
        }
        shared_.announcedDisplays = displays;
    }

    if (target_.IsWindow()) {
        rcjson::Object window = DescribeRect(target_.window.place).AsObject();
        window["id"] = target_.window.handle;
        state["windowId"] = target_.window.handle;
        state["window"] = std::move(window);
    } else if (target_.kind == ShareTarget::Kind::Display) {
        const DisplayInfo* display = FindDisplay(displays, target_.display.name);
        state["displayId"] = display ? display->id : target_.display.id;
    }
    state["displays"] = DescribeDisplays(displays);
    if (isWebRtc) {
        if (geometry_.IsValid()) state["desktopBounds"] = DescribeRect(geometry_.screen);
        state["choices"] = DescribeChoices(choosableDisplays, choosableWindows);
    } else {
        announcedSize_ = size;
    }
    if (!size.isEmpty()) state["frame"] = rcjson::Object{{"width", size.width()}, {"height", size.height()}};
    Answer(RC_SHARE_SCOPE, replyId, state);
}

// While a window is shown, or one's own PC.
void HostSession::PollShareScope() {
    if (target_.IsWindow() && TickMs() - lastWindowPollMs_ >= kWindowPollMs) {
        lastWindowPollMs_ = TickMs();
        if (!OnMonitorsChanged()) return;
        const Related related = terms_.mode == HostMode::OwnDevice ? Related::Yes : Related::No;
        const SharedWindowState window = RefreshSharedWindow(target_.window, geometry_, related);
        if (!window.exists || !window.foreground) {
            const std::lock_guard guard(inputLock_);
            ReleaseInput();
        }
        if (!window.exists) return OnSharedWindowGone();
        if (window.window.place != target_.window.place) {
            SetTarget(ShareTarget::Of(window.window));
            MoveOwnWindowsOffSharedWindow(window.window);
            ApplyShareScope(0);
        }
    }
    if (terms_.mode == HostMode::OwnDevice && IsPeerRelay()) RefreshOwnDeviceChoices();
}

// Any thread. One's own PC shows its monitor again; anybody else sees nothing more.
void HostSession::OnSharedWindowGone() {
    if (terms_.mode != HostMode::OwnDevice) return ReportError(kWindowGone);
    Post([](PendingChanges& pending) { pending.returnToDisplay = true; });
}

void HostSession::RefreshOwnDeviceChoices() {
    if (lastChoicePollMs_ != 0 && TickMs() - lastChoicePollMs_ < kChoicePollMs) return;
    lastChoicePollMs_ = TickMs();
    std::vector<WindowEntry> windows = ListShareableWindows(geometry_);
    const bool isSame =
        std::ranges::equal(windows, ownDeviceWindows_, {}, &WindowEntry::handle, &WindowEntry::handle);
    ownDeviceWindows_ = std::move(windows);
    if (!isSame) ApplyShareScope(0);
}

// Any thread. The positions of the viewer's input and his choices are those of the monitors at the beginning.
bool HostSession::OnMonitorsChanged() {
    if (ListMonitors() == displays_) return true;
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
