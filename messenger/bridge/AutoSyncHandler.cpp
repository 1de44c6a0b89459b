#include "messenger/bridge/AutoSyncHandler.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "messenger/bridge/PopupHandler.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/ConfigHandler.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/net/KelClient.h"
#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "platform/Clock.h"

namespace {

constexpr std::chrono::seconds kSettlingTime(3);
constexpr std::chrono::seconds kPatienceWithPeople(10);
constexpr std::chrono::seconds kPatienceWithServer(1);
constexpr std::chrono::seconds kPatienceWithSlowServer(30);
constexpr std::chrono::seconds kPatienceWithOnePart(5);

bool IsRoomDomain(const std::string& domain) {
    return domain == "uch" || domain == "room";
}

bool IsNoteDomain(const std::string& domain) {
    return domain == "msg" || domain == "sentread";
}

// Whoever waits for one part of the data keeps this: while the server doesn't send it, the others show.
std::shared_ptr<Timer> WhenItTakesLong(std::function<void()> call) {
    const auto patience = std::make_shared<Timer>(std::move(call));
    patience->StartOnce(kPatienceWithOnePart);
    return patience;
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

struct CAutoSyncHandler::RepairProgress {
    explicit RepairProgress(const Json::Value& selected)
        : domains(selected), running(static_cast<int>(selected.size())) {}

    Json::Value domains;  // each with its outcome
    int running;
    const int64_t startTick = TickMs();
};

CAutoSyncHandler::CAutoSyncHandler(const Parts& parts) : parts_(parts) {
    ListenToParts();
    ListenToSyncEngine();
}

void CAutoSyncHandler::ListenToParts() {
    const auto onReady = [this](const QString& eventName) { OnPartReady(eventName); };
    parts_.orgSync.SetReadyCallback(onReady);
    parts_.config.SetReadyCallback(onReady);
    parts_.channelSync.SetReadyCallback([this](const QString& eventName) {
        // Notes of a moved-aside store may be there before the server's: they aren't complete then.
        const bool isOfRooms = eventName == "channelReady" || eventName == "chatReady";
        if (!isOfRooms && !readyEvents_.contains(eventName)) return;
        // At the first sign-in the buddy list comes before the rooms that it names.
        if (eventName == "channelReady") COrgSyncHandler::ApplyFavouriteChannels();
        OnPartReady(eventName);
    });
    parts_.notes.SetReadyCallback([this] { OnPartReady("messageReady"); });
    parts_.notifications.SetReadyCallback([this] { OnPartReady("notiReady"); });
    parts_.projects.SetReadyCallback([this](const QString& eventName) {
        if (eventName == "issueReady") parts_.popups.RefreshIssueWindowTitles();
        OnPartReady(eventName);
    });
}

void CAutoSyncHandler::ListenToSyncEngine() {
    CSyncSeqEngine& engine = parts_.syncEngine;
    for (const char* domain : {"uch", "room"}) {
        engine.SetLegacyRefetch(
            domain, [this](Done done) { parts_.channelSync.StartLegacyFullResync(std::move(done)); });
    }
    engine.SetLegacyRefetch("msg", [this](Done done) { parts_.notes.RepairSync(std::move(done)); });
    engine.SetLegacyRefetch("sentread", [](const Done& done) { done(true); });  // the notes bring it along
    engine.SetLegacyRefetch("noti", [this](Done done) { parts_.notifications.RepairSync(std::move(done)); });
    engine.SetOnDomainChanged([this](const std::string& domain) {
        if (IsRoomDomain(domain)) parts_.channelSync.OnSeqStreamReady(domain);
        if (IsNoteDomain(domain)) OnPartReady("messageReady");
        if (domain == "noti") OnPartReady("notiReady");
    });
    engine.SetOnRoomsRecovered([this] { parts_.channelSync.OnSeqRoomsCaughtUp(true); });
    engine.SetOnApplied([this](const std::string& domain, const SyncSeqAfter& after) {
        if (IsRoomDomain(domain)) parts_.channelSync.ApplySeqRoomRows(after);
        if (domain == "msg") parts_.notes.OnSyncSeqApplied(after);
    });
}

void CAutoSyncHandler::Start() {
    readyEvents_.clear();
    parts_.presence.SubscribeAgain();
    PostEvent("syncStart");
    parts_.config.AutoSyncConfig();
    contentSyncTimer_.StartOnce(kPatienceWithPeople);
    parts_.orgSync.StartInitialSync();
}

void CAutoSyncHandler::OnConnectionLost() {
    contentSyncTimer_.Stop();
    lostAnswerTimer_.Stop();
    slowServerTimer_.Stop();
}

void CAutoSyncHandler::OnReset() {
    readyEvents_.clear();
    lostAnswerTimer_.Stop();
    slowServerTimer_.Stop();
}

void CAutoSyncHandler::OnAnswerLost() {
    if (!parts_.kelClient.IsSignedIn()) return;  // the next connection brings everything
    if (!lostAnswerTimer_.IsActive()) lostAnswerTimer_.StartOnce(kPatienceWithServer);
    slowServerTimer_.StartOnce(kPatienceWithSlowServer);
}

void CAutoSyncHandler::SignalReadyOnce(const QString& eventName) {
    if (!readyEvents_.contains(eventName)) OnPartReady(eventName);
}

void CAutoSyncHandler::OnPartReady(const QString& eventName) {
    const bool isNews = readyEvents_.insert(eventName).second;
    PostEvent(eventName);
    if (isNews && eventName == "channelReady") parts_.projects.SyncAll();
    parts_.retention.OnDomainReady(eventName);
    // Not before the last chat: to settle a store holds up whatever is still being stored there.
    if (readyEvents_.contains("chatReady")) memoryTimer_.StartOnce(kSettlingTime);
    const bool hasPeople = readyEvents_.contains("orgReady") && readyEvents_.contains("buddyReady");
    if (hasPeople) parts_.presenceMonitor.Start();
    if (hasPeople && contentSyncTimer_.IsActive()) {
        contentSyncTimer_.Stop();
        StartContentSync();
    }
    TellWhenComplete();
}

void CAutoSyncHandler::TellWhenComplete() {
    static const QStringList parts = {"buddyReady", "channelReady", "messageReady", "notiReady"};
    const bool isComplete = std::all_of(parts.begin(), parts.end(),
                                        [&](const QString& part) { return readyEvents_.contains(part); });
    if (isComplete && readyEvents_.insert("syncComplete").second) PostEvent("syncComplete");
}

void CAutoSyncHandler::PostEvent(const QString& name) const {
    Json::Value event;
    event["event"] = name.toStdString();
    bridge_->PostToMain(JsonToCString(event));
}

void CAutoSyncHandler::StartContentSync() {
    StartRoomSync();
    StartNoteSync();
    StartNotiSync();
}

void CAutoSyncHandler::StartRoomSync() {
    if (parts_.syncEngine.IsNegotiated("uch") && parts_.syncEngine.IsNegotiated("room")) {
        return ReconcileRooms();
    }
    SyncTheOrdinaryWay(
        {"room", "uch"}, [this](Done done) { parts_.channelSync.StartLegacyFullResync(std::move(done)); },
        [this] { parts_.channelSync.StartChannelSync(); });
}

// By the numbers of changes: the list, then what is in the rooms. A lost connection ends it at any step.
void CAutoSyncHandler::ReconcileRooms() {
    const auto isCurrent = [this, generation = parts_.syncEngine.Generation()](const char* domain) {
        return generation.IsCurrent() && parts_.syncEngine.IsNegotiated(domain);
    };
    const auto reconcileRooms = [=, this] {
        if (!isCurrent("room")) return;
        const auto patience = WhenItTakesLong([this] { parts_.channelSync.OnSeqStreamReady("uch"); });
        parts_.syncEngine.ReconcileRooms([=, this](SyncSeqResult result) {
            patience->Stop();
            if (isCurrent("room")) parts_.channelSync.OnSeqRoomsCaughtUp(result == SyncSeqResult::Ok);
        });
    };
    const auto onList = [=, this](bool isComplete) {
        if (isCurrent("uch")) parts_.channelSync.OnSeqRoomListCaughtUp(isComplete, reconcileRooms);
    };
    parts_.channelSync.CancelChatRepairForSeqSync();
    const auto patience = WhenItTakesLong([=, this] {
        // Without a list, each room would have to be asked for by itself.
        if (!parts_.syncEngine.IsFetchedAnew("uch")) onList(false);
    });
    parts_.syncEngine.Reconcile("uch", [=](SyncSeqResult result) {
        patience->Stop();
        onList(result == SyncSeqResult::Ok);
    });
}

void CAutoSyncHandler::StartNoteSync() {
    if (parts_.syncEngine.IsNegotiated("msg")) return ReconcileNotes();
    SyncTheOrdinaryWay(
        {"msg", "sentread"}, [this](Done done) { parts_.notes.RepairSync(std::move(done)); },
        [this] { parts_.notes.StartMessageSync(); });
}

// The notes, then who has read those that the user sent.
void CAutoSyncHandler::ReconcileNotes() {
    const auto onReads = [this](SyncSeqResult result) {
        if (result != SyncSeqResult::Dropped) OnNotesReconciled();
    };
    parts_.syncEngine.Reconcile("msg", [=, this](SyncSeqResult result) {
        if (result != SyncSeqResult::Ok || !parts_.syncEngine.IsNegotiated("sentread")) {
            return onReads(result);
        }
        const auto patience = WhenItTakesLong([this] { OnNotesReconciled(); });
        parts_.syncEngine.Reconcile("sentread", [=](SyncSeqResult readsResult) {
            patience->Stop();
            onReads(readsResult);
        });
    });
}

void CAutoSyncHandler::OnNotesReconciled() {
    parts_.notes.OnMessageReady();
    OnPartReady("messageReady");
}

void CAutoSyncHandler::StartNotiSync() {
    if (parts_.syncEngine.IsNegotiated("noti")) {
        return parts_.syncEngine.Reconcile("noti", [this](SyncSeqResult result) {
            if (result != SyncSeqResult::Dropped) OnPartReady("notiReady");
        });
    }
    SyncTheOrdinaryWay(
        {"noti"}, [this](Done done) { parts_.notifications.RepairSync(std::move(done)); },
        [this] { parts_.notifications.StartNotiSync(); });
}

// Everything once more when one of the domains was last kept by the numbers of changes: the cursors of this
// way stood still meanwhile.
void CAutoSyncHandler::SyncTheOrdinaryWay(const std::vector<std::string>& domains,
                                          const std::function<void(Done done)>& receiveAll,
                                          const std::function<void()>& receiveChanges) {
    struct Traces {
        size_t unknown;
        bool hasOne = false;
    };
    const auto traces = std::make_shared<Traces>(Traces{domains.size()});
    const auto onAllReceived = [=, this](bool ok) {
        if (!ok) return;
        for (const std::string& domain : domains) parts_.syncEngine.ClearIncrementalTrace(domain);
    };
    const auto onChecked = [=, generation = parts_.syncEngine.Generation()](bool hasTrace) {
        traces->hasOne |= hasTrace;
        if (--traces->unknown > 0 || !generation.IsCurrent()) return;
        traces->hasOne ? receiveAll(onAllReceived) : receiveChanges();
    };
    for (const std::string& domain : domains) parts_.syncEngine.CheckIncrementalTrace(domain, onChecked);
}

// Some servers push them to the others alone.
void CAutoSyncHandler::FetchOwnChanges() {
    parts_.syncEngine.RunHeadsRound();
    parts_.channelSync.SyncOnceMore();
    if (!parts_.syncEngine.IsNegotiated("msg")) parts_.notes.StartMessageSync();
}

void CAutoSyncHandler::getSyncStatus(const JsRequestContext& context, const Json::Value&) {
    Json::Value answer;
    answer["completed"] = Json::arrayValue;
    for (const QString& name : readyEvents_) {
        PostEvent(name);
        answer["completed"].append(name.toStdString());
    }
    Answer(context, answer);
}

void CAutoSyncHandler::fullSync(const JsRequestContext& context, const Json::Value&) {
    if (!parts_.kelClient.IsSignedIn()) return Refuse(context, -1, "not connected");
    Start();
    Answer(context);
}

void CAutoSyncHandler::repairSync(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value repairs = SelectRepairs(request);
    if (repairs.empty()) {
        return Refuse(context, -2, "no repairable domains (noti|message|chat)");
    }
    if (!parts_.kelClient.IsSignedIn()) return Refuse(context, -1, "not connected");
    DebugLog(QString("[RepairSync] 요청 수신 (noti=%1, message=%2, chat=%3, cb=%4)")
                 .arg(repairs.isMember("noti"))
                 .arg(repairs.isMember("message"))
                 .arg(repairs.isMember("chat"))
                 .arg(context.callbackId));

    const auto repair = std::make_shared<RepairProgress>(repairs);
    const auto onDomainDone = [=, this](const char* domain) {
        return [=, this](bool ok) {
            repair->domains[domain] = ok;
            if (--repair->running == 0) AnswerRepairSync(context, *repair);
        };
    };
    if (repairs.isMember("noti")) parts_.notifications.RepairSync(onDomainDone("noti"));
    if (repairs.isMember("message")) parts_.notes.RepairSync(onDomainDone("message"));
    if (repairs.isMember("chat")) parts_.channelSync.OnManualChatRepair(onDomainDone("chat"));
}

void CAutoSyncHandler::AnswerRepairSync(const JsRequestContext& context, const RepairProgress& repair) const {
    const bool isComplete =
        std::find(repair.domains.begin(), repair.domains.end(), false) == repair.domains.end();
    Json::Value answer = ErrorAnswer(isComplete ? 0 : -1);
    answer["domains"] = repair.domains;
    DebugLog(QString("[RepairSync] 완료 — errorCode=%1, 소요 %2ms")
                 .arg(answer["errorCode"].asInt())
                 .arg(TickMs() - repair.startTick));
    Answer(context, answer);
}
