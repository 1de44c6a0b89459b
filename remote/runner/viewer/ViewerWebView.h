// The backend's viewer page, which shows the other PC. It lies in the program's window, below a band that the
// screens keep for their toolbar. There is one page at a time, and it may say a single thing: that its
// session has ended. What the page before it still had to say reaches nobody. UI thread.
#pragma once

#include <QStringList>
#include <functional>
#include <memory>
#include <string>

#include "platform/web/PageHost.h"

class QWidget;

namespace rc {

class ViewerWebView {
public:
    // Where pages come from: WebModule::CreatePage(). It isn't asked before the first page is attached.
    explicit ViewerWebView(PageHostFactory createPage);
    ~ViewerWebView();
    ViewerWebView(const ViewerWebView&) = delete;
    ViewerWebView& operator=(const ViewerWebView&) = delete;

    // The window in which pages show.
    void SetParentWindow(QWidget* window);
    QWidget* ParentWindow() const;

    // Takes the files and folders that are dropped on a page, which itself never learns of them.
    void SetFileDropHandler(std::function<void(const QStringList& paths)> handler);

    enum class Event {
        SessionEnded,  // text: "localEnded", "peerEnded" or "connectionLost"
        PageLoaded,    // text: its address
        HttpError,     // code: the status, 400 or more
        LoadFailed,    // code: the engine's own
    };
    using EventHandler = std::function<void(Event event, const std::string& text, int code)>;

    // Shows the page at this address or, when that is empty, the text, in place of the former page.
    void Attach(const std::string& url, const std::string& html, EventHandler onEvent);
    void Detach();
    bool IsAttached() const;

    // Whose messages count from now on. Until it is told, none do.
    void SetExpectedOrigin(const std::string& origin);

    // Runs in the attached page only, never in one that a link has opened instead.
    void ExecuteScript(const std::string& script);

    // The band's height, at most 400 pixels.
    void SetTopInset(int pixels);

private:
    class Layer;
    std::unique_ptr<Layer> layer_;
};

}  // namespace rc
