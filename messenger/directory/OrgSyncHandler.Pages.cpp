// What delta runs and full fetches share: asking for one page after the other, and storing them.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"
#include "platform/Clock.h"

namespace {

constexpr int kMaxPages = 200;

}  // namespace

void COrgSyncHandler::FetchPage() {
    router_->Send<CSyncOrgResponse>(
        KelCommand::SyncOrg, run_->request.ToJson(),
        [this, run = run_](CSyncOrgResponse reply) {
            if (run != run_) return;
            run->isFullFetch ? OnFullPageResponse(std::move(reply)) : OnDeltaResponse(std::move(reply));
        },
        [this, run = run_](int, const QString&) {
            if (run == run_) OnFetchFailed();
        });
}

COrgSyncHandler::NextPage COrgSyncHandler::TurnPage(const CSyncOrgResponse& reply) {
    if (run_->pageCount++ == 0) run_->reached = {reply.lastSyncTime, reply.orgEventOffset};
    if (!reply.nextUserCursor.isEmpty()) run_->request.userCursor = reply.nextUserCursor;
    if (!reply.nextDeptCursor.isEmpty()) run_->request.deptCursor = reply.nextDeptCursor;
    if (!reply.hasMoreUsers && !reply.hasMoreDepts) return NextPage::None;
    return run_->pageCount < kMaxPages ? NextPage::Fetch : NextPage::GiveUp;
}

// All in one transaction, which the server would repeat; `finish` comes last in it. The changes are freed on
// the lane, too: thousands of people take a while.
void COrgSyncHandler::StoreChanges(OrgChanges changes, std::function<void(OrgDB&)> finish) {
    PostDbJob(DBQueue::Lane::Org, [run = run_, changes = std::make_shared<OrgChanges>(std::move(changes)),
                                   finish = std::move(finish)] {
        const auto noteFailure = [&] {
            if (run) run->storeFailed = true;
        };
        OrgDB* org = DBMgr::GetInstance().Get<OrgDB>();
        const bool isCommitted = org && org->RunRepeatableTransaction([&] {
            const int written = std::min({org->DeleteDepts(changes->removedDeptIds),
                                          org->DeleteUsers(changes->removedUserIds),
                                          changes->depts.empty() ? 0 : org->UpsertDepts(changes->depts),
                                          changes->users.empty() ? 0 : org->UpsertUsers(changes->users)});
            if (written < 0) noteFailure();
            if (finish) finish(*org);
            return true;
        });
        if (!isCommitted) noteFailure();
    });
}

std::function<void(OrgDB&)> COrgSyncHandler::MakeVersionsWriter() const {
    return [run = run_, reached = run_->reached](OrgDB& org) {
        if (run->storeFailed) return;
        org.SetSyncVersion(reached.syncTime, "org");
        org.SetSyncVersion(reached.eventOffset, "orgEvent");
    };
}

void COrgSyncHandler::PutPage(const OrgChanges& page) {
    for (const Json::Value& dept : page.depts) {
        const std::string deptId = JsonScalarToString(JsonGetMember(dept, "deptId"));
        if (deptId.empty()) continue;
        model_.PutDept(deptId, dept);
        run_->receivedDepts.insert(deptId);
    }
    for (const Json::Value& user : page.users) {
        const std::string userId = JsonScalarToString(JsonGetMember(user, "userId"));
        if (userId.empty()) continue;
        model_.PutUser(userId, user);
        run_->receivedUsers.insert(userId);
    }
}

void COrgSyncHandler::OnFetchFailed() {
    // The next one would be a full fetch again: not before the pause is over.
    if (run_->isFullFetch) deltaPending_ = false;
    syncRetry_.Schedule();
    EndSyncRun();
}

bool COrgSyncHandler::HasLine() const {
    return !router_->CheckMainSocket(KelCommand::SyncOrg, {});
}

void COrgSyncHandler::FinishSyncRun() {
    syncRetry_.Reset();
    EndSyncRun();
}

void COrgSyncHandler::EndSyncRun() {
    FinishOrgPart();
    run_.reset();
    lastRunEnd_ = TickMs();
    if (deltaPending_) RequestOrgDelta();
}

void COrgSyncHandler::FinishOrgPart() {
    if (!std::exchange(run_->endsOrgPart, false)) return;
    DebugLog(QString("[Flow] orgReady (T+%1ms)").arg(TickMs() - loginStartTick_));
    orgSyncDone_ = true;
    if (readyCallback_) readyCallback_("orgReady");
    ApplyPendingBuddySync();
}

// There is an organisation to answer from, or a newer one.
void COrgSyncHandler::PublishOrg() {
    orgLoaded_ = true;
    Answer({.action = "getOrgList"}, model_.BuildOrgList());
    AnswerEarlyRequests();
}
