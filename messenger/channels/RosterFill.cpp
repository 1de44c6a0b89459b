#include "messenger/channels/RosterFill.h"

#include <optional>
#include <set>
#include <utility>

#include "messenger/channels/ChannelRequests.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Clock.h"
#include "platform/WhileAlive.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t kMaxRooms = 200;
constexpr std::chrono::seconds kRetryDelays[] = {30s, 120s};
constexpr int kMaxRetries = std::size(kRetryDelays);

// What the log says of a room's mark.
constexpr char kMarkStays[] = "유지";
constexpr char kMarkGoes[] = "삭제";

struct MarkedRooms {
    int newMarks = -1;
    std::optional<std::vector<std::string>> rooms = {};
};

MarkedRooms ReadMarkedRooms(CChatDB& store, bool markAllGroups, const std::string& ownUserId) {
    const int newMarks = markAllGroups ? store.MarkRosterPendingAllGroups(ownUserId) : 0;
    return {newMarks, store.ListRosterPending()};
}

struct LocalRoster {
    std::optional<MemberRowMap> members = {};
    bool isOwnUserIn = false;
    bool isMarkCleared = false;
};

LocalRoster ReadLocalRoster(CChatDB& store, const std::string& channelCode, const std::string& ownUserId) {
    LocalRoster roster{store.GetMemberRows(channelCode)};
    if (!roster.members) return roster;
    const auto own = roster.members->find(ownUserId);
    roster.isOwnUserIn = own != roster.members->end() && own->second.IsActive();
    if (!roster.isOwnUserIn) roster.isMarkCleared = store.ClearRosterPending(channelCode);
    return roster;
}

// Either the ids of the room's members, or why the answer can't be used.
struct ServerRoster {
    std::set<std::string> userIds = {};
    QString fault = {};
    bool isFinal = false;  // another try would end the same
};

ServerRoster ReadServerRoster(const Json::Value& reply, const std::string& channelCode,
                              const std::string& ownUserId) {
    if (const int code = GetJsonErrorCode(reply)) {
        return {.fault = QString("errorCode=%1").arg(code), .isFinal = IsRoomGone(code)};
    }
    const Json::Value& channel = JsonGetMember(reply, "channel");
    if (!channel.isObject()) return {.fault = "응답에 channel 없음"};
    if (JsonGetString(channel, "channelCode") != channelCode) return {.fault = "channelCode 불일치"};
    const Json::Value& list = JsonGetMember(channel, "channelMemberList");
    const int64_t memberCount = JsonGetInt64(channel, "memberCount", -1);
    if (!list.isArray() || memberCount < 0) return {.fault = "명단/memberCount 없음"};

    ServerRoster roster;
    int64_t listed = 0;
    for (const Json::Value& member : list) {
        const std::string userId = JsonGetString(member, "userId");
        if (userId.empty()) continue;
        ++listed;
        roster.userIds.insert(userId);
    }
    if (!roster.userIds.contains(ownUserId)) return {.fault = "명단에 내가 없음", .isFinal = true};
    // A list that was cut short would take everybody out whom it lacks.
    if (listed != memberCount || listed != std::ssize(roster.userIds)) return {.fault = "멤버 수 불일치"};
    return roster;
}

struct AppliedRoster {
    CChatDB::RosterResult result = {};
    Json::Value room = {};  // in an array, with its new members; null when they are as before

    bool HasChanges() const { return result.added > 0 || result.removed > 0; }
};

}  // namespace

struct RosterFill::Run {
    std::vector<std::string> queue;
    size_t next = 0;
    int applied = 0;
    int skipped = 0;
    int kept = 0;  // of those skipped: their mark stays for another try
    bool cacheChanged = false;
    int64_t startTick = TickMs();
    MemberRowMap localRoster;  // of the room in hand, before the server was asked
};

void RosterFill::Start(CRequestRouter& router, Scope scope) {
    End();
    router_ = &router;
    retries_ = 0;
    BeginRun(scope);
}

void RosterFill::End() {
    run_ = nullptr;
    retryTimer_.Stop();
}

void RosterFill::BeginRun(Scope scope) {
    const std::string ownUserId = router_->GetUserId().toStdString();
    if (ownUserId.empty()) return;
    if (retries_ > 0) {
        DebugLog(QString("[RosterFill] 재시도 %1/%2 시작").arg(retries_).arg(kMaxRetries));
    }
    run_ = std::make_shared<Run>();
    const bool allGroups = scope == Scope::AllGroups;
    AskStore<CChatDB>(
        anchor_.GetTarget(),
        [allGroups, ownUserId](CChatDB& store) { return ReadMarkedRooms(store, allGroups, ownUserId); },
        [this, allGroups, run = run_](const MarkedRooms& marked) {
            if (run != run_) return;
            if (allGroups) {
                DebugLog(QString("[RosterFill] 수동 복구 — 그룹방 전체 표식 (새로 남긴 방=%1, -1=실패)")
                             .arg(marked.newMarks));
            }
            if (!marked.rooms) return DebugLog("[RosterFill] 시작 실패 — 표식 목록을 읽지 못함");
            if (marked.rooms->empty()) return;
            run->queue = *marked.rooms;
            if (run->queue.size() > kMaxRooms) run->queue.resize(kMaxRooms);
            DebugLog(QString("[RosterFill] 시작 — 표식 %1개, 이번에 처리 %2개")
                         .arg(marked.rooms->size())
                         .arg(run->queue.size()));
            TakeNextRoom(run);
        });
}

void RosterFill::TakeNextRoom(const RunPtr& run) {
    if (run != run_ || run->next == run->queue.size()) return Finish(*run);
    const std::string channelCode = run->queue[run->next++];
    AskStore<CChatDB>(
        anchor_.GetTarget(),
        [channelCode, ownUserId = router_->GetUserId().toStdString()](CChatDB& store) {
            return ReadLocalRoster(store, channelCode, ownUserId);
        },
        [this, run, channelCode](const LocalRoster& local) {
            if (run != run_) return Finish(*run);
            if (!local.members) return Skip(run, channelCode, "로컬 명단을 읽지 못함", kMarkStays);
            if (!local.isOwnUserIn) {
                return Skip(run, channelCode, "내 행이 없거나 나간 방",
                            QString("%1=%2").arg(kMarkGoes).arg(local.isMarkCleared));
            }
            run->localRoster = *local.members;
            FetchMembers(run, channelCode);
        });
}

void RosterFill::FetchMembers(const RunPtr& run, const std::string& channelCode) {
    router_->SendRaw(KelCommand::GetChannelInfo,
                     BuildGetChannelInfoRequest(router_->GetUserId(), QString::fromStdString(channelCode)),
                     WhileAlive(anchor_.GetTarget(),
                                [this, run, channelCode](const Json::Value& reply) {
                                    if (run != run_) return Finish(*run);
                                    OnMembers(run, channelCode, reply);
                                }),
                     WhileAlive(anchor_.GetTarget(), [this, run, channelCode](int code, const QString&) {
                         if (run != run_) return Finish(*run);
                         Skip(run, channelCode, QString("조회 실패 err=%1").arg(code), kMarkStays);
                     }));
}

void RosterFill::OnMembers(const RunPtr& run, const std::string& channelCode, const Json::Value& reply) {
    const std::string ownUserId = router_->GetUserId().toStdString();
    const ServerRoster server = ReadServerRoster(reply, channelCode, ownUserId);
    if (server.isFinal) {
        PostStoreJob<CChatDB>([channelCode](CChatDB& store) { store.ClearRosterPending(channelCode); });
    }
    if (!server.fault.isEmpty()) {
        return Skip(run, channelCode, server.fault, server.isFinal ? kMarkGoes : kMarkStays);
    }
    AskStore<CChatDB>(
        anchor_.GetTarget(),
        [channelCode, ownUserId, server, local = run->localRoster, now = ServerNowMs()](CChatDB& store) {
            AppliedRoster applied{store.ApplyRoster(channelCode, ownUserId, local, server.userIds, now)};
            if (applied.HasChanges()) applied.room = ReadRooms(store, {channelCode});
            return applied;
        },
        [this, run, channelCode, listed = server.userIds.size(),
         revision = channelCache_.GetRevision()](const AppliedRoster& applied) {
            const CChatDB::RosterResult& result = applied.result;
            if (result.outcome != CChatDB::RosterApply::Applied) {
                const bool hasChanged = result.outcome == CChatDB::RosterApply::OwnRowChanged;
                return Skip(run, channelCode, hasChanged ? "조회 중 내 행이 바뀜" : "쓰기 실패", kMarkStays);
            }
            ++run->applied;
            if (applied.HasChanges()) {
                channelCache_.LoadFromArray(applied.room, revision);
                run->cacheChanged = true;
            }
            DebugLog(QString("[RosterFill] ch=%1 적용 — 추가 %2, 나감 %3, 서버 명단 %4명")
                         .arg(QString::fromStdString(channelCode))
                         .arg(result.added)
                         .arg(result.removed)
                         .arg(listed));
            TakeNextRoom(run);
        });
}

void RosterFill::Skip(const RunPtr& run, const std::string& channelCode, const QString& reason,
                      const QString& mark) {
    ++run->skipped;
    if (mark == kMarkStays) ++run->kept;
    DebugLog("[RosterFill] ch=" + QString::fromStdString(channelCode) + " 건너뜀 — " + reason + " (표식 " +
             mark + ")");
    TakeNextRoom(run);
}

void RosterFill::Finish(const Run& run) {
    const bool isCurrent = &run == run_.get();
    DebugLog(QString("[RosterFill] 끝 — 적용 %1, 건너뜀 %2, 남은 큐 %3, 소요 %4ms%5")
                 .arg(run.applied)
                 .arg(run.skipped)
                 .arg(run.queue.size() - run.next)
                 .arg(TickMs() - run.startTick)
                 .arg(isCurrent ? "" : ", 중단=세션 변경"));
    if (!isCurrent) return;

    if (run.kept > 0 && retries_ < kMaxRetries) {
        const std::chrono::seconds delay = kRetryDelays[retries_++];
        retryTimer_.StartOnce(delay);
        DebugLog(QString("[RosterFill] 재시도 예약 %1/%2 — %3초 뒤 (표식 남은 방 %4)")
                     .arg(retries_)
                     .arg(kMaxRetries)
                     .arg(delay.count())
                     .arg(run.kept));
    }
    if (run.cacheChanged) {
        onMembersChanged_();
    }
}
