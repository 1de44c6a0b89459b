#include "platform/web/WebEngine.h"

#include <unistd.h>

#include <QCoreApplication>
#include <QWebEngineProfile>
#include <QWebEngineScriptCollection>
#include <QWebEngineUrlScheme>

#include "platform/WebEnvironment.h"
#include "platform/web/EnginePageHost.h"
#include "platform/web/LaunchScheme.h"
#include "platform/web/PictureGuard.h"

namespace {

void SetSwitches(QString switches) {
    // Pages read the clipboard by navigator.clipboard. The older document.execCommand('paste') would let
    // every frame of a trusted page do so.
    switches += " --blink-settings=DOMPasteAllowed=false";
    // The browser refuses to run its sandbox as root.
    if (geteuid() == 0) switches += " --no-sandbox";
    qputenv(kWebEngineSwitches, qgetenv(kWebEngineSwitches) + " " + switches.toUtf8());
}

void RegisterScheme(const QByteArray& name, QWebEngineUrlScheme::Flags flags) {
    QWebEngineUrlScheme scheme(name);
    scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
    scheme.setFlags(flags);
    QWebEngineUrlScheme::registerScheme(scheme);
}

std::unique_ptr<QWebEngineProfile> MakeProfile(const QString& storageFolder) {
    if (storageFolder.isEmpty()) return std::make_unique<QWebEngineProfile>();
    auto profile = std::make_unique<QWebEngineProfile>("pages");
    profile->setPersistentStoragePath(storageFolder);
    profile->setCachePath(storageFolder);
    return profile;
}

}  // namespace

WebEngine::WebEngine(Settings settings) : settings_(std::move(settings)) {
    const QByteArray ownSwitches = qgetenv(kWebEngineSwitches);
    SetSwitches(settings_.switches);
    if (!settings_.localScheme.isEmpty()) {
        RegisterScheme(settings_.localScheme,
                       QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
    }
    for (const QByteArray& scheme : settings_.launchSchemes) RegisterScheme(scheme, {});

    profile_ = MakeProfile(settings_.storageFolder);
    // A script of a single page often comes too late for a frame that the page itself fills.
    profile_->scripts()->insert(EnginePage::MakeProgressReport());
    // The engine has read them; they aren't for what this program starts.
    qputenv(kWebEngineSwitches, ownSwitches);
    localFiles_ = std::make_unique<LocalFileScheme>(settings_.foldersByHost, settings_.findersByHost,
                                                    settings_.picturesByHost);
    if (!settings_.localScheme.isEmpty()) {
        profile_->installUrlSchemeHandler(settings_.localScheme, localFiles_.get());
    }
    launches_ = std::make_unique<LaunchScheme>(settings_.launchSchemes);
    for (const QByteArray& scheme : settings_.launchSchemes) {
        profile_->installUrlSchemeHandler(scheme, launches_.get());
    }
    std::set<QString> pictureHosts;
    for (const auto& [host, source] : settings_.picturesByHost) pictureHosts.insert(host);
    pictureGuard_ = std::make_unique<PictureGuard>(settings_.localScheme, std::move(pictureHosts));
    profile_->setUrlRequestInterceptor(pictureGuard_.get());
}

WebEngine::~WebEngine() {
    // Pages go when the event loop comes round, and all must be gone before their profile.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

std::unique_ptr<PageHost> WebEngine::CreatePage() {
    return std::make_unique<EnginePageHost>(*profile_, *launches_, *pictureGuard_, settings_);
}
