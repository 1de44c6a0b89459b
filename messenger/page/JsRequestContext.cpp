#include "messenger/page/JsRequestContext.h"

QString JsRequestContext::CallbackName(Outcome outcome) const {
    const QString ownName = replyName.isEmpty() ? "_" + action : replyName;
    return (HasCallbackId() ? "_" + callbackId : ownName) +
           (outcome == Outcome::Resolve ? "Resolve" : "Reject");
}
