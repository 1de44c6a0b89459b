#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "platform/Clock.h"

namespace {

constexpr int64_t kRunPauseMs = 5000;
constexpr int64_t kFullFetchPauseMs = 180'000;
constexpr unsigned kMaxEvents = 20;

Json::Value LeaveOut(const std::set<std::string>& named, const Json::Value& ids) {
    Json::Value others = Json::arrayValue;
    for (const Json::Value& id : ids) {
        if (!named.contains(JsonScalarToString(id))) others.append(id);
    }
    return others;
}

}  // namespace

void COrgSyncHandler::RequestOrgDelta() {
    const int64_t pause = GetPauseMs();
    if (!run_ && pause == 0) return RunSyncOrg(SessionStart::No);
    deltaPending_ = true;
    if (!run_) syncTimer_.StartOnce(std::chrono::milliseconds(pause));
}

// How long the next run has to wait. A server that has lost people needs time to find them again.
int64_t COrgSyncHandler::GetPauseMs() const {
    const int64_t pause = guard_.kind == 0 ? kRunPauseMs : kFullFetchPauseMs;
    return lastRunEnd_ == 0 ? 0 : std::max<int64_t>(0, lastRunEnd_ + pause - TickMs());
}

void COrgSyncHandler::StartDelta(const SyncPoint& since) {
    run_->request.userId = GetOwnUserId();
    run_->request.lastSyncTime = since.syncTime;
    run_->request.orgEventOffset = since.eventOffset;
    FetchPage();
}

void COrgSyncHandler::OnDeltaResponse(CSyncOrgResponse reply) {
    if (reply.fullResyncRequired) return OnFullResyncRequired();
    const NextPage next = TurnPage(reply);
    // Every page may repeat who was removed, also those whom an earlier page has named again.
    OrgChanges changes{std::move(reply.depts), std::move(reply.users),
                       LeaveOut(run_->receivedDepts, reply.removedDeptIds),
                       LeaveOut(run_->receivedUsers, reply.removedUserIds)};
    ApplyDelta(changes);
    StoreChanges(std::move(changes), next == NextPage::None ? MakeVersionsWriter() : nullptr);
    next == NextPage::Fetch ? FetchPage() : FinishSyncRun();
}

void COrgSyncHandler::ApplyDelta(const OrgChanges& changes) {
    Json::Value removedDepts = Json::arrayValue;
    Json::Value removedUsers = Json::arrayValue;
    for (const Json::Value& deptId : changes.removedDeptIds) {
        if (model_.RemoveDept(JsonScalarToString(deptId))) removedDepts.append(deptId);
    }
    for (const Json::Value& userId : changes.removedUserIds) {
        if (model_.RemoveUser(JsonScalarToString(userId))) removedUsers.append(userId);
    }
    // Who was removed and is named again is there again.
    PutPage(changes);
    PublishOrg();
    if (!run_->endsOrgPart) PublishOrgChanges(changes, removedDepts, removedUsers);
}

void COrgSyncHandler::PublishOrgChanges(const OrgChanges& changes, const Json::Value& removedDepts,
                                        const Json::Value& removedUsers) {
    const unsigned count =
        changes.depts.size() + changes.users.size() + removedDepts.size() + removedUsers.size();
    if (count > kMaxEvents) {
        if (readyCallback_) readyCallback_("orgReady");
        return;
    }
    const auto publish = [this](KelPush::Code push, Json::Value data) {
        data["command"] = GetPushEventName(push);
        BroadcastPush(push, data);
    };
    const auto publishRemoved = [&](KelPush::Code push, const char* member, const Json::Value& ids) {
        for (const Json::Value& id : ids) {
            Json::Value data;
            data[member] = id;
            publish(push, data);
        }
    };
    publishRemoved(KelPush::OrgDeptRemovedEvent, "deptId", removedDepts);
    publishRemoved(KelPush::OrgUserRemovedEvent, "userId", removedUsers);
    for (const Json::Value& dept : changes.depts) {
        if (dept.isObject()) publish(KelPush::OrgDeptEvent, dept);
    }
    for (const Json::Value& user : changes.users) {
        if (user.isObject()) publish(KelPush::OrgUserEvent, user);
    }
}

void COrgSyncHandler::OnFullResyncRequired() {
    const int64_t sinceLast = TickMs() - lastResyncAccepted_;
    if (lastResyncAccepted_ != 0 && sinceLast < kFullFetchPauseMs) {
        DebugLog(QString("[Org] syncorg fullResyncRequired 재요구 — 직전 다시 받기 %1초 뒤라 되풀이하지 않음")
                     .arg(sinceLast / 1000));
        return OnFetchFailed();
    }
    lastResyncAccepted_ = TickMs();
    DebugLog("[Org] syncorg fullResyncRequired → 커서 0 으로 전체 다시 받기");
    if (!guard_.baselinePresent) {
        const LocalOrgCount local = CountLocalOrg();
        guard_.baselinePresent = true;
        guard_.baselineUsers = local.users;
        guard_.baselineDepts = local.depts;
    }
    // Without versions the next start fetches everything, should this fetch not come to its end.
    StoreChanges({}, [guard = guard_](OrgDB& org) {
        org.ResetSyncVersion("org");
        org.ResetSyncVersion("orgEvent");
        org.SeedResyncBaseline(guard.baselineUsers, guard.baselineDepts);
    });
    StartFullSync();
}
