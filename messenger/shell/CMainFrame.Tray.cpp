#include "messenger/shell/CMainFrame.h"
#include "messenger/common/AppSettings.h"

void CMainFrame::AddTrayIcon() {
    trayMenu_.addAction("열기", [this] { ShowAndActivateWindow(); });
    trayMenu_.addSeparator();
    trayMenu_.addAction("로그아웃")->setEnabled(false);  // nobody is signed in
    trayMenu_.addAction("종료", [this] { RequestExit(); });

    trayIcon_.setIcon(windowIcon());
    trayIcon_.setToolTip(AppSettings::Get().GetDisplayName());
    trayIcon_.setContextMenu(&trayMenu_);
    connect(&trayIcon_, &QSystemTrayIcon::activated, this, &CMainFrame::OnTrayNotify);
    trayIcon_.show();
}

void CMainFrame::OnTrayNotify(QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) ShowAndActivateWindow();
}
