// Whether somebody is at the machine. UI thread.
#pragma once

#include <chrono>
#include <optional>

struct IdleInfo {
    // Since the last key or movement of the mouse, in whatever program. Unknown under Wayland.
    std::optional<std::chrono::milliseconds> idleTime = {};
    bool isLocked = false;  // the user's session
};
IdleInfo GetIdleInfo();

// While one exists, the user does what it says. For tests.
class ManualIdleClock {
public:
    ManualIdleClock();
    ~ManualIdleClock();
    ManualIdleClock(const ManualIdleClock&) = delete;
    ManualIdleClock& operator=(const ManualIdleClock&) = delete;

    IdleInfo info;
};
