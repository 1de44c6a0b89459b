// Says which window's page asks for a local file: the engine doesn't. The mark goes with the request in a
// header, together with a word that no page knows. UI thread.
#pragma once

#include <QWebEngineUrlRequestInterceptor>
#include <cstdint>
#include <optional>

class QWebEngineUrlRequestJob;

class RequestOwner : public QWebEngineUrlRequestInterceptor {
public:
    RequestOwner(uint64_t window, QObject* page);

    void interceptRequest(QWebEngineUrlRequestInfo& request) override;

    // Nothing for a page that nobody has marked.
    static std::optional<uint64_t> FindWindow(const QWebEngineUrlRequestJob& request);

private:
    const QByteArray mark_;
};
