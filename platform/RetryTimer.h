// Asks again for what has failed, with growing pauses: 5, 10, 20 … seconds, up to ten minutes. UI thread.
#pragma once

#include <chrono>
#include <functional>

#include "platform/Timer.h"

class RetryTimer {
public:
    explicit RetryTimer(std::function<void()> tryAgain) : timer_(std::move(tryAgain)) {}

    // It has failed: the next try comes after the pause. Nothing changes when one is planned already.
    void Schedule();

    // It has succeeded, or nobody wants it any more: no try is planned, and the next failure begins with the
    // shortest pause.
    void Reset();

    bool IsWaiting() const { return timer_.IsActive(); }

private:
    std::chrono::seconds pause_ = kFirstPause;
    Timer timer_;

    static constexpr std::chrono::seconds kFirstPause{5};
    static constexpr std::chrono::seconds kLongestPause{600};
};
