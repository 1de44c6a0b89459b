// What the desktop tells of the machine: the session with the server follows it.

#include <map>

#include "messenger/common/Log.h"
#include "messenger/shell/CMainFrame.h"

void CMainFrame::OnSystemEvent(SystemEvent event) {
    static const std::map<SystemEvent, QString> names = {
        {SystemEvent::Suspend, "절전 진입"},
        {SystemEvent::Resume, "절전 복귀(자동)"},
        {SystemEvent::Lock, "화면 잠금"},
        {SystemEvent::Unlock, "잠금 해제"},
        {SystemEvent::ConsoleConnect, "콘솔 세션 연결"},
        {SystemEvent::ConsoleDisconnect, "콘솔 세션 분리"},
        {SystemEvent::ScreenSaverOn, "화면보호기 시작"},
        {SystemEvent::ScreenSaverOff, "화면보호기 종료"},
    };
    if (event == SystemEvent::Shutdown) return OnEndSession(EndOfSession::Shutdown);
    SessionLog("[System] " + names.at(event));
    if (event == SystemEvent::Suspend) view_.GetKelClient().OnSuspend();
    if (event == SystemEvent::Resume) view_.OnPowerResume();
    if (event == SystemEvent::Unlock) view_.GetKelClient().OnSessionUnlock();
}

void CMainFrame::OnEndSession(EndOfSession end) {
    const bool isLogoff = end == EndOfSession::Logoff;
    SessionLog(QString("[App] 시스템 %1 — OS 가 종료 중").arg(isLogoff ? "로그오프" : "종료/재시작"));
    view_.GetBridge().DisableReconnect();
    if (KelClient& session = view_.GetKelClient(); !session.IsIdle()) {
        session.Disconnect(isLogoff ? "OS_LOGOFF" : "OS_SHUTDOWN");
    }
}
