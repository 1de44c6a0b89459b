#include "messenger/bridge/PageApiHandler.h"

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

void CPageApiHandler::apiPost(const JsRequestContext& context, const Json::Value& request) {
    const uint16_t command = router_->FindCommandByPath(JsonGetCString(request, "path"));
    if (!IsProjectServiceCommand(command)) return Refuse(context, -1, "요청 실패");
    const Json::Value& body = JsonGetMember(request, "body");
    projects_.ApiPost(context, command, body.isObject() ? body : Json::objectValue);
}
