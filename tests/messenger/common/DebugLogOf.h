// What the debug log says while a piece of a test runs.
#pragma once

#include <QDir>
#include <QFile>
#include <chrono>
#include <functional>
#include <string>

#include "messenger/common/Instance.h"
#include "platform/ManualClock.h"

// Switches the log on for it. The clock first goes on to a time that none of the tests before has seen, since
// the log looks for its switch only now and then.
inline std::string DebugLogOf(ManualClock& clock, const std::function<void()>& run) {
    static int runs = 0;
    QFile logSwitch(GetDataFilePath("enable_debug_log.flag"));
    if (!logSwitch.open(QIODevice::WriteOnly)) return {};
    clock.Advance(std::chrono::hours(100) * ++runs);
    run();
    logSwitch.remove();

    QFile log(QDir(GetDataFilePath("log")).entryInfoList({"*_Debug.txt"}).last().filePath());
    return log.open(QIODevice::ReadOnly) ? log.readAll().toStdString() : "";
}
