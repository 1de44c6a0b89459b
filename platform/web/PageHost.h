// One web page in one window, as the rest of the program sees it: the main view, popups, the toast and the
// error overlay each have one. The page sends strings; the program answers by scripts and JSON messages, and
// only ever to a page it trusts. WebEngine makes the real ones, tests use FakePageHost. UI thread.
#pragma once

#include <QColor>
#include <QString>
#include <QStringList>
#include <QUrl>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

class QWidget;

// A top-level page is about to be left for another one.
struct NavigationStart {
    QUrl address;
    bool isRedirect = false;
};

// The browser's own context menu, its reload keys and its developer tools.
enum class BrowserTools { Off, On };

enum class LoadError { None, Cancelled, Disconnected, TimedOut, Other };

// How a navigation of the top-level page ended. A page that the server delivered with an error status (404
// say) is shown, and counts as a success here.
struct NavigationResult {
    LoadError error = LoadError::None;
    int errorCode = 0;   // the engine's own, for the log
    int httpStatus = 0;  // 0 when there is none

    bool IsSuccess() const { return error == LoadError::None; }
};

enum class MediaDevice { Microphone, Camera };

// A process that draws the page ended by itself.
struct ProcessFailure {
    int reason = 0;
    int exitCode = 0;
};

class PageHost {
public:
    virtual ~PageHost() = default;

    // What the window places and shows. It belongs to this object, whatever its parent is.
    virtual QWidget* GetWidget() = 0;

    // Whose page this is, for the functions that choose local files (WebEngine).
    virtual void SetWindow(uint64_t window) = 0;

    // Runs at the start of every new document that is trusted, before the page's own scripts, in the order
    // in which the names were first added. The same name again replaces the script for later documents; an
    // empty source takes it out.
    virtual void SetDocumentScript(const QString& name, const QString& source) = 0;

    // Takes the strings that a trusted page posts. Other kinds of messages, and other pages', are ignored.
    void SetMessageHandler(std::function<void(const QString& text)> handler) {
        onMessage_ = std::move(handler);
    }

    // Asked before each navigation of the top-level page; false cancels it.
    void SetNavigationTest(std::function<bool(const NavigationStart&)> mayStart) {
        mayStart_ = std::move(mayStart);
    }

    // A new document has taken the old one's place; it is still loading.
    void SetContentLoadingHandler(std::function<void()> handler) { onContentLoading_ = std::move(handler); }
    void SetNavigationCompletedHandler(std::function<void(const NavigationResult&)> handler) {
        onCompleted_ = std::move(handler);
    }

    // The page has drawn itself for the first time since it was loaded: a window that is shown now shows it
    // at once. A page draws only in a window that is shown; Qt::WA_DontShowOnScreen is enough. While there is
    // a handler, the page is asked over and over.
    void SetDrawnHandler(std::function<void()> handler) { onDrawn_ = std::move(handler); }

    void SetProcessFailedHandler(std::function<void(const ProcessFailure&)> handler) {
        onProcessFailed_ = std::move(handler);
    }

    // The page asks for a window of its own (window.open, a link with a target). It never gets one.
    void SetNewWindowHandler(std::function<void(const QUrl& address)> handler) {
        onNewWindow_ = std::move(handler);
    }

    // An outside page offers a file. It is never saved here.
    void SetForeignDownloadHandler(std::function<void(const QUrl& address)> handler) {
        onForeignDownload_ = std::move(handler);
    }

    // A link or a frame opens an address of a launch scheme. The page stays, and the engine does nothing
    // more. The initiator is the origin of the document that did it; it may be any, also a frame's.
    void SetLaunchHandler(std::function<void(const QUrl& address, const QUrl& initiator)> handler) {
        onLaunch_ = std::move(handler);
    }

    // A trusted page asks to listen or to look through these devices. The answer may come later. Without a
    // handler it is no.
    using Answer = std::function<void(bool isAllowed)>;
    void SetMediaRequestHandler(
        std::function<void(std::vector<MediaDevice> devices, Answer answer)> handler) {
        onMediaRequest_ = std::move(handler);
    }

    // Takes the files and folders that are dropped on the page. While there is a handler, the page itself
    // learns of nothing that is dragged over it.
    virtual void SetFileDropHandler(std::function<void(const QStringList& paths)> handler) = 0;

    // Shows a page of ours: its origin is trusted until the next load, besides those that always are.
    virtual void Load(const QUrl& address) = 0;

    // Right after Load(): the page's WebRTC connections may name all addresses of this machine. For the
    // engine, that comes with the right to use a camera.
    virtual void ShowNetworkAddresses() = 0;

    // Shows somebody else's page, which is never trusted, wherever it leads.
    virtual void LoadForeign(const QUrl& address) = 0;

    // Shows a page that consists of this text, at an address of "data:". It is trusted, and so is no other
    // page without a host.
    virtual void LoadText(const QString& html) = 0;

    // Gives the page up for an empty one, and says when it is gone; one that hangs stays. Nothing of it is
    // left for the next page: no question to the user, nothing that it has kept for the session, no way back.
    // Until the next load no handler but that of a failed process is called.
    virtual void Unload(std::function<void()> onGone) = 0;

    virtual void Reload() = 0;
    virtual QUrl GetAddress() const = 0;

    // Runs the script in the page when the page is trusted; else drops it. A document that a link opens
    // meanwhile doesn't run it. The answer is the script's value as JSON text, empty when it didn't run.
    virtual void RunScript(const QString& script,
                           std::function<void(const QString& resultJson)> onResult = {}) = 0;

    // The same for a script so long that a page which has no use for it shouldn't get it: the page is asked
    // first whether the condition, an expression, holds there. What comes for the page meanwhile waits, so
    // that all reaches it in order. `makeScript` runs while the page is there, if at all.
    virtual void RunScriptIf(const QString& condition, std::function<QString()> makeScript) = 0;

    // Delivers the JSON text to the page's "message" listeners, under the same rules.
    virtual void PostJson(const QString& json) = 0;

    // Asks whether the page's process works, whoever's page it is. One that hangs or has ended doesn't
    // answer.
    virtual void Ping(std::function<void()> onAnswer) = 0;

    // A suspended page keeps its document but runs nothing. Any other page works at full speed, also while
    // its window is hidden.
    virtual void Suspend() = 0;
    virtual void Resume() = 0;

    virtual void SetZoomFactor(double factor) = 0;

    // Gives the page the wheel also while the control key is held. Unless the page takes that for itself, it
    // zooms then.
    virtual void AllowWheelZoom() = 0;

    // Off at first.
    virtual void SetBrowserTools(BrowserTools tools) = 0;

    // What shows before the page has drawn anything, and through its transparent parts.
    virtual void SetBackgroundColor(const QColor& color) = 0;

protected:
    std::function<void(const QString&)> onMessage_;
    std::function<bool(const NavigationStart&)> mayStart_;
    std::function<void()> onContentLoading_;
    std::function<void(const NavigationResult&)> onCompleted_;
    std::function<void()> onDrawn_;
    std::function<void(const ProcessFailure&)> onProcessFailed_;
    std::function<void(const QUrl&)> onNewWindow_;
    std::function<void(const QUrl&)> onForeignDownload_;
    std::function<void(const QUrl&, const QUrl&)> onLaunch_;
    std::function<void(std::vector<MediaDevice>, Answer)> onMediaRequest_;
};

// How windows get their pages without knowing the engine.
using PageHostFactory = std::function<std::unique_ptr<PageHost>()>;
