// All windows beside the main one but for the toast: whoever wants to open, find, close or reach one asks
// here. Each is known by its type and key, and asked for again it comes to the front.
//
// In the suspend-on-close mode a closed window stays, hidden and without its page, and is lent to the next
// request of its kind: that saves making a window and starting a process for its page.
//
// The application owns the pool, from before the main window until after it; the web engine outlives both.
// Nothing is made before a window is asked for. UI thread.
#pragma once

#include <QPointer>
#include <QStringList>
#include <functional>
#include <map>
#include <vector>

#include "messenger/page/IJsBridge.h"
#include "messenger/page/IPopupWindows.h"
#include "messenger/windows/ChildFrame.h"
#include "platform/Timer.h"
#include "platform/web/PageHost.h"

class CPopupWindowPool final : public IPopupWindows {
public:
    explicit CPopupWindowPool(PageHostFactory createPage) : createPage_(std::move(createPage)) {}
    ~CPopupWindowPool() override;
    CPopupWindowPool(const CPopupWindowPool&) = delete;
    CPopupWindowPool& operator=(const CPopupWindowPool&) = delete;

    // Who answers the windows' pages. Null when it goes: then no window opens any more.
    void SetBridge(IJsBridge* bridge) { bridge_ = bridge; }

    // Where rooms can be dropped. It may go before the pool does.
    void SetMainWindow(const FramelessWindow& window) { mainWindow_ = &window; }

    // IPopupWindows
    bool OpenWindow(const PopupRequest& request) override;
    void CloseWindow(PopupWindowType type, const QString& key) override;
    std::optional<PopupWindowType> FindWindowType(WindowId window) override;
    void SetSuspendOnCloseMode(bool isOn) override;
    bool IsSuspendOnCloseEnabled() const { return suspendsOnClose_; }

    // Null when there is none. Ask anew each time: a window may close whenever a page or the user wants it.
    CChildFrame* FindWindow(PopupWindowType type, const QString& key) const;
    CChildFrame* FindByHwnd(WindowId window) const;

    // The keys of those that can be seen, in order.
    QStringList ListWindowsOfType(PopupWindowType type) const;

    // ---- To many windows at once

    void PostToAll(const QString& json);
    void ExecuteScriptAll(const QString& script);
    void ForEachWindow(const std::function<void(CChildFrame& frame)>& call);
    void SetZoomAll(double factor);

    // All notes on the desktop.
    void SetPostitWindowsVisible(bool isVisible);

    // ---- The session or the program ends

    void DestroyAll();
    void SuspendAllForLogout();  // those that can't be suspended are destroyed

    // ---- For the windows themselves

    IJsBridge* GetBridge() const { return bridge_; }
    const FramelessWindow* GetMainWindow() const { return mainWindow_; }
    std::unique_ptr<PageHost> CreatePage() const { return createPage_(); }
    void OnFrameDestroyed(const CChildFrame& frame);
    void OnFrameSuspended(CChildFrame& frame);
    // The page that was asked for doesn't come. The request may be issued again, in another window.
    enum class Reissue { No, Yes };
    void OnFrameStalled(CChildFrame& frame, const QString& reason, Reissue reissue);

private:
    CChildFrame* PickReusableFrame(const PopupRequest& request) const;
    void PurgeHiddenFrames();
    static void ReleaseFreedMemory();

    PageHostFactory createPage_;
    IJsBridge* bridge_ = nullptr;
    QPointer<const FramelessWindow> mainWindow_;
    std::map<CChildFrame::Identity, CChildFrame*> frames_;
    std::vector<CChildFrame*> hiddenFrames_;  // the suspended ones, for nobody to find
    bool suspendsOnClose_ = false;
    Timer memoryTimer_{ReleaseFreedMemory};  // after a window has closed
};
