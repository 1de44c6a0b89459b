#include <utility>

#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/store/StoreJobs.h"

void COrgSyncHandler::StartFullSync() {
    syncTimer_.Stop();
    deltaPending_ = false;
    run_ = std::make_shared<SyncRun>();
    run_->isFullFetch = true;
    run_->endsOrgPart = true;
    run_->request.userId = GetOwnUserId();
    run_->baseline =
        guard_.baselinePresent ? LocalOrgCount{guard_.baselineUsers, guard_.baselineDepts} : CountLocalOrg();
    FetchPage();
}

void COrgSyncHandler::OnFullPageResponse(CSyncOrgResponse reply) {
    if (reply.lastSyncTime <= 0) return OnFetchFailed();
    const NextPage next = TurnPage(reply);
    OrgChanges changes{.depts = std::move(reply.depts), .users = std::move(reply.users)};
    PutPage(changes);
    if (next == NextPage::None) {
        StoreLastPage(std::move(changes));
    } else {
        StoreChanges(std::move(changes));
    }
    if (next == NextPage::Fetch) return FetchPage();

    PublishOrg();
    if (next == NextPage::None) return FinishOrgPart();
    deltaPending_ = false;  // the next one wouldn't end either
    FinishSyncRun();
}

void COrgSyncHandler::StoreLastPage(OrgChanges changes) {
    const bool deletesApplied = ApplyFullResyncDeletes(changes);
    const auto writeVersions = MakeVersionsWriter();
    StoreChanges(std::move(changes), [deletesApplied, guard = guard_, writeVersions](OrgDB& org) {
        if (!deletesApplied) return org.SaveResyncGuard(guard);
        org.ClearResyncGuard();
        writeVersions(org);
    });
    // The lane comes to this when all pages are stored.
    AfterStoreJobs<OrgDB>(GetSession(), [this, deletesApplied, run = run_] {
        if (run != run_) return;
        deletesApplied && !run->storeFailed ? FinishSyncRun() : OnFetchFailed();
    });
}
