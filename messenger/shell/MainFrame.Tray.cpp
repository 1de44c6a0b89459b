#include "messenger/shell/MainFrame.h"
#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Folders.h"

namespace {

QString GetPresenceName(int presence) {
    static const QStringList names = {"offline", "online", "away", "other", "class", "meet"};
    return names.value(presence, QString::number(presence));
}

}  // namespace

void CMainFrame::AddTrayIcon() {
    trayMenu_.addAction("열기", [this] { ShowAndActivateWindow(); });
    trayMenu_.addSeparator();
    QAction* list = trayMenu_.addAction("메모 목록", [this] { OpenMemoList(); });
    QAction* show =
        trayMenu_.addAction("메모 전체 보이기", [this] { popups_.SetPostitWindowsVisible(true); });
    QAction* hide =
        trayMenu_.addAction("메모 전체 숨기기", [this] { popups_.SetPostitWindowsVisible(false); });
    QAction* endOfMemos = trayMenu_.addSeparator();
    QAction* logout = trayMenu_.addAction("로그아웃", [this] { OnTrayLogout(); });
    trayMenu_.addAction("종료", [this] { RequestExit(); });

    const auto update = [=, this] {
        // A page may report its notes when the user has signed out already.
        const auto [hasWindows, hasList] = isMainLayout_ ? trayMenuState_ : TrayMenuState();
        const bool isAnyOpen = !popups_.ListWindowsOfType(PopupWindowType::Postit).isEmpty();
        list->setVisible(hasList);
        for (QAction* action : {show, hide}) {
            action->setVisible(hasWindows);
            action->setEnabled(isAnyOpen);
        }
        endOfMemos->setVisible(hasWindows || hasList);
        logout->setEnabled(isMainLayout_);
    };
    update();
    connect(&trayMenu_, &QMenu::aboutToShow, this, update);

    trayIcon_.emplace(LoadPresenceIcon(presence_));
    trayIcon_->setToolTip(AppSettings::Get().GetDisplayName());
    trayIcon_->setContextMenu(&trayMenu_);
    connect(&*trayIcon_, &QSystemTrayIcon::activated, this, &CMainFrame::OnTrayNotify);
    trayIcon_->show();
}

void CMainFrame::RemoveTrayIcon() {
    if (trayIcon_) trayIcon_->hide();
}

// The skin's picture; the program's own icon where the skin has none.
const QIcon& CMainFrame::LoadPresenceIcon(int presence) {
    const auto [known, isNew] = presenceIcons_.try_emplace(presence);
    if (isNew) {
        const QIcon icon(GetProgramDir() + "/Skins/icon_" + GetPresenceName(presence) + ".ico");
        known->second = icon.availableSizes().isEmpty() ? windowIcon() : icon;
    }
    return known->second;
}

void CMainFrame::SetTrayPresence(int presence) {
    if (presence == presence_) return;
    DebugLog(QString("[Tray] presence %1 → %2").arg(presence_).arg(presence));
    presence_ = presence;
    if (trayIcon_) trayIcon_->setIcon(LoadPresenceIcon(presence));
}

void CMainFrame::SetTrayMenuState(const TrayMenuState& state) {
    const TrayMenuState before = std::exchange(trayMenuState_, state);
    if (before.memoWindows && !state.memoWindows) popups_.SetPostitWindowsVisible(true);
    UpdateTrayMenu();
}

void CMainFrame::OpenMemoList() {
    view_.GetBridge().DispatchMessage(
        R"({"action":"openWindow","type":"memoList","page":"memoList.html","entityKey":"memoList",)"
        R"("view":"list","displayName":"메모 목록","width":360,"height":560})");
}

void CMainFrame::OnTrayNotify(QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) ShowAndActivateWindow();
}

// The page signs out itself, and shows that it does.
void CMainFrame::OnTrayLogout() {
    ShowAndActivateWindow();
    view_.GetBridge().BroadcastEvent(R"({"event":"forceLogout","reason":"USER_LOGOUT"})");
}
