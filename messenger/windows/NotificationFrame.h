// The cards that tell of new messages, in a corner of the screen. One page draws them all, in a window
// without frame and background that the program cuts down to the cards: what lies beside them can be clicked,
// and without a card there is nothing. The window stays above those of all programs and never takes the
// keyboard.
//
// The application owns it, beside the pool of the other windows, and the web engine outlives it. The page is
// made for the first card. UI thread.
#pragma once

#include <json/value.h>

#include <QWidget>
#include <functional>
#include <memory>
#include <vector>

#include "messenger/windows/PagePolicies.h"
#include "platform/Timer.h"
#include "platform/web/PageHost.h"

class CNotificationFrame final : public QWidget {
public:
    explicit CNotificationFrame(PageHostFactory createPage);

    // Takes what the page asks beyond its own window: that a card was clicked, say.
    using Handler = std::function<void(const Json::Value& message)>;
    void SetHandler(Handler handler) { handler_ = std::move(handler); }

    // Somebody has signed in: from here on cards are shown. Nothing happens when they are already.
    void Initialize();

    // What the page's function showNotification() gets. Cards wait for the page, in order.
    void ShowItem(const Json::Value& card);

    // Into the corner that the user has chosen.
    void Reposition();

    // Nothing happens when there is no page.
    void ExecuteScript(const QString& script);
    void ExecuteScriptIf(const QString& condition, const std::function<QString()>& makeScript);

    // The user has signed out, and no card of his is left. The first keeps a fresh page, asleep, for the
    // next one.
    void SuspendForLogout();
    void Shutdown();

private:
    enum class PageState { Absent, Awaited, Loading, Ready };

    void CreatePage();
    void LoadPage();
    void DestroyPage();
    void OnContentLoading();
    void OnNavigationCompleted(const NavigationResult& result);
    bool OnNavigationStarting(const NavigationStart& start);
    void OnMessage(const QString& text);

    void PrepareWindow();
    void UpdateVisibility(const std::vector<QRect>& cards);
    void HideCards();
    bool HasCards() const { return isVisible() && !testAttribute(Qt::WA_DontShowOnScreen); }

    const PageHostFactory createPage_;
    Handler handler_;
    std::unique_ptr<PageHost> page_;
    PageState pageState_ = PageState::Absent;  // also when the page couldn't be loaded
    ProcessFailedPolicyState processFailure_;
    bool isInitialized_ = false;
    std::vector<Json::Value> pending_;
    Timer loadRetry_{[this] {
        if (pageState_ == PageState::Absent && !pending_.empty()) LoadPage();
    }};
    Timer placing_{[this] { Reposition(); }};  // after the monitors have changed
};
