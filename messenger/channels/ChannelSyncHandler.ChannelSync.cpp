// A channel run: asks the server for the changes of the room list, page after page, from where the last run
// has left off.

#include "messenger/channels/ChannelSyncHandler.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kMaxPages = 1000;

// Among the store's named counters: 1 while the cursor stands between two pages of a whole room list. What
// the server sends from there on lacks the rooms of the pages before.
constexpr char kSnapshotOpen[] = "channelSnapshotOpen";

void NoteWhereListEnds(CChatDB& store, const CGetChannelListResponse& reply) {
    if (!reply.hasMore) {
        store.ResetSyncVersion(kSnapshotOpen);
    } else if (reply.snapshot) {
        store.SetSyncVersion(1, kSnapshotOpen);
    }
}

std::vector<std::string> DeleteUnlistedRooms(CChatDB& store, const std::set<std::string>& listedRooms) {
    std::vector<std::string> deleted;
    for (const Json::Value& room : store.GetAllChannelsJson()) {
        const std::string channelCode = JsonGetString(room, "channelCode");
        // The server lists an archived room no longer, but its history is kept here.
        const bool isArchive = JsonGetBool(room["additional"], "legacyArchive");
        if (isArchive || listedRooms.contains(channelCode)) continue;
        store.DeleteChannelCascade(channelCode);
        deleted.push_back(channelCode);
    }
    return deleted;
}

}  // namespace

struct CChannelSyncHandler::StoredRoomList {
    Json::Value rooms;
    int64_t cursor = 0;
};

struct CChannelSyncHandler::ChannelPage {
    CGetChannelListResponse reply;
    std::string ownUserId;
    // With the last page of a whole list: every other room is deleted, or, by a repair, left.
    std::optional<std::set<std::string>> listedRooms;
    bool isOfRepair;
};

struct CChannelSyncHandler::StoredChannelPage {
    Json::Value rooms;  // those that the page has changed, as they are now
    std::vector<std::string> deletedRooms;
};

void CChannelSyncHandler::StartChannelSync() {
    syncsTheOrdinaryWay_ = true;
    repetition_.Reset();
    BeginChannelRun(Receive::Changes);
}

void CChannelSyncHandler::SyncOnceMore() {
    if (!syncsTheOrdinaryWay_) return;
    if (channelRun_ || chatRun_) {
        asksOnceMore_ = true;
    } else {
        BeginChannelRun(Receive::Changes);
    }
}

void CChannelSyncHandler::BeginChannelRun(Receive receive) {
    if (receive == Receive::AllAnew) receivesAnew_ = true;
    Supersede(channelRun_);
    rosterFill_.End();
    channelSyncDone_ = false;
    asksOnceMore_ = false;
    channelRun_ = std::make_shared<ChannelRun>();
    // On the lane, behind the last page of an earlier run: it may still move the cursor.
    AskStore<CChatDB>(
        GetSession(),
        [run = channelRun_, receive, ownUserId = GetOwnUserId().toStdString()](CChatDB& store) {
            // The list doesn't tell who has left. The groups are marked again at its end, but the program may
            // end before.
            if (receive == Receive::AllAnew) store.MarkRosterPendingAllGroups(ownUserId);
            return ReadStoredRoomList(store, *run, receive);
        },
        [this, run = channelRun_, revision = channelCache_.GetRevision()](StoredRoomList stored) {
            if (run->superseded) return;
            channelCache_.LoadFromArray(std::move(stored.rooms), revision);
            SyncChannelPage(run, stored.cursor);
        });
}

CChannelSyncHandler::StoredRoomList CChannelSyncHandler::ReadStoredRoomList(CChatDB& store, ChannelRun& run,
                                                                            Receive receive) {
    if (receive == Receive::AllAnew && !store.ResetSyncVersion("channel")) {
        run.storeFailed = true;  // should it break off, the next run wouldn't go on with it
        return {store.GetAllChannelsJson()};
    }
    run.continuesSnapshot = store.GetSyncVersion(kSnapshotOpen) != 0;
    return {store.GetAllChannelsJson(), store.GetSyncVersion("channel")};
}

void CChannelSyncHandler::SyncChannelPage(const ChannelRunPtr& run, int64_t cursor) {
    if (run->pages++ == kMaxPages) return EndChannelRun(RunEnd::BrokenOff);
    router_->Send<CGetChannelListResponse>(
        KelCommand::SyncChannel, SyncChannelRequest{GetOwnUserId(), cursor}.ToJson(),
        [this, run, cursor](const CGetChannelListResponse& reply) {
            if (run->superseded) return;
            const bool isNews = reply.lastEventId > cursor && !reply.events->empty();
            const bool hasMore = isNews && (reply.hasMore || !syncsTheOrdinaryWay_);
            ApplySyncChannelPage(run, reply, hasMore ? Page::More : Page::Last);
        },
        [this, run](int, const QString&) {
            if (!run->superseded) EndChannelRun(RunEnd::BrokenOff);
        });
}

// Into the store, and from there into the cache.
void CChannelSyncHandler::ApplySyncChannelPage(const ChannelRunPtr& run, const CGetChannelListResponse& reply,
                                               Page page) {
    const auto received =
        std::make_shared<ChannelPage>(ChannelPage{reply, GetOwnUserId().toStdString(), {}, receivesAnew_});
    // Behind a whole list come the changes since, with rooms that are newer than the list.
    if (reply.snapshot || run->snapshotSeen) NoteListedRooms(*run, *reply.events);
    const bool endsList = page == Page::Last && run->snapshotSeen && !reply.hasMore;
    if (endsList && !run->hasNamelessRoom) received->listedRooms = run->listedRooms;

    AskStore<CChatDB>(
        GetSession(),
        [run, received](CChatDB& store) { return StoreSyncChannelPage(store, *run, *received); },
        [this, run, page, next = reply.lastEventId,
         revision = channelCache_.GetRevision()](StoredChannelPage stored) {
            // Even when the run has been superseded since: the store has changed.
            for (const std::string& room : stored.deletedRooms) {
                channelCache_.Erase(QString::fromStdString(room));
            }
            channelCache_.LoadFromArray(std::move(stored.rooms), revision);

            if (run->superseded) return;
            if (page == Page::More) return SyncChannelPage(run, next);
            EndChannelRun(run->storeFailed ? RunEnd::BrokenOff : RunEnd::Complete);
        });
}

void CChannelSyncHandler::NoteListedRooms(ChannelRun& run, const Json::Value& events) {
    if (!events.isArray()) return;
    run.snapshotSeen = true;
    for (const Json::Value& event : events) {
        const std::string channelCode = ChannelCodeOfEvent(event);
        if (channelCode.empty()) run.hasNamelessRoom = true;
        run.listedRooms.insert(channelCode);
    }
}

CChannelSyncHandler::StoredChannelPage CChannelSyncHandler::StoreSyncChannelPage(CChatDB& store,
                                                                                 ChannelRun& run,
                                                                                 const ChannelPage& page) {
    StoredChannelPage stored;
    RoomChangeSet changes;
    const bool isStored = StorePage(store, run, "channel", page.reply.lastEventId, [&] {
        store.ApplyChannelEvents(*page.reply.events, page.ownUserId);
        if (run.storeFailed) return true;  // the cursor stays, and the next run begins before this page
        const bool isListWhole = page.listedRooms && !run.continuesSnapshot;
        if (isListWhole && page.isOfRepair) {
            store.LeaveMissingRooms(*page.listedRooms, page.ownUserId, run.begunAt, changes);
        } else if (isListWhole) {
            stored.deletedRooms = DeleteUnlistedRooms(store, *page.listedRooms);
        }
        NoteWhereListEnds(store, page.reply);
        return true;
    });
    if (!isStored) return {};

    std::set<std::string> rooms(changes.leftRooms.begin(), changes.leftRooms.end());
    for (const Json::Value& event : *page.reply.events) {
        const std::string channelCode = ChannelCodeOfEvent(event);
        rooms.insert(channelCode);
        const bool isDestroyed = JsonGetString(event, "eventType") == "DESTROY_CHANNEL";
        if (isDestroyed && !store.ChannelExists(channelCode)) stored.deletedRooms.push_back(channelCode);
    }
    stored.rooms = ReadRooms(store, rooms);
    return stored;
}

void CChannelSyncHandler::EndChannelRun(RunEnd end) {
    if (end == RunEnd::BrokenOff && receivesAnew_ && chatRepair_) chatRepair_->channelPartFailed = true;
    Supersede(channelRun_);
    UpdateMemberPresenceSubscriptions();
    OpenChannelList();
    StartChatSync(end);
    if (end == RunEnd::BrokenOff) return;
    // Also for groups whose members were fetched while an older page of the list was on its way.
    const bool receivedAnew = std::exchange(receivesAnew_, false);
    rosterFill_.Start(*router_, receivedAnew ? RosterFill::Scope::AllGroups : RosterFill::Scope::MarkedRooms);
}
