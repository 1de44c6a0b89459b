// A chat run: asks the server for the chats of all rooms, page after page. Its cursor moves only with the
// last page, so that a run that breaks off is repeated from its beginning.
//
// While a page is being stored the next one is on its way, and never more than that: whatever comes of it
// waits until the store is through.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/Replay.h"

namespace {

constexpr int kMaxPages = 1000;

Json::Value SelectEventsOfRoom(const Json::Value& events, const std::string& channelCode) {
    Json::Value selected = Json::arrayValue;
    for (const Json::Value& event : events) {
        if (JsonGetString(JsonGetMember(event, "chat"), "channelCode") == channelCode) selected.append(event);
    }
    return selected;
}

}  // namespace

void CChannelSyncHandler::ChatRun::WhenStored(std::function<void()> call) {
    if (superseded) return;
    if (!isStoring) return call();
    afterStoring = std::move(call);
}

void CChannelSyncHandler::ChatRun::OnStored() {
    isStoring = false;
    if (afterStoring) std::exchange(afterStoring, {})();
}

struct CChannelSyncHandler::StoredChatPage {
    ChatEventApply changes;
    std::map<std::string, Json::Value> missingRooms;  // with the page's events of each
    Json::Value lastChats;
};

void CChannelSyncHandler::StartChatSync(RunEnd roomList) {
    Supersede(chatRun_);
    chatRun_ = std::make_shared<ChatRun>();
    // The list may have said that the user is back in a room. Until it does, the room takes no new chats.
    chatRun_->keepsCursor = roomList == RunEnd::BrokenOff;
    channelCache_.SetChatSyncing(true);
    channelCache_.SetChatSyncIncomplete(false);
    // On the lane, behind the last page of an earlier run: it may still move the cursor.
    AskStore<CChatDB>(
        GetSession(), [](CChatDB& store) { return store.GetSyncVersion("chat"); },
        [this, run = chatRun_](int64_t cursor) {
            if (!run->superseded) SyncChatPage(run, cursor);
        });
}

void CChannelSyncHandler::SyncChatPage(const ChatRunPtr& run, int64_t cursor) {
    const auto breakOff = [this, run] { run->WhenStored([this] { EndChatRun(RunEnd::BrokenOff); }); };
    if (run->pages == kMaxPages) return breakOff();
    ++run->pages;
    if (chatRepair_) chatRepair_->pages = run->pages;
    router_->Send<CGetChatListResponse>(
        KelCommand::SyncChat, SyncChatRequest{GetOwnUserId(), cursor}.ToJson(),
        [=, this](const CGetChatListResponse& reply) {
            const bool mayHaveMore = reply.hasMore || (!syncsTheOrdinaryWay_ && !reply.events->empty());
            const bool hasMore = mayHaveMore && reply.lastEventId > cursor;
            run->WhenStored([=, this] { ApplySyncChatPage(run, reply, hasMore ? Page::More : Page::Last); });
        },
        [breakOff](int, const QString&) { breakOff(); });
}

void CChannelSyncHandler::ApplySyncChatPage(const ChatRunPtr& run, const CGetChatListResponse& reply,
                                            Page page) {
    // Also with the last one that this run may ask for: the next run would get no further.
    const bool movesCursor = page == Page::Last || run->pages == kMaxPages;
    const int64_t cursor = movesCursor ? reply.lastEventId : 0;
    run->isStoring = true;
    AskStore<CChatDB>(
        GetSession(),
        [run, events = reply.events, cursor, userId = GetOwnUserId().toStdString()](CChatDB& store) {
            return StoreSyncChatPage(store, *run, *events, userId, cursor);
        },
        [this, run, page](const StoredChatPage& stored) {
            ShowStoredChats(stored);  // even when the run has been superseded since: they are there
            if (run->superseded) return;
            if (page == Page::More) return run->OnStored();
            EndChatRun(run->storeFailed ? RunEnd::BrokenOff : RunEnd::Complete);
        });
    if (page == Page::More) SyncChatPage(run, reply.lastEventId);
}

CChannelSyncHandler::StoredChatPage CChannelSyncHandler::StoreSyncChatPage(CChatDB& store, Run& run,
                                                                           const Json::Value& events,
                                                                           const std::string& userId,
                                                                           int64_t cursor) {
    StoredChatPage stored;
    const bool isStored = StorePage(store, run, "chat", cursor, [&] {
        stored.changes = store.ApplyChatEvents(events, userId);
        store.RecomputeAllLastChats();
        return !stored.changes.failed;
    });
    if (!isStored) return {};
    store.CheckpointIfRequested();
    for (const std::string& room : stored.changes.missingRooms) {
        stored.missingRooms[room] = SelectEventsOfRoom(events, room);
    }
    stored.lastChats = store.GetStoredLastChats();
    return stored;
}

void CChannelSyncHandler::ShowStoredChats(const StoredChatPage& stored) {
    UpdateLastChat(stored.lastChats);
    if (stored.changes.eventsWritten > 0) bridge_->RescheduleBurnDeadline();
    for (const auto& [room, events] : stored.missingRooms) RestoreMissingRoom(room, events);
    ShowRevivedRooms(stored.changes.rejoinedDmRooms);
}

void CChannelSyncHandler::EndChatRun(RunEnd end) {
    const bool isComplete = end == RunEnd::Complete;
    const bool hasAll = isComplete && !chatRun_->keepsCursor && !asksOnceMore_;
    Supersede(chatRun_);
    if (hasAll) {
        repetition_.Reset();
        PostStoreJob<CChatDB>(EndReplay);
    } else {
        RepeatLater();
    }
    EndChatSync(isComplete, RepairPlan::Schedule);
}

void CChannelSyncHandler::RepeatLater() {
    // Without a line there is nothing to repeat: the next one begins with a run of its own.
    const bool isLineDown = router_->CheckMainSocket(KelCommand::SyncChannel, {});
    if (!isLineDown) repetition_.Schedule();
}

void CChannelSyncHandler::EndChatSync(bool ok, RepairPlan plan) {
    channelCache_.SetChatSyncing(false);
    channelCache_.SetChatSyncIncomplete(!ok);
    RaiseReady("chatReady");
    RaiseChannelReadyLater();
    const bool wasRepair = chatRepair_.has_value();
    RunChatRepairCheck(ok, plan);
    if (ok && !wasRepair) MergeBackups();
}
