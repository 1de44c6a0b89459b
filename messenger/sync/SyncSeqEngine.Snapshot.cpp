// A stream whose cursor is of no use is fetched whole. Its pages wait in memory until the last one has come
// and replace what is stored in one step; until then the cursor says that a re-fetch is under way, and under
// which id, so that one that breaks off begins anew and can't be ended by an older one.

#include <QRandomGenerator>
#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/sync/SyncSeqEngine.h"

bool CSyncSeqEngine::IsFetchedAnew(const std::string& stream) const {
    const auto slot = streams_.find(stream);
    return slot != streams_.end() && slot->second.flow && !slot->second.flow->refetch.resetId.empty();
}

void CSyncSeqEngine::StartRefetch(const FlowPtr& flow) {
    const std::string resetId =
        std::to_string(ServerNowMs()) + "-" + std::to_string(QRandomGenerator::global()->generate());
    flow->refetch = {.resetId = resetId};
    const SyncStreamRow cursor{.stream = flow->stream, .gen = {}, .state = "RESETTING", .resetId = resetId};
    const auto mark = [cursor](Database& store) { return store.PutSyncStream(cursor, ServerNowMs()); };
    Write(flow, mark, [this, flow](bool written) {
        if (!IsFlowCurrent(flow)) return;
        DebugLog(QString("[SyncSeq] 다시 받기 시작%1 stream=%2")
                     .arg(written ? "" : " 표시 실패", StreamLogName(flow->stream)));
        if (written) return StartSnapshot(flow);
        FinishFlow(flow, SyncSeqResult::Failed);
    });
}

void CSyncSeqEngine::StartSnapshot(const FlowPtr& flow) {
    constexpr int kMaxStarts = 3;
    if (flow->refetch.starts >= kMaxStarts) {
        DebugLog(QString("[SyncSeq] snapshot 이 %1번 만료됨 stream=%2")
                     .arg(kMaxStarts)
                     .arg(StreamLogName(flow->stream)));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    const auto snapshot = std::make_shared<SyncSeqSnapshot>();
    snapshot->room = flow->room;
    snapshot->takenAt = ServerNowMs();
    // An empty list is a list, too: it says that there is nothing.
    snapshot->items = snapshot->reads = snapshot->tombstones = Json::Value(Json::arrayValue);
    flow->refetch = {
        .resetId = flow->refetch.resetId, .starts = flow->refetch.starts + 1, .snapshot = snapshot};
    SendSnapshot(flow);
}

void CSyncSeqEngine::SendSnapshot(const FlowPtr& flow) {
    if (++flow->refetch.pages > kMaxPages) {
        DebugLog(QString("[SyncSeq] snapshot 페이지 상한 초과 stream=%1").arg(StreamLogName(flow->stream)));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    Json::Value body = MakePageRequest(*flow);
    if (flow->refetch.pages > 1) body["page"] = flow->refetch.token;
    router_.SendRaw(
        flow->adapter->SnapshotCommand(), body,
        [this, flow](Json::Value reply) {
            if (IsFlowCurrent(flow)) OnSnapshotResponse(flow, std::move(reply));
        },
        [this, flow](int code, const QString& text) {
            if (!IsFlowCurrent(flow)) return;
            DebugLog(QString("[SyncSeq] snapshot 전송 실패 stream=%1 (err=%2, %3)")
                         .arg(StreamLogName(flow->stream))
                         .arg(code)
                         .arg(text));
            FinishFlow(flow, SyncSeqResult::Failed);
        });
}

void CSyncSeqEngine::OnSnapshotResponse(const FlowPtr& flow, Json::Value reply) {
    if (const int errorCode = JsonErrorCode(reply)) return OnSnapshotError(flow, errorCode);
    if (const QString fault = FindSnapshotFault(*flow, reply); !fault.isEmpty()) {
        DebugLog(
            QString("[SyncSeq] snapshot 응답 거부 stream=%1 — %2").arg(StreamLogName(flow->stream), fault));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }

    SyncSeqSnapshot& snapshot = *flow->refetch.snapshot;
    if (flow->refetch.pages == 1) {
        snapshot.gen = JsonGetString(reply, "g");
        snapshot.baseSeq = *JsonToSeq(reply["baseSeq"]);
        snapshot.authoritativeFrom = *JsonToSeq(reply["authoritativeFrom"]);
        snapshot.mrv = JsonGetString(reply, "mrv");
    }
    const auto append = [](Json::Value& list, Json::Value& more) {
        for (Json::Value& item : more) list.append(std::move(item));
    };
    append(snapshot.items, reply["items"]);
    append(snapshot.reads, reply["reads"]);
    append(snapshot.tombstones, reply["tombstones"]);

    if (JsonGetBool(reply, "complete")) return CommitSnapshot(flow);
    flow->refetch.token = JsonGetString(reply, "next");
    SendSnapshot(flow);
}

void CSyncSeqEngine::OnSnapshotError(const FlowPtr& flow, int errorCode) {
    const QString name = StreamLogName(flow->stream);
    if (errorCode == SyncSeqError::SnapshotExpired || errorCode == SyncSeqError::TokenExpired) {
        DebugLog(QString("[SyncSeq] snapshot 만료(errorCode=%1) stream=%2 — 처음부터 다시 (%3번째)")
                     .arg(errorCode)
                     .arg(name)
                     .arg(flow->refetch.starts));
        return StartSnapshot(flow);
    }
    DebugLog(QString("[SyncSeq] snapshot 오류 stream=%1 errorCode=%2").arg(name).arg(errorCode));
    if (errorCode == SyncSeqError::IncrementalOff) return OnFlowStep(flow, FlowOutcome::IncrementalOff);
    const bool isGone = errorCode == SyncSeqError::NotInRoom && flow->adapter->IsPerRoom();
    OnFlowStep(flow, isGone ? FlowOutcome::Inactive : FlowOutcome::Fail);
}

QString CSyncSeqEngine::FindSnapshotFault(const Flow& flow, const Json::Value& reply) {
    const ISyncSeqAdapter& adapter = *flow.adapter;
    const auto repeats = [&reply](const char* member, const std::string& text) {
        return JsonGetMember(reply, member) == Json::Value(text);
    };
    const bool isFirst = flow.refetch.pages == 1;
    if (!repeats("d", adapter.Domain())) return "field=d 요청한 스트림이 아님";
    if (adapter.IsPerRoom() && !repeats("s", flow.room)) return "field=s 요청한 방이 아님";
    if (!isFirst && !repeats("g", flow.refetch.snapshot->gen)) return "field=g 첫 페이지와 세대가 다름";

    for (const char* name : {"items", "reads", "tombstones"}) {
        const Json::Value* list = JsonGetObjectArray(reply, name);
        if (!list) return QString("field=%1 배열이 아니거나 없음").arg(name);
        if (AnyItemSeqOutOfRange(*list)) return "항목 번호가 범위 밖";
        const bool allBelong = std::all_of(list->begin(), list->end(), [&](const Json::Value& item) {
            return !adapter.IsPerRoom() || adapter.ItemInRoom(item, flow.room);
        });
        if (!allBelong) return "다른 방 항목이 섞여 있음";
    }

    if (isFirst) {
        if (JsonSeqOutOfRange(reply, "baseSeq") || JsonSeqOutOfRange(reply, "authoritativeFrom")) {
            return "baseSeq/authoritativeFrom 이 범위 밖";
        }
        if (!JsonToSeq(reply["baseSeq"])) return "field=baseSeq 없음";
        if (JsonToSeq(reply["authoritativeFrom"]).value_or(0) == 0) return "field=authoritativeFrom 없음";
        if (JsonGetString(reply, "g").empty()) return "field=g 없음";
    }
    const bool leadsOn = JsonGetBool(reply, "complete") || JsonGetMember(reply, "next").isString();
    return leadsOn ? "" : "complete 가 아닌데 next 가 없음";
}

// Meanwhile the first page of what has changed since the snapshot was taken is on its way.
void CSyncSeqEngine::CommitSnapshot(const FlowPtr& flow) {
    // Only the job holds it from now on: to free it takes long, too.
    const std::shared_ptr<const SyncSeqSnapshot> snapshot = std::exchange(flow->refetch.snapshot, nullptr);
    const QString summary = QString("gen=%1 baseSeq=%2 items=%3 reads=%4 tombstones=%5")
                                .arg(ShortGen(snapshot->gen))
                                .arg(snapshot->baseSeq)
                                .arg(snapshot->items.size())
                                .arg(snapshot->reads.size())
                                .arg(snapshot->tombstones.size());
    std::vector<ChangePtr> newer;
    for (const auto& [number, change] : flow->delivered) {
        const auto& [gen, from] = number;
        if (gen == snapshot->gen && from > snapshot->baseSeq) newer.push_back(change);
    }
    const auto changes = std::make_shared<SyncSeqAfter>();
    const auto store = [flow, snapshot, newer, changes](Database& store) {
        return StoreSnapshot(store, *flow, *snapshot, newer, *changes);
    };
    flow->cursor = {.gen = snapshot->gen, .seq = snapshot->baseSeq, .mrv = snapshot->mrv};
    streams_[flow->stream].answered = {snapshot->gen, snapshot->baseSeq};
    flow->isStoring = true;
    Write(flow, store, [this, flow, changes, summary](bool written) {
        if (written) NotifyApplied(flow->adapter->Domain(), *changes);
        if (!IsFlowCurrent(flow)) return;
        if (written) return OnSnapshotCommitted(flow, summary);
        streams_[flow->stream].answered = {};
        DebugLog(
            QString("[SyncSeq] 다시 받기 확정 실패 stream=%1 — 되돌림").arg(StreamLogName(flow->stream)));
        FinishFlow(flow, SyncSeqResult::Failed);
    });
    SendDiff(flow);
}

bool CSyncSeqEngine::StoreSnapshot(Database& store, const Flow& flow, const SyncSeqSnapshot& snapshot,
                                   const std::vector<ChangePtr>& newer, SyncSeqAfter& changes) {
    if (!flow.adapter->ApplySnapshot(store, snapshot, changes)) return false;
    if (!store.ClearSyncItemVersions(flow.stream)) return false;
    for (const Json::Value* list : {&snapshot.items, &snapshot.reads, &snapshot.tombstones}) {
        if (!RecordItemVersions(store, *flow.adapter, flow.stream, snapshot.gen, *list)) return false;
    }
    // The pages show these already. One that can't be stored comes with what has changed since.
    for (const ChangePtr& change : newer) {
        store.RunAtomically(
            [&] { return change->adapter.ApplyPush(store, change->code, change->body, changes); });
    }
    const SyncStreamRow cursor{.stream = flow.stream,
                               .gen = snapshot.gen,
                               .seq = snapshot.baseSeq,
                               .state = "CATCHING_UP",
                               .mrv = snapshot.mrv};
    return store.CommitSyncStreamReset(flow.refetch.resetId, cursor, ServerNowMs());
}

void CSyncSeqEngine::OnSnapshotCommitted(const FlowPtr& flow, const QString& summary) {
    DebugLog(QString("[SyncSeq] 다시 받기 확정 stream=%1 ").arg(StreamLogName(flow->stream)) + summary);
    flow->changed = true;
    flow->isStoring = false;
    TakeNextDiff(flow);
}
