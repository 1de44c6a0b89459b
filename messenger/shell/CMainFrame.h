// The messenger's main window, with the main view in it, and its icon in the tray. Closing it only hides it:
// the program ends by RequestExit() alone. Made by the application object. UI thread.
#pragma once

#include <QMenu>
#include <QSystemTrayIcon>
#include <QWidget>
#include <functional>
#include <memory>
#include <optional>

#include "messenger/page/IMainWindow.h"
#include "messenger/shell/CMorvaneTalkView.h"

class CMainFrame : public QWidget, public IMainWindow {
public:
    // `beforeExit` runs first of all when the program begins to end.
    CMainFrame(std::unique_ptr<PageHost> page, CredentialStore& credentials,
               std::function<void()> beforeExit);

    // A later start of the program handed over the URL that it was started with.
    void OnCopyData(const QString& url);

    // A later start of the program asks for the window.
    void OnShowMainWnd() { ShowAndActivateWindow(); }

    // IMainWindow
    void ShowAndActivateWindow() override;
    void HideWindow() override;
    void Minimize() override { showMinimized(); }
    void Maximize() override { showMaximized(); }
    void Restore() override;
    void EnterMainLayout() override;
    void EnterLoginLayout() override;
    bool IsIndexUrlChanged() const override { return view_.IsIndexUrlChanged(); }
    bool NavigateToIndexIfChanged() override { return view_.NavigateToIndexIfChanged(); }
    void RequestExit() override;

protected:
    void closeEvent(QCloseEvent* event) override { OnClose(event); }

private:
    void OnClose(QCloseEvent* event);
    void PlaceInTheMiddle(QSize size);
    void ShowFirstTime();

    void AddTrayIcon();
    void RemoveTrayIcon();
    void OnTrayNotify(QSystemTrayIcon::ActivationReason reason);

    std::function<void()> beforeExit_;
    QMenu trayMenu_;
    std::optional<QSystemTrayIcon> trayIcon_;
    bool exitRequested_ = false;
    bool isMainLayout_ = false;
    CMorvaneTalkView view_;
};
