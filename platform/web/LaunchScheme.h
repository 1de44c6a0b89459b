// Turns the opening of an address into a request to the program: the page that shows the link stays, and
// hears of it with the origin that asked. UI thread.
#pragma once

#include <QByteArrayList>
#include <QUrl>
#include <QWebEngineUrlSchemeHandler>
#include <functional>
#include <utility>

class LaunchScheme : public QWebEngineUrlSchemeHandler {
public:
    using Handler = std::function<void(const QUrl& address, const QUrl& initiator)>;

    explicit LaunchScheme(QByteArrayList names) : names_(std::move(names)) {}

    bool IsSchemeOf(const QUrl& address) const { return names_.contains(address.scheme().toUtf8()); }

    // The page that navigates now takes the request that follows. Without one (an image's address, say)
    // nothing happens.
    void Expect(Handler onLaunch) { onLaunch_ = std::move(onLaunch); }

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    const QByteArrayList names_;
    Handler onLaunch_;
};
