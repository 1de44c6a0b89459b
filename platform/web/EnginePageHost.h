// The page host over Qt WebEngine. Pages reach it through a web channel, it reaches them by scripts, and each
// script begins by making sure that it runs in the document it was meant for: a link may open another one at
// any moment. It may be destroyed in any of its own handlers.
//
// What pages ask of the desktop (the clipboard, downloads, full screen, printing, devices) has a file of its
// own, .Requests.cpp.
#pragma once

#include <QJsonArray>
#include <QPointer>
#include <QWebEngineView>
#include <utility>
#include <vector>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "platform/web/EnginePage.h"
#include "platform/web/PageHost.h"
#include "platform/web/WebEngine.h"

class LaunchScheme;
class PictureGuard;
class QPrintDialog;
class QWebEngineCertificateError;
class QWebEngineDownloadRequest;
class QWebEngineLoadingInfo;
class QWebEngineNavigationRequest;
class QWebEngineProfile;

// All that a page can reach of the program: these slots, and neither signals nor properties, since a foreign
// page can speak the web channel's protocol too.
class PageInbox : public QObject {
    Q_OBJECT
public:
    // With a text may come objects that the page has attached: for each its place among the files that were
    // dropped last, or -1.
    using Receiver = std::function<void(const QString& text, const QJsonArray& droppedFiles)>;
    explicit PageInbox(Receiver onText) : onText_(std::move(onText)) {}

public Q_SLOTS:
    // The text, cut at its quotation marks. With them escaped, the engine would read it letter by letter,
    // which holds up the UI thread when a page hands over a file.
    void Post(const QStringList& pieces) { onText_(pieces.join('"'), {}); }
    void PostWithFiles(const QString& text, const QJsonArray& droppedFiles) { onText_(text, droppedFiles); }

private:
    const Receiver onText_;
};

// Keeps its page awake while it is hidden: the engine would grant it one timer a second. Keeps the wheel from
// zooming it, unless it may: else the program alone does that. Lets the Escape key end what fills the screen.
// Tells its page when the user expects something of it. And remembers which files were dropped on the page,
// unless the program takes them.
class PageView : public QWebEngineView {
public:
    bool isSuspended = false;
    bool zoomsByWheel = false;
    QStringList droppedFiles;  // the last time
    std::function<void(const QStringList& paths)> takeDroppedFiles;

protected:
    bool event(QEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void childEvent(QChildEvent* event) override;
    bool eventFilter(QObject* child, QEvent* event) override;
};

class EnginePageHost : public PageHost {
public:
    EnginePageHost(QWebEngineProfile& profile, LaunchScheme& launches, const PictureGuard& pictureGuard,
                   const WebEngine::Settings& settings);
    ~EnginePageHost() override;

    QWidget* GetWidget() override { return view_; }
    void SetWindow(uint64_t window) override;
    void SetDocumentScript(const QString& name, const QString& source) override;
    void SetFileDropHandler(std::function<void(const QStringList& paths)> handler) override;

    void Load(const QUrl& address) override { Open(address, Owner::Program); }
    void ShowNetworkAddresses() override;
    void LoadForeign(const QUrl& address) override { Open(address, Owner::Foreign); }
    void LoadText(const QString& html) override;
    void Unload(std::function<void()> onGone) override;
    void Reload() override;
    QUrl GetAddress() const override;
    void RunScript(const QString& script, std::function<void(const QString&)> onResult) override;
    void RunScriptIf(const QString& condition, std::function<QString()> makeScript) override;
    void PostJson(const QString& json) override;
    void Ping(std::function<void()> onAnswer) override;
    void Suspend() override;
    void Resume() override;
    void SetZoomFactor(double factor) override;
    void AllowWheelZoom() override { view_->zoomsByWheel = true; }
    void SetBrowserTools(BrowserTools tools) override;
    void SetBackgroundColor(const QColor& color) override;

private:
    enum class Owner { Program, Foreign };

    void Open(const QUrl& address, Owner owner);
    void Begin(Owner owner, const QString& origin);
    void RunGuarded(const QString& guarded, const std::function<void(const QString&)>& onResult);
    void EndQuestion(const std::function<QString()>& makeScript);
    bool IsTrusted(const QUrl& address) const;
    void OnText(const QString& text, const QJsonArray& droppedFiles);
    void OnNavigationRequested(QWebEngineNavigationRequest& request);
    void OnCertificateError(QWebEngineCertificateError error);
    void OnLoadingChanged(const QWebEngineLoadingInfo& info);
    void OnUnloading(const QWebEngineLoadingInfo& info);
    void InstallDocumentScripts(const QString& origin);
    void AwaitDrawing();
    void InstallDrawingWatch();
    void ShowDeveloperTools();

    void ServeRequests();
    void SetRightsOf(const QUrl& address);
    void FillScreen(bool isFull);
    void OnDownloadRequested(QWebEngineDownloadRequest& download);
    void OnPrintRequested();
    void OnPermissionRequested(const QUrl& origin, QWebEnginePage::Feature feature);

    LaunchScheme& launches_;
    const PictureGuard& pictureGuard_;
    const WebEngine::Settings& settings_;
    Owner owner_ = Owner::Program;
    QString loadedOrigin_;
    bool documentHasBegun_ = false;  // since the last navigation was requested
    bool isUnloaded_ = false;        // until the next page has begun
    std::function<void()> onUnloaded_;
    // What waits until the document has said whether a condition holds. Null when it isn't asked.
    std::shared_ptr<std::vector<std::function<void()>>> waiting_;

    PageInbox inbox_;
    std::vector<std::pair<QString, QString>> documentScripts_;  // name and source
    QString scriptOrigin_;                                      // whose documents run them

    // Both go together when the event loop comes round, after this object.
    QPointer<PageView> view_;
    QPointer<EnginePage> page_;
    Timer drawingTimer_{[this] { AwaitDrawing(); }};
    QPointer<QPrintDialog> printDialog_;  // until the page has been printed
    bool fillsScreen_ = false;

    UiAnchor anchor_;
};
