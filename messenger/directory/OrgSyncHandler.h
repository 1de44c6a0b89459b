// Keeps the organisation (departments and people) and the user's buddy list in step with the server, answers
// the pages' questions about them from memory, and sends the presence subscriptions.
//
// The server tells changes in three ways, all of which go into memory at once and into org.db by jobs on the
// Org lane: a delta run brings what changed since the stored sync versions; a full fetch brings everybody,
// page by page, and at its end deletes who wasn't in it; a push brings one change.
//
// The bridge owns it. UI thread. Whatever arrives for a run that is over changes nothing.
//
// A topic a file: OrgSyncHandler.cpp (start of a session, loading, reset), .Delta.cpp, .FullFetch.cpp,
// .DeleteGuard.cpp, .Buddies.cpp, .Pushes.cpp, .Queries.cpp, .Presence.cpp, .Search.cpp, .Users.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messenger/directory/OrgRecords.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/IUserSubscriber.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/OrgDB.h"
#include "platform/UiThread.h"

class COrgSyncHandler final : public ICommandHandler, public IUserSubscriber {
public:
    // The directory must outlive it.
    explicit COrgSyncHandler(CUserDirectory& directory) : directory_(directory) {}

    // Takes "orgReady" and "buddyReady", each possibly several times in a session.
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // When the sign-in began, by TickMs(): its log lines count from there.
    void SetLoginStartTick(int64_t tickMs) { loginStartTick_ = tickMs; }

    // At each start of a session, reconnects included: loads org.db, then asks the server for what has
    // changed.
    void StartInitialSync();

    // Whether there is an organisation to answer from.
    bool IsOrgLoaded() const { return orgLoaded_; }
    std::string GetUserName(const std::string& userId) const { return directory_.GetUserName(userId); }

    // ICommandHandler
    void Reset() override;
    bool OnPush(int commandCode, const Json::Value& body) override;

    // IUserSubscriber
    bool OnUserEvent(const Json::Value& userIds) override;

    // The main page was loaded anew: it sees no presence until the departments are opened again.
    void ClearSubscribedDepartments() { subscribedDepts_.clear(); }

    // ---- The pages' commands

    void getOrgList(const Json::Value& request);
    void getOrgSubList(const Json::Value& request);
    void searchUsers(const Json::Value& request);
    void openUserDetail(const Json::Value& request);
    void syncBuddy(const JsRequestContext& context, const Json::Value& request);

private:
    using IdLists = std::map<std::string, std::vector<std::string>>;  // sorted, without repeats

    // What a delta reply removed that was there before.
    struct RemovedIds {
        Json::Value depts = Json::arrayValue;
        Json::Value users = Json::arrayValue;
    };
    enum class Publish { No, Yes };
    enum class FullResync { NotAsked, Started, Ignored };
    enum class GuardKind { None, EmptyResult, SelfMissing, DeleteRatio };
    struct LocalOrgCount {
        uint64_t users = 0;
        uint64_t depts = 0;
    };

    // Session start
    void LoadDirectoryFromDb();
    void RebuildOrgIndex();
    void StartInitialDelta();
    void RequestBuddies();
    void FinishOrgPart();  // "orgReady", then the buddy list that waited for it

    // Delta runs: one at a time, 5 seconds apart
    void RequestOrgDelta();
    void RunSyncOrg();
    void FinishSyncRun(uint32_t runId);
    void OnSyncTimer();  // 5 seconds after the last one, for a run that was asked for meanwhile
    FullResync OnFullResyncRequired(const CSyncOrgResponse& reply);
    void ApplyDeltaResponse(const CSyncOrgResponse& reply, Publish publish);
    RemovedIds OnSyncOrgDeltaPage(const CSyncOrgResponse& reply);
    void PublishOrgChanges(const CSyncOrgResponse& reply, const RemovedIds& removed);

    // Full fetch
    void StartFullSync();
    void FetchFullPage();
    void OnFullPageResponse(const CSyncOrgResponse& reply);
    void OnSyncOrgFullPage(const CSyncOrgResponse& reply, bool isLast);
    void OnFullFetchStored(int generation, bool deletesApplied);
    void FinishFullSync();
    void OnOrgSyncComplete();  // ... without success

    // The guard against an incomplete fetch that would delete half the organisation
    GuardKind ApplyFullResyncDeletes(RemovedIds& deletes);
    LocalOrgCount CountLocalOrg() const;

    // Buddies
    void ApplyPendingBuddySync();
    void ApplySyncBuddyResult(const CSyncBuddyResponse& reply, int64_t sentOffset);
    void OnBuddyPush(int commandCode, const Json::Value& body);
    Json::Value LoadBuddyList() const;
    void ReplaceFavouriteChannels(std::set<std::string> channelCodes);
    void ApplyFavouriteChannels();

    // Pushes and queries
    void ApplyOrgPush(int commandCode, const Json::Value& body);
    Json::Value BuildOrgList() const;
    Json::Value BuildOrgSubList(const std::string& deptId) const;
    void RejectOrgNotReady(const QString& functionName, const QString& command);

    // Presence
    void SubscribeOrgInfo();
    void SubscribeBuddyPresence(const Json::Value& buddies);

    CUserDirectory& directory_;
    std::function<void(const QString&)> readyCallback_;
    int64_t loginStartTick_ = 0;

    // The departments by id. Those without a parent are listed under "".
    bool orgLoaded_ = false;
    std::map<std::string, Json::Value> depts_;
    IdLists childDepts_;
    IdLists usersByDept_;
    std::set<std::string> subscribedDepts_;  // whose people's presence the main page has

    // Delta runs
    bool deltaInFlight_ = false;
    bool deltaPending_ = false;  // another one was asked for meanwhile
    uint32_t runId_ = 0;         // of the newest
    int64_t lastRunEnd_ = 0;     // by TickMs(); 0: none
    int64_t lastResyncAccepted_ = 0;

    // The full fetch
    bool fullFetchRunning_ = false;
    int fullFetchGeneration_ = 0;
    QString userCursor_;
    QString deptCursor_;
    int pageCount_ = 0;
    int64_t fetchSyncTime_ = 0;  // of its first page, as the next one
    int64_t fetchEventOffset_ = 0;
    std::shared_ptr<std::atomic<bool>> fetchStoreFailed_;  // set by its jobs
    std::set<std::string> receivedUsers_;
    std::set<std::string> receivedDepts_;
    LocalOrgCount baseline_;
    OrgResyncGuardState guard_;

    // The buddy list comes once in a session and waits until the organisation is there.
    struct HeldBuddies {
        CSyncBuddyResponse reply;
        int64_t sentOffset = 0;
    };
    std::optional<HeldBuddies> heldBuddies_;
    bool orgSyncDone_ = false;
    bool buddyReplyArrived_ = false;
    std::set<std::string> favouriteChannels_;

    UiAnchor anchor_;
};
