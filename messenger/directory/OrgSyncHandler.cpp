#include "messenger/directory/OrgSyncHandler.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbReply.h"

struct COrgSyncHandler::StoredOrg {
    Json::Value depts = Json::arrayValue;
    CUserDirectory users;
    OrgResyncGuardState guard;
    SyncPoint reached;
    int64_t buddyEventOffset = 0;
};

void COrgSyncHandler::StartInitialSync() {
    SubscribeOrgInfo();
    orgSyncDone_ = false;
    buddySync_.reset();
    RunSyncOrg(SessionStart::Yes);
}

void COrgSyncHandler::RunSyncOrg(SessionStart sessionStart) {
    syncTimer_.Stop();
    deltaPending_ = false;
    run_ = std::make_shared<SyncRun>();
    run_->isReadingStore = true;
    run_->endsOrgPart = sessionStart == SessionStart::Yes;
    // What is in memory already is at least as new as the store.
    PostDbJobWithReply(
        anchor_.GetTarget(), DBQueue::Lane::Org,
        [withPeople = !orgLoaded_, searchKeys = directory_.GetSearchKeys()] {
            return LoadDirectoryFromDb(withPeople, searchKeys);
        },
        [this, run = run_, sessionStart](StoredOrg stored) {
            if (run != run_) return;
            run->isReadingStore = false;
            TakeOverStored(stored);
            stored.reached.syncTime == 0 ? StartFullSync() : StartDelta(stored.reached);
            if (sessionStart == SessionStart::Yes) RequestBuddies(stored.buddyEventOffset);
        });
}

// Also prepares the people's search data, which takes most of the time.
COrgSyncHandler::StoredOrg COrgSyncHandler::LoadDirectoryFromDb(bool withPeople,
                                                                const std::string& searchKeys) {
    StoredOrg stored;
    OrgDB* org = DBMgr::GetInstance().GetOrgDB();
    if (!org) return stored;

    stored.guard = org->LoadResyncGuard();
    stored.reached = {org->GetSyncVersion("org"), org->GetSyncVersion("orgEvent")};
    stored.buddyEventOffset = org->GetSyncVersion("buddyEvent");
    if (!withPeople) return stored;

    stored.depts = org->LoadDepts();
    stored.users.SetSearchKeys(searchKeys);
    for (Json::Value& user : org->LoadUsers()) {
        const std::string userId = JsonGetString(user, "userId");
        stored.users.UpsertUser(userId, std::move(user));
    }
    return stored;
}

void COrgSyncHandler::TakeOverStored(StoredOrg& stored) {
    guard_ = stored.guard;
    if (stored.users.IsEmpty()) return;
    model_.Load(stored.depts, std::move(stored.users));
    orgLoaded_ = true;
}

void COrgSyncHandler::Reset() {
    orgLoaded_ = false;
    model_.Clear();
    subscribedDepts_.clear();

    syncTimer_.Stop();
    run_.reset();
    deltaPending_ = false;
    lastRunEnd_ = 0;
    guard_ = {};

    buddySync_.reset();
    orgSyncDone_ = false;
}
