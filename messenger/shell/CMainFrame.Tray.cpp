#include "messenger/shell/CMainFrame.h"

#include "messenger/common/AppSettings.h"
#include "platform/Folders.h"

namespace {

// The skin's picture of somebody who isn't there; the program's own icon where the skin has none.
QIcon LoadOfflineIcon(const QIcon& programIcon) {
    const QIcon icon(GetProgramDir() + "/Skins/icon_offline.ico");
    return icon.availableSizes().isEmpty() ? programIcon : icon;
}

}  // namespace

void CMainFrame::AddTrayIcon() {
    if (trayIcon_) return;

    trayMenu_.addAction("열기", [this] { ShowAndActivateWindow(); });
    trayMenu_.addSeparator();
    trayMenu_.addAction("로그아웃")->setEnabled(false);  // nobody is signed in
    trayMenu_.addAction("종료", [this] { RequestExit(); });

    trayIcon_.emplace(LoadOfflineIcon(windowIcon()));
    trayIcon_->setToolTip(AppSettings::Get().GetDisplayName());
    trayIcon_->setContextMenu(&trayMenu_);
    connect(&*trayIcon_, &QSystemTrayIcon::activated, this, &CMainFrame::OnTrayNotify);
    trayIcon_->show();
}

void CMainFrame::RemoveTrayIcon() {
    if (trayIcon_) trayIcon_->hide();
}

void CMainFrame::OnTrayNotify(QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) ShowAndActivateWindow();
}
