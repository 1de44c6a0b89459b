#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/DbReply.h"

void CSyncSeqEngine::ReadCursor(const FlowPtr& flow) {
    constexpr int kMaxReads = 3;
    if (++flow->cursorReads > kMaxReads) {
        DebugLog(QString("[SyncSeq] 맞추기 실패 stream=%1 — 다시 받기가 %2번 되풀이됨")
                     .arg(StreamLogName(flow->stream))
                     .arg(kMaxReads));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    ReadCursorRow(*flow->adapter, flow->stream, [this, flow](const RowRead& read) {
        if (IsFlowCurrent(flow)) OnCursorRead(flow, read);
    });
}

void CSyncSeqEngine::OnCursorRead(const FlowPtr& flow, const RowRead& read) {
    if (!read.ok) {
        DebugLog(QString("[SyncSeq] 맞추기 실패 stream=%1 — 커서 행을 읽지 못함")
                     .arg(StreamLogName(flow->stream)));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    const auto& row = read.row;
    const bool isBack =
        row && row->state == "INACTIVE" && flow->adapter->IsPerRoom() && flow->cursorReads == 1;
    if (!row || row->state == "RESETTING" || row->state == "DISABLED" || isBack) return StartRefetch(flow);
    flow->cursor = {.gen = row->gen, .seq = row->seq, .mrv = row->mrv, .live = row->state == "LIVE"};
    SendDiff(flow);
}

void CSyncSeqEngine::SendDiff(const FlowPtr& flow) {
    Json::Value body;
    body["d"] = flow->adapter->Domain();
    if (flow->adapter->IsPerRoom()) body["s"] = flow->room;
    body["g"] = flow->cursor.gen;
    body["after"] = std::to_string(flow->cursor.seq);
    body["limit"] = 200;
    if (!flow->cursor.mrv.empty()) body["mrv"] = flow->cursor.mrv;
    if (!flow->cursor.token.empty()) body["token"] = flow->cursor.token;
    router_.SendRaw(
        flow->adapter->DiffCommand(), body,
        [this, flow](const Json::Value& reply) {
            if (IsFlowCurrent(flow)) OnDiffResponse(flow, reply);
        },
        [this, flow](int code, const QString& text) {
            if (!IsFlowCurrent(flow)) return;
            DebugLog(QString("[SyncSeq] diff 전송 실패 stream=%1 (err=%2, %3)")
                         .arg(StreamLogName(flow->stream))
                         .arg(code)
                         .arg(text));
            OnFlowStep(flow, FlowOutcome::Fail);
        });
}

// The main road: error codes other than 0 end the flow.
void CSyncSeqEngine::OnDiffResponse(const FlowPtr& flow, const Json::Value& reply) {
    const Json::Value* events = JsonGetObjectArray(reply, "events");
    if (JsonErrorCode(reply) != 0 || !events) return OnFlowStep(flow, FlowOutcome::Fail);
    const int64_t coveredTo = JsonToSeq(JsonGetMember(reply, "coveredTo")).value_or(flow->cursor.seq);
    const bool hasMore = JsonGetBool(reply, "hasMore");
    const std::string token = JsonGetString(reply, "token");

    struct Applied {
        size_t events = 0;
        SyncSeqAfter after;
    };
    const auto applied = std::make_shared<Applied>();
    const auto apply = [flow, applied, events = *events, gen = flow->cursor.gen, after = flow->cursor.seq,
                        coveredTo](Database& store) {
        const ISyncSeqAdapter& adapter = *flow->adapter;
        const auto kept = FilterNewerItems(store, adapter, flow->stream, gen, events);
        if (!kept) return false;
        if (!kept->empty() && !adapter.ApplyDiffPage(store, flow->room, *kept, applied->after)) return false;
        applied->events = kept->size();
        return RecordItemVersions(store, adapter, flow->stream, gen, *kept) &&
               store.AdvanceSyncStreamSeq(flow->stream, gen, after, coveredTo, ServerNowMs());
    };
    Write(flow, apply, [this, flow, applied, coveredTo, hasMore, token](bool written) {
        if (written) NotifyApplied(flow->adapter->Domain(), applied->after);
        if (!IsFlowCurrent(flow)) return;
        if (!written) return OnFlowStep(flow, FlowOutcome::Fail);
        if (applied->events > 0) flow->changed = true;
        flow->cursor.seq = coveredTo;
        flow->cursor.token = token;
        if (hasMore) return SendDiff(flow);
        OnFlowStep(flow, FlowOutcome::Done);
    });
}
