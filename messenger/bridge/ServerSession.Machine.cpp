// What happens to the session when the machine sleeps, changes its network, or ends.

#include <QGuiApplication>
#include <map>

#include "messenger/bridge/ServerSession.h"
#include "messenger/common/Log.h"

// A network that is gone is often back before anybody notices, so the session stays: if not, it ends by its
// own limits.
void ServerSession::OnNetworkChange(NetworkChange change, const QString& text) {
    if (change == NetworkChange::None) return DebugLog("[NetChange] 알림 수신, 전이 없음 (" + text + ")");
    if (change == NetworkChange::Lost) {
        DebugLog("[NetChange] 네트워크 상실 (" + text + ") — 워치독/수신 오류 경로에 맡김");
        return SessionLog("[System] 네트워크 상실 (" + text + ")");
    }
    const bool isRestored = change == NetworkChange::Restored;
    DebugLog((isRestored ? "[NetChange] 네트워크 복구 (" : "[NetChange] 경로 변경 (") + text + ")");
    SessionLog((isRestored ? "[System] 네트워크 복구 (" : "[System] 네트워크 경로 변경 (") + text +
               QString(") connected=%1").arg(kelClient_.IsConnected()));
    ForgetConnections();
    if (kelClient_.IsConnected()) {
        kelClient_.OnNetworkChange(text);
    } else if (listener_) {
        listener_->ReconnectNow("네트워크 복구/변경");
    }
}

void ServerSession::FollowDesktop() {
    systemEvents_.emplace([this](SystemEvent event) { OnSystemEvent(event); });
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, &*systemEvents_,
                     [this](Qt::ApplicationState state) {
                         if (state == Qt::ApplicationActive) kelClient_.OnForeground();
                     });
}

void ServerSession::OnSystemEvent(SystemEvent event) {
    static const std::map<SystemEvent, QString> names = {
        {SystemEvent::Suspend, "절전 진입"},
        {SystemEvent::Resume, "절전 복귀(자동)"},
        {SystemEvent::ShutdownCalledOff, "종료 취소"},
        {SystemEvent::Lock, "화면 잠금"},
        {SystemEvent::Unlock, "잠금 해제"},
        {SystemEvent::ConsoleConnect, "콘솔 세션 연결"},
        {SystemEvent::ConsoleDisconnect, "콘솔 세션 분리"},
        {SystemEvent::ScreenSaverOn, "화면보호기 시작"},
        {SystemEvent::ScreenSaverOff, "화면보호기 종료"},
    };
    if (event == SystemEvent::Shutdown) return OnEndOfDesktop(EndOfDesktop::Shutdown);
    SessionLog("[System] " + names.at(event));
    if (event == SystemEvent::Suspend) OnSuspend();
    if (event == SystemEvent::Resume) OnPowerResume();
    if (event == SystemEvent::ShutdownCalledOff) OnShutdownCalledOff();
    if (event == SystemEvent::Unlock) kelClient_.OnSessionUnlock();
    const bool isLock = event == SystemEvent::Lock || event == SystemEvent::Unlock;
    if (isLock && listener_) listener_->OnSessionLockChange();
}

void ServerSession::OnSuspend() {
    if (listener_) listener_->OnSuspend();
    kelClient_.OnSuspend();
}

void ServerSession::OnShutdownCalledOff() {
    if (listener_ && kelClient_.IsIdle()) listener_->OnShutdownCalledOff();
}

void ServerSession::OnPowerResume() {
    ForgetConnections();
    kelClient_.OnResume();
    if (listener_) listener_->OnPowerResume();
}

void ServerSession::OnEndOfDesktop(EndOfDesktop end) {
    const bool isLogoff = end == EndOfDesktop::Logoff;
    SessionLog(QString("[App] 시스템 %1 — OS 가 종료 중").arg(isLogoff ? "로그오프" : "종료/재시작"));
    if (!kelClient_.IsIdle()) kelClient_.Disconnect(isLogoff ? "OS_LOGOFF" : "OS_SHUTDOWN");
    // Not before: a session that ends while nobody may reconnect counts as signed out.
    if (listener_) listener_->DisableReconnect();
}
