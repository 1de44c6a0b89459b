// Where one page request came from, what was asked, and with both which page function its answer calls.
//
// Commands that answer later keep a copy. When the last copy is gone and nobody has answered, nobody ever
// will: the session has ended, say, and its jobs and requests were dropped. The bridge refuses the request
// then, so that no page waits for ever.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

// Names a window for as long as the program runs; no number is used twice.
using WindowId = uint64_t;
inline constexpr WindowId kMainWindow = 0;

enum class Outcome { Resolve, Reject };

// Shared by all copies of a request's context.
struct OpenRequest {
    std::function<void()> onForgotten;  // any thread

    explicit OpenRequest(std::function<void()> refuse) : onForgotten(std::move(refuse)) {}
    OpenRequest(const OpenRequest&) = delete;
    OpenRequest& operator=(const OpenRequest&) = delete;
    ~OpenRequest() {
        if (onForgotten) onForgotten();
    }
};

struct JsRequestContext {
    WindowId sourceWindow = kMainWindow;
    QString callbackId = {};
    QString action = {};                            // "getAppInfo"
    std::shared_ptr<OpenRequest> openRequest = {};  // of a page's own request
    QString replyName = {};                         // where pages expect another than "_getAppInfo"

    bool HasCallbackId() const { return !callbackId.isEmpty(); }
    bool HasSourceWindow() const { return sourceWindow != kMainWindow; }

    // "_17Resolve" for the callback id 17, without one "_getAppInfoResolve".
    QString CallbackName(Outcome outcome) const;

    // For the few answers that pages expect under the action's own name, whatever callback id they have sent.
    JsRequestContext WithoutCallbackId() const { return {sourceWindow, {}, action, openRequest, replyName}; }

    // The page has its answer, or there is none to give.
    void Settle() const {
        if (openRequest) openRequest->onForgotten = {};
    }
};
