// A run: asks for the server's time, then deletes what is older than the policy allows, room by room, then
// notes, then notifications. Between two batches others have their turn on the store, and a policy that keeps
// more takes effect.

#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/chat/RunJob.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/KelRequests.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Clock.h"

namespace {

constexpr int kBatch = 200;  // 1000 would hold up a pushed chat for 80 ms, and aren't faster

// No cutoff follows from this machine's clock, but a server's that is far ahead would take everything.
bool IsCredible(int64_t serverTime) {
    constexpr int64_t kDay = 86'400'000;
    return serverTime > 0 && serverTime < UnixMs() + kDay;
}

// How much a batch has deleted. -1 when it has failed, or its store doesn't open.
struct Purged {
    int count = -1;
};

Purged PurgeChatBatch(CChatDB& store, RunJob& run) {
    const RunJob::Part& limits = run.parts[kRetainedChats];
    std::vector<std::string> thumbnails;
    const int count = store.PurgeRoomChatsBefore(limits.liveCutoff, limits.liveScope, run.policy.userId,
                                                 kBatch, run.rooms[run.nextRoom], thumbnails);
    DeleteCachedThumbnails(thumbnails);
    return {count};
}

Purged PurgeNoteBatch(CMessageDB& store, RunJob& run) {
    const RunJob::Part& limits = run.parts[kRetainedNotes];
    std::vector<std::string> contents;
    const int count = store.PurgeMessagesBefore(limits.liveCutoff, limits.liveScope, kBatch, run.received,
                                                run.sent, contents);
    DeleteThumbnailsOfContents(contents);
    return {count};
}

Purged PurgeNotiBatch(CNotiDB& store, RunJob& run) {
    const RunJob::Part& limits = run.parts[kRetainedNotis];
    return {store.PurgeNotisBefore(limits.liveCutoff, limits.liveScope, kBatch, run.notis)};
}

// Those that have lost chats, as they are now: others may have come since their last batch.
Json::Value ReadPurgedRooms(CChatDB& store, const RunJob& run) {
    store.CheckpointIfRequested();
    std::set<std::string> codes;
    for (const RetentionRoomState& room : run.rooms) {
        if (room.stats.count > 0) codes.insert(room.channelCode);
    }
    Json::Value rooms = ReadRooms(store, codes);
    for (Json::Value& room : rooms) {
        room["unreadCount"] = store.CountUnread(JsonGetString(room, "channelCode"), run.policy.userId);
    }
    return rooms;
}

}  // namespace

void CLocalRetentionHandler::RequestServerTime(RetentionDomains domains, const QStringList& reasons) {
    run_ = std::make_shared<RunJob>(domains, reasons, policy_);
    router_->Send<CTimeResponse>(
        KelCommand::timeRequest, BuildTimeRequestJson(),
        InSession([this](const CTimeResponse& reply) { OnServerTime(reply); }),
        InSession([this](int code, const QString& text) {
            DebugLog(
                QString("[Retention] 서버 시각 못 받음(err=%1 %2) — 이번 회차 건너뜀").arg(code).arg(text));
            ContinueRun();
        }));
}

void CLocalRetentionHandler::OnServerTime(const CTimeResponse& reply) {
    if (!IsCredible(reply.nowTime)) {
        DebugLog("[Retention] 서버 시각 응답 무효 — 이번 회차 건너뜀");
        return ContinueRun();
    }
    run_->SetServerTime(reply.nowTime);
    if (run_->Narrow(policy_)) {
        DebugLog("[Retention] 서버 시각을 기다리는 동안 값이 바뀌어 이번 회차를 좁힘 — " +
                 DescribeRetentionPolicy(policy_));
    }
    ListRooms();
}

void CLocalRetentionHandler::NarrowRunningJob() {
    if (!run_ || !run_->serverTime || !run_->Narrow(policy_)) return;
    DebugLog("[Retention] 정리 도중 값이 바뀌어 남은 묶음을 좁힘 — " + DescribeRetentionPolicy(policy_));
}

void CLocalRetentionHandler::ListRooms() {
    if (!run_->parts[kRetainedChats].MayDelete()) return PurgeNotes();
    AskStore<CChatDB>(
        GetSession(),
        [run = run_](CChatDB& store) {
            return store.GetRoomsWithChatsBefore(run->parts[kRetainedChats].liveCutoff);
        },
        [this](const std::optional<std::vector<std::string>>& rooms) {
            run_->parts[kRetainedChats].hasFailed = !rooms;
            if (!rooms) return PurgeNotes();
            for (const std::string& channelCode : *rooms) run_->rooms.push_back({.channelCode = channelCode});
            PurgeChats();
        });
}

void CLocalRetentionHandler::PurgeChats() {
    if (!run_->HasRoomToPurge()) return RefreshRooms();
    AskStore<CChatDB>(
        GetSession(), [run = run_](CChatDB& store) { return PurgeChatBatch(store, *run); },
        [this](Purged purged) {
            const bool hasFailed = purged.count < 0;
            if (hasFailed) run_->parts[kRetainedChats].hasFailed = true;
            if (hasFailed || run_->rooms[run_->nextRoom].lastBatchDone) ++run_->nextRoom;
            PurgeChats();
        });
}

void CLocalRetentionHandler::RefreshRooms() {
    AskStore<CChatDB>(
        GetSession(), [run = run_](CChatDB& store) { return ReadPurgedRooms(store, *run); },
        [this, revision = channelCache_.GetRevision()](const Json::Value& rooms) {
            Json::Value known = Json::arrayValue;
            for (const Json::Value& room : rooms) {
                const QString channelCode = JsonGetCString(room, "channelCode");
                const Json::Value* cached = channelCache_.Find(channelCode);
                if (!cached) continue;  // the user has left it
                Json::Value& shown = known.append(room);
                // A chat has come since: its last chat stays by itself, and so must its badge.
                if (channelCache_.HasChangedSince(revision, channelCode, "lastChatDate")) {
                    shown["unreadCount"] = JsonGetMember(*cached, "unreadCount");
                }
            }
            channelCache_.LoadFromArray(std::move(known), revision);
            PurgeNotes();
        });
}

void CLocalRetentionHandler::PurgeNotes() {
    if (!run_->parts[kRetainedNotes].MayDelete()) return PurgeNotis();
    AskStore<CMessageDB>(
        GetSession(), [run = run_](CMessageDB& store) { return PurgeNoteBatch(store, *run); },
        [this](Purged purged) {
            run_->parts[kRetainedNotes].hasFailed = purged.count < 0;
            purged.count < kBatch ? PurgeNotis() : PurgeNotes();
        });
}

void CLocalRetentionHandler::PurgeNotis() {
    if (!run_->parts[kRetainedNotis].MayDelete()) return FinishRun();
    AskStore<CNotiDB>(
        GetSession(), [run = run_](CNotiDB& store) { return PurgeNotiBatch(store, *run); },
        [this](Purged purged) {
            run_->parts[kRetainedNotis].hasFailed = purged.count < 0;
            purged.count < kBatch ? FinishRun() : PurgeNotis();
        });
}

void CLocalRetentionHandler::FinishRun() {
    DebugLog(DescribeRetentionRun(*run_));
    Json::Value purged = Json::objectValue;
    Json::Value cutoffs;
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        const char* name = kRetentionNames[domain].member;
        const int64_t count = run_->CountDeleted(domain);
        if (count > 0) purged[name] = Json::Int64(count);
        if (run_->domains[domain]) cutoffs[name] = Json::Int64(run_->parts[domain].cutoff);
    }
    if (!purged.empty()) {
        purged["cutoff"] = cutoffs;
        bridge_->EmitKelPush("localRetentionPurged", purged);
        WriteRetentionLog(run_->serverTime, GetRetentionAccountTag(), SummarizeRetentionRun(*run_));
    }
    ContinueRun();
}

void CLocalRetentionHandler::ContinueRun() {
    run_ = nullptr;
    const QStringList reasons = std::exchange(pendingReasons_, {});
    const RetentionDomains domains = SelectDomains(std::exchange(pendingDomains_, {}));
    if (domains.any()) RequestServerTime(domains, reasons);
}
