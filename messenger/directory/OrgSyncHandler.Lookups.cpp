// What pages ask about single people and departments, and the own nick. Who is in memory isn't asked for.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"

namespace {

constexpr size_t kBatchSize = 100;  // the server takes no more
constexpr int64_t kBatchPatienceMs = 8000;

// Each once, in their order.
std::vector<std::string> ReadUserIds(const Json::Value& list) {
    std::vector<std::string> userIds;
    std::set<std::string> known;
    for (const Json::Value& item : list) {
        if (!item.isString()) continue;
        const std::string userId(TrimBlanks(item.asString()));
        if (!userId.empty() && known.insert(userId).second) userIds.push_back(userId);
    }
    return userIds;
}

}  // namespace

void COrgSyncHandler::openUserDetail(const JsRequestContext& context, const Json::Value& request) {
    const std::string userId = JsonScalarToString(JsonGetMember(request, "userId"));
    if (userId.empty()) return Refuse(context, -1, "userId 누락");

    if (const UserEntry* entry = directory_.FindUser(userId); entry && entry->IsDescribed()) {
        Json::Value answer = SuccessAnswer();
        answer["user"] = entry->GetJson();
        JsonMergeUserInfo(answer["user"]);
        return Answer(context, answer);
    }

    router_->Send<CGetUserInfoResponse>(
        KelCommand::GetUserInfo, BuildGetUserInfoRequest(QString::fromStdString(userId)),
        InSession([this, context, userId](const CGetUserInfoResponse& reply) {
            if (JsonGetString(JsonGetMember(reply.raw, "user"), "userId").empty()) {
                DebugLog("[openUserDetail] 서버 폴백 — user 비어 있음(미존재/은닉) userId=" +
                         QString::fromStdString(userId));
            }
            Answer(context, reply.raw);
        }),
        // Also when the session has ended by it: the page waits.
        [this, context](int code, const QString& message) { Refuse(context, code, message); });
}

// ---- Many people at once

struct COrgSyncHandler::UserBatch {
    JsRequestContext context;
    Json::Value users = Json::objectValue;  // found so far, by id
    size_t waiting = 0;                     // requests that are out

    // Nobody can be shown without a name.
    bool Add(const std::string& userId, Json::Value user) {
        JsonMergeUserInfo(user);
        if (JsonGetString(user, "userName").empty()) return false;
        user["userId"] = userId;
        users[userId] = std::move(user);
        return true;
    }
};

void COrgSyncHandler::getUserBatch(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& list = JsonGetMember(request, "userIds");
    if (!list.isArray()) return Refuse(context, -1, {});

    const auto batch = std::make_shared<UserBatch>();
    batch->context = context;
    std::vector<std::string> missing;
    for (const std::string& userId : ReadUserIds(list)) {
        const UserEntry* entry = directory_.FindUser(userId);
        if (!entry || !batch->Add(userId, entry->GetJson())) missing.push_back(userId);
    }
    FetchUserBatch(batch, missing);
}

void COrgSyncHandler::FetchUserBatch(const std::shared_ptr<UserBatch>& batch,
                                     const std::vector<std::string>& userIds) {
    const QString path = router_->GetEndpointPath(KelCommand::GetUserBatch);
    if (userIds.empty() || path.isEmpty() || !HasLine()) return FinishUserBatch(*batch);

    const int64_t deadline = TickMs() + kBatchPatienceMs;
    batch->waiting = (userIds.size() + kBatchSize - 1) / kBatchSize;
    for (size_t begin = 0; begin < userIds.size(); begin += kBatchSize) {
        Json::Value body;
        for (size_t i = begin; i < std::min(begin + kBatchSize, userIds.size()); ++i) {
            body["userIds"].append(userIds[i]);
        }
        CHttpRequest request = CHttpRequest::MakePost(path, body);
        request.replayOn401 = true;
        request.deadline = deadline;
        httpClient_.Send(std::move(request), InSession([this, batch](const CHttpResponse& response) {
                             OnUserBatchReply(batch, response);
                         }));
    }
}

// Whom a failed request should have brought is missing in the answer.
void COrgSyncHandler::OnUserBatchReply(const std::shared_ptr<UserBatch>& batch,
                                       const CHttpResponse& response) {
    const Json::Value& users = JsonGetMember(response.body, "users");
    if (response.IsOk() && users.isObject()) {
        for (const std::string& userId : users.getMemberNames()) {
            if (users[userId].isObject()) batch->Add(userId, users[userId]);
        }
    }
    if (--batch->waiting == 0) FinishUserBatch(*batch);
}

void COrgSyncHandler::FinishUserBatch(const UserBatch& batch) {
    Json::Value answer = SuccessAnswer();
    answer["users"] = batch.users;
    Answer(batch.context, answer);
}

// ---- Departments

void COrgSyncHandler::getMyPart(const JsRequestContext& context, const Json::Value& request) {
    std::string userId = JsonScalarToString(JsonGetMember(request, "userId"));
    if (userId.empty()) userId = GetOwnUserId().toStdString();
    if (userId.empty()) return Refuse(context, -1, "userId 누락");

    if (const Json::Value path = CollectDeptPath(userId); !path.empty()) {
        Json::Value answer = SuccessAnswer();
        answer["pathDepts"] = path;
        return Answer(context, answer);
    }
    Json::Value body;
    body["userId"] = userId;
    AskServer(context, KelCommand::GetMyPart, body);
}

// From the top department down to the user's own.
Json::Value COrgSyncHandler::CollectDeptPath(const std::string& userId) const {
    std::vector<Json::Value> path;
    std::set<std::string> passed;  // a chain may go round in a circle
    const UserEntry* user = directory_.FindUser(userId);
    std::string deptId = user ? user->GetDeptId() : "";
    while (passed.insert(deptId).second) {
        const auto found = model_.GetDepts().find(deptId);
        if (deptId == "0" || found == model_.GetDepts().end()) break;
        const Json::Value& dept = found->second;
        const std::string companyCode = JsonGetString(dept, "companyCode");
        Json::Value& item = path.emplace_back();
        item["deptId"] = deptId;
        item["deptName"] = dept.get("deptName", "");
        item["parentDept"] = dept.get("parentDept", "");
        item["companyCode"] = companyCode.empty() ? Json::Value() : Json::Value(companyCode);
        deptId = JsonScalarToString(item["parentDept"]);
    }
    Json::Value fromTop = Json::arrayValue;
    for (auto dept = path.rbegin(); dept != path.rend(); ++dept) fromTop.append(*dept);
    return fromTop;
}

void COrgSyncHandler::getDept(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& deptId = JsonGetMember(request, "deptId");
    if (!deptId.isString()) return Refuse(context, -1, "missing deptId");
    if (!orgLoaded_) return Refuse(context, 1, "org sync not completed");

    Json::Value answer = SuccessAnswer();
    answer["deptId"] = deptId;
    answer["deptName"] = Json::nullValue;
    if (const auto found = model_.GetDepts().find(deptId.asString()); found != model_.GetDepts().end()) {
        const Json::Value& name = JsonGetMember(found->second, "deptName");
        const std::string companyCode = JsonGetString(found->second, "companyCode");
        if (name.isString()) answer["deptName"] = name;
        if (!companyCode.empty()) answer["companyCode"] = companyCode;
    }
    Answer(context, answer);
}

// ---- Nicks and photos

void COrgSyncHandler::setNick(const JsRequestContext& context, const Json::Value& request) {
    Json::Value user;
    user["userId"] = GetOwnUserId().toStdString();
    user["nick"] = JsonScalarToString(JsonGetMember(request, "nick"));  // an empty one takes it away
    router_->SendRaw(KelCommand::SetNick, user, InSession([=, this](const Json::Value& reply) {
                         if (!IsErrorCodeZero(reply)) {
                             return Refuse(context, GetJsonErrorCode(reply),
                                           JsonGetCString(reply, "errorMessage"));
                         }
                         directory_.SetNick(user["userId"].asString(), user["nick"].asString());
                         bridge_->EmitKelPush("Nick", user);
                         Answer(context);
                     }),
                     [=, this](int code, const QString& message) { Refuse(context, code, message); });
}

void COrgSyncHandler::checkPhoto(const JsRequestContext& context, const Json::Value& request) {
    const std::string userId = JsonScalarToString(JsonGetMember(request, "userId"));
    Json::Value answer;
    answer["userId"] = userId;
    answer["notFound"] = directory_.IsPhotoNotFound(userId);
    Answer(context, answer);
}

void COrgSyncHandler::setPhotoNotFound(const JsRequestContext&, const Json::Value& request) {
    const std::string userId = JsonScalarToString(JsonGetMember(request, "userId"));
    if (!userId.empty()) directory_.SetPhotoNotFound(userId, true);
}
