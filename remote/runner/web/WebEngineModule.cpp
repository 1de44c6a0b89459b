// What the program loads when it has a page to show (WebModule.h).

#include "platform/web/WebEngine.h"
#include "remote/runner/viewer/WebModule.h"

PageHostFactory rc::StartWebEngine(CertificateTest isGoodCertificate) {
    const auto engine =
        std::make_shared<WebEngine>(WebEngine::Settings{.isGoodCertificate = std::move(isGoodCertificate)});
    return [engine] { return engine->CreatePage(); };
}
