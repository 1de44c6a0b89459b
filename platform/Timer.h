// A timer of the UI thread. One that is started while a test has a manual clock installed follows that clock.
#pragma once

#include <QTimer>
#include <chrono>
#include <cstdint>
#include <functional>

class Timer {
public:
    explicit Timer(std::function<void()> onTimeout);
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    // Both begin anew when the timer already runs. A timer may be started, stopped and destroyed in its own
    // call.
    void StartOnce(std::chrono::milliseconds delay) { Start(delay, false); }
    void StartRepeating(std::chrono::milliseconds period) { Start(period, true); }
    void Stop();

    bool IsActive() const;

private:
    friend class ManualClock;
    void Start(std::chrono::milliseconds period, bool repeats);
    void Fire();  // by the manual clock
    void Call();

    std::function<void()> onTimeout_;
    QTimer systemTimer_;

    // On the manual clock:
    int64_t dueAtMs_ = 0;
    int64_t periodMs_ = 0;
    bool repeats_ = false;
};
