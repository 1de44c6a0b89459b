// The changes after the cursor, page by page. A page is stored together with the cursor's new place or not at
// all, so that a flow which breaks off is continued from there by the next one. Meanwhile the next page is on
// its way.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/sync/SyncSeqEngine.h"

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
    if (isBack) return ReturnToRoom(flow);
    if (!row || row->state == "RESETTING" || row->state == "DISABLED") return StartRefetch(flow);
    flow->cursor = {.gen = row->gen, .seq = row->seq, .mrv = row->mrv, .live = row->state == "LIVE"};
    SendDiff(flow);
}

Json::Value CSyncSeqEngine::MakePageRequest(const Flow& flow) {
    Json::Value body;
    body["d"] = flow.adapter->Domain();
    if (flow.adapter->IsPerRoom()) body["s"] = flow.room;
    body["limit"] = 200;
    return body;
}

void CSyncSeqEngine::SendDiff(const FlowPtr& flow) {
    const auto take = [this, flow](Json::Value reply) {
        if (!IsFlowCurrent(flow)) return;
        flow->nextDiff = std::move(reply);
        TakeNextDiff(flow);
    };
    if (++flow->cursor.pages > kMaxPages) {
        DebugLog(QString("[SyncSeq] diff 페이지 상한 초과 stream=%1").arg(StreamLogName(flow->stream)));
        return take({});
    }
    Json::Value body = MakePageRequest(*flow);
    body["g"] = flow->cursor.gen;
    body["after"] = std::to_string(flow->cursor.seq);
    if (!flow->cursor.mrv.empty()) body["mrv"] = flow->cursor.mrv;
    if (!flow->cursor.token.empty()) body["token"] = flow->cursor.token;
    router_.SendRaw(flow->adapter->DiffCommand(), body, take,
                    [this, flow, take](int code, const QString& text) {
                        if (!IsFlowCurrent(flow)) return;
                        DebugLog(QString("[SyncSeq] diff 전송 실패 stream=%1 (err=%2, %3)")
                                     .arg(StreamLogName(flow->stream))
                                     .arg(code)
                                     .arg(text));
                        take({});
                    });
}

void CSyncSeqEngine::TakeNextDiff(const FlowPtr& flow) {
    if (flow->isStoring || !flow->nextDiff) return;
    OnDiffResponse(flow, *std::exchange(flow->nextDiff, {}));
}

void CSyncSeqEngine::OnDiffResponse(const FlowPtr& flow, Json::Value reply) {
    const int errorCode = JsonErrorCode(reply);
    const bool isLastPage = errorCode == SyncSeqError::MembershipChanged &&
                            (reply.isMember("events") || reply.isMember("coveredTo"));
    if (errorCode != 0 && !isLastPage) return OnDiffError(flow, errorCode);

    if (const QString fault = FindDiffFault(*flow, reply); !fault.isEmpty()) {
        DebugLog(QString("[SyncSeq] diff 응답 거부 stream=%1%2").arg(StreamLogName(flow->stream), fault));
        return OnFlowStep(flow, FlowOutcome::Fail);
    }
    const int64_t after = flow->cursor.seq;
    const auto page = std::make_shared<DiffPage>(
        DiffPage{.gen = flow->cursor.gen,
                 .after = after,
                 .coveredTo = JsonToSeq(JsonGetMember(reply, "coveredTo")).value_or(after),
                 .received = reply["events"].size(),
                 .events = std::move(reply["events"]),
                 .hasMore = JsonGetBool(reply, "hasMore"),
                 .token = JsonGetString(reply, "token"),
                 .membershipChanged = isLastPage});
    flow->cursor.seq = page->coveredTo;
    flow->cursor.token = page->token;
    streams_[flow->stream].answered = {page->gen, page->coveredTo};
    flow->isStoring = true;
    const auto store = [flow, page](Database& store) { return StoreDiffPage(store, *flow, *page); };
    Write(flow, store, [this, flow, page](bool written) {
        if (written) NotifyApplied(flow->adapter->Domain(), page->changes);
        if (!IsFlowCurrent(flow)) return;
        flow->isStoring = false;
        if (written) return OnDiffApplied(flow, *page);
        streams_[flow->stream].answered = {page->gen, page->after};
        DebugLog(QString("[SyncSeq] diff 적용 실패 stream=%1 after=%2 coveredTo=%3 — 되돌림")
                     .arg(StreamLogName(flow->stream))
                     .arg(page->after)
                     .arg(page->coveredTo));
        OnFlowStep(flow, FlowOutcome::Fail);
    });
    if (page->hasMore && !page->membershipChanged) SendDiff(flow);
}

void CSyncSeqEngine::OnDiffError(const FlowPtr& flow, int errorCode) {
    const QString name = StreamLogName(flow->stream);
    const bool isRoom = flow->adapter->IsPerRoom();
    if (errorCode == SyncSeqError::MembershipChanged) {
        DebugLog(QString("[SyncSeq] diff -52 stream=%1 (사전 검사) — %2")
                     .arg(name, isRoom ? "방 목록부터 맞춘다" : "다시 받기로"));
        return OnFlowStep(flow, FlowOutcome::MembershipChanged);
    }
    DebugLog(QString("[SyncSeq] diff 오류 stream=%1 errorCode=%2").arg(name).arg(errorCode));
    switch (errorCode) {
        case SyncSeqError::IncrementalOff:
            return OnFlowStep(flow, FlowOutcome::IncrementalOff);
        case SyncSeqError::NotInRoom:
            return OnFlowStep(flow, isRoom ? FlowOutcome::Inactive : FlowOutcome::Fail);
        case SyncSeqError::TokenExpired:
            // The cursor may still be good without it.
            if (std::exchange(flow->cursor.tokenRetried, true)) {
                return OnFlowStep(flow, FlowOutcome::Refetch);
            }
            flow->cursor.token.clear();
            return SendDiff(flow);
        case -42:
        case -41:
        case -40:  // the server can't continue from this cursor
            return OnFlowStep(flow, FlowOutcome::Refetch);
        default:
            return OnFlowStep(flow, FlowOutcome::Fail);
    }
}

QString CSyncSeqEngine::FindDiffFault(const Flow& flow, const Json::Value& reply) {
    const auto repeats = [&reply](const char* member, const std::string& text) {
        return JsonGetMember(reply, member) == Json::Value(text);
    };
    const bool isRoom = flow.adapter->IsPerRoom();
    if (!repeats("d", flow.adapter->Domain())) return " field=d — 요청한 스트림이 아님";
    if (isRoom && !repeats("s", flow.room)) return " field=s — 요청한 방이 아님";
    if (!repeats("g", flow.cursor.gen)) return " field=g — 요청한 세대가 아님";

    const Json::Value* events = JsonGetObjectArray(reply, "events");
    if (!events) return " field=events — 배열이 아니거나 없음";
    if (JsonSeqOutOfRange(reply, "coveredTo") || AnyItemSeqOutOfRange(*events)) return " — 번호가 범위 밖";
    const auto strangers = std::count_if(events->begin(), events->end(), [&](const Json::Value& event) {
        return isRoom && !IsGoneItem(event) && !flow.adapter->ItemInRoom(event, flow.room);
    });
    if (strangers > 0) return QString(" field=events — 다른 방 사건 %1건").arg(strangers);

    const int64_t coveredTo = JsonToSeq(JsonGetMember(reply, "coveredTo")).value_or(flow.cursor.seq);
    if (coveredTo >= flow.cursor.seq) return {};
    return QString(" — coveredTo(%1) < after(%2)").arg(coveredTo).arg(flow.cursor.seq);
}

bool CSyncSeqEngine::StoreDiffPage(Database& store, const Flow& flow, DiffPage& page) {
    const ISyncSeqAdapter& adapter = *flow.adapter;
    const auto kept = FilterNewerItems(store, adapter, flow.stream, page.gen, std::move(page.events));
    if (!kept) return false;
    if (!kept->empty() && !adapter.ApplyDiffPage(store, flow.room, *kept, page.changes)) return false;
    page.applied = kept->size();
    return RecordItemVersions(store, adapter, flow.stream, page.gen, *kept) &&
           store.AdvanceSyncStreamSeq(flow.stream, page.gen, page.after, page.coveredTo, ServerNowMs());
}

void CSyncSeqEngine::OnDiffApplied(const FlowPtr& flow, const DiffPage& page) {
    DebugLog(QString("[SyncSeq] diff 페이지 stream=%1 after=%2 coveredTo=%3 사건=%4 적용=%5 hasMore=%6")
                 .arg(StreamLogName(flow->stream))
                 .arg(page.after)
                 .arg(page.coveredTo)
                 .arg(page.received)
                 .arg(page.applied)
                 .arg(page.hasMore));
    if (page.applied > 0) flow->changed = true;
    if (page.membershipChanged) return OnFlowStep(flow, FlowOutcome::MembershipChanged);
    if (page.hasMore) return TakeNextDiff(flow);
    OnFlowStep(flow, FlowOutcome::Done);
}
