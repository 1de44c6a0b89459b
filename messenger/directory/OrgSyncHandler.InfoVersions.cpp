// Keeps single people up to date between two synchronisations: news of how somebody is also tell the version
// of that person's description.

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"

namespace {

constexpr size_t kBatchSize = 100;  // the server takes no more

bool DiffersBesidesVersion(Json::Value before, const Json::Value& after) {
    before["infoVer"] = after["infoVer"];
    return before != after;
}

}  // namespace

void COrgSyncHandler::OnUserInfoPush(const Json::Value& entries) {
    if (!entries.isArray()) return;
    for (const Json::Value& entry : entries) {
        const std::string userId = JsonGetString(entry, "userId");
        const Json::Value& nick = JsonGetMember(entry, "nick");
        if (!userId.empty() && nick.isString()) directory_.SetNick(userId, nick.asString());
    }
    CheckInfoVersions(entries);
}

void COrgSyncHandler::CheckInfoVersions(const Json::Value& entries) {
    if (run_ && run_->isFullFetch) return;  // it brings everybody
    unsigned count = 0;
    for (const Json::Value& entry : entries) {
        const std::string userId = JsonGetString(entry, "userId");
        const int64_t told = JsonGetInt64(entry, "infoVer");
        const UserEntry* known = directory_.FindUser(userId);
        if (told <= 0 || !known || known->GetInfoVersion() <= 0 || known->GetInfoVersion() == told) continue;
        if (!infoVerQueued_.insert(userId).second) continue;
        infoVerQueue_.push_back(userId);
        ++count;
    }
    if (count == 0) return;
    DebugLog(QString("[Org] infoVer 다름 %1명 → 다시 받기 대기 (대기 합계 %2)")
                 .arg(count)
                 .arg(infoVerQueue_.size()));
    RefetchUsersByInfoVer();
}

void COrgSyncHandler::RefetchUsersByInfoVer() {
    if (infoVerInFlight_ || infoVerQueue_.empty()) return;
    const QString path = router_->GetEndpointPath(KelCommand::GetUserBatch);
    if (path.isEmpty() || !HasLine()) {
        // News of them will come again with the next session.
        DebugLog(QString("[Org] infoVer 다시 받기 보류 — 서버에 물을 수 없음 (버린 대기 %1명)")
                     .arg(infoVerQueue_.size()));
        infoVerQueue_.clear();
        infoVerQueued_.clear();
        return;
    }

    Json::Value body;
    Json::Value& userIds = body["userIds"] = Json::arrayValue;
    while (!infoVerQueue_.empty() && userIds.size() < kBatchSize) {
        userIds.append(infoVerQueue_.front());
        infoVerQueue_.pop_front();
    }
    CHttpRequest request = CHttpRequest::MakePost(path, body);
    request.replayOn401 = true;
    infoVerInFlight_ = true;
    httpClient_.Send(std::move(request), InSession([this, userIds](const CHttpResponse& response) {
                         OnInfoVerRefetchReply(userIds, response);
                     }));
}

void COrgSyncHandler::OnInfoVerRefetchReply(const Json::Value& userIds, const CHttpResponse& response) {
    infoVerInFlight_ = false;
    for (const Json::Value& userId : userIds) infoVerQueued_.erase(userId.asString());
    const Json::Value& users = JsonGetMember(response.body, "users");
    if (response.IsOk() && users.isObject()) {
        ApplyRefetchedUsers(users);
    } else {
        DebugLog(QString("[Org] infoVer 다시 받기 실패 (status=%1, %2명)")
                     .arg(response.status)
                     .arg(userIds.size()));
    }
    RefetchUsersByInfoVer();
}

void COrgSyncHandler::ApplyRefetchedUsers(const Json::Value& users) {
    OrgChanges stored{.users = Json::arrayValue};
    OrgChanges changed{.users = Json::arrayValue};
    unsigned skipped = 0;
    for (const std::string& userId : users.getMemberNames()) {
        const UserEntry* known = directory_.FindUser(userId);
        if (!users[userId].isObject() || !known || !known->IsDescribed()) continue;
        if (known->GetInfoVersion() <= 0 ||
            JsonGetInt64(users[userId], "infoVer") <= known->GetInfoVersion()) {
            ++skipped;
            continue;
        }
        const Json::Value before = known->GetJson();
        Json::Value update = users[userId];
        update["userId"] = userId;
        const Json::Value& user = stored.users.append(model_.MergeUser(userId, update));
        if (DiffersBesidesVersion(before, user)) changed.users.append(user);
    }
    if (skipped > 0) {
        DebugLog(QString("[Org] infoVer 다시 받기 — 더 새 버전이 아니라 건너뜀 %1명").arg(skipped));
    }
    if (stored.users.empty()) return;
    DebugLog(QString("[Org] infoVer 다시 받기 반영 %1명 (내용 변경 %2명)")
                 .arg(stored.users.size())
                 .arg(changed.users.size()));
    StoreChanges(std::move(stored));
    if (!changed.users.empty()) PublishOrgChanges(changed, Json::arrayValue, Json::arrayValue);
}
