// Keeps the room list and the stored chats in step with the server, and applies what the server tells of
// rooms meanwhile, in the channel cache and in chats.db. What pages ask of rooms is CRoomHandler's.
//
// After the sign-in, rooms come in one of two ways. In the ordinary one, this handler pages through the
// changes of the room list, then through those of all chats. In the other the sync engine does the work, and
// the handler brings cache and pages in line with what the engine has stored.
//
// Whatever waits for an answer, of a server or a store, belongs to a run: a channel run, a chat run, or the
// session itself. A run that has been superseded changes nothing more, neither in memory nor in the store.
// One that breaks off is followed by another after a pause. Jobs on chats.db go to the Chat lane, which keeps
// the order in which they were posted.
//
// The bridge owns it. UI thread.
//
// A topic a file: ChannelSyncHandler.cpp (session, and small things for all), .ChannelSync.cpp (a channel
// run), .ChatSync.cpp (a chat run), .ChatRepair.cpp, .BackupMerge.cpp, .SyncSeq.cpp (for the sync engine),
// .Pushes.cpp and .Restore.cpp (single rooms).
#pragma once

#include <json/value.h>

#include <QString>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "messenger/channels/ChannelCache.h"
#include "messenger/channels/ChannelRequests.h"
#include "messenger/channels/RosterFill.h"
#include "messenger/common/ServerClock.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/ChatRecords.h"
#include "messenger/store/DBMgr.h"
#include "messenger/sync/SyncSeqRecords.h"
#include "platform/RetryTimer.h"
#include "platform/Timer.h"

class CChannelSyncHandler final : public ICommandHandler {
public:
    using Done = std::function<void(bool ok)>;

    // The cache outlives it.
    explicit CChannelSyncHandler(CChannelCache& channelCache) : channelCache_(channelCache) {}

    // Takes "channelReady" and "chatReady", and the names of other data that moved-aside stores have given
    // back. Each may come again: the pages then read anew.
    void SetReadyCallback(std::function<void(const QString& eventName)> onReady) {
        readyCallback_ = std::move(onReady);
    }

    // The ordinary way, after the sign-in: the room list, then the chats of all rooms.
    void StartChannelSync();

    // Something may have changed that nobody has told us of: asks for the changes once more, and while a run
    // is under way, after it. The sync engine sees to that itself.
    void SyncOnceMore();

    // Somebody has edited or deleted a chat, and a page that the server took before that may be on its way:
    // it would set the chat back. Another run then brings the change again. The sync engine's pushes don't
    // come by here: beside it, a repair goes on until nothing new comes.
    void OnChatChanged() {
        if (chatRun_ && syncsTheOrdinaryWay_) asksOnceMore_ = true;
    }

    // Nothing is repeated until the next connection, which begins anew.
    void OnConnectionLost();

    // All chats and the room list once more, from the beginning. No room is deleted, but the user leaves
    // those that the list lacks. Refused while a run is under way.
    void OnManualChatRepair(Done done);

    // An earlier program's rooms and chats have been imported, perhaps those of this user (.BackupMerge.cpp).
    void OnPrevDataImported();

    // ---- Around the sync engine (.SyncSeq.cpp)

    // It takes over: whatever the ordinary way has begun or planned ends.
    void CancelChatRepairForSeqSync();
    // It is through with the room list, and with the rooms. `ok`: with all of it. When it isn't, the rooms
    // may come once more.
    void OnSeqRoomListCaughtUp(bool ok, std::function<void()> then);
    void OnSeqRoomsCaughtUp(bool ok);
    // It has changed data by itself, of the domain "uch" or "room".
    void OnSeqStreamReady(const std::string& domain);
    // After each of its applies in these domains.
    void ApplySeqRoomRows(const SyncSeqAfter& after);
    // It has given the two domains up: everything comes anew, the ordinary way (.ChatRepair.cpp).
    void StartLegacyFullResync(Done done);

    // ---- For the other handlers

    // Whether the list has come, as far as it could, so that pages may read it.
    bool IsChannelListReady() const { return channelListReady_; }

    // Fetches a room that isn't known here, or not whole, into cache and store. True means that the job to
    // store it is posted.
    void RestoreChannelFromServer(const QString& channelCode, Done done);
    // The same, for who needs the room as the server describes it; null when it can't be had. Somebody whom
    // the server lists may be stored as having left: AreIn trusts the list, StayAsTheyAre the store.
    enum class StoredMembers { AreIn, StayAsTheyAre };
    void FetchRoom(const QString& channelCode, StoredMembers stored,
                   std::function<void(const Json::Value& room)> then);

    // To be called by whoever stores a room that the server has just told of: a snapshot that was begun
    // before doesn't list it, and must not delete it.
    void CountAsListed(const std::string& channelCode);

    // The server has told of a room, and then didn't describe it: the room list will. By the ordinary way;
    // the sync engine sees to that itself.
    void OnRoomNotFetched();

    // ---- What the server tells of rooms, or has accepted of the user's own changes (.Pushes.cpp)

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    void AddMembersLocally(const std::string& channelCode, const Json::Value& users);  // [{"userId"}]
    // They have left at this time, or (0) now.
    void RemoveChannelLocally(const std::string& channelCode, const std::vector<std::string>& userIds,
                              int64_t dateTime);
    // One that has taken the user in, and is fetched.
    void ShowNewRoom(const QString& channelCode);

protected:
    void OnReset() override;

private:
    // ---- Runs. Their jobs share them with the handler: what a job reads is atomic or only its lane's.
    // Beside the sync engine there are those of a repair alone. Any page may set back what the engine has
    // stored meanwhile, so they go on until one brings nothing new.

    struct Run {
        std::atomic<bool> superseded = false;  // drop what comes for it, in the lane's jobs too
        int pages = 0;                         // asked for
        // Lane: a page is missing. No later one moves the cursor, not even an empty last one, and the run
        // ends as failed.
        bool storeFailed = false;
        // Even with all pages: the next run begins where this one has.
        std::atomic<bool> keepsCursor = false;
    };
    enum class RunEnd { Complete, BrokenOff };

    // Through the room list.
    struct ChannelRun : Run {
        const int64_t begunAt = ServerNowMs();  // a room that the user has joined since may not be listed
        // When the server sends the whole list, the last page deletes the rooms that none of them named.
        bool snapshotSeen = false;
        std::set<std::string> listedRooms;  // named, or stored by others meanwhile
        bool hasNamelessRoom = false;       // it may be any of those that weren't named: none is deleted
        // Lane: a run broke off inside a snapshot (the row "channelSnapshotOpen" in sync_version), so that
        // this one gets only the rest of the list and must delete nothing.
        bool continuesSnapshot = false;
    };
    using ChannelRunPtr = std::shared_ptr<ChannelRun>;

    // Through the chats of all rooms.
    struct ChatRun : Run {
        bool isStoring = false;              // a page; the next one is on its way meanwhile
        std::function<void()> afterStoring;  // what has come of that one

        void WhenStored(std::function<void()> call);
        void OnStored();
    };
    using ChatRunPtr = std::shared_ptr<ChatRun>;

    template <typename RunPtr>
    static void Supersede(RunPtr& run) {
        if (run) run->superseded = true;
        run = nullptr;
    }
    static void Supersede(ChatRunPtr& run) {
        if (run) run->afterStoring = {};  // it keeps the run alive
        Supersede<ChatRunPtr>(run);
    }
    void EndRuns();      // and what is planned of them
    void RepeatLater();  // the newest run has broken off

    // Lane: writes one page whole or not at all, together with the cursor ("channel" or "chat") that moves to
    // `lastEventId`, 0 = stays. Nothing for a superseded run. Returns whether it is stored.
    static bool StorePage(CChatDB& store, Run& run, const char* cursor, int64_t lastEventId,
                          const std::function<bool()>& write);

    // ---- A channel run (.ChannelSync.cpp)
    enum class Receive { Changes, AllAnew };  // AllAnew: from the beginning, for a repair
    void BeginChannelRun(Receive receive);
    struct StoredRoomList;
    static StoredRoomList ReadStoredRoomList(CChatDB& store, ChannelRun& run, Receive receive);
    void SyncChannelPage(const ChannelRunPtr& run, int64_t cursor);
    enum class Page { More, Last };
    void ApplySyncChannelPage(const ChannelRunPtr& run, const CGetChannelListResponse& reply, Page page);
    static void NoteListedRooms(ChannelRun& run, const Json::Value& events);
    struct ChannelPage;
    struct StoredChannelPage;
    static StoredChannelPage StoreSyncChannelPage(CChatDB& store, ChannelRun& run, const ChannelPage& page);
    void EndChannelRun(RunEnd end);

    // ---- A chat run (.ChatSync.cpp)
    void StartChatSync(RunEnd roomList = RunEnd::Complete);
    void SyncChatPage(const ChatRunPtr& run, int64_t cursor);
    void ApplySyncChatPage(const ChatRunPtr& run, const CGetChatListResponse& reply, Page page);
    struct StoredChatPage;
    static StoredChatPage StoreSyncChatPage(CChatDB& store, Run& run, const Json::Value& events,
                                            const std::string& ownUserId, int64_t cursor);
    void ShowStoredChats(const StoredChatPage& stored);
    void EndChatRun(RunEnd end);

    // ---- Repair (.ChatRepair.cpp): all chats once more, by itself once for each account
    struct ChatRepair {
        int64_t startTick = 0;
        int pages = 0;
        bool channelPartFailed = false;  // the room list didn't come whole
        Done done;
    };
    enum class RepairScope { Chats, ChatsAndChannels };
    enum class RepairPlan { Schedule, Leave };
    // All chats have come, or as many as could, by whatever way.
    void EndChatSync(bool ok, RepairPlan plan);
    // Ends the repair that it was, or plans one.
    void RunChatRepairCheck(bool ok, RepairPlan plan);
    void ScheduleChatRepair();
    void RunAutoChatRepair();
    // False when it couldn't begin; `done` isn't called then.
    bool StartChatRepair(const char* label, RepairScope scope, Done done);
    bool ClaimChatRepair();  // the account's one; false when that couldn't be stored

    // ---- What moved-aside stores still hold (.BackupMerge.cpp)
    void MergeBackups();
    void OnBackupMergeDone(const BakMergeResult& result);

    // ---- A room that stored chats name but that isn't there (.Restore.cpp)
    // `events` are its chats: what the store takes only into a room that is there comes from them.
    void RestoreMissingRoom(const std::string& channelCode, const Json::Value& events);

    // ---- Around the sync engine (.SyncSeq.cpp)
    void RestoreSeqMissingRooms(const std::vector<std::string>& channelCodes);

    // ---- Pushes (.Pushes.cpp)
    void OnPinPush(const std::string& channelCode, const Json::Value& pins);
    void OnMakeChannelPush(const std::string& channelCode, const Json::Value& room);
    void OnAddMemberPush(const std::string& channelCode, const Json::Value& body);
    void OnModChannelPush(const std::string& channelCode, const Json::Value& room,
                          const Json::Value& allMembers);
    void RecordChannelPushEvent(int commandCode, const Json::Value& body);
    // Before the room list has come, the cache may lack rooms that the store has.
    void LoadStoredRoom(const std::string& channelCode);
    void LookUpStoredRoom(const std::string& channelCode, std::function<void(bool isStored)> then);
    void FetchPushedRoom(const std::string& channelCode);
    void FetchRosterOf(const std::string& channelCode);

    // ---- For all
    void OpenChannelList();                             // from now on the pages may read it
    void AnnounceRoom(const std::string& channelCode);  // "MakeChannelEvent": the pages ask for the room
    // Direct rooms that the user had left: a new chat has brought them back.
    void ShowRevivedRooms(const std::vector<std::string>& channelCodes);
    void UpdateLastChat(const Json::Value& rows);  // [{"channelCode", "lastChatDate", "lastChatContents"}]
    void UpdateMemberPresenceSubscriptions();      // of everybody in a cached room
    static void SubscribeMembersOf(const Json::Value& rooms);  // those who aren't yet
    static void SubscribeMembers(const Json::Value& members);
    void RaiseReady(const char* eventName);
    void RaiseChannelReadyLater();  // after 1200 ms

    CChannelCache& channelCache_;
    std::function<void(const QString&)> readyCallback_;

    bool channelListReady_ = false;  // the pages may read the list
    bool channelSyncDone_ = false;   // it has come, and no channel run is under way

    ChannelRunPtr channelRun_;  // null while none runs
    ChatRunPtr chatRun_;
    RetryTimer repetition_{[this] { BeginChannelRun(Receive::Changes); }};
    std::optional<ChatRepair> chatRepair_;
    bool syncsTheOrdinaryWay_ = false;
    bool asksOnceMore_ = false;  // the run under way has begun too early to get everything
    // A repair has set the cursor of the room list back. Until the list has come whole, no room is deleted;
    // then every group's members are fetched anew.
    bool receivesAnew_ = false;

    RosterFill rosterFill_{channelCache_, [this] {
                               UpdateMemberPresenceSubscriptions();
                               RaiseReady("channelReady");
                           }};

    Timer chatRepairTimer_{[this] { RunAutoChatRepair(); }};
    Timer channelReadyTimer_{[this] { RaiseReady("channelReady"); }};
};
