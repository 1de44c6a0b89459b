// For commands that answer otherwise than by the callback of the page's request.
#pragma once

#include <functional>
#include <utility>

#include "messenger/page/JsRequestContext.h"
#include "platform/UiThread.h"

// Tells the page in the command's own way that there will be no answer, should the last copy of the context
// go before anybody has called Settle(): when the session ends, say. `refuse` must not hold such a copy
// itself.
inline void RefuseWhenForgotten(const JsRequestContext& context, UiAnchor::Target handler,
                                std::function<void()> refuse) {
    if (!context.openRequest) return;
    context.openRequest->onForgotten = [handler = std::move(handler), refuse = std::move(refuse)] {
        PostToUi(handler, refuse);
    };
}
