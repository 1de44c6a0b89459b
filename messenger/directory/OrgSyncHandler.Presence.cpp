#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"

namespace {

Json::Value BuildPresenceTopics() {
    Json::Value topics(Json::arrayValue);
    for (const char* topic : {"INFO", "NICK", "ICON_PC", "ICON_MOBILE", "ICON_UC", "PHOTO"}) {
        topics.append(topic);
    }
    return topics;
}

}  // namespace

bool COrgSyncHandler::OnUserEvent(const Json::Value& userIds) {
    if (!userIds.isArray() || userIds.empty()) return false;
    const uint32_t sent = router_->Send<CSubscribeResponse>(
        KelCommand::Subscribe, BuildSubscribeRequest(BuildPresenceTopics(), userIds),
        [this](const CSubscribeResponse& reply) {
            if (reply.IsOk()) bridge_->EmitPresenceUpdate(reply.users);
        },
        {});
    return sent != 0;
}
