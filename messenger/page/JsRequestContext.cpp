#include "messenger/page/JsRequestContext.h"

QString JsRequestContext::CallbackName(Outcome outcome) const {
    return "_" + (HasCallbackId() ? callbackId : action) +
           (outcome == Outcome::Resolve ? "Resolve" : "Reject");
}
