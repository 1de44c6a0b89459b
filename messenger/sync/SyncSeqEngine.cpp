#include "messenger/sync/SyncSeqEngine.h"

#include <QStringList>
#include <algorithm>
#include <iterator>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/DbReply.h"

CSyncSeqEngine::CSyncSeqEngine(CRequestRouter& router, AdapterFinder findAdapter)
    : router_(router), findAdapter_(std::move(findAdapter)) {}

// ---- The connection

Json::Value CSyncSeqEngine::BuildHiOffer() const {
    Json::Value offer;
    for (const std::string& domain : SyncSeqKnownDomains()) {
        if (findAdapter_(domain)) offer["domains"].append(domain);
    }
    if (!offer.isNull()) offer["v"] = 1;
    return offer;
}

void CSyncSeqEngine::OnHiResponse(const Json::Value& syncSeq) {
    ResetGeneration("HI 협상");
    negotiated_ = ReadNegotiatedDomains(syncSeq);
    if (negotiated_.empty()) {
        if (syncSeq.isNull()) return;
        return DebugLog("[SyncSeq] HI 응답에 syncSeq 가 있으나 받을 도메인이 없다 — 옛 방식으로 돈다");
    }
    QStringList names;
    for (const std::string& domain : negotiated_) names += QString::fromStdString(domain);
    DebugLog(QString("[SyncSeq] 협상됨 — 도메인=%1 (세대 %2)").arg(names.join(',')).arg(*generation_));
    FetchAnewAfterCutOffRepairs();
    ScheduleHeadsRound();
}

std::set<std::string> CSyncSeqEngine::ReadNegotiatedDomains(const Json::Value& syncSeq) const {
    std::set<std::string> accepted;
    const Json::Value& names = JsonGetMember(syncSeq, "domains");
    if (JsonGetMember(syncSeq, "v") != Json::Value(1) || !names.isArray()) return accepted;
    for (const std::string& domain : SyncSeqKnownDomains()) {
        const bool named = std::find(names.begin(), names.end(), Json::Value(domain)) != names.end();
        if (named && findAdapter_(domain)) accepted.insert(domain);
    }
    // Rooms come together with their list, and read receipts after the notes.
    if (!accepted.contains("uch") || !accepted.contains("room")) {
        accepted.erase("uch");
        accepted.erase("room");
    }
    if (!accepted.contains("msg")) accepted.erase("sentread");
    return accepted;
}

void CSyncSeqEngine::OnDisconnected() {
    ResetGeneration("연결 끊김");
}

void CSyncSeqEngine::ResetGeneration(const char* reason) {
    ++*generation_;

    std::vector<Completion> dropped;
    const auto drop = [&dropped](std::vector<Completion>& callbacks) {
        std::move(callbacks.begin(), callbacks.end(), std::back_inserter(dropped));
        callbacks.clear();
    };
    int flows = 0;
    size_t pushes = 0;
    for (auto& [stream, slot] : streams_) {
        if (slot.flow) {
            ++flows;
            drop(slot.flow->callbacks);
        }
        drop(slot.rerunCallbacks);
        pushes += slot.held.size() + slot.gapBuffer.size();
    }
    streams_.clear();

    if (roomsRound_) drop(roomsRound_->callbacks);
    drop(roomsWaiters_);
    roomsRound_ = nullptr;
    roomsRerun_ = false;
    roomsRerunOrigin_ = Origin::Scheduled;
    roomsRerunScope_ = RoundScope::TouchedRooms;
    touchedRooms_.clear();

    headsTimer_.Stop();
    retryTimer_.Reset();
    failed_.clear();
    notifyTimer_.Stop();
    changedDomains_.clear();

    const bool wasActive = !std::exchange(negotiated_, {}).empty();
    if (wasActive || flows > 0 || pushes > 0) {
        DebugLog(QString("[SyncSeq] 세대 교체(%1) — 진행 중 맞추기 %2개, 보류 push %3건 폐기 (새 세대 %4)")
                     .arg(reason)
                     .arg(flows)
                     .arg(pushes)
                     .arg(*generation_));
    }
    for (const Completion& done : dropped) done(SyncSeqResult::Dropped);
}

// ---- Flows

void CSyncSeqEngine::ReconcileStream(const std::string& domainOrStream, Origin origin, Completion done) {
    const ISyncSeqAdapter* adapter = findAdapter_(domainOrStream);
    if (adapter && adapter->IsPerRoom()) {
        RequestRoomsRound(origin, RoundScope::EveryRoom, std::move(done));
    } else {
        StartFlow(domainOrStream, origin, std::move(done));
    }
}

void CSyncSeqEngine::StartFlow(const std::string& stream, Origin origin, Completion done) {
    const std::string domain = StreamDomain(stream);
    const ISyncSeqAdapter* adapter = findAdapter_(domain);
    const bool isStream =
        adapter && (adapter->IsPerRoom() ? !StreamRoomCode(stream).empty() : stream == domain);
    if (!isStream || !IsNegotiated(domain)) {
        if (done) done(SyncSeqResult::Failed);
        return;
    }

    std::vector<Completion> callbacks;
    if (done) callbacks.push_back(std::move(done));
    StreamSlot& slot = streams_[stream];
    if (!slot.flow) return CreateFlow(*adapter, stream, origin, std::move(callbacks));

    // What the caller has just changed may come too late for the running flow.
    slot.rerun = true;
    if (origin == Origin::Requested) slot.rerunOrigin = origin;
    std::move(callbacks.begin(), callbacks.end(), std::back_inserter(slot.rerunCallbacks));
}

void CSyncSeqEngine::CreateFlow(const ISyncSeqAdapter& adapter, const std::string& stream, Origin origin,
                                std::vector<Completion> callbacks) {
    const auto flow = std::make_shared<Flow>(
        Flow{&adapter, stream, StreamRoomCode(stream), Generation(), origin, std::move(callbacks)});
    StreamSlot& slot = streams_[stream];
    slot.flow = flow;
    for (const auto& [from, push] : slot.gapBuffer) flow->awaitedPushes.push_back(push);
    ClearGapBuffer(slot);
    slot.check = nullptr;
    if (!flow->awaitedPushes.empty()) LimitWaiting(stream);
    DebugLog(QString("[SyncSeq] 맞추기 시작 stream=%1 출처=%2 (세대 %3)")
                 .arg(StreamLogName(flow->stream), origin == Origin::Scheduled ? "예약" : "요청")
                 .arg(flow->generation.GetNumber()));
    ReadCursor(flow);
}

bool CSyncSeqEngine::IsFlowCurrent(const FlowPtr& flow) const {
    const auto slot = streams_.find(flow->stream);
    return flow->generation.IsCurrent() && slot != streams_.end() && slot->second.flow == flow;
}

void CSyncSeqEngine::OnFlowStep(const FlowPtr& flow, FlowOutcome outcome) {
    switch (outcome) {
        case FlowOutcome::Done:
            return flow->cursor.live ? FinishFlow(flow, SyncSeqResult::Ok) : MarkLive(flow);
        case FlowOutcome::Refetch:
            return MarkDisabled(flow);
        case FlowOutcome::IncrementalOff:
            return OnIncrementalDisabled(flow);
        case FlowOutcome::Inactive:
            return MarkInactive(flow);
        case FlowOutcome::MembershipChanged:
            return flow->adapter->IsPerRoom() ? OnMembershipChanged(flow) : MarkDisabled(flow);
        case FlowOutcome::Fail:
            return FinishFlow(flow, SyncSeqResult::Failed);
    }
}

void CSyncSeqEngine::MarkLive(const FlowPtr& flow) {
    const auto mark = [stream = flow->stream](Database& store) {
        // The list of rooms may have discarded the cursor meanwhile.
        std::optional<SyncStreamRow> cursor;
        store.ReadSyncStream(stream, cursor);
        return cursor && cursor->state != "DISABLED" &&
               store.SetSyncStreamState(stream, "LIVE", ServerNowMs()) == 1;
    };
    Write(flow, mark, [this, flow](bool written) {
        if (!IsFlowCurrent(flow)) return;
        if (!written) {
            DebugLog(QString("[SyncSeq] LIVE 표시 실패 stream=%1 — 다음 맞추기에서 다시 시도")
                         .arg(StreamLogName(flow->stream)));
        }
        FinishFlow(flow, SyncSeqResult::Ok);
    });
}

// The cursor is read anew, and a disabled one leads to the whole stream.
void CSyncSeqEngine::MarkDisabled(const FlowPtr& flow) {
    const auto mark = [stream = flow->stream](Database& store) {
        return store.SetSyncStreamState(stream, "DISABLED", ServerNowMs()) == 1;
    };
    Write(flow, mark, [this, flow](bool) {
        if (IsFlowCurrent(flow)) ReadCursor(flow);
    });
}

void CSyncSeqEngine::FinishFlow(const FlowPtr& flow, SyncSeqResult result) {
    if (!IsFlowCurrent(flow)) return;
    const ISyncSeqAdapter& adapter = *flow->adapter;
    const std::string domain = adapter.Domain();
    DebugLog(QString("[SyncSeq] 맞추기 끝 stream=%1 결과=%2 적용있음=%3")
                 .arg(StreamLogName(flow->stream), result == SyncSeqResult::Ok ? "성공" : "실패")
                 .arg(flow->changed));

    StreamSlot& slot = streams_[flow->stream];
    slot.flow = nullptr;
    slot.patience = nullptr;
    const std::vector<PushPtr> held = std::exchange(slot.held, {});
    const bool rerun = std::exchange(slot.rerun, false);
    const Origin rerunOrigin = std::exchange(slot.rerunOrigin, Origin::Scheduled);
    std::vector<Completion> rerunCallbacks = std::exchange(slot.rerunCallbacks, {});
    const std::vector<Completion> callbacks = std::exchange(flow->callbacks, {});
    NoteResult(flow->stream, result);

    // The server may have stopped numbering the domain while the flow ran.
    if (IsNegotiated(domain)) {
        for (const PushPtr& push : held) JudgePush(push);
        if (rerun) CreateFlow(adapter, flow->stream, rerunOrigin, std::move(rerunCallbacks));
    } else {
        for (const PushPtr& push : held) Tell(push->callbacks.deliver);
        for (const Completion& done : rerunCallbacks) done(SyncSeqResult::Failed);
    }

    if (result != SyncSeqResult::Ok) {
        for (const PushPtr& push : flow->awaitedPushes) Deliver(push);
    }
    for (const Completion& done : callbacks) done(result);

    if (flow->origin == Origin::Requested) return;
    if (flow->changed) NotifyDomainChanged(domain);
    if (result == SyncSeqResult::Ok && !adapter.IsPerRoom() && !touchedRooms_.empty() &&
        IsNegotiated("room")) {
        RequestRoomsRound(Origin::Scheduled, RoundScope::TouchedRooms);
    }
}

// ---- The store

void CSyncSeqEngine::Write(const FlowPtr& flow, std::function<bool(Database& store)> body,
                           std::function<void(bool written)> completion) {
    PostDbJobWithReply(
        anchor_.GetTarget(), flow->adapter->DbLane(),
        [adapter = flow->adapter, generation = flow->generation, body = std::move(body)] {
            return RunTxnWithFunction(adapter->Store(), generation, body);
        },
        std::move(completion));
}

CSyncSeqEngine::RowRead CSyncSeqEngine::ReadRow(const ISyncSeqAdapter& adapter, const std::string& stream) {
    RowRead read;
    Database* store = adapter.Store();
    read.ok = store && store->ReadSyncStream(stream, read.row);
    return read;
}

void CSyncSeqEngine::ReadCursorRow(const ISyncSeqAdapter& adapter, const std::string& stream,
                                   std::function<void(const RowRead& read)> onRead) {
    PostDbJobWithReply(
        anchor_.GetTarget(), adapter.DbLane(), [&adapter, stream] { return ReadRow(adapter, stream); },
        std::move(onRead));
}
