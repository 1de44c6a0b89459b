#include "platform/PixelPlace.h"

#include <QWindow>

#include "platform/XServer.h"

QPoint GetPixelPlace(const QWindow& window) {
    const XServer server = GetXServer();
    if (!server) return window.position();
    return GetXPlace(server, window.winId()).value_or(QPoint());
}

void SetPixelPlace(const QWindow& window, QPoint place) {
    const XServer server = GetXServer();
    if (server) SetXPlace(server, window.winId(), place);
}
