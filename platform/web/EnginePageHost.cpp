#include "platform/web/EnginePageHost.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QUuid>
#include <QWebChannel>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNavigationRequest>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

namespace {

// What a document at this address reads as its own location.origin.
QString OriginOf(const QUrl& address) {
    const QString scheme = address.scheme();
    const int usualPort = scheme == "https" ? 443 : scheme == "http" ? 80 : -1;
    QString origin = scheme + "://" + address.host(QUrl::FullyEncoded);
    if (address.port(usualPort) != usualPort) origin += ":" + QString::number(address.port());
    return origin;
}

QString ToJson(const QVariant& value) {
    const QByteArray list =
        QJsonDocument(QJsonArray{QJsonValue::fromVariant(value)}).toJson(QJsonDocument::Compact);
    return QString::fromUtf8(list.mid(1, list.size() - 2));
}

// The script, run only in a document of this origin. Its value stays the script's value.
QString OnlyAt(const QString& origin, const QString& script, const QString& otherwise = "undefined") {
    return "if(location.origin===" + ToJson(origin) + "){" + script + "\n}else{" + otherwise + "}";
}

constexpr char kNotRun[] = "\u0001not run";

// Gives pages window.chrome.webview: postMessage() for strings, and "message" events.
const char kChannelScript[] = R"js(
(function () {
    const transport = qt.webChannelTransport;
    const invokeMethod = 6;
    let lastId = 0;
    const webview = new EventTarget();
    webview.postMessage = function (message) {
        if (typeof message !== 'string') return;
        transport.send(JSON.stringify(
            {type: invokeMethod, id: ++lastId, object: 'inbox', method: 'Post', args: [PASS, message]}));
    };
    window.chrome = window.chrome || {};
    window.chrome.webview = webview;
})();
)js";

}  // namespace

EnginePageHost::EnginePageHost(QWebEngineProfile& profile, std::function<bool(const QUrl&)> isTrusted)
    : isTrusted_(std::move(isTrusted)),
      pass_(QUuid::createUuid().toString(QUuid::WithoutBraces)),
      inbox_(pass_,
             [this](const QString& text) {
                 if (IsTrusted(GetAddress()) && onMessage_) onMessage_(text);
             }),
      view_(new QWebEngineView),
      page_(new QWebEnginePage(&profile, view_)) {
    view_->setPage(page_);
    auto* channel = new QWebChannel(page_);
    channel->registerObject("inbox", &inbox_);
    page_->setWebChannel(channel);

    QObject::connect(page_, &QWebEnginePage::navigationRequested, &inbox_,
                     [this](QWebEngineNavigationRequest& request) { OnNavigationRequested(request); });
    QObject::connect(page_, &QWebEnginePage::loadingChanged, &inbox_,
                     [this](const QWebEngineLoadingInfo& info) { OnLoadingChanged(info); });
    QObject::connect(page_, &QWebEnginePage::renderProcessTerminated, &inbox_,
                     [this](QWebEnginePage::RenderProcessTerminationStatus status, int exitCode) {
                         if (onProcessFailed_) onProcessFailed_({.reason = status, .exitCode = exitCode});
                     });
    QObject::connect(page_, &QWebEnginePage::newWindowRequested, &inbox_,
                     [this](QWebEngineNewWindowRequest& request) {
                         if (onNewWindow_) onNewWindow_(request.requestedUrl());
                     });
}

EnginePageHost::~EnginePageHost() {
    if (!view_) return;
    view_->hide();
    view_->setParent(nullptr);
    view_->deleteLater();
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

void EnginePageHost::Load(const QUrl& address) {
    Open(address, Owner::Program);
}

void EnginePageHost::LoadForeign(const QUrl& address) {
    Open(address, Owner::Foreign);
}

void EnginePageHost::Open(const QUrl& address, Owner owner) {
    owner_ = owner;
    loadedOrigin_ = OriginOf(address);
    page_->load(address);
    // A page that isn't visible gets one timer a second and never draws. Before load() this has no effect.
    page_->setVisible(true);
}

void EnginePageHost::Reload() {
    page_->triggerAction(QWebEnginePage::Reload);
}

QUrl EnginePageHost::GetAddress() const {
    return page_->url();
}

bool EnginePageHost::IsTrusted(const QUrl& address) const {
    return owner_ == Owner::Program && (OriginOf(address) == loadedOrigin_ || isTrusted_(address));
}

void EnginePageHost::RunScript(const QString& script, std::function<void(const QString&)> onResult) {
    const QUrl address = GetAddress();
    if (!IsTrusted(address)) {
        if (onResult) onResult({});
        return;
    }
    const QString guarded = OnlyAt(OriginOf(address), script, ToJson(QString(kNotRun)));
    if (!onResult) return page_->runJavaScript(guarded);
    page_->runJavaScript(guarded, [target = anchor_.GetTarget(), onResult](const QVariant& value) {
        if (target.IsAlive()) onResult(value == QVariant(QString(kNotRun)) ? QString() : ToJson(value));
    });
}

void EnginePageHost::PostJson(const QString& json) {
    RunScript("chrome.webview.dispatchEvent(new MessageEvent('message',{data:" + json + "}))", {});
}

void EnginePageHost::Suspend() {
    page_->setVisible(false);
    page_->setLifecycleState(QWebEnginePage::LifecycleState::Frozen);
}

void EnginePageHost::Resume() {
    page_->setLifecycleState(QWebEnginePage::LifecycleState::Active);
    page_->setVisible(true);
}

void EnginePageHost::SetZoomFactor(double factor) {
    page_->setZoomFactor(factor);
}

void EnginePageHost::SetBackgroundColor(const QColor& color) {
    page_->setBackgroundColor(color);
}

void EnginePageHost::OnNavigationRequested(QWebEngineNavigationRequest& request) {
    if (!request.isMainFrame()) return;
    const bool isRedirect = request.navigationType() == QWebEngineNavigationRequest::RedirectNavigation;
    if (mayStart_ && !mayStart_({.address = request.url(), .isRedirect = isRedirect}))
        return request.reject();
    InstallDocumentScripts(IsTrusted(request.url()) ? OriginOf(request.url()) : QString());
}

void EnginePageHost::OnLoadingChanged(const QWebEngineLoadingInfo& info) {
    if (info.status() == QWebEngineLoadingInfo::LoadStartedStatus) return;
    if (!onCompleted_) return;
    NavigationResult result;
    if (info.status() != QWebEngineLoadingInfo::LoadSucceededStatus) result.error = LoadError::Other;
    result.errorCode = info.errorCode();
    onCompleted_(result);
}

void EnginePageHost::InstallDocumentScripts(const QString& origin) {
    scriptOrigin_ = origin;
    page_->scripts().clear();
    if (origin.isEmpty()) return;
    const auto install = [&](const QString& name, const QString& source) {
        QWebEngineScript script;
        script.setName(name);
        script.setSourceCode(OnlyAt(origin, source));
        script.setInjectionPoint(QWebEngineScript::DocumentCreation);
        script.setWorldId(QWebEngineScript::MainWorld);
        page_->scripts().insert(script);
    };
    install("channel", QString(kChannelScript).replace("PASS", ToJson(pass_)));
    for (const auto& [name, source] : documentScripts_) {
        if (!source.isEmpty()) install(name, source);
    }
}
