#include "messenger/chat/BurnHandler.h"

void CBurnHandler::OnSessionStart() {}
void CBurnHandler::OnConnectionLost() {}
void CBurnHandler::OnResume() {}
void CBurnHandler::ScheduleNextDeadline() {}
void CBurnHandler::SendCapsUpdate() {}
void CBurnHandler::OnDeleteChatPush(const Json::Value&) {}

bool CBurnHandler::OnPush(int, const Json::Value&) {
    return false;
}

void CBurnHandler::declareCaps(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}

void CBurnHandler::openChat(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}
