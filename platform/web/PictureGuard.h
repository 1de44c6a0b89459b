// Some hosts of the local scheme have pictures for pages to show, and for nothing else. Opened as a page, a
// frame or an object, an SVG would run its scripts, and a script could read any picture. The scheme's handler
// can't tell what a request is for: here each one passes before it gets there. UI thread.
#pragma once

#include <QString>
#include <QUrl>
#include <QWebEngineUrlRequestInterceptor>
#include <set>
#include <utility>

class PictureGuard : public QWebEngineUrlRequestInterceptor {
public:
    PictureGuard(QString scheme, std::set<QString> hosts)
        : scheme_(std::move(scheme)), hosts_(std::move(hosts)) {}

    bool IsPictureAddress(const QUrl& address) const {
        return address.scheme() == scheme_ && hosts_.contains(address.host());
    }

    void interceptRequest(QWebEngineUrlRequestInfo& request) override;

private:
    const QString scheme_;
    const std::set<QString> hosts_;
};
