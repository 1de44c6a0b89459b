#include "platform/PixelPlace.h"

#include <QWindow>

#include "platform/XServer.h"

QPoint GetPixelPlace(const QWindow& window) {
    const XServer server = GetXServer();
    if (!server) return window.position();
    const auto request = xcb_translate_coordinates(server.connection, window.winId(), server.root, 0, 0);
    const XReply<xcb_translate_coordinates_reply_t> reply(
        xcb_translate_coordinates_reply(server.connection, request, nullptr));
    return reply ? QPoint(reply->dst_x, reply->dst_y) : QPoint();
}

void SetPixelPlace(const QWindow& window, QPoint place) {
    const XServer server = GetXServer();
    if (!server) return;
    const int32_t values[] = {place.x(), place.y()};
    xcb_configure_window(server.connection, window.winId(), XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y,
                         values);
    xcb_flush(server.connection);
}
