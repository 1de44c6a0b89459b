#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"

namespace {

Json::Value MakeTexts(std::initializer_list<std::string> texts) {
    Json::Value array(Json::arrayValue);
    for (const std::string& text : texts) array.append(text);
    return array;
}

}  // namespace

void COrgSyncHandler::SubscribeOrgInfo() {
    const std::string ownId = GetOwnUserId().toStdString();
    if (ownId.empty()) return;
    router_->Send<CSubscribeResponse>(
        KelCommand::Subscribe, BuildSubscribeRequest(MakeTexts({"INFO"}), MakeTexts({ownId})),
        InSession([](const CSubscribeResponse&) { DebugLog("[Org] 조직 변경 알림(INFO) 구독 OK"); }),
        InSession([this](int code, const QString&) {
            DebugLog(QString("[Org] 조직 변경 알림(INFO) 구독 요청 실패 (err=%1)").arg(code));
            subscriptionRetry_.Schedule();
        }));
}

void COrgSyncHandler::RepeatSubscriptions() {
    if (!HasLine()) return;
    SubscribeOrgInfo();
    CSubscribeMgr::GetInstance().ResendAll();
}

void COrgSyncHandler::SubscribeNewcomers(const Json::Value& userIds) {
    CSubscribeMgr& subscriptions = CSubscribeMgr::GetInstance();
    Json::Value newcomers(Json::arrayValue);
    for (const Json::Value& userId : userIds) {
        if (!subscriptions.IsSubscribed(Utf8StringToCString(userId.asString()))) newcomers.append(userId);
    }
    if (!newcomers.empty()) subscriptions.AddBatch(newcomers, Subscribe::Now);
}

bool COrgSyncHandler::OnUserEvent(const Json::Value& userIds) {
    if (!userIds.isArray() || userIds.empty()) return false;
    const Json::Value topics = MakeTexts({"INFO", "NICK", "ICON_PC", "ICON_MOBILE", "ICON_UC", "PHOTO"});
    const uint32_t sent = router_->Send<CSubscribeResponse>(
        KelCommand::Subscribe, BuildSubscribeRequest(topics, userIds),
        InSession([this](const CSubscribeResponse& reply) { bridge_->EmitPresenceUpdate(reply.users); }),
        InSession([this](int, const QString&) { subscriptionRetry_.Schedule(); }));
    return sent != 0;
}
