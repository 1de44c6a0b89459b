#include "messenger/common/ServerClock.h"

#include <atomic>

#include "platform/Clock.h"

namespace {

std::atomic<int64_t> offsetMs = 0;
std::atomic<bool> valid = false;

}  // namespace

int64_t ServerNowMs() {
    return UnixMs() + offsetMs;
}

void SetServerClock(int64_t serverUnixMs) {
    offsetMs = serverUnixMs - UnixMs();
    valid = true;
}

void ResetServerClock() {
    offsetMs = 0;
    valid = false;
}

bool IsServerClockValid() {
    return valid;
}
