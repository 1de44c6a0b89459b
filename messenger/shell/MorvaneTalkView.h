// The main window's page: it shows the web front end, and owns the bridge through which the page works. Owned
// by the frame. UI thread.
//
// While the page can't be shown, an error page of our own covers it.
//
// A topic a file: .Navigation.cpp (where the page goes, and what becomes of it) and .ErrorPage.cpp.
#pragma once

#include <QStackedWidget>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "messenger/bridge/WebView2Bridge.h"
#include "messenger/page/FrontendSearch.h"
#include "messenger/windows/PageCaption.h"
#include "messenger/windows/PagePolicies.h"
#include "platform/Timer.h"
#include "platform/web/PageHost.h"

class CMainFrame;

class CMorvaneTalkView {
public:
    // Begins to load the front end. `onFirstLoad` is called once, when that has come to an end, good or bad.
    CMorvaneTalkView(PageHostFactory createPage, CMainFrame& frame, ServerSession& session,
                     CredentialStore& credentials, CPopupWindowPool& popups, CNotificationFrame& toast,
                     std::function<void()> onFirstLoad);
    ~CMorvaneTalkView();

    QWidget* GetWidget() { return &pages_; }
    CWebView2Bridge& GetBridge() { return bridge_; }

    PageCaption& GetCaption() { return caption_; }

    // See IMainWindow.
    bool NavigateToIndexIfChanged();

private:
    void SetUpPage();
    static BrowserTools GetBrowserTools();

    void LoadAppPage();
    bool IsAtAppPage() const;
    bool OnNavigationStarting(const NavigationStart& start);
    void ResetNavLoopGuard();
    void OnNavigationCompleted(const NavigationResult& result);
    void OnMainPageLoaded();
    bool LoadWithoutNext(const QString& cause);
    bool LoadFromOtherServer();
    void FollowLoadedVersion();

    // The reason is one that the error page knows: "unavailable", say.
    void ShowErrorPage(const QString& reason);
    bool IsErrorPageShown() const;
    void HideErrorOverlay();
    void CreateErrorPage();
    QUrl BuildErrorPageUrl() const;
    void RetryFromErrorPage();
    void OnErrorPageMessage(const QString& text);

    CMainFrame& frame_;
    PageHostFactory createPage_;
    QStackedWidget pages_;  // the main page, and the error page over it
    ProcessFailedPolicyState processFailure_;
    ProcessFailedPolicyState errorPageFailure_;
    std::unique_ptr<PageHost> page_;
    PageCaption caption_;
    std::unique_ptr<PageHost> errorPage_;  // from the first error on
    std::optional<PageCaption> errorCaption_;
    QString errorReason_;

    FrontendSearch search_;
    QString appPageUrl_;                     // of the front end, as last loaded
    std::vector<int64_t> navigationStamps_;  // of the last seconds, by TickMs()
    bool navigationBlocked_ = false;

    std::function<void()> onFirstLoad_;
    // A server that is away may refuse nothing and say nothing, for minutes.
    Timer loadLimit_{[this] { OnNavigationCompleted({.error = LoadError::TimedOut}); }};
    CWebView2Bridge bridge_;
};
