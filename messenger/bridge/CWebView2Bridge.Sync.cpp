// After a sign-in the local stores catch up with the server, one part after the other. Each part tells the
// main page when it is ready.

#include <algorithm>
#include <utility>

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/page/Preferences.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"

void CWebView2Bridge::StartAutoSync() {
    orgSync_->SetLoginStartTick(login_->GetLoginStartTick());
    readyEvents_.clear();
    if (std::exchange(resubscribePending_, false)) {
        const auto [users, batches] = CSubscribeMgr::GetInstance().ResendAll();
        DebugLog(QString("[Reconnect] 구독 재전송 %1명 (%2배치)").arg(users).arg(batches));
    }
    PostEventToMain("syncStart");
    if (mainPage_) mainPage_->SetZoomFactor(GetZoomFactor());
    PostDbJob(DBQueue::Lane::Chat, [] { DBMgr::GetInstance().GetChatDB(); });  // so that it is open in time
    orgSync_->StartInitialSync();
}

void CWebView2Bridge::SignalReadyOnce(const QString& eventName) {
    if (!readyEvents_.contains(eventName)) EmitReadyEvent(eventName);
}

void CWebView2Bridge::EmitReadyEvent(const QString& eventName) {
    const bool isNew = readyEvents_.insert(eventName).second;
    PostEventToMain(eventName);
    const bool opensRooms = isNew && (eventName == "orgReady" || eventName == "buddyReady");
    if (opensRooms && readyEvents_.contains("orgReady") && readyEvents_.contains("buddyReady")) {
        StartRoomSync();
    }
    EmitSyncComplete();
}

// Always the ordinary way as yet.
void CWebView2Bridge::StartRoomSync() {
    channelSync_->StartChannelSync();
}

void CWebView2Bridge::EmitSyncComplete() {
    static const QStringList parts = {"buddyReady", "channelReady", "messageReady", "notiReady"};
    const bool isComplete = std::all_of(parts.begin(), parts.end(),
                                        [&](const QString& part) { return readyEvents_.contains(part); });
    if (isComplete && readyEvents_.insert("syncComplete").second) PostEventToMain("syncComplete");
}

void CWebView2Bridge::getSyncStatus(const Json::Value&) {
    Json::Value answer;
    answer["completed"] = Json::arrayValue;
    for (const QString& name : readyEvents_) {
        PostEventToMain(name);
        answer["completed"].append(name.toStdString());
    }
    Resolve("_getSyncStatusResolve", answer);
}

void CWebView2Bridge::fullSync(const Json::Value&) {
    if (GetCurrentUserId().isEmpty()) return RejectError("_fullSyncReject", -1, "not connected");
    StartAutoSync();
    Json::Value answer;
    answer["errorCode"] = 0;
    Resolve("_fullSyncResolve", answer);
}
