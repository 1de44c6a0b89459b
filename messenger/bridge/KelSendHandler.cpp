#include "messenger/bridge/KelSendHandler.h"

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

void CKelSendHandler::kelSend(const JsRequestContext&, const Json::Value& request) {
    const uint16_t command = CommandCodeByName(JsonGetCString(request, "commandName"));
    if (!command) return;
    const Json::Value& body = JsonGetMember(request, "body");
    const auto answer = [this, requestId = JsonGetCString(request, "requestId")](const char* function,
                                                                                 const Json::Value& value) {
        bridge_->RunRequestIdCallback(function, requestId, value);
    };
    router_->SendRaw(command, body.isObject() ? body : Json::objectValue,
                     InSession([answer](const Json::Value& reply) { answer("_kelSendCallback", reply); }),
                     InSession([answer](int code, const QString& text) {
                         answer("_kelSendError", ErrorAnswer(code, text));
                     }));
}
