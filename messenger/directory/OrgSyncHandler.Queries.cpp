#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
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

void COrgSyncHandler::getOrgList(const Json::Value&) {
    if (!orgLoaded_) return RejectOrgNotReady("_getOrgListReject", "getOrgList");
    bridge_->Resolve("_getOrgListResolve", model_.BuildOrgList());
}

void COrgSyncHandler::getOrgSubList(const Json::Value& request) {
    if (!orgLoaded_) return RejectOrgNotReady("_getOrgSubListReject", "getOrgSubList");
    const std::string deptId = JsonGetString(request, "deptId");
    const Json::Value list = model_.BuildOrgSubList(deptId);
    bridge_->Resolve("_getOrgSubListResolve", list);
    if (!subscribedDepts_.insert(deptId).second) return;
    const Json::Value userIds = CollectListedUserIds(list["users"]);
    if (!userIds.empty()) CSubscribeMgr::GetInstance().AddBatch(userIds, Subscribe::Now);
}

void COrgSyncHandler::RejectOrgNotReady(const QString& functionName, const QString& command) {
    DebugLog("[Org] " + command + " 거절 — org sync 미완료(orgReady 전)");
    bridge_->RejectError(functionName, 1, "org sync not completed");
}

void COrgSyncHandler::openUserDetail(const JsRequestContext& context, const Json::Value& request) {
    const std::string userId = JsonScalarToString(JsonGetMember(request, "userId"));
    const auto reject = [this, context](int code, const QString& message) {
        bridge_->RejectCtxError(context, "_openUserDetailReject", code, message);
    };
    if (userId.empty()) return reject(-1, "userId 누락");

    if (const UserEntry* entry = directory_.FindUser(userId)) {
        Json::Value answer;
        answer["errorCode"] = 0;
        answer["user"] = entry->GetJson();
        JsonMergeUserInfo(answer["user"]);
        return bridge_->ResolveCtx(context, "_openUserDetailResolve", answer);
    }

    router_->Send<CGetUserInfoResponse>(
        KelCommand::GetUserInfo, BuildGetUserInfoRequest(QString::fromStdString(userId)),
        [this, context, reject, userId](const CGetUserInfoResponse& reply) {
            if (!reply.IsOk()) return reject(reply.code, reply.message);
            if (JsonGetString(JsonGetMember(reply.raw, "user"), "userId").empty()) {
                DebugLog("[openUserDetail] 서버 폴백 — user 비어 있음(미존재/은닉) userId=" +
                         QString::fromStdString(userId));
            }
            bridge_->ResolveCtx(context, "_openUserDetailResolve", reply.raw);
        },
        reject);
}
