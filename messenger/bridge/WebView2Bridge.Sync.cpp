// After a sign-in the local stores catch up with the server, one part after the other. Each part tells the
// main page when it is ready.

#include <malloc.h>

#include <algorithm>
#include <utility>

#include "messenger/bridge/ServerSession.h"
#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/ConfigHandler.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/page/Answers.h"
#include "messenger/page/Preferences.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Clock.h"

namespace {

constexpr std::chrono::seconds kSettlingTime(3);
constexpr std::chrono::seconds kPatienceWithPeople(10);

bool IsRoomDomain(const std::string& domain) {
    return domain == "uch" || domain == "room";
}

bool IsNoteDomain(const std::string& domain) {
    return domain == "msg" || domain == "sentread";
}

// What a page wants to receive once more, each with the outcome false.
Json::Value SelectRepairs(const Json::Value& request) {
    const Json::Value& domains = JsonGetMember(request, "domains");
    Json::Value repairs = Json::objectValue;
    if (!domains.isArray()) {
        repairs["noti"] = repairs["message"] = false;
        return repairs;
    }
    for (const char* domain : {"noti", "message", "chat"}) {
        if (std::find(domains.begin(), domains.end(), domain) != domains.end()) repairs[domain] = false;
    }
    return repairs;
}

}  // namespace

struct CWebView2Bridge::RepairSyncProgress {
    explicit RepairSyncProgress(const Json::Value& selected)
        : domains(selected), running(static_cast<int>(selected.size())) {}

    Json::Value domains;  // each with its outcome
    int running;
    const int64_t startTick = TickMs();
};

void CWebView2Bridge::StartAutoSync() {
    orgSync_->SetLoginStartTick(login_->GetLoginStartTick());
    readyEvents_.clear();
    if (std::exchange(resubscribePending_, false)) {
        const auto [users, batches] = CSubscribeMgr::GetInstance().ResendAll();
        DebugLog(QString("[Reconnect] 구독 재전송 %1명 (%2배치)").arg(users).arg(batches));
    }
    PostEventToMain("syncStart");
    ApplyZoomFactor(GetZoomFactor());
    config_->AutoSyncConfig();
    contentSyncTimer_.StartOnce(kPatienceWithPeople);
    orgSync_->StartInitialSync();
}

void CWebView2Bridge::SignalReadyOnce(const QString& eventName) {
    if (!readyEvents_.contains(eventName)) EmitReadyEvent(eventName);
}

void CWebView2Bridge::EmitReadyEvent(const QString& eventName) {
    const bool isNews = readyEvents_.insert(eventName).second;
    PostEventToMain(eventName);
    if (isNews && eventName == "channelReady") projects_->SyncAll();
    retention_->OnDomainReady(eventName);
    memoryTimer_.StartOnce(kSettlingTime);
    const bool hasPeople = readyEvents_.contains("orgReady") && readyEvents_.contains("buddyReady");
    if (hasPeople) presence_->Start();
    if (hasPeople && contentSyncTimer_.IsActive()) {
        contentSyncTimer_.Stop();
        StartContentSync();
    }
    EmitSyncComplete();
}

void CWebView2Bridge::WireSyncEngine() {
    for (const char* domain : {"uch", "room"}) {
        syncEngine_->SetLegacyRefetch(domain, [this](std::function<void(bool ok)> done) {
            channelSync_->StartLegacyFullResync(std::move(done));
        });
    }
    syncEngine_->SetLegacyRefetch(
        "msg", [this](std::function<void(bool ok)> done) { notes_->RepairSync(std::move(done)); });
    // The notes bring it along.
    syncEngine_->SetLegacyRefetch("sentread", [](const std::function<void(bool ok)>& done) { done(true); });
    syncEngine_->SetLegacyRefetch(
        "noti", [this](std::function<void(bool ok)> done) { notifications_->RepairSync(std::move(done)); });
    syncEngine_->SetOnDomainChanged([this](const std::string& domain) {
        if (IsRoomDomain(domain)) channelSync_->OnSeqStreamReady(domain);
        if (IsNoteDomain(domain)) EmitReadyEvent("messageReady");
        if (domain == "noti") EmitReadyEvent("notiReady");
    });
    syncEngine_->SetOnRoomsRecovered([this] { channelSync_->OnSeqRoomsCaughtUp(true); });
    syncEngine_->SetOnApplied([this](const std::string& domain, const SyncSeqAfter& after) {
        if (IsRoomDomain(domain)) channelSync_->ApplySeqRoomRows(after);
        if (domain == "msg") notes_->OnSyncSeqApplied(after);
    });
}

// The pages of a synchronisation leave tens of megabytes of freed memory behind, which the allocator and
// SQLite would keep for us all day.
void CWebView2Bridge::ReturnFreedMemory() {
    PostDbJob(DBQueue::Lane::General, [] {
        DBMgr::GetInstance().SettleStores();
        malloc_trim(0);
    });
}

void CWebView2Bridge::StartContentSync() {
    StartRoomSync();
    StartNoteSync();
    StartNotiSync();
}

void CWebView2Bridge::StartRoomSync() {
    if (syncEngine_->IsNegotiated("uch") && syncEngine_->IsNegotiated("room")) {
        ReconcileRooms();
    } else {
        SyncRoomsTheOrdinaryWay();
    }
}

// By the numbers of changes: the list, then what is in the rooms. A lost connection ends it at any step.
void CWebView2Bridge::ReconcileRooms() {
    const auto isCurrent = [this, generation = syncEngine_->Generation()](const char* domain) {
        return generation.IsCurrent() && syncEngine_->IsNegotiated(domain);
    };
    const auto onRooms = [=, this](SyncSeqResult result) {
        if (isCurrent("room")) channelSync_->OnSeqRoomsCaughtUp(result == SyncSeqResult::Ok);
    };
    const auto reconcileRooms = [=, this] {
        if (isCurrent("room")) syncEngine_->ReconcileRooms(onRooms);
    };
    channelSync_->CancelChatRepairForSeqSync();
    syncEngine_->Reconcile("uch", [=, this](SyncSeqResult result) {
        if (isCurrent("uch"))
            channelSync_->OnSeqRoomListCaughtUp(result == SyncSeqResult::Ok, reconcileRooms);
    });
}

// Everything once more when the rooms were last kept by the numbers of changes: the cursors of this way stood
// still meanwhile.
void CWebView2Bridge::SyncRoomsTheOrdinaryWay() {
    const SyncGeneration generation = syncEngine_->Generation();
    const auto onAllReceived = [this](bool ok) {
        if (!ok) return;
        syncEngine_->ClearIncrementalTrace("room");
        syncEngine_->ClearIncrementalTrace("uch");
    };
    syncEngine_->CheckIncrementalTrace("room", [=, this](bool hasRoomTrace) {
        if (!generation.IsCurrent()) return;
        syncEngine_->CheckIncrementalTrace("uch", [=, this](bool hasListTrace) {
            if (!generation.IsCurrent()) return;
            if (hasRoomTrace || hasListTrace) {
                channelSync_->StartLegacyFullResync(onAllReceived);
            } else {
                channelSync_->StartChannelSync();
            }
        });
    });
}

void CWebView2Bridge::StartNoteSync() {
    if (syncEngine_->IsNegotiated("msg")) {
        ReconcileNotes();
    } else {
        SyncNotesTheOrdinaryWay();
    }
}

// The notes, then who has read those that the user sent.
void CWebView2Bridge::ReconcileNotes() {
    const auto onReads = [this](SyncSeqResult result) {
        if (result != SyncSeqResult::Dropped) OnNotesReconciled();
    };
    syncEngine_->Reconcile("msg", [=, this](SyncSeqResult result) {
        if (result == SyncSeqResult::Ok && syncEngine_->IsNegotiated("sentread")) {
            syncEngine_->Reconcile("sentread", onReads);
        } else {
            onReads(result);
        }
    });
}

void CWebView2Bridge::OnNotesReconciled() {
    notes_->OnMessageReady();
    EmitReadyEvent("messageReady");
}

// As for the rooms: everything once more when the notes were last kept by the numbers of changes.
void CWebView2Bridge::SyncNotesTheOrdinaryWay() {
    const SyncGeneration generation = syncEngine_->Generation();
    const auto onAllReceived = [this](bool ok) {
        if (!ok) return;
        syncEngine_->ClearIncrementalTrace("msg");
        syncEngine_->ClearIncrementalTrace("sentread");
    };
    syncEngine_->CheckIncrementalTrace("msg", [=, this](bool hasNoteTrace) {
        if (!generation.IsCurrent()) return;
        syncEngine_->CheckIncrementalTrace("sentread", [=, this](bool hasReadTrace) {
            if (!generation.IsCurrent()) return;
            if (hasNoteTrace || hasReadTrace) {
                notes_->RepairSync(onAllReceived);
            } else {
                notes_->StartMessageSync();
            }
        });
    });
}

// Either way, as for the notes.
void CWebView2Bridge::StartNotiSync() {
    if (syncEngine_->IsNegotiated("noti")) {
        return syncEngine_->Reconcile("noti", [this](SyncSeqResult result) {
            if (result != SyncSeqResult::Dropped) EmitReadyEvent("notiReady");
        });
    }
    const auto onAllReceived = [this](bool ok) {
        if (ok) syncEngine_->ClearIncrementalTrace("noti");
    };
    syncEngine_->CheckIncrementalTrace(
        "noti", [=, this, generation = syncEngine_->Generation()](bool hasTrace) {
            if (!generation.IsCurrent()) return;
            hasTrace ? notifications_->RepairSync(onAllReceived) : notifications_->StartNotiSync();
        });
}

void CWebView2Bridge::EmitSyncComplete() {
    static const QStringList parts = {"buddyReady", "channelReady", "messageReady", "notiReady"};
    const bool isComplete = std::all_of(parts.begin(), parts.end(),
                                        [&](const QString& part) { return readyEvents_.contains(part); });
    if (isComplete && readyEvents_.insert("syncComplete").second) PostEventToMain("syncComplete");
}

void CWebView2Bridge::getSyncStatus(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    answer["completed"] = Json::arrayValue;
    for (const QString& name : readyEvents_) {
        PostEventToMain(name);
        answer["completed"].append(name.toStdString());
    }
    Resolve(context, answer);
}

void CWebView2Bridge::fullSync(const JsRequestContext& context, const Json::Value&) {
    if (!session_.GetKelClient().IsSignedIn()) return Reject(context, ErrorAnswer(-1, "not connected"));
    StartAutoSync();
    Resolve(context, SuccessAnswer());
}

void CWebView2Bridge::repairSync(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value repairs = SelectRepairs(request);
    if (repairs.empty()) {
        return Reject(context, ErrorAnswer(-2, "no repairable domains (noti|message|chat)"));
    }
    if (!session_.GetKelClient().IsSignedIn()) return Reject(context, ErrorAnswer(-1, "not connected"));
    DebugLog(QString("[RepairSync] 요청 수신 (noti=%1, message=%2, chat=%3, cb=%4)")
                 .arg(repairs.isMember("noti"))
                 .arg(repairs.isMember("message"))
                 .arg(repairs.isMember("chat"))
                 .arg(context.callbackId));

    const auto repair = std::make_shared<RepairSyncProgress>(repairs);
    const auto onDomainDone = [=, this](const char* domain) {
        return [=, this](bool ok) {
            repair->domains[domain] = ok;
            if (--repair->running == 0) AnswerRepairSync(context, *repair);
        };
    };
    if (repairs.isMember("noti")) notifications_->RepairSync(onDomainDone("noti"));
    if (repairs.isMember("message")) notes_->RepairSync(onDomainDone("message"));
    if (repairs.isMember("chat")) channelSync_->OnManualChatRepair(onDomainDone("chat"));
}

void CWebView2Bridge::AnswerRepairSync(const JsRequestContext& context, const RepairSyncProgress& repair) {
    const bool isComplete =
        std::find(repair.domains.begin(), repair.domains.end(), false) == repair.domains.end();
    Json::Value answer = ErrorAnswer(isComplete ? 0 : -1);
    answer["domains"] = repair.domains;
    DebugLog(QString("[RepairSync] 완료 — errorCode=%1, 소요 %2ms")
                 .arg(answer["errorCode"].asInt())
                 .arg(TickMs() - repair.startTick));
    Resolve(context, answer);
}
