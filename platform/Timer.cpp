#include "platform/Timer.h"

#include <algorithm>

#include "platform/Clock.h"
#include "platform/ManualClock.h"
#include "platform/UiThread.h"

Timer::Timer(std::function<void()> onTimeout) : onTimeout_(std::move(onTimeout)) {
    systemTimer_.setTimerType(Qt::PreciseTimer);
    systemTimer_.callOnTimeout([this] { Call(); });
}

Timer::~Timer() {
    Stop();
}

void Timer::Start(std::chrono::milliseconds period, bool repeats) {
    ExpectUiThread();
    Stop();
    if (ManualClock* clock = ManualClock::Installed()) {
        periodMs_ = std::max<int64_t>(period.count(), repeats ? 1 : 0);
        repeats_ = repeats;
        dueAtMs_ = TickMs() + periodMs_;
        clock->running_.push_back(this);
        return;
    }
    systemTimer_.setSingleShot(!repeats);
    systemTimer_.start(period);
}

void Timer::Stop() {
    ExpectUiThread();
    systemTimer_.stop();
    if (ManualClock* clock = ManualClock::Installed()) std::erase(clock->running_, this);
}

bool Timer::IsActive() const {
    ExpectUiThread();
    if (systemTimer_.isActive()) return true;
    const ManualClock* clock = ManualClock::Installed();
    return clock && std::ranges::count(clock->running_, this) > 0;
}

void Timer::Fire() {
    if (repeats_) {
        dueAtMs_ += periodMs_;
    } else {
        Stop();
    }
    Call();
}

void Timer::Call() {
    // It may destroy this timer, and the function with it.
    const std::function<void()> call = onTimeout_;
    RunGuarded(call);
}
