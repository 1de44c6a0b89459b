// The backend's viewer page, which shows the other PC. It lies in the program's window, below a band that the
// screens keep for their toolbar. There is one page at a time, and it may say a single thing: that its
// session has ended. What the page before it still had to say reaches nobody. UI thread.
#pragma once

#include <QObject>
#include <QPointer>
#include <QStringList>
#include <QWidget>
#include <functional>
#include <memory>
#include <string>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "platform/web/PageHost.h"

namespace rc {

class ViewerWebView : public QObject {
public:
    // Where pages come from: WebModule::CreatePage(). It isn't asked before the first page is attached.
    explicit ViewerWebView(PageHostFactory createPage);

    // The window in which pages show. Qt takes a visible one from the screen and makes it anew when its first
    // page comes in: show it afterwards.
    void SetParentWindow(QWidget* window);
    QWidget* ParentWindow() const { return parentWindow_; }

    // Takes the files and folders that are dropped on the window while it has a page, which itself never
    // learns of them.
    using FileDropHandler = std::function<void(const QStringList& paths)>;
    void SetFileDropHandler(FileDropHandler handler) { onFilesDropped_ = std::move(handler); }

    enum class Event {
        SessionEnded,  // text: "localEnded", "peerEnded" or "connectionLost"
        PageLoaded,    // text: its address
        HttpError,     // code: the status, 400 or more
        LoadFailed,    // code: the engine's own; also when the server accepts and says nothing
    };
    using EventCallback = std::function<void(Event event, const std::string& text, int code)>;

    // Shows the page at this address or, when that is empty, the text, in place of the former page. Nothing
    // is reported before this function has returned.
    void Attach(const std::string& url, const std::string& html, EventCallback onEvent);
    void Detach();
    bool IsAttached() const { return page_ != nullptr; }

    // Whose messages count from now on. Until it is told, none do.
    void SetExpectedOrigin(const std::string& origin) { expectedOrigin_ = origin; }

    // Runs in the attached page only, never in one that a link has opened instead: then it says so.
    void ExecuteScript(const std::string& script, std::function<void(bool hasRun)> onDone);

    // The band's height, at most 400 pixels.
    void SetTopInset(double pixels);

protected:
    bool eventFilter(QObject* window, QEvent* event) override;

private:
    void SetUpPage();
    void PlacePage();
    void OnWebMessage(const QString& json);
    void OnNavigationCompleted(const NavigationResult& result);
    void Report(Event event, const std::string& text, int code);

    const PageHostFactory createPage_;
    FileDropHandler onFilesDropped_;
    QPointer<QWidget> parentWindow_;
    int topInset_ = 44;

    std::unique_ptr<PageHost> page_;
    EventCallback onEvent_;
    std::string expectedOrigin_;
    bool hasLoaded_ = false;
    Timer silence_;  // runs until the attached page begins
    UiAnchor anchor_;
};

}  // namespace rc
