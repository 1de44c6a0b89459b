#include "messenger/directory/ConfigHandler.h"

void CConfigHandler::AutoSyncConfig() {}

void CConfigHandler::getUserConfig(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}

void CConfigHandler::setUserConfig(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}

void CConfigHandler::changeStatus(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}

void CConfigHandler::changeStatusMessage(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}

void CConfigHandler::updateProfile(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}
