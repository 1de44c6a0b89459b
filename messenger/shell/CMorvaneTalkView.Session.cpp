// The session with the organisation's servers: who works with whom, and what happens to it when the machine
// sleeps or its network changes.

#include "messenger/shell/CMorvaneTalkView.h"
#include "messenger/common/Config.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/store/DBMgr.h"

void CMorvaneTalkView::WireSession() {
    networkMonitor_.Start();
    kelClient_.SetOnAccessToken([this](const QString& token) { httpClient_.SetAccessToken(token); });
    kelClient_.SetHandshakeSetting([] { return GetConfig("HANDSHAKE"); });
    httpClient_.Open(GetRestBaseUrl());
    httpClient_.SetOnRefreshRefused([this] { bridge_.ForceLogout("REST refresh 거부"); });
    httpClient_.SetRefreshRunner(
        [this](CHttpClient::RefreshCallback onDone) { bridge_.RunTokenRefresh(std::move(onDone)); });
    httpClient_.SetOnTokenChanged([this](const QString& token) { bridge_.SyncTokenToMain(token); });
    router_.SetDefaultMode(RequestRoad::Rest);
    router_.SetCommandMode(KelCommand::Subscribe, RequestRoad::Kel);
    router_.ApplyServerConfig(DBMgr::GetInstance().GetConfigJson("quorvel."));
}

// A network that is gone is often back before anybody notices, so the session stays: if not, it ends by its
// own limits.
void CMorvaneTalkView::OnNetworkChange(NetworkChange change, const QString& text) {
    if (change == NetworkChange::None) return DebugLog("[NetChange] 알림 수신, 전이 없음 (" + text + ")");
    if (change == NetworkChange::Lost) {
        DebugLog("[NetChange] 네트워크 상실 (" + text + ") — 워치독/수신 오류 경로에 맡김");
        return SessionLog("[System] 네트워크 상실 (" + text + ")");
    }
    const bool isRestored = change == NetworkChange::Restored;
    DebugLog((isRestored ? "[NetChange] 네트워크 복구 (" : "[NetChange] 경로 변경 (") + text + ")");
    SessionLog((isRestored ? "[System] 네트워크 복구 (" : "[System] 네트워크 경로 변경 (") + text +
               QString(") connected=%1").arg(kelClient_.IsConnected()));
    httpPool_.ForgetConnections();
    if (kelClient_.IsConnected()) {
        kelClient_.OnNetworkChange(text);
    } else {
        bridge_.ReconnectNow("네트워크 복구/변경");
    }
}

void CMorvaneTalkView::OnPowerResume() {
    httpPool_.ForgetConnections();
    kelClient_.OnResume();
    bridge_.OnPowerResume();
}
