#include "platform/web/RequestOwner.h"

#include <QMap>
#include <QUuid>
#include <QWebEngineUrlRequestJob>

namespace {

constexpr char kHeader[] = "Page-Window";

const QByteArray& GetPrefix() {
    static const QByteArray prefix = QUuid::createUuid().toByteArray(QUuid::Id128) + " ";
    return prefix;
}

}  // namespace

RequestOwner::RequestOwner(uint64_t window, QObject* page)
    : QWebEngineUrlRequestInterceptor(page), mark_(GetPrefix() + QByteArray::number(window)) {}

void RequestOwner::interceptRequest(QWebEngineUrlRequestInfo& request) {
    const bool isLocal = !request.requestUrl().scheme().startsWith("http");
    if (isLocal) request.setHttpHeader(kHeader, mark_);
}

std::optional<uint64_t> RequestOwner::FindWindow(const QWebEngineUrlRequestJob& request) {
    const QByteArray mark = request.requestHeaders().value(kHeader);
    if (!mark.startsWith(GetPrefix())) return std::nullopt;
    return mark.sliced(GetPrefix().size()).toULongLong();
}
