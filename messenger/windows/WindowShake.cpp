#include "messenger/windows/WindowShake.h"

#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "messenger/common/Log.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/Clock.h"
#include "platform/PixelPlace.h"
#include "platform/WorkArea.h"

namespace {

constexpr int kLargestAmplitude = 64;
constexpr int kLongestMs = 3000;
constexpr std::chrono::milliseconds kPeriod(10);
constexpr int64_t kRestAfterMoveMs = 600;

// Qt's places are coarser than the screen's pixels, and it rounds them in its own way.
constexpr int kRounding = 3;

constexpr double kSwingsPerSecond = 5;
constexpr double kUpAndDown = 0.35;  // of the way to the sides, twice as often

// Also when it does so without the desktop's knowledge.
bool IsWindowFullscreen(const QRect& window, const QRect& monitor) {
    constexpr int kTolerance = 2;
    const QMargins gaps(window.left() - monitor.left(), window.top() - monitor.top(),
                        monitor.right() - window.right(), monitor.bottom() - window.bottom());
    return std::max({std::abs(gaps.left()), std::abs(gaps.top()), std::abs(gaps.right()),
                     std::abs(gaps.bottom())}) <= kTolerance;
}

// From 1 to 0, most of it at the beginning. `progress` is that of the time.
double ShakeEnvelope(double progress) {
    return std::exp(-3 * progress) * (1 - progress);
}

}  // namespace

ShakeResult CWindowShake::Start(int amplitude, int durationMs) {
    if (amplitude < 1 || durationMs < 1) return ShakeResult::Invalid;
    const bool hasJustMoved = lastMoveEnd_ != 0 && TickMs() - lastMoveEnd_ < kRestAfterMoveMs;
    if (isDragged_ || hasJustMoved) return ShakeResult::Dragging;
    if (window_.isMinimized()) return ShakeResult::Minimized;
    if (window_.isMaximized()) return ShakeResult::Maximized;
    const QScreen& screen = FindMonitor(window_.geometry());
    if (IsWindowFullscreen(window_.geometry(), screen.geometry())) return ShakeResult::Fullscreen;
    if (!window_.isVisible()) return ShakeResult::Hidden;

    if (IsRunning()) Finish();
    // After another shake it may still be on its way back.
    if (reach_.isEmpty() || window_.pos() != origin_) {
        origin_ = window_.pos();
        pixelOrigin_ = GetPixelPlace(*window_.windowHandle());
        reach_ = QRect(pixelOrigin_, QSize(1, 1));
    }
    workArea_ = GetWorkArea(screen);
    steps_ = 0;
    amplitude_ = std::min(amplitude, kLargestAmplitude);
    durationMs_ = std::min(durationMs, kLongestMs);
    startTick_ = TickMs();
    timer_.StartRepeating(kPeriod);
    return ShakeResult::Ok;
}

ShakeResult CWindowShake::Stop() {
    if (IsRunning()) Finish();
    return ShakeResult::Stopped;
}

void CWindowShake::OnEnterSizeMove() {
    isDragged_ = true;
    Stop();
}

void CWindowShake::OnExitSizeMove() {
    isDragged_ = false;
    lastMoveEnd_ = TickMs();
}

void CWindowShake::OnTimer() {
    if (HasMovedElsewhere()) return timer_.Stop();
    const double elapsedMs = static_cast<double>(TickMs() - startTick_);
    if (elapsedMs >= durationMs_) return Finish();
    const double reach = amplitude_ * ShakeEnvelope(elapsedMs / durationMs_);
    const double angle = 2 * std::numbers::pi * kSwingsPerSecond * elapsedMs / 1000;
    ApplyOffset(static_cast<int>(std::lround(reach * std::sin(angle))),
                static_cast<int>(std::lround(kUpAndDown * reach * std::sin(2 * angle))));
}

bool CWindowShake::HasMovedElsewhere() const {
    const QPoint place = GetPixelPlace(*window_.windowHandle());
    if (reach_.contains(place) && !window_.isMaximized() && !window_.isMinimized()) return false;
    DebugLog(QString("[WindowShake] 외부 이동 감지 — 흔들기 중단. 기대(%1,%2) 실제(%3,%4)")
                 .arg(pixelOrigin_.x())
                 .arg(pixelOrigin_.y())
                 .arg(place.x())
                 .arg(place.y()));
    return true;
}

// The window may leave the desktop by half of itself, but never upwards, where its caption is.
void CWindowShake::ApplyOffset(int right, int down) {
    const int leftmost = workArea_.left() - window_.width() / 2;
    const int lowest = workArea_.top() + workArea_.height() - window_.height() / 2;
    MoveTo({std::max(leftmost, std::min(origin_.x() + right, leftmost + workArea_.width())),
            std::max(workArea_.top(), std::min(origin_.y() + down, lowest))});
}

void CWindowShake::MoveTo(QPoint place) {
    ++steps_;
    const QPoint pixels = pixelOrigin_ + (place - origin_) * window_.devicePixelRatio();
    reach_ |= QRect(pixels, QSize(1, 1)) + QMargins(kRounding, kRounding, kRounding, kRounding);
    window_.move(place);
}

void CWindowShake::Finish() {
    LogLostSteps();
    timer_.Stop();
    window_.move(origin_);
    SetPixelPlace(*window_.windowHandle(), pixelOrigin_);
}

void CWindowShake::LogLostSteps() const {
    constexpr double kSlowestPeriodMs = 15.6;
    const int64_t elapsedMs = std::min<int64_t>(TickMs() - startTick_, durationMs_);
    const int expected = static_cast<int>(static_cast<double>(elapsedMs) / kSlowestPeriodMs);
    if (expected < 8 || steps_ * 10 >= expected * 7) return;
    DebugLog(QString("[WindowShake] 프레임 유실 %1/%2 (%3ms) — WM_TIMER 가 밀렸다")
                 .arg(steps_)
                 .arg(expected)
                 .arg(elapsedMs));
}
