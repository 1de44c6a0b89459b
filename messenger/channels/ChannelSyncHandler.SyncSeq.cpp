// What the sync engine needs of us: it brings chats.db up to date, and here cache and pages follow.

#include <algorithm>

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

Json::Value ReadAllRooms(CChatDB& store) {
    return store.GetAllChannelsJson();
}

Json::Value ReadLastChats(CChatDB& store, const std::set<std::string>& channelCodes) {
    Json::Value rooms = Json::arrayValue;
    for (const std::string& channelCode : channelCodes) rooms.append(store.GetChannelJson(channelCode));
    return rooms;
}

// One that has just taken the user in: its event names only those who came.
bool LacksMembers(CChatDB& store, const std::set<std::string>& channelCodes) {
    const std::vector<std::string> marked = store.ListRosterPending().value_or(std::vector<std::string>());
    return std::any_of(marked.begin(), marked.end(),
                       [&](const std::string& code) { return channelCodes.contains(code); });
}

struct ChangedRooms {
    Json::Value rooms = {};
    Json::Value lastChats = {};
    bool lackMembers = false;
};

}  // namespace

void CChannelSyncHandler::CancelChatRepairForSeqSync() {
    // Beside the engine there are only the runs of a repair, and it must get through.
    if (syncsTheOrdinaryWay_) {
        EndRuns();
        if (chatRepair_) RunChatRepairCheck(false, RepairPlan::Leave);
    }
    channelSyncDone_ = false;
    if (chatRepairTimer_.IsActive()) {
        chatRepairTimer_.Stop();
        DebugLog("[ChatRepair] 1회 복구 예약 취소 — 증분 동기화가 방·대화를 맡음(표식 남기지 않음)");
    }
    channelCache_.SetChatSyncing(true);
    channelCache_.SetChatSyncIncomplete(false);
    if (channelListReady_) return;  // then the cache has them
    AskStore<CChatDB>(GetSession(), ReadAllRooms,
                      [this, revision = channelCache_.GetRevision()](Json::Value rooms) {
                          channelCache_.LoadFromArray(std::move(rooms), revision);
                      });
}

void CChannelSyncHandler::OnSeqRoomListCaughtUp(bool ok, std::function<void()> then) {
    AskStore<CChatDB>(
        GetSession(), ReadAllRooms,
        [this, ok, then = std::move(then), revision = channelCache_.GetRevision()](const Json::Value& rooms) {
            channelCache_.LoadFromArray(rooms, revision);
            DebugLog(QString("[SyncSeq] 방 목록 %1 — 방 캐시 %2개")
                         .arg(ok ? "맞춤" : "실패(받은 데까지)")
                         .arg(rooms.size()));
            UpdateMemberPresenceSubscriptions();
            OpenChannelList();
            rosterFill_.Start(*router_, RosterFill::Scope::MarkedRooms);
            if (then) then();
        });
}

void CChannelSyncHandler::OnSeqRoomsCaughtUp(bool ok) {
    AfterStoreJobs<CChatDB>(GetSession(), [this, ok] {
        if (chatRepair_ || chatRun_) return;  // a page has asked for everything anew: that has its own end
        if (ok) chatRepairTimer_.Stop();      // planned because something was missing
        DebugLog(QString("[SyncSeq] 방들 %1 → chatReady").arg(ok ? "맞춤" : "일부 실패"));
        EndChatSync(ok, ok ? RepairPlan::Leave : RepairPlan::Schedule);
    });
}

void CChannelSyncHandler::OnSeqStreamReady(const std::string& domain) {
    AfterStoreJobs<CChatDB>(GetSession(), [this, domain] {
        if (!channelListReady_) return;
        if (domain == "uch") return RaiseReady("channelReady");
        RaiseReady("chatReady");
        RaiseChannelReadyLater();
    });
}

void CChannelSyncHandler::ApplySeqRoomRows(const SyncSeqAfter& after) {
    const std::set<std::string> destroyed(after.destroyedRooms.begin(), after.destroyedRooms.end());
    for (const std::string& room : destroyed) channelCache_.Erase(QString::fromStdString(room));
    ShowRevivedRooms(after.revivedDirectRooms);
    if (after.chatsChanged) bridge_->RescheduleBurnDeadline();
    RestoreSeqMissingRooms(after.roomsToRestore);

    // Before the list is ready, it is about to be read as a whole.
    std::set<std::string> rooms;
    std::set<std::string> roomsWithNewChats;
    if (channelListReady_) {
        for (const std::string& room : after.affectedRooms) {
            if (!destroyed.contains(room)) rooms.insert(room);
        }
    }
    for (const std::string& room : after.roomsWithChatChanges) {
        if (!destroyed.contains(room) && !rooms.contains(room)) roomsWithNewChats.insert(room);
    }
    if (rooms.empty() && roomsWithNewChats.empty() && !after.chatsChanged) return;
    AskStore<CChatDB>(
        GetSession(),
        [rooms, roomsWithNewChats](CChatDB& store) {
            store.CheckpointIfRequested();
            return ChangedRooms{ReadRooms(store, rooms), ReadLastChats(store, roomsWithNewChats),
                                LacksMembers(store, rooms)};
        },
        [this, revision = channelCache_.GetRevision()](const ChangedRooms& changed) {
            channelCache_.LoadFromArray(changed.rooms, revision);
            UpdateLastChat(changed.lastChats);
            SubscribeMembersOf(changed.rooms);
            if (changed.lackMembers) rosterFill_.Start(*router_, RosterFill::Scope::MarkedRooms);
        });
}

void CChannelSyncHandler::RestoreSeqMissingRooms(const std::vector<std::string>& channelCodes) {
    for (const std::string& channelCode : channelCodes) {
        const QString name = QString::fromStdString(channelCode).left(8);
        DebugLog("[SyncSeq] 방 행·내 멤버 행 없음 → 서버에서 복원 ch=" + name);
        RestoreChannelFromServer(QString::fromStdString(channelCode), [this, channelCode, name](bool ok) {
            if (!ok) return DebugLog("[SyncSeq] 방 복원 실패 ch=" + name);
            AfterStoreJobs<CChatDB>(GetSession(), [this, channelCode] { AnnounceRoom(channelCode); });
        });
    }
}
