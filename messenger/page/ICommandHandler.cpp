#include "messenger/page/ICommandHandler.h"

#include "messenger/common/Json.h"

void RejectWithServerError(IJsBridge& bridge, const JsRequestContext& context, const QString& defaultName,
                           const Json::Value& answer) {
    bridge.RejectCtxError(context, defaultName, GetJsonErrorCode(answer),
                          JsonGetCString(answer, "errorMessage"));
}
