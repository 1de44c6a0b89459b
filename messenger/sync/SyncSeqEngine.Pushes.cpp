// Pushes that say which numbers of which stream they carry. One that follows its stream's cursor is stored
// together with the cursor's step; any other goes the ordinary way, or the server is asked for what it
// brings.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/DbReply.h"
#include "messenger/sync/SyncSeqEngine.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t kMaxHeldPushes = 256;  // while one flow runs
// Of all streams together, until the push before them comes:
constexpr size_t kMaxGapPushes = 256;
constexpr size_t kMaxGapBytes = 8 * 1024 * 1024;

}  // namespace

void CSyncSeqEngine::Tell(const std::function<void()>& callback) {
    try {
        if (callback) callback();
    } catch (const std::exception& error) {
        DebugLog(QString("[SyncSeq] push 처리 중 예외: %1").arg(error.what()));
    }
}

bool CSyncSeqEngine::HandlePush(int pushCode, const Json::Value& body, SyncPushCallbacks callbacks) {
    std::vector<SyncSeqEnvelope> envelopes = ParseSyncSeqEnvelopes(JsonGetMember(body, "syncSeq"));
    std::erase_if(envelopes,
                  [this](const SyncSeqEnvelope& envelope) { return !IsNegotiated(envelope.domain); });
    if (envelopes.empty()) return false;

    if (envelopes.size() == 1 && OwnsPush(pushCode, body, envelopes.front())) {
        const SyncSeqEnvelope& envelope = envelopes.front();
        const ISyncSeqAdapter& adapter = *findAdapter_(envelope.domain);
        const std::string itemKey =
            envelope.from == envelope.to ? adapter.PushItemKey(pushCode, body) : std::string();
        const auto change = std::make_shared<const PushedChange>(PushedChange{
            adapter, pushCode, body, envelope, EnvelopeStreamKey(envelope), itemKey, Generation()});
        HoldOrJudgePush(std::make_shared<PendingPush>(PendingPush{change, std::move(callbacks)}));
        return true;
    }

    DebugLog(QString("[SyncSeq] push 0x%1 적용 후 확인 — 봉투 %2개")
                 .arg(pushCode, 4, 16, QChar('0'))
                 .arg(envelopes.size()));
    const bool isOvertaken = std::ranges::any_of(
        envelopes, [this](const SyncSeqEnvelope& envelope) { return IsOvertaken(envelope); });
    for (const SyncSeqEnvelope& envelope : envelopes) {
        const std::string stream = EnvelopeStreamKey(envelope);
        ScheduleCheck(stream, When::Now);
        DeliverWaitingPushes(stream);  // they came before it: a chat before its edit
    }
    Tell(isOvertaken ? callbacks.applied : callbacks.deliver);
    return true;
}

bool CSyncSeqEngine::OwnsPush(int pushCode, const Json::Value& body, const SyncSeqEnvelope& envelope) const {
    const ISyncSeqAdapter& adapter = *findAdapter_(envelope.domain);
    return adapter.OwnsPushCommand(pushCode) &&
           (!adapter.IsPerRoom() || adapter.PushRoomCode(pushCode, body) == envelope.room);
}

void CSyncSeqEngine::HoldOrJudgePush(const PushPtr& push) {
    StreamSlot& slot = streams_[push->change->stream];
    if (!slot.flow) return JudgePush(push);
    slot.held.push_back(push);
    if (slot.held.size() <= kMaxHeldPushes) return LimitWaiting(push->change->stream);
    DebugLog(QString("[SyncSeq] 보류 push 가 %1건을 넘음 stream=%2 — 비우고 끝난 뒤 diff 로 받는다")
                 .arg(kMaxHeldPushes)
                 .arg(StreamLogName(push->change->stream)));
    DeliverWaitingPushes(push->change->stream);
}

void CSyncSeqEngine::LimitWaiting(const std::string& stream) {
    StreamSlot& slot = streams_[stream];
    if (slot.patience) return;
    slot.patience = std::make_unique<Timer>([this, stream] { DeliverWaitingPushes(stream); });
    slot.patience->StartOnce(5s);
}

// The ordinary way. What they bring comes once more with the answer, or with that to the next flow.
void CSyncSeqEngine::DeliverWaitingPushes(const std::string& stream) {
    StreamSlot& slot = streams_[stream];
    slot.patience = nullptr;
    const FlowPtr flow = slot.flow;
    std::vector<PushPtr> pushes;
    if (flow) TakePushes(slot, pushes);
    if (pushes.empty()) return;
    DebugLog(QString("[SyncSeq] 맞추기가 오래 걸림 stream=%1 — 기다리던 push 를 종전 경로로 적용")
                 .arg(StreamLogName(stream)));
    slot.rerun = true;
    for (const PushPtr& push : pushes) {
        const SyncSeqEnvelope& envelope = push->change->envelope;
        const bool isNews =
            flow->delivered.emplace(std::pair(envelope.gen, envelope.from), push->change).second;
        isNews ? Deliver(push) : Tell(push->callbacks.covered);
    }
}

bool CSyncSeqEngine::IsOvertaken(const SyncSeqEnvelope& envelope) const {
    const auto slot = streams_.find(EnvelopeStreamKey(envelope));
    if (slot == streams_.end()) return false;
    const auto& [gen, seq] = slot->second.answered;
    return envelope.gen == gen && envelope.to < seq;
}

void CSyncSeqEngine::Deliver(const PushPtr& push) {
    Tell(IsOvertaken(push->change->envelope) ? push->callbacks.applied : push->callbacks.deliver);
}

// ---- Judging

void CSyncSeqEngine::JudgePush(const PushPtr& push) {
    PostDbJobWithReply(
        anchor_.GetTarget(), push->change->adapter.DbLane(),
        [change = push->change] { return JudgePushJob(*change); },
        [this, push](const PushJudge& judge) { OnPushJudged(push, judge); });
}

CSyncSeqEngine::PushJudge CSyncSeqEngine::JudgePushJob(const PushedChange& change) {
    PushJudge judge;
    Database* store = change.adapter.Store();
    if (!store || !store->ReadSyncStream(change.stream, judge.cursor)) return judge;

    const EnvelopeVerdict position = JudgeEnvelope(judge.cursor, change.envelope);
    if (!judge.cursor && change.adapter.IsPerRoom()) {
        judge.verdict = PushVerdict::UnknownRoom;
    } else if (position == EnvelopeVerdict::Covered) {
        judge.verdict = PushVerdict::Covered;
    } else if (position == EnvelopeVerdict::Gap) {
        judge.verdict = PushVerdict::Gap;
    } else if (position == EnvelopeVerdict::Undecidable) {
        judge.verdict = PushVerdict::Undecidable;
    } else if (!change.adapter.PushReady(*store, change.code, change.body)) {
        judge.verdict = PushVerdict::NotReady;
    } else {
        judge.verdict =
            ApplyPushTxn(*store, change, judge.after) ? PushVerdict::Applied : PushVerdict::RolledBack;
    }
    return judge;
}

bool CSyncSeqEngine::ApplyPushTxn(Database& store, const PushedChange& change, SyncSeqAfter& after) {
    const SyncSeqEnvelope& envelope = change.envelope;
    return RunTxnWithFunction(&store, change.generation, [&](Database&) {
        return change.adapter.ApplyPush(store, change.code, change.body, after) &&
               store.AdvanceSyncStreamSeq(change.stream, envelope.gen, envelope.from - 1, envelope.to,
                                          ServerNowMs()) &&
               (change.itemKey.empty() ||
                store.PutSyncItemVersion(change.stream, change.itemKey, envelope.gen, envelope.to));
    });
}

void CSyncSeqEngine::OnPushJudged(const PushPtr& push, const PushJudge& judge) {
    const SyncSeqEnvelope& envelope = push->change->envelope;
    const std::string& stream = push->change->stream;
    const auto isCurrent = [&] {
        return push->change->generation.IsCurrent() && IsNegotiated(envelope.domain);
    };
    const auto log = [&](const char* what, const QString& rest) {
        DebugLog(QString("[SyncSeq] push %1 stream=%2 %3").arg(what, StreamLogName(stream), rest));
    };
    const QString from = QString("from=%1").arg(envelope.from);

    switch (judge.verdict) {
        case PushVerdict::Applied:
            NotifyApplied(envelope.domain, judge.after);
            Tell(push->callbacks.applied);
            if (isCurrent()) ReleaseGapPushes(stream, envelope.gen, envelope.to);
            return;

        case PushVerdict::Covered:
            return Tell(push->callbacks.covered);

        case PushVerdict::UnknownRoom:
        case PushVerdict::NotReady:
            log(judge.verdict == PushVerdict::NotReady ? "방 복원 필요" : "처음 보는 방",
                from + " — 종전 경로로 적용하고 바로 맞춘다");
            Tell(push->callbacks.deliver);
            if (isCurrent()) ScheduleCheck(stream, When::Now);
            return;

        // The server is asked for these changes, unless the connection or the domain has gone.
        case PushVerdict::Gap:
            if (!isCurrent()) break;
            log("앞 번호 빔",
                QString("내 번호=%1 %2 to=%3 — 보류").arg(judge.cursor->seq).arg(from).arg(envelope.to));
            return HoldGapPush(push, When::Soon);
        case PushVerdict::Undecidable:
            if (!isCurrent()) break;
            log("판정 불가",
                QString("%1 to=%2 로컬=%3/%4 — 바로 diff")
                    .arg(from)
                    .arg(envelope.to)
                    .arg(judge.cursor ? QString::fromStdString(judge.cursor->state) : "(행 없음)")
                    .arg(judge.cursor ? judge.cursor->seq : 0));
            return HoldGapPush(push, When::Now);
        case PushVerdict::RolledBack:
            if (isCurrent()) {
                log("적용 되돌림", from + " — 바로 diff");
                return HoldGapPush(push, When::Now);
            }
            log("되돌림(세대 교체)", from + " — 종전 경로");
            break;

        case PushVerdict::Unreadable:
            log("커서 읽기 실패", from + " — 종전 경로");
            break;
    }
    Tell(push->callbacks.deliver);
}

// ---- The gap buffer

void CSyncSeqEngine::HoldGapPush(const PushPtr& push, When when) {
    const std::string& stream = push->change->stream;
    StreamSlot& slot = streams_[stream];
    if (slot.flow) return HoldOrJudgePush(push);

    if (push->size == 0) push->size = JsonToUtf8(push->change->body).size();
    if (slot.gapBuffer.emplace(push->change->envelope.from, push).second) slot.gapBytes += push->size;
    size_t pushes = 0;
    size_t bytes = 0;
    for (const auto& [name, other] : streams_) {
        pushes += other.gapBuffer.size();
        bytes += other.gapBytes;
    }
    if (pushes <= kMaxGapPushes && bytes <= kMaxGapBytes) return ScheduleCheck(stream, when);

    DebugLog(
        QString("[SyncSeq] 빈 번호 보류 넘침 (%1건, %2바이트) — 비우고 바로 diff").arg(pushes).arg(bytes));
    for (const auto& [name, other] : streams_) {
        if (!other.gapBuffer.empty()) ScheduleCheck(name, When::Now);  // its flow empties the buffer
    }
}

// The one that follows releases the next in its turn.
void CSyncSeqEngine::ReleaseGapPushes(const std::string& stream, const std::string& gen, int64_t seq) {
    StreamSlot& slot = streams_[stream];
    PushPtr next;
    std::erase_if(slot.gapBuffer, [&](const auto& entry) {
        const auto& [from, push] = entry;
        const bool isOver = push->change->envelope.gen != gen || push->change->envelope.to <= seq;
        const bool isNext = !isOver && from == seq + 1;
        if (isNext) next = push;
        if (isOver || isNext) slot.gapBytes -= push->size;
        return isOver || isNext;
    });
    if (next) HoldOrJudgePush(next);
}

void CSyncSeqEngine::ClearGapBuffer(StreamSlot& slot) {
    slot.gapBuffer.clear();
    slot.gapBytes = 0;
}

// ---- After the user's own sends and changes

void CSyncSeqEngine::CheckAfterSend(const Json::Value& syncSeq, Envelopes which) {
    std::vector<SyncSeqEnvelope> envelopes = ParseSyncSeqEnvelopes(syncSeq);
    if (which == Envelopes::First && envelopes.size() > 1) envelopes.resize(1);
    for (const SyncSeqEnvelope& envelope : envelopes) {
        if (!IsNegotiated(envelope.domain)) continue;
        ReadCursorRow(*findAdapter_(envelope.domain), EnvelopeStreamKey(envelope),
                      [this, envelope, generation = Generation()](const RowRead& read) {
                          if (generation.IsCurrent()) OnSendAckCursorRead(envelope, read);
                      });
    }
}

void CSyncSeqEngine::OnSendAckCursorRead(const SyncSeqEnvelope& envelope, const RowRead& read) {
    const auto& row = read.row;
    if (!row || row->state != "LIVE" || row->gen != envelope.gen || row->seq >= envelope.to) return;
    ScheduleCheck(EnvelopeStreamKey(envelope), When::Soon);
}

void CSyncSeqEngine::OnOwnChange(const std::string& channelCode) {
    for (const std::string& stream : {MakeStreamKey("uch"), MakeStreamKey("room", channelCode)}) {
        const auto slot = streams_.find(stream);
        if (slot != streams_.end() && slot->second.flow) slot->second.rerun = true;
    }
}
