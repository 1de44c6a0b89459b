#include "messenger/chat/LocalRetentionHandler.h"

void CLocalRetentionHandler::OnSessionStart() {}
void CLocalRetentionHandler::OnDisconnected() {}
void CLocalRetentionHandler::OnDomainReady(const QString&) {}
void CLocalRetentionHandler::OnResume() {
    (void)channelCache_;
}

void CLocalRetentionHandler::setLocalRetention(const JsRequestContext& context, const Json::Value&) {
    Refuse(context, -404, {});
}
