// The messenger's main window, with the main view in it, and its icon in the tray. Closing it only hides it:
// the program ends by RequestExit() alone. Made by the application object. UI thread.
//
// It has two layouts: a small one of fixed size for signing in, and the main one, whose place and size are
// remembered. It appears when the first page has been loaded.
//
// A topic a file: the window itself in MainFrame.cpp, the tray icon in .Tray.cpp.
#pragma once

#include <QMenu>
#include <QSystemTrayIcon>
#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "messenger/page/IMainWindow.h"
#include "messenger/shell/MorvaneTalkView.h"
#include "messenger/windows/FramelessWindow.h"
#include "messenger/windows/WindowShake.h"

class CMainFrame : public FramelessWindow, public IMainWindow {
public:
    // `beforeExit` runs first of all when the program begins to end.
    CMainFrame(PageHostFactory createPage, ServerSession& session, CredentialStore& credentials,
               CPopupWindowPool& popups, CNotificationFrame& toast, std::function<void()> beforeExit);

    // A later start of the program handed over the URL that it was started with.
    void OnCopyData(const QString& url);

    // A setup program wants to exchange this one.
    void MakeWay() { view_.GetBridge().MakeWay(); }

    // A later start of the program asks for the window. At first that comes by itself, with its page.
    void OnShowMainWnd() {
        if (isShown_) ShowAndActivateWindow();
    }

    // IMainWindow
    QWidget* GetWidget() override { return this; }
    void ShowAndActivateWindow() override;
    bool IsOnScreen() const override { return isVisible() && !isMinimized(); }
    void StartAttentionFlash() override;
    void HideWindow() override;
    void Minimize() override;
    void Maximize() override;
    void Restore() override { RestoreWindow(); }
    void SetCaptionHeight(int height) override { view_.GetCaption().SetHeight(height); }
    void OnPageMouseMove(int x, int y) override { view_.GetCaption().OnMouseMove(x, y); }
    void OnPageMouseDown(int x, int y) override { view_.GetCaption().OnMouseDown(x, y); }
    void ToggleMaximizeFromPage(int y) override;
    ShakeResult StartShake(int amplitude, int durationMs) override {
        return shake_.Start(amplitude, durationMs);
    }
    ShakeResult StopShake() override { return shake_.Stop(); }
    void EnterMainLayout() override;
    void EnterLoginLayout() override;
    void SetTrayPresence(int presence) override;
    void SetTrayMenuState(const TrayMenuState& state) override;
    bool NavigateToIndexIfChanged() override { return view_.NavigateToIndexIfChanged(); }
    void RequestExit() override;

protected:
    void OnEnterSizeMove() override { shake_.OnEnterSizeMove(); }
    void OnExitSizeMove() override { shake_.OnExitSizeMove(); }
    void closeEvent(QCloseEvent* event) override { OnClose(event); }

private:
    void OnClose(QCloseEvent* event);
    void PrepareWindow();
    void ShowFirstTime();
    void SaveBounds();

    void JoinDesktop();
    void AddTrayIcon();
    void RemoveTrayIcon();
    // Whenever an entry comes or goes: some desktops measure the menu before they say that it is about to
    // show. An open one stays as it is: its entries would move under the pointer, and off the screen.
    void UpdateTrayMenu() {
        if (!trayMenu_.isVisible()) trayMenu_.aboutToShow();
    }
    void OnTrayNotify(QSystemTrayIcon::ActivationReason reason);
    void OnTrayLogout();
    void OpenMemoList();
    const QIcon& LoadPresenceIcon(int presence);

    ServerSession& session_;
    CPopupWindowPool& popups_;
    std::function<void()> beforeExit_;
    QMenu trayMenu_;
    TrayMenuState trayMenuState_;
    std::optional<QSystemTrayIcon> trayIcon_;
    std::map<int, QIcon> presenceIcons_;
    int presence_ = 0;
    bool isShown_ = false;  // has been, once
    bool isMainLayout_ = false;
    bool exitRequested_ = false;
    CWindowShake shake_{*this};
    CMorvaneTalkView view_;
    UiAnchor anchor_;
};
