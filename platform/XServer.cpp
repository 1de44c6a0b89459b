#include "platform/XServer.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <cstring>

XServer GetXServer() {
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    xcb_connection_t* connection = x11 ? x11->connection() : nullptr;
    if (!connection) return {};
    return {connection, GetXRoot(connection)};
}

xcb_atom_t FindXAtom(const XServer& server, const char* name) {
    const auto request = xcb_intern_atom(server.connection, false, strlen(name), name);
    const XReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(server.connection, request, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

std::vector<uint32_t> GetXProperty(const XServer& server, xcb_window_t window, const char* name) {
    return GetXProperty(server, window, FindXAtom(server, name));
}

std::vector<uint32_t> GetXProperty(const XServer& server, xcb_window_t window, xcb_atom_t property) {
    constexpr uint32_t kLongest = 4096;
    const auto request =
        xcb_get_property(server.connection, false, window, property, XCB_GET_PROPERTY_TYPE_ANY, 0, kLongest);
    const XReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(server.connection, request, nullptr));
    if (!reply || reply->format != 32) return {};
    const auto* values = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
    return {values, values + reply->value_len};
}

xcb_window_t MakeHiddenXWindow(const XServer& server) {
    const xcb_window_t window = xcb_generate_id(server.connection);
    constexpr uint32_t kEvents = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(server.connection, 0, window, server.root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &kEvents);
    return window;
}

void AskWindowManager(const XServer& server, xcb_window_t window, const char* request,
                      const std::array<uint32_t, 5>& details) {
    xcb_client_message_event_t message = {};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window;
    message.type = FindXAtom(server, request);
    std::copy(details.begin(), details.end(), message.data.data32);
    xcb_send_event(server.connection, false, server.root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&message));
    xcb_flush(server.connection);
}

std::optional<QPoint> GetXPlace(const XServer& server, xcb_window_t window) {
    const auto request = xcb_translate_coordinates(server.connection, window, server.root, 0, 0);
    const XReply<xcb_translate_coordinates_reply_t> reply(
        xcb_translate_coordinates_reply(server.connection, request, nullptr));
    if (!reply) return std::nullopt;
    return QPoint(reply->dst_x, reply->dst_y);
}

void SetXPlace(const XServer& server, xcb_window_t window, QPoint place) {
    const std::array<int32_t, 2> values = {place.x(), place.y()};
    xcb_configure_window(server.connection, window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, values.data());
    xcb_flush(server.connection);
}

QPoint FromXPixels(QPoint point) {
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QPoint corner = screen->geometry().topLeft();
        const QSizeF pixels = QSizeF(screen->size()) * screen->devicePixelRatio();
        if (QRect(corner, pixels.toSize()).contains(point)) {
            return corner + (QPointF(point - corner) / screen->devicePixelRatio()).toPoint();
        }
    }
    return point;
}
