// Runs the event loop until something holds that other threads or timers bring about.
#pragma once

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QTimer>
#include <chrono>
#include <functional>

// False when it still doesn't hold after the limit.
inline bool WaitUntil(const std::function<bool()>& holds,
                      std::chrono::milliseconds limit = std::chrono::seconds(20)) {
    QElapsedTimer elapsed;
    elapsed.start();
    QTimer tick;
    tick.start(1);
    while (!holds()) {
        if (elapsed.hasExpired(limit.count())) return false;
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
    return true;
}

// For what must not happen, or can't be seen.
inline void Wait(std::chrono::milliseconds time) {
    WaitUntil([] { return false; }, time);
}
