#include "messenger/directory/OrgSyncHandler.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/StoreJobs.h"

struct COrgSyncHandler::StoredOrg {
    CUserDirectory users;
    OrgModel model{users};
    OrgResyncGuardState guard;
    SyncPoint reached;
};

void COrgSyncHandler::StartInitialSync() {
    subscriptionRetry_.Reset();
    SubscribeOrgInfo();
    orgSyncDone_ = false;
    syncRetry_.Reset();
    buddyRetry_.Reset();
    RunSyncOrg(SessionStart::Yes);
    RequestBuddies(SessionStart::Yes);
}

void COrgSyncHandler::RunSyncOrg(SessionStart sessionStart) {
    syncTimer_.Stop();
    deltaPending_ = false;
    run_ = std::make_shared<SyncRun>();
    run_->isReadingStore = true;
    run_->endsOrgPart = sessionStart == SessionStart::Yes;
    // What is in memory already is at least as new as the store.
    const bool withPeople = !orgLoaded_;
    const auto stored = std::make_shared<StoredOrg>();
    stored->users.SetSearchKeys(directory_.GetSearchKeys());
    AskStore<OrgDB>(
        GetSession(), [=](OrgDB& org) { LoadDirectoryFromDb(org, *stored, withPeople); },
        [this, run = run_, stored] {
            if (run != run_) return;
            run->isReadingStore = false;
            TakeOverStored(*stored);
            AnswerEarlyRequests();
            stored->reached.syncTime == 0 ? StartFullSync() : StartDelta(stored->reached);
        });
}

// Also prepares the people's search data, which takes most of the time.
void COrgSyncHandler::LoadDirectoryFromDb(OrgDB& org, StoredOrg& stored, bool withPeople) {
    stored.guard = org.LoadResyncGuard();
    stored.reached = {org.GetSyncVersion("org"), org.GetSyncVersion("orgEvent")};
    if (!withPeople) return;

    for (Json::Value& dept : org.LoadDepts()) {
        const std::string deptId = JsonGetString(dept, "deptId");
        stored.model.PutDept(deptId, std::move(dept));
    }
    for (const Json::Value& user : org.LoadUsers()) {
        stored.model.PutUser(JsonGetString(user, "userId"), user);
    }
}

void COrgSyncHandler::TakeOverStored(StoredOrg& stored) {
    guard_ = stored.guard;
    if (stored.users.IsEmpty()) return;
    model_.TakeOver(stored.model);
    orgLoaded_ = true;
}

void COrgSyncHandler::OnReset() {
    orgLoaded_ = false;
    earlyRequests_.clear();
    model_.Clear();
    subscribedDepts_.clear();

    syncTimer_.Stop();
    syncRetry_.Reset();
    run_.reset();
    deltaPending_ = false;
    lastRunEnd_ = 0;
    guard_ = {};

    infoVerQueue_.clear();
    infoVerQueued_.clear();
    infoVerInFlight_ = false;

    buddyRetry_.Reset();
    buddySync_.reset();
    subscriptionRetry_.Reset();
    orgSyncDone_ = false;
}
