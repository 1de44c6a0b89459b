#include "messenger/page/ICommandHandler.h"

#include "messenger/common/Json.h"

void RejectWithServerError(IJsBridge& bridge, const JsRequestContext& context, const QString& defaultName,
                           const Json::Value& answer) {
    const bool hasCode = !JsonGetMember(answer, "errorCode").isNull();
    const int code = hasCode ? JsonGetInt(answer, "errorCode", -1) : 0;
    bridge.RejectCtxError(context, defaultName, code, JsonGetCString(answer, "errorMessage"));
}
