#include "messenger/login/LoginHandler.h"

#include "messenger/common/ProcessState.h"
#include "messenger/common/ServerClock.h"
#include "messenger/common/SystemFacts.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/sync/RepairSyncRegistry.h"

void CLoginHandler::ResetSession() {
    ++lastAttempt_;
    SetCurrentUserId({});
    SetAccountUserId({});
    userDirectory_.Clear();
    CSubscribeMgr::GetInstance().Clear();
    GetRepairSyncRegistry().Clear();
    router_->ResetEndpoints();
    httpClient_.Reset();
    SettleRefresh(TokenRefresh::Failed);  // its request was cancelled with the others and calls nobody
    ResetServerClock();
}

void CLoginHandler::AddClientIp(Json::Value& body) {
    const QString address = GetLocalIPv4Address();
    if (!address.isEmpty()) body["clientIp"] = address.toStdString();
}
