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
constexpr int kMaxOpenings = 12;
constexpr int64_t kKeyframePauseMs = 500;
constexpr int kMaxWaitingVideoMs = 250;

constexpr char kDisplayGone[] = "승인한 모니터를 캡처할 수 없습니다";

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
    bool isActive = false;
    {
        const std::lock_guard guard(lock_);
        isActive = shared_.active;
    }
    if (!isActive) return WaitForWork(kIdlePause);
    if (!encoder_.IsOpen() && !InitCapture()) return;

    const auto begun = std::chrono::steady_clock::now();
    const std::chrono::milliseconds interval(1000 / mediaConfig_.fps);
    const size_t waitingLimit = size_t{kMaxWaitingVideoMs} * encoder_.GetConfig().bitrateKbps / 8;
    // On a slow line the newest picture is taken when there is room for it, not queued behind old ones.
    if (media_->GetWaitingBytes() > waitingLimit) return WaitForWork(interval);

    CapturedFrame frame;
    switch (duplicator_.AcquireFrame(interval.count(), frame)) {
        case CaptureResult::Frame:
            failedOpenings_ = 0;
            EncodeAndSend(frame);
            break;
        case CaptureResult::Nothing:
            failedOpenings_ = 0;
            break;
        case CaptureResult::Lost:
            return RecoverCapture();
        case CaptureResult::Failed:
            return ReportError("화면 캡처 오류");
    }
    const auto passed = std::chrono::steady_clock::now() - begun;
    if (passed < interval) WaitForWork(std::chrono::ceil<std::chrono::milliseconds>(interval - passed));
}

bool HostSession::InitCapture() {
    std::string error;
    CapturedFrame frame;
    bool isThere = OpenCapture(target_, error);
    if (isThere) {
        constexpr int kPatienceMs = 2000;
        const auto result = duplicator_.AcquireFrame(kPatienceMs, frame);
        isThere = result == CaptureResult::Frame;
        const bool isLate = result == CaptureResult::Nothing;
        if (!isThere) error = isLate ? "첫 화면 프레임 획득 실패" : "화면 캡처 초기화 실패";
    }
    if (!isThere || !RecreateEncoder(GetSize(frame))) {
        if (!isThere) ReportError(error);
        return false;
    }
    duplicator_.RequestRefresh();
    return true;
}

// The monitor that the user has chosen, and never another one in its place. A guest has chosen all of them.
bool HostSession::OpenCapture(const ShareTarget& target, std::string& error) {
    const bool isOneDisplay = target.kind == ShareTarget::Kind::Display;
    if (isOneDisplay && !FindDisplay(ListMonitors(), target.display.name)) {
        if (terms_.mode != HostMode::Guest) {
            error = kDisplayGone;
            return false;
        }
        Log(LogLevel::Warn, "displayId=%d 소멸 — scope full 로 복귀", target.display.id);
        SetTarget({});
        return OpenCapture({}, error);
    }
    return duplicator_.Open(isOneDisplay ? target.display.name : "", error);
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
    if (stopRequested_) return;

    duplicator_.Close();
    std::string error;
    if (OpenCapture(target_, error)) {
        encoder_.RequestKeyFrame();
        Post([](PendingChanges& pending) { pending.sendShareScopeState = true; });
    } else if (error == kDisplayGone) {
        ReportError(error);
    }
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
        if (!shared_.active || shared_.errorReported) return;
        media_->SendMedia(frameSequence_++, std::move(bytes), unit.keyFrame);
    }
    if (!unit.keyFrame) return;
    keyframeExpected_ = false;
    lastKeyframeMs_ = TickMs();
}

// ---- What the viewer asks of the picture

void HostSession::ApplyMediaConfig(const MediaConfigRequest& request) {
    if (IsWebRtcVideo()) return ConfigurePublisher(request);
    const EncodeConfig& config = encoder_.GetConfig();
    const QSize size = encoder_.IsOpen() ? QSize(config.width, config.height) : QSize();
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
    const DisplayInfo* display =
        target_.kind == ShareTarget::Kind::Display ? &target_.display : FindPrimary(displays_);
    if (config.bitrateKbps == 0)
        config.bitrateKbps = display ? DefaultBitrateForSize(display->place.size()) : 4000;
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
