#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"

namespace {

Json::Value CollectListedUserIds(const Json::Value& users) {
    Json::Value userIds = Json::arrayValue;
    for (const Json::Value& user : users) {
        const Json::Value& userId = JsonGetMember(user, "userId");
        if (userId.isString()) userIds.append(userId);
    }
    return userIds;
}

}  // namespace

void COrgSyncHandler::getOrgList(const JsRequestContext& context, const Json::Value& request) {
    if (IsReadingPeople()) return earlyRequests_.push_back([=, this] { getOrgList(context, request); });
    if (!orgLoaded_) return RefuseOrgNotReady(context);
    Answer(context, model_.BuildOrgList());
}

void COrgSyncHandler::getOrgSubList(const JsRequestContext& context, const Json::Value& request) {
    if (IsReadingPeople()) return earlyRequests_.push_back([=, this] { getOrgSubList(context, request); });
    if (!orgLoaded_) return RefuseOrgNotReady(context);
    const std::string deptId = JsonGetString(request, "deptId");
    const Json::Value list = model_.BuildOrgSubList(deptId);
    Answer(context, list);
    if (!subscribedDepts_.insert(deptId).second) return;
    const Json::Value userIds = CollectListedUserIds(list["users"]);
    if (!userIds.empty()) CSubscribeMgr::GetInstance().AddBatch(userIds, Subscribe::Now);
}

void COrgSyncHandler::RefuseOrgNotReady(const JsRequestContext& context) {
    DebugLog("[Org] " + context.action + " 거절 — org sync 미완료(orgReady 전)");
    Refuse(context, 1, "org sync not completed");
}

void COrgSyncHandler::AnswerEarlyRequests() {
    for (const auto& answer : std::exchange(earlyRequests_, {})) answer();
}
