#include "messenger/page/ICommandHandler.h"

void ICommandHandler::Reset() {
    session_ = std::make_unique<UiAnchor>();
    OnReset();
}

void ICommandHandler::Forward(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                              std::function<void()> onAccepted) const {
    router_->Send<CRestJsonResponse>(
        command, body, InSession([=, this](const CRestJsonResponse& reply) {
            if (!reply.IsOk()) return Refuse(context, reply.code, reply.message);
            if (onAccepted) onAccepted();
            Answer(context, reply.raw);
        }),
        // Also when the session has ended by it: the page waits.
        [=, this](int code, const QString& message) { Refuse(context, code, message); });
}
