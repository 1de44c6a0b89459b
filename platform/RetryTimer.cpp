#include "platform/RetryTimer.h"

#include <algorithm>

void RetryTimer::Schedule() {
    if (IsWaiting()) return;
    timer_.StartOnce(pause_);
    pause_ = std::min(pause_ * 2, kLongestPause);
}

void RetryTimer::Reset() {
    timer_.Stop();
    pause_ = kFirstPause;
}
