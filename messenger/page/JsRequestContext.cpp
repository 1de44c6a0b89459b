#include "messenger/page/JsRequestContext.h"

QString JsRequestContext::CallbackName(const QString& defaultName, Outcome outcome) const {
    if (!HasCallbackId()) return defaultName;
    return "_" + callbackId + (outcome == Outcome::Resolve ? "Resolve" : "Reject");
}
