// A run asks for the changes of notes, page after page, from the cursor on. The cursor moves with each page,
// in the same transaction: a run that breaks off goes on where it was.

#include "messenger/notes/MessageHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/RepairSyncRegistry.h"

namespace {

constexpr char kStream[] = "message";  // and its cursor

// 0 leaves the cursor where it is.
bool StorePage(CMessageDB& store, const Json::Value& events, int64_t lastEventId,
               std::vector<std::string>& removedContents) {
    return store.RunRepeatableTransaction([&] {
        const int token = store.GetBatchToken();
        if (!store.ApplyMessageEvents(events, removedContents)) return false;
        if (lastEventId > 0) store.SetSyncVersion(lastEventId, kStream);
        return store.IsTransactionStillOpen(token);
    });
}

}  // namespace

void CMessageHandler::StartMessageSync() {
    repetition_.Reset();
    BeginRun(Receive::Changes);
}

void CMessageHandler::RequestMessageSync() {
    if (syncEngine_.IsNegotiated("msg")) return;
    if (syncRunning_) {
        syncRerun_ = true;
    } else {
        BeginRun(Receive::Changes);
    }
}

void CMessageHandler::RepairSync(Done done) {
    const auto refuse = [&done](const char* reason) {
        DebugLog(QString("[RepairSync] message repair ") + reason);
        done(false);
    };
    if (GetOwnUserId().isEmpty()) return refuse("불가 — 연결 없음");
    if (repairDone_) return refuse("이미 진행 중 — 중복 요청 거절");
    GetRepairSyncRegistry().Begin(kStream);
    repairDone_ = std::move(done);
    BeginRun(Receive::AllAnew);
}

// Cursor and pages have their order from the lane: what an earlier run still stores there comes before.
void CMessageHandler::BeginRun(Receive receive) {
    syncRunning_ = true;
    AskStore<CMessageDB>(
        GetSession(),
        [receive](CMessageDB& store) -> std::optional<int64_t> {
            if (receive == Receive::AllAnew && !store.ResetSyncVersion(kStream)) return {};
            return store.GetSyncVersion(kStream);
        },
        [this, run = ++run_](std::optional<int64_t> cursor) {
            if (run != run_) return;
            if (!cursor) return EndRun(RunEnd::BrokenOff);
            SyncMessagePage(run, *cursor);
        });
}

void CMessageHandler::SyncMessagePage(int run, int64_t cursor) {
    const auto breakOff = [this, run] {
        if (run == run_) EndRun(RunEnd::BrokenOff);
    };
    router_->Send<CGetNoteListResponse>(KelCommand::SyncMessage,
                                        SyncMessageRequest{GetOwnUserId(), cursor}.ToJson(),
                                        InSession([=, this](const CGetNoteListResponse& reply) {
                                            if (!reply.IsOk()) return breakOff();
                                            ApplySyncMessagePage(run, cursor, reply);
                                        }),
                                        InSession([breakOff](int, const QString&) { breakOff(); }));
}

void CMessageHandler::ApplySyncMessagePage(int run, int64_t cursor, const CGetNoteListResponse& reply) {
    if (run != run_) {
        DebugLog(QString("[RepairSync] syncMessage 응답이 repair 이전 세대 — 커서 전진 skip (lastEventId=%1)")
                     .arg(reply.lastEventId));
    }
    AskStore<CMessageDB>(
        GetSession(),
        [events = reply.events, lastEventId = run == run_ ? reply.lastEventId : 0](CMessageDB& store) {
            std::vector<std::string> removedContents;
            const bool isStored = StorePage(store, *events, lastEventId, removedContents);
            if (isStored) DeleteThumbnails(removedContents);
            return isStored;
        },
        [=, this, hasMore = reply.hasMore && !reply.events->empty(),
         next = reply.lastEventId](bool isStored) {
            FetchMissingContents();
            if (run != run_) return;
            // Without progress the next page would be the same one.
            if (!isStored || (hasMore && next <= cursor)) return EndRun(RunEnd::BrokenOff);
            if (hasMore) return SyncMessagePage(run, next);
            EndRun(RunEnd::Complete);
        });
}

void CMessageHandler::EndRun(RunEnd end) {
    const bool isComplete = end == RunEnd::Complete;
    const bool runsAgain = std::exchange(syncRerun_, false) && isComplete;
    syncRunning_ = false;
    if (isComplete) {
        repetition_.Reset();
        SubscribeMessageSenders();
    } else if (!router_->CheckMainSocket(KelCommand::SyncMessage, {})) {
        repetition_.Schedule();  // without a line, the next one begins with a run of its own
    }
    OnRepairDone(isComplete);
    RaiseReady();
    if (runsAgain) BeginRun(Receive::Changes);
}

void CMessageHandler::OnRepairDone(bool ok) {
    if (!repairDone_) return;
    GetRepairSyncRegistry().End(kStream);
    DebugLog(QString("[RepairSync] message 재수신 %1").arg(ok ? "완료" : "실패"));
    std::exchange(repairDone_, {})(ok);
}

void CMessageHandler::SubscribeMessageSenders() {
    AskStore<CMessageDB>(
        GetSession(), [](CMessageDB& store) { return store.GetMessageSenders(); },
        [](const Json::Value& senders) {
            if (!senders.empty()) CSubscribeMgr::GetInstance().AddBatch(senders, Subscribe::Now);
        });
}

void CMessageHandler::OnMessageReady() {
    SubscribeMessageSenders();
    FetchMissingContents();
}

void CMessageHandler::OnSyncSeqApplied(const SyncSeqAfter& after) {
    if (after.deletedNoteContents.empty()) return;
    PostDbJob(CMessageDB::kLane, [contents = after.deletedNoteContents] { DeleteThumbnails(contents); });
}
