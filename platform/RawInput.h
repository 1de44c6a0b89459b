// Hears every key, button and movement of the mouse, in whatever program and also while a menu or the
// screen's lock has them all. Only for this folder. Whoever has one asks it every second: until then, the X
// server keeps what it has to tell. UI thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/XConnection.h"

class RawInput {
public:
    // From here on it counts: somebody is there now.
    RawInput();

    // Since the last input. Nothing when the X server doesn't tell of it.
    std::optional<std::chrono::milliseconds> GetIdleTime();

private:
    bool Subscribe();
    void ReadInput();

    XConnection connection_;  // none without such a server
    int64_t lastInputMs_;
    int64_t lastReadMs_;
};
