// After a sign-in the local stores catch up with the server, one part after the other: people, then rooms and
// their chats, with notes and notifications beside them. Each part tells the main page by an event when it is
// ready. While the server keeps one to itself, the others go on after some seconds. Rooms, notes and
// notifications go by the numbers of changes where the server has agreed to them (CSyncSeqEngine), and else
// the ordinary way of their handlers.
//
// The bridge owns it. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "messenger/page/ICommandHandler.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"
#include "platform/Timer.h"

class CChannelSyncHandler;
class CConfigHandler;
class CLocalRetentionHandler;
class CMessageHandler;
class CNotiHandler;
class COrgSyncHandler;
class CPopupHandler;
class CPresenceHandler;
class CPresenceMonitor;
class CProjectSync;
class CSyncSeqEngine;
class KelClient;

class CAutoSyncHandler final : public ICommandHandler {
public:
    struct Parts {  // all outlive it
        KelClient& kelClient;
        CSyncSeqEngine& syncEngine;
        CPresenceHandler& presence;
        CPresenceMonitor& presenceMonitor;
        COrgSyncHandler& orgSync;
        CConfigHandler& config;
        CChannelSyncHandler& channelSync;
        CLocalRetentionHandler& retention;
        CMessageHandler& notes;
        CNotiHandler& notifications;
        CProjectSync& projects;
        CPopupHandler& popups;
    };
    // From here on the parts tell it when they are ready.
    explicit CAutoSyncHandler(const Parts& parts);

    // Somebody has signed in, or is back after a lost line.
    void Start();
    void OnConnectionLost();

    // The server may have done what it was asked to, and nobody here knows (CRequestRouter::SetOnAnswerLost).
    void OnAnswerLost();

    // See IJsBridge.
    void SignalReadyOnce(const QString& eventName);

    // ---- The pages' commands

    void getSyncStatus(const JsRequestContext& context, const Json::Value& request);
    void fullSync(const JsRequestContext& context, const Json::Value& request);
    void repairSync(const JsRequestContext& context, const Json::Value& request);

private:
    void OnReset() override;

    void ListenToParts();
    void ListenToSyncEngine();
    void OnPartReady(const QString& eventName);
    void TellWhenComplete();
    void PostEvent(const QString& name) const;  // to the main page

    void StartContentSync();
    void StartRoomSync();
    void ReconcileRooms();
    void StartNoteSync();
    void ReconcileNotes();
    void OnNotesReconciled();
    void StartNotiSync();
    void FetchOwnChanges();

    using Done = std::function<void(bool ok)>;
    void SyncTheOrdinaryWay(const std::vector<std::string>& domains,
                            const std::function<void(Done done)>& receiveAll,
                            const std::function<void()>& receiveChanges);

    struct RepairProgress;
    void AnswerRepairSync(const JsRequestContext& context, const RepairProgress& repair) const;

    const Parts parts_;
    std::set<QString> readyEvents_;  // that the main page has had in this session
    // Until rooms, notes and notifications are synchronised, in each session: behind the people, if these
    // come soon.
    Timer contentSyncTimer_{[this] { StartContentSync(); }};
    // Mostly the server has done already what it was asked to. Under load it may still be at it when a
    // gateway gives up: so once more, but only when no other answer has been lost for a while.
    Timer lostAnswerTimer_{[this] { FetchOwnChanges(); }};
    Timer slowServerTimer_{[this] { FetchOwnChanges(); }};
    // The pages of a synchronisation leave tens of megabytes of freed memory behind.
    Timer memoryTimer_{
        [] { PostDbJob(DBQueue::Lane::General, [] { DBMgr::GetInstance().SettleStores(); }); }};
};
