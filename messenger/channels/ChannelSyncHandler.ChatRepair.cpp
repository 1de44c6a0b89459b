// The chat repair: a chat run from the very beginning. What it receives is stored over what is there, and
// nothing is deleted. Each account gets one by itself, some minutes after its first chat run; the page can
// ask for one at any time, with the room list before it.

#include <QRandomGenerator>
#include <utility>

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/sync/RepairSyncRegistry.h"
#include "messenger/sync/Replay.h"
#include "platform/Clock.h"

using namespace std::chrono_literals;

namespace {

constexpr char kStream[] = "chat";

// "1" in the account's configuration: its one repair has been done, or is claimed.
constexpr char kRepairMark[] = "morvanetalk.repair.chat.once";

bool IsRepairClaimed() {
    return !DBMgr::GetInstance().GetConfig(kRepairMark).isEmpty();
}

}  // namespace

void CChannelSyncHandler::RunChatRepairCheck(bool ok, RepairPlan plan) {
    if (const auto repair = std::exchange(chatRepair_, {})) {
        GetRepairSyncRegistry().End(kStream);
        DebugLog(
            QString("[ChatRepair] %1 — 페이지 %2, 최종 offset=%3, 소요 %4ms")
                .arg(ok ? "완료" : "중단(실패 종결 — 커서는 받은 자리까지, 다음 로그인 delta 가 이어받음)")
                .arg(repair->pages)
                .arg(DBMgr::GetInstance().GetSyncVersion(SyncVersionKind::Chat))
                .arg(TickMs() - repair->startTick));
        if (repair->done) repair->done(ok && !repair->channelPartFailed);
    } else if (plan == RepairPlan::Schedule) {
        ScheduleChatRepair();
    } else if (!IsRepairClaimed()) {
        DebugLog("[ChatRepair] 증분 동기화로 받음 — 1회 복구 예약 안 함(표식 남기지 않음)");
    }
}

void CChannelSyncHandler::ScheduleChatRepair() {
    if (chatRepairTimer_.IsActive() || GetOwnUserId().isEmpty() || IsRepairClaimed()) return;
    // Not all users at the same time, when a server has just come back.
    const std::chrono::milliseconds delay = 180s + QRandomGenerator::global()->bounded(120'001) * 1ms;
    chatRepairTimer_.StartOnce(delay);
    DebugLog(QString("[ChatRepair] 1회 복구 예약 — %1초 뒤 시작 (평소 동기화 완료 기준)").arg(delay / 1s));
}

void CChannelSyncHandler::RunAutoChatRepair() {
    if (GetOwnUserId().isEmpty()) return DebugLog("[ChatRepair] skip — 로그아웃 상태");
    if (IsRepairClaimed()) return DebugLog("[ChatRepair] skip — 표식 있음(이미 1회 수행)");
    if (channelCache_.IsChatSyncing() || repetition_.IsWaiting()) {
        DebugLog("[ChatRepair] 대화 동기화 진행 중 — 60초 뒤 재시도");
        return chatRepairTimer_.StartOnce(60s);
    }
    // Before it begins: a repair that ends the program must not begin again at each start.
    if (!ClaimChatRepair()) {
        return DebugLog("[ChatRepair] 표식 저장 실패 — 복구 중단(반복 방지 불가)");
    }
    StartChatRepair("auto", RepairScope::Chats, {});
}

bool CChannelSyncHandler::StartChatRepair(const char* label, RepairScope scope, Done done) {
    // A run from before would move the cursor on again, and its end would count as the repair's.
    Supersede(chatRun_);
    repetition_.Reset();
    GetRepairSyncRegistry().Begin(kStream);
    if (!DBMgr::GetInstance().ResetSyncVersion(SyncVersionKind::Chat)) {
        GetRepairSyncRegistry().End(kStream);
        DebugLog(QString("[ChatRepair] 커서 리셋 실패 — 중단 (%1)").arg(label));
        return false;
    }
    PostStoreJob<CChatDB>([](CChatDB& store) { BeginReplay(store); });
    chatRepair_ = ChatRepair{.startTick = TickMs(), .done = std::move(done)};
    DebugLog(
        QString(
            "[ChatRepair] 시작(%1) — chat 커서 0 리셋(세대 %2), 전 페이지 재수신 (저장은 UPSERT, 삭제 없음)")
            .arg(label)
            .arg(GetRepairSyncRegistry().GetGeneration(kStream)));
    if (scope == RepairScope::Chats) {
        StartChatSync();
    } else {
        DebugLog("[ChatRepair] channel 커서 0 리셋 — 대화방 목록·명단 스냅샷 재수신 (로컬 방 삭제 없음)");
        BeginChannelRun(Receive::AllAnew);  // its end starts the chat run
    }
    return true;
}

void CChannelSyncHandler::OnManualChatRepair(Done done) {
    const auto refuse = [&](const char* reason) {
        DebugLog(QString("[ChatRepair] 수동 repair ") + reason);
        done(false);
    };
    if (GetOwnUserId().isEmpty()) return refuse("불가 — 연결/로그인 없음");
    if (chatRepair_) return refuse("이미 진행 중 — 중복 요청 거절");
    if (channelCache_.IsChatSyncing()) return refuse("거절 — 대화 동기화 진행 중(잠시 뒤 다시)");
    if (!channelSyncDone_) return refuse("거절 — 대화방 동기화 진행 중(잠시 뒤 다시)");
    if (!StartChatRepair("manual", RepairScope::ChatsAndChannels, done)) return done(false);
    ClaimChatRepair();
}

void CChannelSyncHandler::StartLegacyFullResync(Done done) {
    syncsTheOrdinaryWay_ = true;
    if (GetOwnUserId().isEmpty()) {
        DebugLog("[SyncSeq] 옛 방식 전체 재수신 불가 — 연결/로그인 없음");
        return done(false);
    }
    if (!chatRepair_ && StartChatRepair("syncseq", RepairScope::ChatsAndChannels, done)) {
        ClaimChatRepair();
        return;
    }
    DebugLog("[SyncSeq] 옛 방식 전체 재수신을 시작하지 못함 — 평소 동기화로 대신한다");
    StartChannelSync();
    done(false);
}

bool CChannelSyncHandler::ClaimChatRepair() {
    chatRepairTimer_.Stop();
    return DBMgr::GetInstance().SetUserConfig(kRepairMark, "1");
}
