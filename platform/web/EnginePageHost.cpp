#include "platform/web/EnginePageHost.h"

#include <QDropEvent>
#include <QJsonArray>
#include <QJsonDocument>
#include <QMimeData>
#include <QScopeGuard>
#include <QShortcut>
#include <QSslCertificate>
#include <QWebChannel>
#include <QWebEngineCertificateError>
#include <QWebEngineHistory>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNavigationRequest>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWheelEvent>
#include <algorithm>

#include "platform/DroppedFiles.h"
#include "platform/web/LaunchScheme.h"
#include "platform/web/PictureGuard.h"
#include "platform/web/RequestOwner.h"

namespace {

constexpr std::chrono::milliseconds kDrawingPause(4);

// The value of a guarded script that didn't run.
const QString kNotRun = "\u0001not run";

// Runs first in each trusted document and gives it window.chrome.webview, with postMessage() for strings and
// "message" events. An empty text tells the program that the document has begun.
const QString kChannelScript = R"js(
(function () {
    const invokeMethod = 6;
    let lastId = 0;
    function call(method, ...args) {
        qt.webChannelTransport.send(
            JSON.stringify({type: invokeMethod, id: ++lastId, object: 'inbox', method, args}));
    }
    const webview = new EventTarget();
    webview.postMessage = function (message) {
        if (typeof message === 'string' && message !== '') call('Post', message.split('"'));
    };
    let dropped = new WeakMap();  // the files that were dropped last, with their places among them
    window.addEventListener('drop', function (event) {
        if (event.isTrusted) dropped = new WeakMap(Array.from(event.dataTransfer.files, (file, i) => [file, i]));
    }, true);
    webview.postMessageWithAdditionalObjects = function (message, objects) {
        if (typeof message !== 'string' || message === '') return;
        call('PostWithFiles', message, Array.from(objects, (object) => dropped.get(object) ?? -1));
    };
    window.chrome = window.chrome || {};
    window.chrome.webview = webview;
    call('Post', []);
})();
)js";

// Whether the document has drawn two pictures since this was first asked: by the second, the first is on the
// screen. Runs in a world of its own, so that any page may be asked.
constexpr char kHasDrawn[] =
    "(function(){if(window.drawn===undefined){window.drawn=false;requestAnimationFrame(function(){"
    "requestAnimationFrame(function(){window.drawn=true;});});}return window.drawn;})()";

const QUrl kEmptyPage("about:blank");

// The address of a page that consists of a text, and what it reads as its own origin.
constexpr char kTextScheme[] = "data";
constexpr char kTextOrigin[] = "null";

// What a document at this address reads as its own location.origin.
QString OriginOf(QUrl address) {
    if (address.scheme() == kTextScheme) return kTextOrigin;
    const int usualPort = address.scheme() == "https" ? 443 : 80;
    if (address.port() == usualPort) address.setPort(-1);
    return address.toString(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery |
                            QUrl::RemoveFragment | QUrl::FullyEncoded);
}

QString ToJson(const QVariant& value) {
    const QJsonArray list{QJsonValue::fromVariant(value)};
    const QByteArray json = QJsonDocument(list).toJson(QJsonDocument::Compact);
    return QString::fromUtf8(json.mid(1, json.size() - 2));
}

// The script for a document of this origin and no other. Its value stays what it was.
QString OnlyAt(const QString& origin, const QString& script) {
    return "if(location.origin===" + ToJson(origin) + "){" + script + "\n}else{" + ToJson(kNotRun) + "}";
}

LoadError ToLoadError(int engineCode) {
    switch (engineCode) {
        case -3:  // aborted
            return LoadError::Cancelled;
        case -106:  // internet disconnected
            return LoadError::Disconnected;
        case -7:    // timed out
        case -118:  // connection timed out
            return LoadError::TimedOut;
        default:
            return LoadError::Other;
    }
}

NavigationResult ToResult(const QWebEngineLoadingInfo& info) {
    const bool hasAnswer = info.errorDomain() == QWebEngineLoadingInfo::HttpStatusCodeDomain;
    if (hasAnswer && !info.isErrorPage()) return {.httpStatus = info.errorCode()};
    if (hasAnswer) return {.error = LoadError::Other, .httpStatus = info.errorCode()};
    if (info.status() == QWebEngineLoadingInfo::LoadSucceededStatus) return {};
    return {.error = ToLoadError(info.errorCode()), .errorCode = info.errorCode()};
}

QStringList GetLocalFiles(const QMimeData& data) {
    QStringList paths;
    for (const QUrl& address : data.urls()) {
        if (address.isLocalFile()) paths += address.toLocalFile();
    }
    return paths;
}

// By value: the handler may destroy its owner, and itself with it.
template <typename Handler, typename... Arguments>
void Call(Handler handler, const Arguments&... arguments) {
    if (handler) handler(arguments...);
}

}  // namespace

void PageView::hideEvent(QHideEvent* event) {
    QWebEngineView::hideEvent(event);
    if (!isSuspended) page()->setVisible(true);
}

bool PageView::event(QEvent* event) {
    const bool isDrag = event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove ||
                        event->type() == QEvent::DragLeave || event->type() == QEvent::Drop;
    if (!isDrag || !takeDroppedFiles) return QWebEngineView::event(event);
    if (event->type() == QEvent::DragLeave) return true;

    auto& drag = static_cast<QDropEvent&>(*event);
    const QStringList paths = GetLocalFiles(*drag.mimeData());
    drag.setDropAction(Qt::CopyAction);  // whoever moves files deletes them afterwards
    drag.setAccepted(!paths.isEmpty());
    if (event->type() == QEvent::Drop && !paths.isEmpty()) takeDroppedFiles(paths);
    return true;
}

void PageView::dropEvent(QDropEvent* event) {
    droppedFiles = GetLocalFiles(*event->mimeData());
    QWebEngineView::dropEvent(event);
}

void PageView::childEvent(QChildEvent* event) {
    QWebEngineView::childEvent(event);
    if (event->added()) event->child()->installEventFilter(this);
}

bool PageView::eventFilter(QObject* child, QEvent* event) {
    const bool isZoom =
        event->type() == QEvent::Wheel && static_cast<QWheelEvent*>(event)->modifiers() & Qt::ControlModifier;
    const bool isEscape = event->type() == QEvent::KeyPress &&
                          static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape && window()->isFullScreen();
    if (isEscape) triggerPageAction(QWebEnginePage::ExitFullScreen);
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress)
        static_cast<EnginePage*>(page())->ExpectAnswer();
    return (isZoom && !zoomsByWheel) || isEscape || QWebEngineView::eventFilter(child, event);
}

EnginePageHost::EnginePageHost(QWebEngineProfile& profile, LaunchScheme& launches,
                               const PictureGuard& pictureGuard, const WebEngine::Settings& settings)
    : launches_(launches),
      pictureGuard_(pictureGuard),
      settings_(settings),
      inbox_([this](const QString& text, const QJsonArray& droppedFiles) { OnText(text, droppedFiles); }),
      view_(new PageView),
      page_(new EnginePage(profile, *view_)) {
    view_->setPage(page_);
    SetBrowserTools(BrowserTools::Off);
    auto* channel = new QWebChannel(page_);
    channel->registerObject("inbox", &inbox_);
    page_->setWebChannel(channel);

    QObject::connect(page_, &QWebEnginePage::navigationRequested, &inbox_,
                     [this](QWebEngineNavigationRequest& request) { OnNavigationRequested(request); });
    QObject::connect(page_, &QWebEnginePage::loadingChanged, &inbox_,
                     [this](const QWebEngineLoadingInfo& info) { OnLoadingChanged(info); });
    QObject::connect(page_, &QWebEnginePage::renderProcessTerminated, &inbox_,
                     [this](QWebEnginePage::RenderProcessTerminationStatus status, int exitCode) {
                         Call(onProcessFailed_, ProcessFailure{.reason = status, .exitCode = exitCode});
                     });
    QObject::connect(
        page_, &QWebEnginePage::newWindowRequested, &inbox_,
        [this](QWebEngineNewWindowRequest& request) { Call(onNewWindow_, request.requestedUrl()); });
    QObject::connect(page_, &QWebEnginePage::certificateError, &inbox_,
                     [this](const QWebEngineCertificateError& error) { OnCertificateError(error); });
    ServeRequests();
}

EnginePageHost::~EnginePageHost() {
    if (!view_) return;
    if (fillsScreen_) FillScreen(false);
    view_->hide();
    view_->setParent(nullptr);
    page_->DeleteView();
}

void EnginePageHost::SetWindow(uint64_t window) {
    const auto* former = page_->findChild<QWebEngineUrlRequestInterceptor*>();
    page_->setUrlRequestInterceptor(new RequestOwner(window, page_));
    delete former;
}

void EnginePageHost::SetFileDropHandler(std::function<void(const QStringList&)> handler) {
    view_->takeDroppedFiles = std::move(handler);
}

void EnginePageHost::SetDocumentScript(const QString& name, const QString& source) {
    const auto known = std::find_if(documentScripts_.begin(), documentScripts_.end(),
                                    [&](const auto& script) { return script.first == name; });
    if (known != documentScripts_.end()) {
        known->second = source;
    } else {
        documentScripts_.emplace_back(name, source);
    }
    InstallDocumentScripts(scriptOrigin_);
}

void EnginePageHost::Open(const QUrl& address, Owner owner) {
    // The engine says nothing of such an address, or shows an empty page.
    if (address.host().isEmpty() && address.scheme() != "about") {
        return PostToUi(anchor_.GetTarget(),
                        [this] { Call(onCompleted_, NavigationResult{.error = LoadError::Other}); });
    }
    Begin(owner, OriginOf(address));
    page_->load(address);
    // Only now does it have an effect. A page that isn't visible is throttled and draws nothing.
    page_->setVisible(true);
}

void EnginePageHost::LoadText(const QString& html) {
    Begin(Owner::Program, kTextOrigin);
    page_->setHtml(html);
    page_->setVisible(true);
}

void EnginePageHost::Begin(Owner owner, const QString& origin) {
    page_->SetSilent(false);
    onUnloaded_ = {};
    waiting_.reset();
    owner_ = owner;
    loadedOrigin_ = origin;
}

void EnginePageHost::Unload(std::function<void()> onGone) {
    page_->runJavaScript("if(origin!=='null')sessionStorage.clear()", QWebEngineScript::ApplicationWorld);
    LoadForeign(kEmptyPage);
    page_->SetSilent(true);
    onUnloaded_ = std::move(onGone);
    isUnloaded_ = true;
}

void EnginePageHost::OnUnloading(const QWebEngineLoadingInfo& info) {
    const bool isGone =
        info.status() == QWebEngineLoadingInfo::LoadSucceededStatus && info.url() == kEmptyPage;
    if (isGone) Call(std::exchange(onUnloaded_, {}));
}

void EnginePageHost::Reload() {
    page_->triggerAction(QWebEnginePage::Reload);
}

QUrl EnginePageHost::GetAddress() const {
    return page_->url();
}

bool EnginePageHost::IsTrusted(const QUrl& address) const {
    if (owner_ != Owner::Program) return false;
    if (address.host().isEmpty()) {  // "about:blank" is nobody's
        return address.scheme() == kTextScheme && loadedOrigin_ == kTextOrigin;
    }
    return OriginOf(address) == loadedOrigin_ || (settings_.isTrusted && settings_.isTrusted(address));
}

// The web channel drops what a replaced document still sends, so the page's address is the sender's.
void EnginePageHost::OnText(const QString& text, const QJsonArray& droppedFiles) {
    if (!IsTrusted(GetAddress())) return;
    if (text.isEmpty()) {
        documentHasBegun_ = true;
        EndQuestion({});  // the former document may not answer any more
        view_->droppedFiles.clear();
        if (std::exchange(isUnloaded_, false)) page_->history()->clear();
        SetRightsOf(GetAddress());
        return Call(onContentLoading_);
    }
    for (const QJsonValue& place : droppedFiles) {
        DroppedPathList() += view_->droppedFiles.value(place.toInt(-1));
    }
    const auto forget = qScopeGuard([] { DroppedPathList().clear(); });
    Call(onMessage_, text);
}

void EnginePageHost::RunScript(const QString& script, std::function<void(const QString&)> onResult) {
    const QUrl address = GetAddress();
    if (!IsTrusted(address)) return Call(onResult, QString());

    RunGuarded(OnlyAt(OriginOf(address), script), onResult);
}

void EnginePageHost::RunGuarded(const QString& guarded, const std::function<void(const QString&)>& onResult) {
    if (waiting_) return waiting_->push_back([=, this] { RunGuarded(guarded, onResult); });
    if (!onResult) return page_->runJavaScript(guarded);
    page_->runJavaScript(guarded, [host = anchor_.GetTarget(), onResult](const QVariant& value) {
        if (host.IsAlive()) onResult(value == kNotRun ? QString() : ToJson(value));
    });
}

void EnginePageHost::RunScriptIf(const QString& condition, std::function<QString()> makeScript) {
    if (!IsTrusted(GetAddress())) return;
    if (waiting_) return waiting_->push_back([=, this] { RunScriptIf(condition, makeScript); });
    const auto waiting = std::make_shared<std::vector<std::function<void()>>>();
    RunScript(condition, [this, makeScript, question = std::weak_ptr(waiting)](const QString& answer) {
        if (question.expired()) return;  // another document has begun
        EndQuestion(answer == "true" ? makeScript : nullptr);
    });
    waiting_ = waiting;
}

void EnginePageHost::EndQuestion(const std::function<QString()>& makeScript) {
    const auto scripts = std::exchange(waiting_, {});
    if (makeScript) RunScript(makeScript(), {});
    if (!scripts) return;
    for (const auto& run : *scripts) run();
}

void EnginePageHost::PostJson(const QString& json) {
    // As a text for the page to parse, so that it can never be anything but data.
    RunScript(
        "chrome.webview.dispatchEvent(new MessageEvent('message',{data:JSON.parse(" + ToJson(json) + ")}))",
        {});
}

void EnginePageHost::Ping(std::function<void()> onAnswer) {
    page_->runJavaScript("1", QWebEngineScript::ApplicationWorld,
                         [host = anchor_.GetTarget(), onAnswer](const QVariant& value) {
                             if (host.IsAlive() && value.isValid()) onAnswer();
                         });
}

void EnginePageHost::Suspend() {
    view_->isSuspended = true;
    page_->setVisible(false);  // only such a page can be frozen
    page_->setLifecycleState(QWebEnginePage::LifecycleState::Frozen);
}

void EnginePageHost::Resume() {
    view_->isSuspended = false;
    page_->setLifecycleState(QWebEnginePage::LifecycleState::Active);
    page_->setVisible(true);
}

void EnginePageHost::SetZoomFactor(double factor) {
    page_->setZoomFactor(factor);
}

void EnginePageHost::SetBackgroundColor(const QColor& color) {
    page_->setBackgroundColor(color);
}

void EnginePageHost::SetBrowserTools(BrowserTools tools) {
    const bool isOn = tools == BrowserTools::On;
    view_->setContextMenuPolicy(isOn ? Qt::DefaultContextMenu : Qt::NoContextMenu);
    qDeleteAll(view_->findChildren<QShortcut*>(Qt::FindDirectChildrenOnly));
    if (!isOn) return;
    new QShortcut(Qt::Key_F5, view_, [this] { Reload(); });
    new QShortcut(Qt::Key_F12, view_, [this] { ShowDeveloperTools(); });
}

void EnginePageHost::ShowDeveloperTools() {
    if (!page_->devToolsPage()) {
        auto* tools = new QWebEngineView(view_);
        tools->setWindowFlag(Qt::Window);
        tools->setPage(new QWebEnginePage(page_->profile(), tools));
        page_->setDevToolsPage(tools->page());
        tools->resize(1000, 700);
    }
    QWebEngineView::forPage(page_->devToolsPage())->show();
}

void EnginePageHost::OnNavigationRequested(QWebEngineNavigationRequest& request) {
    if (launches_.IsSchemeOf(request.url())) {
        return launches_.Expect(
            [this, host = anchor_.GetTarget()](const QUrl& address, const QUrl& initiator) {
                if (host.IsAlive()) Call(onLaunch_, address, initiator);
            });
    }
    // The request itself would be blocked, but only after the page has gone.
    if (pictureGuard_.IsPictureAddress(request.url())) return request.reject();
    if (!request.isMainFrame()) return;

    // A script that leads away from its page counts as a redirect, too. But then there was a page.
    const bool isFromPage = std::exchange(documentHasBegun_, false);
    const bool isRedirect =
        request.navigationType() == QWebEngineNavigationRequest::RedirectNavigation && !isFromPage;
    if (mayStart_ && !mayStart_({.address = request.url(), .isRedirect = isRedirect}))
        return request.reject();
    // A foreign document must not begin with the old one's rights, and the old one never gets the next one's.
    if (!IsTrusted(request.url())) SetRightsOf(request.url());
    InstallDocumentScripts(IsTrusted(request.url()) ? OriginOf(request.url()) : QString());
}

void EnginePageHost::OnCertificateError(QWebEngineCertificateError error) {
    if (error.type() != QWebEngineCertificateError::CertificateAuthorityInvalid) return;
    if (!settings_.isGoodCertificate) return;
    if (settings_.isGoodCertificate(error.url().host(), error.certificateChain())) error.acceptCertificate();
}

void EnginePageHost::OnLoadingChanged(const QWebEngineLoadingInfo& info) {
    if (onUnloaded_) return OnUnloading(info);
    if (info.status() == QWebEngineLoadingInfo::LoadStartedStatus || launches_.IsSchemeOf(info.url())) return;
    SetRightsOf(GetAddress());

    // Trusted documents have said themselves that they began.
    const bool isSilent = info.isErrorPage() || !IsTrusted(GetAddress());
    const UiAnchor::Target host = anchor_.GetTarget();
    if (isSilent && info.status() != QWebEngineLoadingInfo::LoadStoppedStatus) Call(onContentLoading_);
    if (host.IsAlive()) Call(onCompleted_, ToResult(info));
    if (host.IsAlive()) AwaitDrawing();
}

void EnginePageHost::AwaitDrawing() {
    if (!onDrawn_) return;
    page_->runJavaScript(kHasDrawn, QWebEngineScript::ApplicationWorld,
                         [this, host = anchor_.GetTarget()](const QVariant& hasDrawn) {
                             if (!host.IsAlive()) return;
                             hasDrawn.toBool() ? Call(onDrawn_) : drawingTimer_.StartOnce(kDrawingPause);
                         });
}

// From the first moment on in which there is something to draw, not only from the load's end.
void EnginePageHost::InstallDrawingWatch() {
    QWebEngineScript script;
    script.setSourceCode(kHasDrawn);
    script.setInjectionPoint(QWebEngineScript::DocumentReady);
    script.setWorldId(QWebEngineScript::ApplicationWorld);
    page_->scripts().insert(script);
}

void EnginePageHost::InstallDocumentScripts(const QString& origin) {
    scriptOrigin_ = origin;
    page_->scripts().clear();
    if (onDrawn_) InstallDrawingWatch();
    if (origin.isEmpty()) return;

    const auto install = [&](const QString& source) {
        QWebEngineScript script;
        script.setSourceCode(OnlyAt(origin, source));
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        page_->scripts().insert(script);
    };
    install(kChannelScript);
    for (const auto& [name, source] : documentScripts_) {
        if (!source.isEmpty()) install(source);
    }
}
