// Whether somebody is at the machine. UI thread.
#pragma once

#include <chrono>
#include <optional>

struct IdleInfo {
    // Since the last key or movement of the mouse, in whatever program. Nothing when nobody can tell.
    std::optional<std::chrono::milliseconds> idleTime = {};
    // By what the keyboard and the mouse do. Else it is the desktop's word, which video players change too.
    bool isFromInput = false;
    bool isLocked = false;  // the user's session
};
IdleInfo GetIdleInfo();

// While one exists, keyboard and mouse are listened to; under Wayland, which lets nobody do so, the desktop
// is asked. What has come stays there until GetIdleInfo() fetches it: call that every second. At most one.
class InputWatch {
public:
    InputWatch();
    ~InputWatch();
    InputWatch(const InputWatch&) = delete;
    InputWatch& operator=(const InputWatch&) = delete;
};

// While one exists, the user does what it says. For tests.
class ManualIdleClock {
public:
    ManualIdleClock();
    ~ManualIdleClock();
    ManualIdleClock(const ManualIdleClock&) = delete;
    ManualIdleClock& operator=(const ManualIdleClock&) = delete;

    IdleInfo info;
};
