// The notification box: what the organisation's other systems tell the user. It keeps the stored
// notifications in step with the server, and serves the pages out of noti.db.
//
// After the sign-in, and whenever a page asks for the box, notifications come by OrdinarySync or by the sync
// engine.
//
// The bridge owns it. UI thread; notifications are read and written by jobs on the Noti lane, which keeps
// their order.
#pragma once

#include <json/value.h>

#include <functional>
#include <utility>

#include "messenger/notes/NotiRequests.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/NotiDB.h"
#include "messenger/sync/OrdinarySync.h"
#include "messenger/sync/SyncSeqEngine.h"

class CNotiHandler final : public ICommandHandler {
public:
    using Done = OrdinarySync::Done;

    // The engine must outlive it.
    explicit CNotiHandler(CSyncSeqEngine& syncEngine);

    // Called when the pages may read the notifications, and again when they should read them anew.
    void SetReadyCallback(std::function<void()> onReady) { readyCallback_ = std::move(onReady); }

    // ---- Synchronisation the ordinary way

    void StartNotiSync() { sync_.Run(); }
    void RepairSync(Done done) { sync_.Repair(std::move(done)); }
    void OnConnectionLost() { sync_.OnConnectionLost(); }

    // ---- Pushes

    // Stores it. Pages that hear of it at once still find it: their questions come behind it on the lane.
    bool OnPush(int commandCode, const Json::Value& push) override;
    // The sync engine has stored it, or had it already.
    static void OnNotiPushFromBridge(int commandCode, const Json::Value& push);

    // ---- The pages' commands

    // Answers also when the server doesn't: with what is stored.
    void syncNoti(const JsRequestContext& context, const Json::Value& request);
    void getNotiCounts(const JsRequestContext& context, const Json::Value& request);
    void loadMoreNotis(const JsRequestContext& context, const Json::Value& request);
    void readNoti(const JsRequestContext& context, const Json::Value& request);
    void readAllNotis(const JsRequestContext& context, const Json::Value& request);
    void deleteNoti(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override { sync_.Reset(); }

private:
    OrdinarySync::Box MakeBox();
    void AnswerBox(const JsRequestContext& context);

    // Asks the server for a change. Once it agrees, the store follows, and `answer` tells the page.
    using Change = std::function<void(CNotiDB& store, int64_t eventId)>;
    using ChangeAnswer = std::function<Json::Value(const CReadAllNotiResponse& reply)>;
    void ChangeNotis(const JsRequestContext& context, uint16_t command, const Json::Value& body,
                     Change change, ChangeAnswer answer = {});

    CSyncSeqEngine& syncEngine_;
    std::function<void()> readyCallback_;
    OrdinarySync sync_{MakeBox()};
};
