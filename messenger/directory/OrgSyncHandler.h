// Keeps the organisation (departments and people) and the user's buddy list in step with the server, answers
// the pages' questions about them from memory, and sends the presence subscriptions.
//
// The server tells changes in three ways, all of which go into memory at once and into org.db by jobs on the
// Org lane: a delta run brings what changed since the stored sync versions; a full fetch brings everybody,
// page by page, and at its end deletes who wasn't in it; a push brings one change.
//
// What fails is asked again with growing pauses, as long as the line stands: the next session starts anew.
//
// The bridge owns it. UI thread.
//
// A topic a file: OrgSyncHandler.cpp (start of a session, loading, reset), .Pages.cpp (what the two fetches
// share), .Delta.cpp, .FullFetch.cpp, .DeleteGuard.cpp, .InfoVersions.cpp, .Buddies.cpp, .BuddyEdits.cpp,
// .Pushes.cpp, .Queries.cpp, .Lookups.cpp, .Presence.cpp, .Search.cpp.
#pragma once

#include <json/value.h>

#include <QString>
#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messenger/directory/OrgModel.h"
#include "messenger/directory/OrgRecords.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/IUserSubscriber.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/OrgDB.h"
#include "platform/RetryTimer.h"
#include "platform/Timer.h"
#include "platform/UiThread.h"

class COrgSyncHandler final : public ICommandHandler, public IUserSubscriber {
public:
    // Both must outlive it.
    COrgSyncHandler(CUserDirectory& directory, CHttpClient& httpClient)
        : directory_(directory), model_(directory), httpClient_(httpClient) {}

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

    // How people are now, as the server tells it: takes over their nicks, and asks anew for those whose
    // description has another version than ours.
    void OnUserInfoPush(const Json::Value& entries);

    // Marks the rooms of the buddy list as favourites, and no others. Whoever asks for the list of rooms
    // after this gets them marked.
    static void ApplyFavouriteChannels();

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    // IUserSubscriber
    bool OnUserEvent(const Json::Value& userIds) override;

    // The main page was loaded anew: it sees no presence until the departments are opened again.
    void ClearSubscribedDepartments() { subscribedDepts_.clear(); }

    // ---- The pages' commands

    void getOrgList(const JsRequestContext& context, const Json::Value& request);
    void getOrgSubList(const JsRequestContext& context, const Json::Value& request);
    void searchUsers(const JsRequestContext& context, const Json::Value& request);
    void openUserDetail(const JsRequestContext& context, const Json::Value& request);
    void getUserBatch(const JsRequestContext& context, const Json::Value& request);
    void getMyPart(const JsRequestContext& context, const Json::Value& request);
    void getDept(const JsRequestContext& context, const Json::Value& request);
    void setNick(const JsRequestContext& context, const Json::Value& request);
    void checkPhoto(const JsRequestContext& context, const Json::Value& request);
    void setPhotoNotFound(const JsRequestContext& context, const Json::Value& request);

    void syncBuddy(const JsRequestContext& context, const Json::Value& request);
    void addBuddy(const JsRequestContext& context, const Json::Value& request);
    void removeBuddy(const JsRequestContext& context, const Json::Value& request);
    void addBuddyGroup(const JsRequestContext& context, const Json::Value& request);
    void deleteBuddyGroup(const JsRequestContext& context, const Json::Value& request);
    void renameBuddyGroup(const JsRequestContext& context, const Json::Value& request);
    void addChannelFavorite(const JsRequestContext& context, const Json::Value& request);
    void removeChannelFavorite(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    enum class SessionStart { No, Yes };
    enum class NextPage { None, Fetch, GiveUp };

    // How far org.db has come, by the server's count.
    struct SyncPoint {
        int64_t syncTime = 0;
        int64_t eventOffset = 0;
    };
    struct LocalOrgCount {
        uint64_t users = 0;
        uint64_t depts = 0;
    };
    struct StoredOrg;

    // One catching-up with the server. Only the newest one counts: what arrives for another changes nothing.
    struct SyncRun {
        bool isReadingStore = false;
        bool isFullFetch = false;
        bool endsOrgPart = false;  // "orgReady" waits for it
        CSyncOrgRequest request;   // for the next page
        int pageCount = 0;
        SyncPoint reached;                      // by its first page: what changes meanwhile comes again
        std::atomic<bool> storeFailed = false;  // set by its jobs

        // Who was in the answers, and for the delete guard how many there should be.
        std::set<std::string> receivedUsers;
        std::set<std::string> receivedDepts;
        LocalOrgCount baseline;
    };

    // What a job changes in org.db. Who is removed and also named anew is there afterwards.
    struct OrgChanges {
        Json::Value depts = {};
        Json::Value users = {};
        Json::Value removedDeptIds = {};
        Json::Value removedUserIds = {};
    };

    // Every run begins with the store: it tells from where on to ask.
    void RunSyncOrg(SessionStart sessionStart);
    static void LoadDirectoryFromDb(OrgDB& org, StoredOrg& stored, bool withPeople);
    void TakeOverStored(StoredOrg& stored);
    bool IsReadingPeople() const { return !orgLoaded_ && run_ && run_->isReadingStore; }

    // Page after page
    void FetchPage();
    void OnFetchFailed();
    NextPage TurnPage(const CSyncOrgResponse& reply);
    void PutPage(const OrgChanges& page);
    void StoreChanges(OrgChanges changes, std::function<void(OrgDB&)> finish = {});
    std::function<void(OrgDB&)> MakeVersionsWriter() const;
    void PublishOrg();
    void FinishOrgPart();
    void FinishSyncRun();
    void EndSyncRun();
    bool HasLine() const;

    // Delta runs: 5 seconds apart, or 3 minutes while the guard refuses what comes
    void RequestOrgDelta();
    int64_t GetPauseMs() const;
    void StartDelta(const SyncPoint& since);
    void OnDeltaResponse(CSyncOrgResponse reply);
    void ApplyDelta(const OrgChanges& changes);
    void PublishOrgChanges(const OrgChanges& changes, const Json::Value& removedDepts,
                           const Json::Value& removedUsers);
    void OnFullResyncRequired();

    // Full fetches, and the guard against an incomplete one
    void StartFullSync();
    void OnFullPageResponse(CSyncOrgResponse reply);
    void StoreLastPage(OrgChanges changes);
    bool ApplyFullResyncDeletes(OrgChanges& changes);
    bool MayDelete(const OrgChanges& changes);
    LocalOrgCount CountLocalOrg() const;

    // People whose description has changed, a hundred at a time
    void CheckInfoVersions(const Json::Value& entries);
    void RefetchUsersByInfoVer();
    void OnInfoVerRefetchReply(const Json::Value& userIds, const CHttpResponse& response);
    void ApplyRefetchedUsers(const Json::Value& users);

    // What pages ask about people
    struct UserBatch;
    void FetchUserBatch(const std::shared_ptr<UserBatch>& batch, const std::vector<std::string>& userIds);
    void OnUserBatchReply(const std::shared_ptr<UserBatch>& batch, const CHttpResponse& response);
    void FinishUserBatch(const UserBatch& batch);
    Json::Value CollectDeptPath(const std::string& userId) const;

    // Buddies
    struct BuddyEdit;
    void EditBuddies(const JsRequestContext& context, BuddyEdit edit);
    void ChangeBuddies(std::function<void(OrgDB&)> change, std::function<void()> then);
    void NotifyBuddyChanged(const char* action, const Json::Value& buddy);
    void RequestBuddies(SessionStart sessionStart);
    void SendBuddyRequest(SessionStart sessionStart);
    void ApplyPendingBuddySync();
    void ApplySyncBuddyResult();
    void SubscribeBuddyPresence(const Json::Value& buddies);

    // Pushes and queries
    void ApplyOrgPush(int commandCode, const Json::Value& body);
    void OnBuddyPush(int commandCode, const Json::Value& body);
    void BroadcastPush(int commandCode, const Json::Value& data);
    void RefuseOrgNotReady(const JsRequestContext& context);
    void AnswerEarlyRequests();

    // Presence
    void SubscribeOrgInfo();
    void RepeatSubscriptions();
    void SubscribeNewcomers(const Json::Value& userIds);  // whom nobody has subscribed yet

    CUserDirectory& directory_;
    OrgModel model_;
    CHttpClient& httpClient_;
    std::function<void(const QString&)> readyCallback_;
    int64_t loginStartTick_ = 0;

    bool orgLoaded_ = false;
    std::vector<std::function<void()>> earlyRequests_;  // of pages, until there is something to answer from
    std::set<std::string> subscribedDepts_;             // whose people's presence the main page has

    std::shared_ptr<SyncRun> run_;  // null when none is going on
    bool deltaPending_ = false;     // another one was asked for meanwhile
    int64_t lastRunEnd_ = 0;        // by TickMs(); 0: none
    int64_t lastResyncAccepted_ = 0;
    Timer syncTimer_{[this] { RequestOrgDelta(); }};
    RetryTimer syncRetry_{[this] {
        if (!run_ && HasLine()) RequestOrgDelta();
    }};
    OrgResyncGuardState guard_;

    // Whose descriptions will be asked for anew.
    std::deque<std::string> infoVerQueue_;
    std::set<std::string> infoVerQueued_;  // with those of the request that is out
    bool infoVerInFlight_ = false;

    // The buddy list comes at the start of a session and waits until the organisation is there.
    struct BuddySync {
        enum class State { Asked, Answered, Done };

        State state = State::Asked;
        int64_t sentOffset = 0;
        bool isOvertaken = false;  // the server may have answered before a push that came first
        std::optional<CSyncBuddyResponse> reply;  // until it is stored
    };
    std::shared_ptr<BuddySync> buddySync_;
    RetryTimer buddyRetry_{[this] {
        if (HasLine()) RequestBuddies(SessionStart::No);
    }};
    bool orgSyncDone_ = false;

    // One is missing, and without it a whole department may look offline.
    RetryTimer subscriptionRetry_{[this] { RepeatSubscriptions(); }};
};
