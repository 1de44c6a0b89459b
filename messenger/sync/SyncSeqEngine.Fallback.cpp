// What takes a flow off its way: the server stops numbering a domain, or the user's place in a room has
// changed. And the other direction: a domain that goes the ordinary way now, and was kept by the engine
// before.

#include <algorithm>
#include <iterator>

#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/DbReply.h"
#include "messenger/sync/Replay.h"
#include "messenger/sync/SyncSeqEngine.h"

namespace {

// What the server switches off together with a domain.
std::vector<std::string> GetFamily(const std::string& domain) {
    if (domain == "room" || domain == "uch") return {"room", "uch"};
    if (domain == "msg") return {"msg", "sentread"};
    return {domain};
}

// All streams of the domains, as far as there are any: their cursors are no longer kept.
bool DisableCursors(Database& store, const std::vector<std::string>& domains) {
    return std::ranges::all_of(domains, [&store, now = ServerNowMs()](const std::string& domain) {
        const int changed = domain == "room" ? store.SetSyncStreamStateByPrefix("room/", "DISABLED", now)
                                             : store.SetSyncStreamState(domain, "DISABLED", now);
        return changed >= 0;
    });
}

}  // namespace

// ---- The server no longer numbers a domain

void CSyncSeqEngine::OnIncrementalDisabled(const FlowPtr& flow) {
    const std::string domain = flow->adapter->Domain();
    const std::vector<std::string> family = GetFamily(domain);
    const bool withRooms = family.front() == "room";
    // Another room has heard it first, and its flow fetches everything.
    if (withRooms && !IsNegotiated(domain)) return FinishFlow(flow, SyncSeqResult::Failed);

    for (const std::string& member : family) negotiated_.erase(member);
    DebugLog(QString("[SyncSeq] 서버가 %1 증분 동기화를 껐다(-46) — 이 연결 동안 옛 방식으로 돌리고 전체를 "
                     "다시 받는다")
                 .arg(QString::fromStdString(domain)));

    std::vector<PushPtr> pushes;
    std::vector<Completion> stopped;
    for (auto& [stream, slot] : streams_) {
        const bool isOfRooms = withRooms && std::ranges::count(family, StreamDomain(stream)) > 0;
        if (slot.flow == flow || isOfRooms) TakePushes(slot, pushes);
        if (isOfRooms) StopOtherFlow(slot, flow, stopped);
    }
    if (withRooms) touchedRooms_.clear();
    for (const PushPtr& push : pushes) Tell(push->callbacks.deliver);
    for (const Completion& done : stopped) done(SyncSeqResult::Failed);

    // What the engine has already given to the store comes before what the ordinary way fetches.
    PostDbJobWithReply(
        anchor_.GetTarget(), flow->adapter->DbLane(), [] {},
        [this, flow] {
            if (IsFlowCurrent(flow)) RunLegacyRefetch(flow);
        });
}

void CSyncSeqEngine::TakePushes(StreamSlot& slot, std::vector<PushPtr>& pushes) {
    if (slot.flow) std::ranges::move(std::exchange(slot.flow->awaitedPushes, {}), std::back_inserter(pushes));
    std::ranges::move(slot.held, std::back_inserter(pushes));
    for (auto& [from, push] : slot.gapBuffer) pushes.push_back(std::move(push));
    slot.held.clear();
    ClearGapBuffer(slot);
    slot.check = nullptr;
}

void CSyncSeqEngine::StopOtherFlow(StreamSlot& slot, const FlowPtr& flow, std::vector<Completion>& stopped) {
    if (slot.flow && slot.flow != flow) {
        std::ranges::move(slot.flow->callbacks, std::back_inserter(stopped));
        slot.flow = nullptr;
    }
    std::ranges::move(slot.rerunCallbacks, std::back_inserter(stopped));
    slot.rerunCallbacks.clear();
    slot.rerun = false;
    slot.rerunOrigin = Origin::Scheduled;
}

void CSyncSeqEngine::RunLegacyRefetch(const FlowPtr& flow) {
    const auto refetch = legacyRefetch_.find(flow->adapter->Domain());
    if (refetch == legacyRefetch_.end()) {
        DebugLog(QString("[SyncSeq] %1 옛 방식 전체 재수신이 연결돼 있지 않다")
                     .arg(QString::fromStdString(flow->adapter->Domain())));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    refetch->second([this, flow](bool ok) {
        if (IsFlowCurrent(flow)) OnLegacyRefetchDone(flow, ok);
    });
}

// Without success the cursors stay as they are: by them the next sign-in sees that everything must be
// fetched.
void CSyncSeqEngine::OnLegacyRefetchDone(const FlowPtr& flow, bool ok) {
    const std::string domain = flow->adapter->Domain();
    DebugLog(
        QString("[SyncSeq] %1 옛 방식 전체 재수신 %2")
            .arg(QString::fromStdString(domain),
                 ok ? "완료" : "실패 — 커서 행을 그대로 둔다(다음 옛 방식 로그인이 전체를 다시 받는다)"));
    if (!ok) return FinishFlow(flow, SyncSeqResult::Failed);

    flow->changed = true;
    const auto disable = [family = GetFamily(domain)](Database& store) {
        return DisableCursors(store, family);
    };
    Write(flow, disable, [this, flow](bool written) {
        if (!written) {
            DebugLog(QString("[SyncSeq] DISABLED 표시를 못 했다 stream=%1 — 흔적이 남아 다음 옛 방식 "
                             "로그인에서 전체를 한 번 더 받는다")
                         .arg(StreamLogName(flow->stream)));
        }
        FinishFlow(flow, SyncSeqResult::Ok);
    });
}

// ---- A repair was cut off, by the end of the program or of the line

void CSyncSeqEngine::FetchAnewAfterCutOffRepairs() {
    for (const char* domain : {"room", "msg", "noti"}) {
        if (!IsNegotiated(domain)) continue;
        const ISyncSeqAdapter* adapter = findAdapter_(domain);
        PostDbJob(adapter->DbLane(), [adapter, family = GetFamily(domain), generation = Generation()] {
            Database* store = adapter->Store();
            if (!store || !IsReplaying(*store)) return;
            const bool written = RunTxnWithFunction(store, generation, [&family](Database& store) {
                EndReplay(store);
                return DisableCursors(store, family);
            });
            DebugLog(QString("[SyncSeq] %1 — 중간에 끊긴 repair 가 있어 전체를 다시 받는다%2")
                         .arg(QString::fromStdString(family.front()), written ? "" : " (표시 실패)"));
        });
    }
}

// ---- The user left a room, or came back into it

void CSyncSeqEngine::OnMembershipChanged(const FlowPtr& flow) {
    const QString name = StreamLogName(flow->stream);
    if (std::exchange(flow->membershipChecked, true)) {
        DebugLog(QString("[SyncSeq] -52 가 되풀이됨 stream=%1 — 다음 맞추기로 미룬다").arg(name));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    DebugLog(QString("[SyncSeq] 가입 구간 바뀜(-52) stream=%1 — 방 목록부터 맞춘다").arg(name));
    StartFlow("uch", flow->origin, [this, flow](SyncSeqResult result) {
        if (IsFlowCurrent(flow)) OnRoomListAfterMinus52(flow, result);
    });
}

void CSyncSeqEngine::OnRoomListAfterMinus52(const FlowPtr& flow, SyncSeqResult result) {
    touchedRooms_.erase(flow->room);  // this flow sees to it
    if (result != SyncSeqResult::Ok || !IsNegotiated("room")) {
        DebugLog(QString("[SyncSeq] -52 뒤처리 중단 stream=%1 — 방 목록을 맞추지 못함, 방 커서는 그대로")
                     .arg(StreamLogName(flow->stream)));
        return FinishFlow(flow, SyncSeqResult::Failed);
    }
    using Membership = OwnMembership;
    PostDbJobWithReply(
        anchor_.GetTarget(), flow->adapter->DbLane(),
        [flow] {
            Database* store = flow->adapter->Store();
            return std::optional(store ? flow->adapter->MembershipState(*store, flow->room)
                                       : Membership::Unreadable);
        },
        [this, flow](std::optional<Membership> membership) {
            if (IsFlowCurrent(flow)) OnMembershipRead(flow, membership.value_or(Membership::Unreadable));
        });
}

void CSyncSeqEngine::OnMembershipRead(const FlowPtr& flow, OwnMembership membership) {
    const QString name = StreamLogName(flow->stream);
    switch (membership) {
        case OwnMembership::Unreadable:
            DebugLog(QString("[SyncSeq] -52 뒤처리 중단 stream=%1 — 내 멤버 행을 읽지 못함").arg(name));
            return FinishFlow(flow, SyncSeqResult::Failed);
        case OwnMembership::Member:
            DebugLog(QString("[SyncSeq] -52 뒤처리 stream=%1 — 활성 멤버, 다시 받는다").arg(name));
            flow->cursorReads = 0;
            return OnFlowStep(flow, FlowOutcome::Refetch);
        case OwnMembership::NoMember:
            DebugLog(QString("[SyncSeq] -52 뒤처리 stream=%1 — 활성 멤버 아님").arg(name));
            return OnFlowStep(flow, FlowOutcome::Inactive);
    }
}

// Until the list of rooms has said so, the store takes no chats from after the user left.
void CSyncSeqEngine::ReturnToRoom(const FlowPtr& flow) {
    StartFlow("uch", flow->origin, [this, flow](SyncSeqResult result) {
        if (!IsFlowCurrent(flow)) return;
        touchedRooms_.erase(flow->room);  // this flow sees to it
        if (result == SyncSeqResult::Ok) return StartRefetch(flow);
        FinishFlow(flow, SyncSeqResult::Failed);
    });
}

void CSyncSeqEngine::MarkInactive(const FlowPtr& flow) {
    const auto mark = [stream = flow->stream](Database& store) {
        return store.SetSyncStreamState(stream, "INACTIVE", ServerNowMs()) == 1;
    };
    Write(flow, mark, [this, flow](bool written) {
        if (!IsFlowCurrent(flow)) return;
        const QString name = StreamLogName(flow->stream);
        DebugLog(written ? QString("[SyncSeq] stream=%1 → INACTIVE (그 방의 멤버가 아니다)").arg(name)
                         : QString("[SyncSeq] INACTIVE 표시 실패 stream=%1").arg(name));
        FinishFlow(flow, written ? SyncSeqResult::Ok : SyncSeqResult::Failed);
    });
}

// ---- Domains that go the ordinary way

void CSyncSeqEngine::CheckIncrementalTrace(const std::string& domain, std::function<void(bool found)> done) {
    const ISyncSeqAdapter* adapter = findAdapter_(domain);
    if (!adapter) return done(false);
    const auto hasTrace = [adapter, domain] {
        Database* store = adapter->Store();
        if (!store) return false;
        // One stream's key isn't the beginning of another's.
        const auto cursors = store->ReadSyncStreamsByPrefix(MakeStreamKey(domain));
        return cursors && std::ranges::any_of(*cursors, [](const SyncStreamRow& cursor) {
                   return cursor.state != "DISABLED";
               });
    };
    PostDbJobWithReply(anchor_.GetTarget(), adapter->DbLane(), hasTrace,
                       [domain, done = std::move(done)](bool found) {
                           if (found) {
                               DebugLog(QString("[SyncSeq] %1 가 옛 방식으로 돌아왔다 — 전체를 다시 받는다"
                                                "(끝까지 받으면 흔적을 내린다)")
                                            .arg(QString::fromStdString(domain)));
                           }
                           done(found);
                       });
}

void CSyncSeqEngine::ClearIncrementalTrace(const std::string& domain) {
    const ISyncSeqAdapter* adapter = findAdapter_(domain);
    if (!adapter || IsNegotiated(domain)) return;
    PostDbJob(adapter->DbLane(), [adapter, domain, generation = Generation()] {
        Database* store = adapter->Store();
        if (!store) return;
        const bool written = RunTxnWithFunction(
            store, generation, [&domain](Database& store) { return DisableCursors(store, {domain}); });
        DebugLog(QString(written
                             ? "[SyncSeq] %1 옛 방식 전체 재수신 완료 — 증분 동기화 흔적을 내렸다(DISABLED)"
                             : "[SyncSeq] %1 흔적을 내리지 못했다 — 다음 옛 방식 로그인에서 전체를 한 번 "
                               "더 받는다")
                     .arg(QString::fromStdString(domain)));
    });
}
