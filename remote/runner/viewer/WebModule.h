// The web engine, which this program loads only when there is a page to show: linked, it would cost every
// start more time than all the rest. UI thread.
#pragma once

#include <QList>
#include <functional>
#include <memory>

#include "platform/web/PageHost.h"

class QSslCertificate;

namespace rc {

// Whether a server may be trusted whose authority the engine doesn't know.
using CertificateTest = std::function<bool(const QString& host, const QList<QSslCertificate>& chain)>;

// All that the module has for others. The engine ends with what is returned.
extern "C" PageHostFactory StartWebEngine(CertificateTest isGoodCertificate);

class WebModule {
public:
    // Opens the module's file, and no more: after an update, another version lies at its place.
    WebModule();
    ~WebModule();
    WebModule(const WebModule&) = delete;
    WebModule& operator=(const WebModule&) = delete;

    // Loads the engine the first time, which takes about 0.2 s. Null when it can't be loaded. Pages go before
    // this object.
    std::unique_ptr<PageHost> CreatePage();

private:
    const int file_;
    PageHostFactory createPage_;
};

}  // namespace rc
