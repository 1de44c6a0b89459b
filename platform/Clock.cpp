#include "platform/Clock.h"

#include <time.h>

#include <atomic>

#include "platform/ManualClock.h"

namespace {

int64_t ReadClockMs(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

}  // namespace

int64_t TickMs() {
    const ManualClock* manual = ManualClock::Installed();
    return manual ? manual->tickMs_.load() : ReadClockMs(CLOCK_BOOTTIME);
}

int64_t UnixMs() {
    const ManualClock* manual = ManualClock::Installed();
    return manual ? manual->unixMs_.load() : ReadClockMs(CLOCK_REALTIME);
}
