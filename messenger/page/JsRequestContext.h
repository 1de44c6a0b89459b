// Where one page request came from, and which page function its answer must name. Commands that answer later
// keep a copy.
#pragma once

#include <QString>
#include <cstdint>

// Names a window for as long as the program runs; no number is used twice.
using WindowId = uint64_t;
inline constexpr WindowId kMainWindow = 0;

enum class Outcome { Resolve, Reject };

struct JsRequestContext {
    WindowId sourceWindow = kMainWindow;
    QString callbackId;

    bool HasCallbackId() const { return !callbackId.isEmpty(); }
    bool HasSourceWindow() const { return sourceWindow != kMainWindow; }

    // "_17Resolve" for the callback id 17; without an id the default name, "_getAppInfoResolve" say.
    QString CallbackName(const QString& defaultName, Outcome outcome) const;
};
