// Pictures that the screens publish by WebRTC. The session says what, and carries what the two ends say to
// each other. Every start of the publisher has an epoch; what belongs to another one is dropped.
#include <limits>

#include "remote/common/Log.h"
#include "remote/runner/host/HostSession.h"

namespace rc {

namespace {

constexpr auto kPause = std::chrono::milliseconds(20);
constexpr int64_t kMaxSide = 65535;

}  // namespace

bool HostSession::HasPublisher() const {
    const WebRtcPublisherPort* const publisher = surroundings_.publisher;
    return terms_.session.webrtcServerVideoOnly && publisher && publisher->IsAttached();
}

bool HostSession::PrepareWebRtc() {
    if (!HasPublisher()) return false;
    FollowMonitors();
    // Where the desktop itself asks the user, there is none before his choice.
    if (!displays_.empty() || terms_.holdForSource) return true;
    Log(LogLevel::Warn, "[webrtc] 모니터 열거 0 — webrtcVideo 미광고");
    return false;
}

void HostSession::FollowMonitors() {
    if (areMonitorsSettled_) return;
    std::vector<DisplayInfo> displays = ListMonitors();
    if (displays.empty()) return;
    {
        const auto guard = InterruptInput();
        displays_ = std::move(displays);
        geometry_ = DesktopGeometry(displays_);
    }
    SetTarget(ShareTarget::Of(*FindPrimary(displays_)));
}

void HostSession::SettleMonitors() {
    FollowMonitors();
    areMonitorsSettled_ = true;
}

// Once in the session's life, on the UI thread, where they are called too.
void HostSession::InstallPublisherHandlers() {
    const auto isCurrent = [this](int64_t epoch) { return epoch == surroundings_.counters.publishEpoch; };
    surroundings_.publisher->SetHandlers(
        {.onPublish =
             [this, isCurrent](int64_t epoch, const std::string& body) {
                 const bool isStarted = IsPublishing(), isVideo = IsWebRtcVideo();
                 Log(LogLevel::Info,
                     "[webrtc] core publish epoch=%lld current=%lld started=%d stop=%d selected=%d bytes=%zu",
                     static_cast<long long>(epoch),
                     static_cast<long long>(surroundings_.counters.publishEpoch), isStarted,
                     stopRequested_.load(), isVideo, body.size());
                 if (!isCurrent(epoch) || !isStarted || stopRequested_ || !isVideo) return;
                 ctrl_->SendFrame(RC_WEBRTC_SIGNAL, ctrl_->NextRequestId(), body);
             },
         .onFailed =
             [this, isCurrent](int64_t epoch, const std::string& message) {
                 if (isCurrent(epoch)) ReportError(message);
             },
         .onSwitched =
             [this, isCurrent](int64_t epoch, bool ok, const std::string& message) {
                 if (!isCurrent(epoch)) return;
                 if (!ok) Log(LogLevel::Warn, "[webrtc] display 전환 실패: %s", message.c_str());
                 Post([&](PendingChanges& pending) { pending.switched = ok; });
             },
         .onConfigured =
             [this, isCurrent](int64_t epoch, const std::string& requestId, bool ok, int bitrateKbps,
                               int fps) {
                 if (!isCurrent(epoch)) return;
                 Post([&](PendingChanges& pending) {
                     pending.configured = {.ok = ok, .config = {bitrateKbps, fps}, .requestId = requestId};
                 });
             },
         .onAnswerApplied =
             [this, isCurrent](int64_t epoch, int scopeGeneration, const std::string& revision) {
                 if (!isCurrent(epoch) || !IsPeerRelay()) return;
                 Post([&](PendingChanges& pending) {
                     pending.answerApplied = {epoch, scopeGeneration, revision};
                 });
             },
         .onFrame =
             [this, isCurrent](int64_t epoch, int64_t width, int64_t height) {
                 const bool isSize = width >= 1 && width <= kMaxSide && height >= 1 && height <= kMaxSide;
                 if (!isCurrent(epoch) || !isSize) return;
                 const QSize size(width, height);
                 {
                     const std::lock_guard guard(lock_);
                     if (!shared_.publisherStarted || shared_.publishedSize == size) return;
                     shared_.publishedSize = size;
                 }
                 Log(LogLevel::Info, "[webrtc] 소스 프레임 %lldx%lld (epoch=%lld) — SHARE_SCOPE 재통지",
                     static_cast<long long>(width), static_cast<long long>(height),
                     static_cast<long long>(epoch));
                 Post([](PendingChanges& pending) { pending.sendShareScopeState = true; });
             }});
}

// ---- The worker

void HostSession::RunWebRtcVideo() {
    bool isActive = false, isStarted = false, mustStop = false;
    {
        const std::lock_guard guard(lock_);
        isActive = shared_.active;
        isStarted = shared_.publisherStarted;
        // A switch keeps the publisher, and the session inactive, until it is done. One that the user has
        // just chosen begins with the next pass.
        const bool isSwitching = shared_.ctrlConnected && shared_.IsViewerThere() &&
                                 (shared_.switchReplyId || shared_.IsChoicePending());
        // The line was away for a moment, or the viewer has joined anew: nobody knows the offer any more, and
        // a switch would wait for its answer in vain.
        const bool isForgotten = shared_.selection->Has("peerRelayV1") && shared_.offer.epoch < 0;
        mustStop = isStarted && (isForgotten || (!isActive && !isSwitching));
        // Whoever comes next begins with the monitors that there are then, unless the user has chosen one.
        if (!IsViewerAllowed() && !shared_.approvedSource) areMonitorsSettled_ = false;
    }
    if (mustStop) {
        StopPublisher();
    } else if (isActive) {
        SettleMonitors();
        if (!isStarted) lastScopePollMs_ = 0;  // much may have changed while the line was away
        if (PollShareScope() && !isStarted) StartPublisher();
    }
    WaitForWork(kPause);
}

WebRtcPublishParams HostSession::MakePublishParams(int64_t epoch) {
    const DisplayInfo& display = lastDisplay_.display;
    const WindowEntry& window = target_.window;
    const bool isWindow = target_.IsWindow();
    const int bitrate =
        mediaConfig_.bitrateKbps > 0 ? mediaConfig_.bitrateKbps : DefaultBitrateForSize(display.place.size());
    const std::lock_guard guard(lock_);
    return {.epoch = epoch,
            .displayId = display.id,
            .deviceName = display.name,
            .windowSourceId = isWindow ? std::to_string(window.handle) : "",
            .windowTitle = isWindow ? window.title : "",
            .windowLifetime = isWindow ? static_cast<int64_t>(window.lifetime) : 0,
            .windowPid = isWindow ? window.pid : 0,
            .bitrateKbps = bitrate,
            .maxFps = mediaConfig_.fps,
            .peer = shared_.selection->Has("peerRelayV1"),
            .scopeGeneration = shared_.scopeGeneration};
}

void HostSession::StartPublisher() {
    const int64_t epoch = ++surroundings_.counters.publishEpoch;
    const WebRtcPublishParams params = MakePublishParams(epoch);
    {
        const std::lock_guard guard(lock_);
        shared_.publishedSize = {};
        if (params.peer) shared_.offer = {.epoch = epoch, .scopeGeneration = params.scopeGeneration};
        shared_.publisherStarted = true;
    }
    Log(LogLevel::Info, "[webrtc] publisher start epoch=%lld display=%d", static_cast<long long>(epoch),
        params.displayId);
    surroundings_.publisher->Start(params);
}

void HostSession::StopPublisher() {
    {
        const std::lock_guard guard(lock_);
        if (!std::exchange(shared_.publisherStarted, false)) return;
        shared_.offer = {};
        shared_.publishedSize = {};
        ++shared_.scopeGeneration;  // else an answer that is on its way would count for the next offer
    }
    surroundings_.publisher->Stop(surroundings_.counters.publishEpoch++);
    if (!IsPeerRelay()) SettleSwitch();
}

// The publisher no longer answers for a switch. Its next start takes the new target.
void HostSession::SettleSwitch() {
    std::optional<int> replyId;
    {
        const std::lock_guard guard(lock_);
        replyId = std::exchange(shared_.switchReplyId, {});
        if (!replyId) return;
        shared_.switching = shared_.IsChoicePending();
    }
    StateName();
    ApplyShareScope(*replyId);
}

void HostSession::ApplySwitched(bool ok) {
    {
        const std::lock_guard guard(lock_);
        if (!shared_.switchReplyId) return;
    }
    if (!ok) return ReportError("공유 대상 영상 전환에 실패해 원격 공유를 끝냈습니다");
    SettleSwitch();
}

void HostSession::ApplyAnswer(const PendingChanges::AnswerApplied& answer) {
    int replyId = 0;
    {
        const std::lock_guard guard(lock_);
        PeerOffer& offer = shared_.offer;
        const bool isOurs = shared_.publisherStarted && answer.epoch == offer.epoch &&
                            answer.scopeGeneration == offer.scopeGeneration && !answer.revision.empty() &&
                            answer.revision == offer.answerRevision && !offer.answerApplied;
        if (!isOurs) return;
        offer.answerApplied = true;
        replyId = std::exchange(shared_.switchReplyId, {}).value_or(0);
    }
    ApplyShareScope(replyId);
}

void HostSession::ConfigurePublisher(const MediaConfigRequest& request) {
    const QSize size = lastDisplay_.display.place.size();
    MediaConfig present = mediaConfig_;
    if (present.bitrateKbps == 0) present.bitrateKbps = DefaultBitrateForSize(size);
    const MediaConfig wanted = ApplyRequest(present, request, size);
    if (IsPublishing()) {
        return surroundings_.publisher->Configure(surroundings_.counters.publishEpoch,
                                                  request.configRequestId, wanted.bitrateKbps, wanted.fps);
    }
    mediaConfig_ = wanted;
    SendMediaConfig(request.configRequestId);
}

void HostSession::ApplyConfigured(const PendingChanges::Configured& configured) {
    if (configured.ok) {
        mediaConfig_ = configured.config;
    } else {
        Log(LogLevel::Warn, "[webrtc] mediaConfig 적용 거부 — 현행값 유지 통지");
    }
    SendMediaConfig(configured.requestId);
}

// ---- The channel "ctrl"

void HostSession::OnWebRtcSignal(const rcjson::Value& body, const std::string& text) {
    if (IsPeerRelay() && body.GetString("op") == "answer" && !TakePeerAnswer(body)) return;
    surroundings_.publisher->Signal(surroundings_.counters.publishEpoch, text);
}

// Whether it belongs to the present offer. The first answer to it is the only one.
bool HostSession::TakePeerAnswer(const rcjson::Value& body) {
    const int64_t generation = body.GetInt("scopeGeneration");
    if (generation < 1 || generation > std::numeric_limits<int32_t>::max()) {
        ReportError("peer answer 세대 오류");
        return false;
    }
    const std::string revision = body.GetString("id");
    std::string problem;
    {
        const std::lock_guard guard(lock_);
        if (generation != shared_.scopeGeneration) return false;  // of an older offer
        PeerOffer& offer = shared_.offer;
        if (body.GetString("mode") != "peer" || revision.empty()) {
            problem = "peer answer mode/revision 오류";
        } else if (offer.epoch == surroundings_.counters.publishEpoch &&
                   offer.scopeGeneration == generation && !offer.answerApplied &&
                   (offer.answerRevision.empty() || offer.answerRevision == revision)) {
            offer.answerRevision = revision;
            return true;
        }
    }
    if (!problem.empty()) ReportError(problem);
    return false;
}

}  // namespace rc
