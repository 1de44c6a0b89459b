// One window beside the main one, with a page of its own: a room, an issue, a note, an outside page. The page
// asks the program as the main page does; its answers and the events for all windows come back to it.
//
// The popup pool makes these windows and finds them for everybody else. A window is there from the beginning,
// but nobody sees it before its page has drawn itself. Closed, it is gone at once for all of the program; the
// object follows when the event loop comes round, or waits, suspended, for the next request of its kind. UI
// thread.
//
// A topic a file: making, showing and ending the window in ChildFrame.cpp, its page in .Page.cpp, its
// suspended life in .Suspended.cpp, pages that don't come in .Liveness.cpp, what the page asks of its own
// window in .Commands.cpp, how it leaves the main window and comes back in .Drag.cpp, notes on the desktop in
// .Postit.cpp.
#pragma once

#include <json/value.h>

#include <functional>
#include <memory>
#include <utility>

#include "messenger/page/FrontendSearch.h"
#include "messenger/page/IPopupWindows.h"
#include "messenger/windows/CaptureStore.h"
#include "messenger/windows/FramelessWindow.h"
#include "messenger/windows/PageCaption.h"
#include "messenger/windows/PagePolicies.h"
#include "platform/Timer.h"
#include "platform/web/PageHost.h"

class CPopupWindowPool;

class CChildFrame final : public FramelessWindow {
public:
    // Begins to load the page. The pool outlives the window.
    CChildFrame(CPopupWindowPool& pool, const PopupRequest& request);

    // Both end the window, from wherever they are called, also from its own page's request. A closed one may
    // live on, suspended.
    void CloseWindow();
    void DestroyWindow();

    // What names the window in requests and answers. Each request for a window gets a new name.
    WindowId GetId() const { return id_; }

    // Type and key: which window this is for those who ask for one.
    using Identity = std::pair<PopupWindowType, QString>;
    const Identity& GetWindowType() const { return identity_; }
    bool IsPostit() const { return identity_.first == PopupWindowType::Postit; }
    const QString& GetPageName() const { return request_.page; }  // "chat.html"
    const PopupRequest& GetRequest() const { return request_; }

    // ---- On the screen

    // Shows the window for the first time. It does so itself when the page has drawn.
    void Reveal();
    bool IsRevealed() const { return isRevealed_; }

    // Brings it to the front with the keyboard, once it is revealed.
    void ShowAndActivateWindow();

    // The task bar shows that the window wants to be looked at, until somebody does.
    void StartAttentionFlash();

    // ---- The page. It gets nothing before it is loaded, and an outside page never does.

    void PostToPage(const QString& json);
    void ExecuteScript(const QString& script);
    void ExecuteScriptIf(const QString& condition, const std::function<QString()>& makeScript);
    void SetZoom(double factor);
    // The outside page of a Url window, if the request is for another one.
    void ShowContent(const PopupRequest& request);

    // ---- The suspended life of a closed window. It has given up its page, with all that this knew, and
    // keeps only what takes long to make.

    bool IsSuspended() const { return isSuspended_; }

    // Whether its old page is gone. One that hangs keeps the window in quarantine, and when it hasn't let go
    // after a minute, the window is destroyed.
    bool IsReusable() const { return isReusable_; }

    // Lends the window to another request, as if it were made for it. If it turns out dead, the pool gets to
    // know by OnFrameStalled.
    void Repurpose(const PopupRequest& request);

    // A request whose page didn't come in another window has led here: it isn't tried a third time.
    void MarkReissued() { isReissued_ = true; }
    bool IsReissued() const { return isReissued_; }

    // ---- Notes on the desktop

    // The note's colour stands in for the page until that has drawn.
    void SetPostitPlaceholder(const QColor& color);

    // Nothing happens to one that isn't revealed yet.
    void ShowHidePostit(bool show);

    // ---- Dragged out of the main window: the window hangs on the mouse, at this point of its page, until
    // the button is released. If it hasn't been revealed by then, it appears there.
    void BeginManualDrag(QPoint grabOffset);
    void EndManualDrag(const QString& reason);

protected:
    void OnMoving(const PointerWatch::Step& step) override;
    void OnExitSizeMove() override;
    void closeEvent(QCloseEvent* event) override;

private:
    // ChildFrame.cpp
    void TakeRequest(const PopupRequest& request);
    QSize ParseMinSize() const;
    void PlaceWindow();
    void ShowUnseen();
    void LeaveScreen(CaptureStore::OwnerGone reason);
    QString GetBoundsKey() const;
    bool RemembersBounds() const;
    std::optional<QRect> LoadBounds() const;
    void SaveBounds();
    void NotifyClosed() const;

    // ChildFrame.Page.cpp
    QWidget& CreatePages();
    void SetUpPage();
    void PreparePage();
    void LoadPage();
    void LoadFrontendPage();
    void OnContentLoading();
    bool IsExternalPage() const;
    void OnNavigationCompleted(const NavigationResult& result);
    bool HasServerFailed(const NavigationResult& result) const;
    void InitializePage();
    void ShowAsItIs();
    void OnPageDrawn();
    bool LoadWithoutNext();

    // ChildFrame.Suspended.cpp
    void SuspendHide();
    void ShowWhenAlive();

    // ChildFrame.Liveness.cpp
    void StartProbe(std::chrono::milliseconds timeout, std::function<void(bool isAlive)> onDone);
    void CompleteProbe(bool isAlive);
    void WatchLoad();
    void EndLoadWatch();
    void CheckLoad();
    void RecoverPage();

    // ChildFrame.Commands.cpp
    void DispatchPageCommand(const QString& text);
    void closeWindow(const Json::Value& request);
    void windowMinimize(const Json::Value& request);
    void windowMaximize(const Json::Value& request);
    void windowRestore(const Json::Value& request);
    void windowToggleMaximize(const Json::Value& request);
    void setCaptionHeight(const Json::Value& request);
    void mousemove(const Json::Value& request);
    void mousedown(const Json::Value& request);
    void windowDrag(const Json::Value& request);
    void windowResize(const Json::Value& request);

    // ChildFrame.Drag.cpp
    bool CanDropIn() const;
    bool IsOverMainWindow();
    void TellMainPage(const QString& function, const QString& arguments) const;
    void FollowPointer();

    // ChildFrame.Postit.cpp
    void SetUpPostit();
    void PlacePostit(const QRect& place);
    void ResizePostit(QSizeF pageSize);
    void CutToNote();
    void EndPostitPlaceholder();
    void SavePostitPlacement();
    void ForgetPostitPlacement();
    void RecoverOffscreen();
    void PostitDropIn();

    CPopupWindowPool& pool_;
    WindowId id_ = 0;
    Identity identity_;
    PopupRequest request_;

    std::unique_ptr<PageHost> page_;
    PageCaption caption_;
    std::unique_ptr<PageHost> contentPage_;  // of a Url window, below the other
    ProcessFailedPolicyState processFailure_;
    QUrl loadedAddress_;  // what the program itself has loaded
    bool isPageReady_ = false;
    FrontendSearch search_;

    std::optional<QRect> placedAt_;  // by the program, until the user has moved the window
    bool isDestroyed_ = false;
    bool isRevealed_ = false;
    bool isSuspended_ = false;
    Timer revealFallback_{[this] { ShowAsItIs(); }};

    // Of a note on the desktop
    bool isPostitHidden_ = false;  // by the user, with all others
    QColor placeholderColor_;      // invalid when none is shown
    QRect postitWorkArea_;         // that it lay in last
    Timer placeholderEnd_{[this] {
        placeholderColor_ = QColor();  // {} would be Qt::color0, which is valid
        CutToNote();
    }};
    Timer postitSave_{[this] { SavePostitPlacement(); }};
    Timer postitRecovery_{[this] { RecoverOffscreen(); }};

    // From the first closing on
    bool isReusable_ = false;
    bool isReused_ = false;
    Timer quarantine_{[this] { DestroyWindow(); }};

    // While a page is awaited
    bool isReissued_ = false;
    bool hasShownLife_ = false;
    Timer loadWatch_{[this] { CheckLoad(); }};
    Timer loadRetry_{[this] { LoadPage(); }};
    std::function<void(bool isAlive)> onProbed_;  // null when no probe runs
    Timer probeTimeout_{[this] { CompleteProbe(false); }};

    bool isOverMain_ = false;  // while the user moves the window
    WId lastBlocker_ = 0;      // the last one that covered the main window there
    std::optional<QPoint> grabbedAt_;
    PointerWatch manualDrag_{[this](const PointerWatch::Step&) { FollowPointer(); },
                             [this] { EndManualDrag("WM_LBUTTONUP"); }};
};
