#include "messenger/common/ServerClock.h"

#include <atomic>

#include "platform/Clock.h"

namespace {

std::atomic<int64_t> offsetMs = 0;  // over the ticks, which go on when somebody sets the machine's clock
std::atomic<bool> valid = false;

}  // namespace

int64_t ServerNowMs() {
    return valid ? TickMs() + offsetMs : UnixMs();
}

void SetServerClock(int64_t serverUnixMs) {
    offsetMs = serverUnixMs - TickMs();
    valid = true;
}

void ResetServerClock() {
    valid = false;
}

bool IsServerClockValid() {
    return valid;
}
