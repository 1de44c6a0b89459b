#include "messenger/directory/PresenceMonitor.h"

void CPresenceMonitor::Start() {
    showInTray_(1);
}

void CPresenceMonitor::Stop() {
    showInTray_(0);
}

void CPresenceMonitor::OnManualStatus(int) {}
void CPresenceMonitor::OnPresenceSnapshot(int) {}
void CPresenceMonitor::OnIconEvent(int) {}
void CPresenceMonitor::OnSessionLockChange() {}
void CPresenceMonitor::OnSuspend() {}
void CPresenceMonitor::OnResume() {}
