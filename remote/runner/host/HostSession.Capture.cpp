// Pictures that go through the relay: captured, encoded and sent by the worker.
#include <algorithm>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/runner/host/ControlCommands.h"
#include "remote/runner/host/HostSession.h"
#include "remote/runner/host/MediaFrame.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr auto kIdlePause = 20ms;
constexpr std::chrono::milliseconds kLongestWait = 33ms;  // for a change: others want something, too
constexpr int kMaxOpenings = 12;
constexpr int64_t kKeyframePauseMs = 500;
constexpr int kMaxWaitingVideoMs = 250;

// Before the second and every further attempt.
std::chrono::milliseconds GetPause(int attempt) {
    constexpr auto kLongest = 3000ms;
    return attempt < 2
               ? 0ms
               : std::min<std::chrono::milliseconds>(kLongest, 200ms * (1 << std::min(attempt - 2, 4)));
}

QSize GetSize(const CapturedFrame& frame) {
    return {frame.width, frame.height};
}

}  // namespace

void HostSession::RunRelayVideo() {
    if (!IsActive()) return WaitForWork(kIdlePause);
    if (!encoder_.IsOpen() && !InitCapture()) return;

    const auto now = std::chrono::steady_clock::now();
    if (now < nextPicture_) {
        return WaitForWork(
            std::min(std::chrono::ceil<std::chrono::milliseconds>(nextPicture_ - now), kLongestWait));
    }
    const size_t waitingLimit = size_t{kMaxWaitingVideoMs} * encoder_.GetConfig().bitrateKbps / 8;
    // On a slow line the newest picture is taken when there is room for it, not queued behind old ones.
    if (media_->GetWaitingBytes() > waitingLimit) return WaitForWork(kIdlePause);

    CapturedFrame frame;
    const CaptureResult result = duplicator_.AcquireFrame(kLongestWait.count(), frame);
    if (result == CaptureResult::Lost) return RecoverCapture();
    if (result == CaptureResult::Failed) return ReportError("화면 캡처 오류");
    failedOpenings_ = 0;
    if (result != CaptureResult::Frame) return;
    // In step with a film of this rate: whoever is late once mustn't stay so.
    const std::chrono::milliseconds interval(1000 / mediaConfig_.fps);
    nextPicture_ = std::max(nextPicture_ + interval, std::chrono::steady_clock::now() + interval / 2);
    EncodeAndSend(frame);
}

bool HostSession::InitCapture() {
    std::string error = OpenCapture();
    if (error.empty()) {
        constexpr int kPatienceMs = 5000;  // a busy desktop may take more than a second to send one
        CapturedFrame frame;
        const CaptureResult result = duplicator_.AcquireFrame(kPatienceMs, frame);
        if (result == CaptureResult::Frame) {
            duplicator_.RequestRefresh();
            return RecreateEncoder(GetSize(frame));
        }
        error = result == CaptureResult::Nothing ? "첫 화면 프레임 획득 실패" : "화면 캡처 초기화 실패";
    }
    // The user may have chosen anew meanwhile: then the next pass tries again.
    if (IsActive()) ReportError(error);
    return false;
}

// The monitor that the user has chosen, and never another one in its place. A guest has chosen all of them.
std::string HostSession::OpenCapture() {
    const bool isOneDisplay = target_.kind == ShareTarget::Kind::Display;
    if (isOneDisplay && FindDisplay(ListMonitors(), target_.display.name)) {
        return duplicator_.Open(target_.display.name);
    }
    if (isOneDisplay && terms_.mode != HostMode::Guest) {
        ReportError(kDisplayGone);  // it isn't waited for
        return kDisplayGone;
    }
    if (isOneDisplay) {
        Log(LogLevel::Warn, "displayId=%d 소멸 — scope full 로 복귀", target_.display.id);
        SetTarget({});
    }
    std::string error = duplicator_.Open("");
    // Together they may be too large. The viewer's clicks are meant for the one that he sees then.
    const CaptureTarget& opened = duplicator_.GetTarget();
    if (error.empty() && !opened.displayName.empty()) {
        SetTarget(ShareTarget::Of(*FindDisplay(opened.displays, opened.displayName)));
    }
    return error;
}

// For a new size it begins with the usual bitrate.
bool HostSession::RecreateEncoder(QSize size) {
    // What the viewer has asked for before there was a picture still counts.
    const bool isAskedFor = mediaConfig_.bitrateKbps > 0 && !encoder_.IsOpen();
    const int bitrate = isAskedFor ? std::min(mediaConfig_.bitrateKbps, MaxBitrateForSize(size))
                                   : DefaultBitrateForSize(size);
    std::string error;
    const bool isOpen = encoder_.Initialize({.width = size.width(),
                                             .height = size.height(),
                                             .frameRate = mediaConfig_.fps,
                                             .bitrateKbps = bitrate},
                                            error);
    if (!isOpen) {
        ReportError(error);
        return false;
    }
    mediaConfig_.bitrateKbps = bitrate;
    keyframeExpected_ = true;
    return true;
}

void HostSession::RecoverCapture() {
    if (++failedOpenings_ == kMaxOpenings) return ReportError("화면 캡처 회복 실패(재초기화 반복)");
    Log(LogLevel::Warn, "desktop duplication 재초기화 (%d/%d)", failedOpenings_, kMaxOpenings);
    WaitForWork(GetPause(failedOpenings_));
    if (!IsActive() || !OpenCapture().empty()) return;
    encoder_.RequestKeyFrame();
    Post([](PendingChanges& pending) { pending.sendShareScopeState = true; });
}

void HostSession::EncodeAndSend(const CapturedFrame& frame) {
    const EncodeConfig& config = encoder_.GetConfig();
    if (GetSize(frame) != QSize(config.width, config.height) && !RecreateEncoder(GetSize(frame))) return;
    if (frame.newStream) keyframeExpected_ = true;
    if (GetSize(frame) != announcedSize_) {
        Post([](PendingChanges& pending) { pending.sendShareScopeState = true; });
    }

    std::string error;
    const std::optional<EncodedUnit> unit = encoder_.EncodeTexture(frame, error);
    if (!error.empty()) {
        Log(LogLevel::Error, "인코딩 실패: %s", error.c_str());
        return WaitForWork(50ms);
    }
    // The encoder leaves a picture out to keep its rate. If the screen then stands still, it is still owed.
    if (!unit) return duplicator_.RequestRefresh();
    SendVideoFrame(*unit, frame);
}

void HostSession::SendVideoFrame(const EncodedUnit& unit, const CapturedFrame& frame) {
    std::string bytes = MakeMediaFrame(unit, {.sequence = frameSequence_,
                                              .timestampUs = static_cast<uint64_t>(frame.timestampUs),
                                              .width = frame.width,
                                              .height = frame.height,
                                              .wasRequested = keyframeExpected_});
    {
        // Nothing is shown any more once the user has been told that it is over, or wants something else.
        const std::lock_guard guard(lock_);
        if (!shared_.active) return;
        media_->SendMedia(frameSequence_++, std::move(bytes), unit.keyFrame);
    }
    if (!unit.keyFrame) return;
    keyframeExpected_ = false;
    lastKeyframeMs_ = TickMs();
}

// ---- What the viewer asks of the picture

// Before the capture begins, as far as one can tell.
QSize HostSession::GetPictureSize() {
    const EncodeConfig& config = encoder_.GetConfig();
    if (encoder_.IsOpen()) return {config.width, config.height};
    const ShareTarget& shown = target_.IsWindow() ? lastDisplay_ : target_;
    const bool isOneDisplay = shown.kind == ShareTarget::Kind::Display;
    return isOneDisplay ? shown.display.place.size() : DesktopGeometry(ListMonitors()).screen.size();
}

void HostSession::ApplyMediaConfig(const MediaConfigRequest& request) {
    if (IsWebRtcVideo()) return ConfigurePublisher(request);
    const QSize size = GetPictureSize();
    const MediaConfig wanted = ApplyRequest(mediaConfig_, request, size);
    // Before the capture begins, it is only kept.
    if (!encoder_.IsOpen() || encoder_.SetBitrate(wanted.bitrateKbps, wanted.fps)) {
        mediaConfig_ = wanted;
        return SendMediaConfig(request.configRequestId);
    }
    Log(LogLevel::Warn, "media config 동적 적용 거부 — 인코더 재생성으로 적용");
    mediaConfig_.fps = wanted.fps;
    if (!RecreateEncoder(size)) return;
    if (encoder_.SetBitrate(wanted.bitrateKbps)) mediaConfig_.bitrateKbps = wanted.bitrateKbps;
    SendMediaConfig(request.configRequestId);
}

void HostSession::SendMediaConfig(const std::string& requestId) {
    MediaConfig config = mediaConfig_;
    if (config.bitrateKbps == 0) config.bitrateKbps = DefaultBitrateForSize(GetPictureSize());
    SendControl(RC_MEDIA_CONFIG, BuildMediaConfig(config, requestId));
}

void HostSession::ServeKeyframe() {
    if (TickMs() - lastKeyframeMs_ < kKeyframePauseMs) {
        const std::lock_guard guard(lock_);
        shared_.pending.keyframeRequested = true;
        return;
    }
    if (!encoder_.IsOpen()) return;  // it begins with one
    encoder_.RequestKeyFrame();
    duplicator_.RequestRefresh();
    keyframeExpected_ = true;
    lastKeyframeMs_ = TickMs();
}

}  // namespace rc
