#include "messenger/page/ICommandHandler.h"

#include "messenger/common/Json.h"

void ICommandHandler::Reset() {
    session_ = std::make_unique<UiAnchor>();
    OnReset();
}

void ICommandHandler::AskServer(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                                std::function<void(const Json::Value& reply)> then) const {
    if (!then) then = [=, this](const Json::Value& reply) { Answer(context, reply); };
    const auto refuse = [=, this](int code, const QString& message) { Refuse(context, code, message); };
    router_->Send<CRestJsonResponse>(
        command, body,
        InSession([then = std::move(then)](const CRestJsonResponse& reply) { then(reply.raw); }),
        InSession(refuse));
}

void ICommandHandler::AnswerPost(const JsRequestContext& context, const CHttpResponse& response,
                                 const QString& failure) const {
    if (!response.HasJsonResult()) return Refuse(context, response.GetFailureCode(), failure);
    if (const int code = response.GetErrorCode()) {
        return Refuse(context, code, JsonGetCString(response.body, "errorMessage"));
    }
    Answer(context, response.body);
}
