#include "platform/ManualClock.h"

#include "platform/Timer.h"

namespace {

std::atomic<ManualClock*> installed = nullptr;

}  // namespace

ManualClock::ManualClock(int64_t unixMs) : unixMs_(unixMs) {
    installed = this;
}

ManualClock::~ManualClock() {
    installed = nullptr;
}

ManualClock* ManualClock::Installed() {
    return installed;
}

void ManualClock::Advance(std::chrono::milliseconds time) {
    const int64_t end = tickMs_ + time.count();
    while (Timer* next = FindNextDue(end)) {
        MoveTo(next->dueAtMs_);
        next->Fire();
    }
    MoveTo(end);
}

Timer* ManualClock::FindNextDue(int64_t untilMs) const {
    Timer* next = nullptr;
    for (Timer* timer : running_) {
        if (timer->dueAtMs_ <= untilMs && (!next || timer->dueAtMs_ < next->dueAtMs_)) next = timer;
    }
    return next;
}

void ManualClock::MoveTo(int64_t tickMs) {
    unixMs_ += tickMs - tickMs_;
    tickMs_ = tickMs;
}
