#include "messenger/bridge/KelSendHandler.h"

#include "messenger/bridge/ForgottenRequest.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

void CKelSendHandler::kelSend(const JsRequestContext& context, const Json::Value& request) {
    const uint16_t command = CommandCodeByName(JsonGetCString(request, "commandName"));
    if (!command) return;
    const Json::Value& body = JsonGetMember(request, "body");
    const auto answer = [this, requestId = JsonGetCString(request, "requestId")](const char* function,
                                                                                 const Json::Value& value) {
        bridge_->RunRequestIdCallback(function, requestId, value);
    };
    const auto refuse = [answer](int code, const QString& text) {
        answer("_kelSendError", ErrorAnswer(code, text));
    };
    RefuseWhenForgotten(context, anchor_.GetTarget(), [refuse] { refuse(-1, "session changed"); });
    router_->SendRaw(command, body.isObject() ? body : Json::objectValue,
                     InSession([context, answer](const Json::Value& reply) {
                         context.Settle();
                         answer("_kelSendCallback", reply);
                     }),
                     InSession([context, refuse](int code, const QString& text) {
                         context.Settle();
                         refuse(code, text);
                     }));
}
