// While one exists, TickMs() and UnixMs() stand still, and timers fire only inside Advance(). For tests; made
// and used on the UI thread, before the timers that shall follow it are started. Other threads may read the
// time.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <vector>

class Timer;

class ManualClock {
public:
    explicit ManualClock(int64_t unixMs = 1'800'000'000'000);
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;
    ManualClock& operator=(const ManualClock&) = delete;

    // Moves the time on, firing every timer that falls due on the way, in the order of their times.
    void Advance(std::chrono::milliseconds time);

    // The user sets the machine's clock: no timer notices.
    void SetUnixMs(int64_t unixMs) { unixMs_ = unixMs; }

    // The one that exists now, or null.
    static ManualClock* Installed();

private:
    friend class Timer;
    friend int64_t TickMs();
    friend int64_t UnixMs();

    Timer* FindNextDue(int64_t untilMs) const;
    void MoveTo(int64_t tickMs);

    std::atomic<int64_t> tickMs_ = 1'000'000;
    std::atomic<int64_t> unixMs_;
    std::vector<Timer*> running_;  // in the order in which they were started
};
