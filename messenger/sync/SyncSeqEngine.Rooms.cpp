// Each room is a stream of its own. A round brings those up to date that need it, a few at a time: the rooms
// that the list of rooms has touched, and, when all are asked for, those that the server says are behind or
// new.

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/DbReply.h"
#include "messenger/sync/SyncSeqEngine.h"

void CSyncSeqEngine::RequestRoomsRound(Origin origin, RoundScope scope, Completion done) {
    if (!IsNegotiated("room")) {
        if (done) done(SyncSeqResult::Failed);
        return;
    }
    std::vector<Completion> callbacks;
    if (done) callbacks.push_back(std::move(done));
    if (!roomsRound_) return StartRoomsRound(origin, scope, std::move(callbacks));

    // The running round takes in what is touched meanwhile.
    if (scope == RoundScope::TouchedRooms && callbacks.empty()) return;
    roomsRerun_ = true;
    if (origin == Origin::Requested) roomsRerunOrigin_ = origin;
    if (scope == RoundScope::EveryRoom) roomsRerunScope_ = scope;
    std::move(callbacks.begin(), callbacks.end(), std::back_inserter(roomsWaiters_));
}

void CSyncSeqEngine::StartRoomsRound(Origin origin, RoundScope scope, std::vector<Completion> callbacks) {
    const auto round = std::make_shared<RoomsRound>(RoomsRound{origin, scope, std::move(callbacks)});
    roomsRound_ = round;
    if (scope == RoundScope::TouchedRooms) {
        DebugLog(QString("[SyncSeq] 방들 맞추기 시작 — 방 목록이 건드린 방 %1개 (세대 %2)")
                     .arg(touchedRooms_.size())
                     .arg(*generation_));
        return PumpRoomsRound(round);
    }
    const ISyncSeqAdapter* adapter = findAdapter_("room");
    using Cursors = std::optional<std::vector<SyncStreamRow>>;
    PostDbJobWithReply(
        anchor_.GetTarget(), adapter->DbLane(),
        [adapter] {
            Database* store = adapter->Store();
            return store ? store->ReadSyncStreamsByPrefix(MakeStreamKey("room")) : Cursors();
        },
        [this, round](const Cursors& cursors) {
            if (round != roomsRound_) return;
            if (cursors) return SendRoomsDiscover(round, *cursors);
            DebugLog("[SyncSeq] 방들 맞추기 실패 — 방 커서 목록을 읽지 못함");
            FinishRoomsRound(round, SyncSeqResult::Failed);
        });
}

void CSyncSeqEngine::SendRoomsDiscover(const RoundPtr& round, const std::vector<SyncStreamRow>& cursors) {
    Json::Value body;
    body["discover"].append("room");
    Json::Value& streams = body["streams"] = Json::Value(Json::arrayValue);
    for (const SyncStreamRow& cursor : cursors) {
        // The server names the room again when the user is back in it.
        if (cursor.state == "INACTIVE") continue;
        const std::string room = StreamRoomCode(cursor.stream);
        if (cursor.state != "LIVE" || failed_.contains(cursor.stream)) round->queue.push_back(room);
        Json::Value& entry = streams.append(DescribeCursor(cursor));
        entry["s"] = room;
        if (!cursor.mrv.empty()) entry["mrv"] = cursor.mrv;
    }
    router_.SendRaw(
        findAdapter_("room")->HeadsCommand(), body,
        [this, round, asked = streams.size()](const Json::Value& reply) {
            if (round == roomsRound_) OnRoomsDiscoverResponse(round, asked, reply);
        },
        [this, round](int code, const QString& text) {
            if (round != roomsRound_) return;
            DebugLog(QString("[SyncSeq] 방들 확인 전송 실패 (err=%1, %2)").arg(code).arg(text));
            FinishRoomsRound(round, SyncSeqResult::Failed);
        });
}

void CSyncSeqEngine::OnRoomsDiscoverResponse(const RoundPtr& round, unsigned asked,
                                             const Json::Value& reply) {
    if (const int errorCode = JsonErrorCode(reply)) {
        DebugLog(QString("[SyncSeq] 방들 확인 실패 errorCode=%1 (물어본 방 %2개)").arg(errorCode).arg(asked));
        return FinishRoomsRound(round, SyncSeqResult::Failed);
    }
    const size_t incomplete = round->queue.size();
    int current = 0;
    for (const Json::Value& stream : JsonGetMember(reply, "streams")) {
        const std::string room = JsonGetString(stream, "s");
        if (JsonGetString(stream, "d") != "room" || room.empty()) continue;
        if (JsonGetString(stream, "status") == "CURRENT") {
            ++current;
        } else {
            round->queue.push_back(room);
        }
    }
    const size_t behind = round->queue.size() - incomplete;
    for (const Json::Value& stream : JsonGetMember(reply, "discovered")) {
        const std::string room = JsonGetString(stream, "s");
        if (!room.empty()) round->queue.push_back(room);
    }
    DebugLog(QString("[SyncSeq] 방들 확인 — 물어본 방 %1 · 맞음 %2 · 뒤처짐 %3 · 새로 알게 된 방 %4 · "
                     "덜 받은 방 %5 · 방 목록이 건드린 방 %6")
                 .arg(asked)
                 .arg(current)
                 .arg(behind)
                 .arg(round->queue.size() - incomplete - behind)
                 .arg(incomplete)
                 .arg(touchedRooms_.size()));
    PumpRoomsRound(round);
}

void CSyncSeqEngine::PumpRoomsRound(const RoundPtr& round) {
    constexpr int kMaxFlows = 4;
    if (IsNegotiated("room")) {
        // A room that is touched after its turn waits for the next round.
        std::erase_if(touchedRooms_, [&round](const std::string& room) {
            if (round->done.contains(room)) return false;
            round->queue.push_back(room);
            return true;
        });
        while (round->inFlight < kMaxFlows && round->next < round->queue.size()) {
            const std::string room = round->queue[round->next++];
            if (!round->done.insert(room).second) continue;
            ++round->inFlight;
            StartFlow(MakeStreamKey("room", room), round->origin, [this, round](SyncSeqResult result) {
                --round->inFlight;
                if (result != SyncSeqResult::Ok) round->ok = false;
                if (round == roomsRound_) PumpRoomsRound(round);
            });
        }
    } else {
        round->ok = false;
    }
    if (round->inFlight > 0) return;
    FinishRoomsRound(round, round->ok ? SyncSeqResult::Ok : SyncSeqResult::Failed);
}

void CSyncSeqEngine::FinishRoomsRound(const RoundPtr& round, SyncSeqResult result) {
    DebugLog(QString("[SyncSeq] 방들 맞추기 끝 — 맞춘 방 %1개 결과=%2")
                 .arg(round->done.size())
                 .arg(result == SyncSeqResult::Ok ? "성공" : "실패"));
    const bool hadFailed = failed_.contains("room");
    // That the touched rooms have come says nothing of the others.
    const bool isAboutAll = round->scope == RoundScope::EveryRoom;
    if (isAboutAll || result != SyncSeqResult::Ok) NoteResult("room", result);
    const bool isRecovered = hadFailed && !failed_.contains("room");
    roomsRound_ = nullptr;
    const bool rerun = std::exchange(roomsRerun_, false);
    const Origin origin = std::exchange(roomsRerunOrigin_, Origin::Scheduled);
    const RoundScope scope = std::exchange(roomsRerunScope_, RoundScope::TouchedRooms);
    std::vector<Completion> waiters = std::exchange(roomsWaiters_, {});
    if (rerun && IsNegotiated("room")) {
        StartRoomsRound(origin, scope, std::move(waiters));
    } else {
        for (const Completion& done : waiters) done(SyncSeqResult::Failed);
    }
    for (const Completion& done : round->callbacks) done(result);
    if (isRecovered && IsNegotiated("room") && onRoomsRecovered_) onRoomsRecovered_();
    if (!touchedRooms_.empty()) RequestRoomsRound(Origin::Scheduled, RoundScope::TouchedRooms);
}
