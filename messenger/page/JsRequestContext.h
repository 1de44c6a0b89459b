// Where one page request came from, what was asked, and with both which page function its answer calls.
// Commands that answer later keep a copy.
#pragma once

#include <QString>
#include <cstdint>

// Names a window for as long as the program runs; no number is used twice.
using WindowId = uint64_t;
inline constexpr WindowId kMainWindow = 0;

enum class Outcome { Resolve, Reject };

struct JsRequestContext {
    WindowId sourceWindow = kMainWindow;
    QString callbackId = {};
    QString action = {};  // "getAppInfo"

    bool HasCallbackId() const { return !callbackId.isEmpty(); }
    bool HasSourceWindow() const { return sourceWindow != kMainWindow; }

    // "_17Resolve" for the callback id 17, without one "_getAppInfoResolve".
    QString CallbackName(Outcome outcome) const;

    // For the few answers that pages expect under the action's own name, whatever callback id they have sent.
    JsRequestContext WithoutCallbackId() const { return {sourceWindow, {}, action}; }
};
