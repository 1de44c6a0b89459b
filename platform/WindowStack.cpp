#include "platform/WindowStack.h"

#include <algorithm>

#include "platform/XServer.h"

namespace {

// In the server's pixels: Qt's places have gaps where two scaled screens meet.
QRect GetRect(const XServer& server, xcb_window_t window) {
    const auto request = xcb_get_geometry(server.connection, window);
    const std::optional<QPoint> place = GetXPlace(server, window);
    const XReply<xcb_get_geometry_reply_t> size(xcb_get_geometry_reply(server.connection, request, nullptr));
    if (!place || !size) return {};
    return {*place, QSize(size->width, size->height)};
}

// With the borders and the title bar that the desktop gives it.
QRect GetFrameRect(const XServer& server, xcb_window_t window) {
    const std::vector<uint32_t> frame = GetXProperty(server, window, "_NET_FRAME_EXTENTS");
    const auto border = [&](size_t i) { return i < frame.size() ? static_cast<int>(frame[i]) : 0; };
    return GetRect(server, window) + QMargins(border(0), border(2), border(1), border(3));
}

bool IsOnScreen(const XServer& server, xcb_window_t window) {
    const std::vector<uint32_t> states = GetXProperty(server, window, "_NET_WM_STATE");
    if (std::ranges::count(states, FindXAtom(server, "_NET_WM_STATE_HIDDEN")) > 0) return false;
    const std::vector<uint32_t> desktop = GetXProperty(server, window, "_NET_WM_DESKTOP");
    return desktop.empty() || desktop[0] == kAllDesktops ||
           desktop == GetXProperty(server, server.root, "_NET_CURRENT_DESKTOP");
}

// What a program calls all its windows.
QByteArray GetClass(const XServer& server, xcb_window_t window) {
    constexpr uint32_t kLongest = 64;
    const auto request =
        xcb_get_property(server.connection, false, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 0, kLongest);
    const XReply<xcb_get_property_reply_t> reply(xcb_get_property_reply(server.connection, request, nullptr));
    if (!reply) return {};
    return {static_cast<const char*>(xcb_get_property_value(reply.get())),
            xcb_get_property_value_length(reply.get())};
}

}  // namespace

std::vector<WId> FindWindowsBelow(const QWindow& window) {
    const XServer server = GetXServer();
    if (!server) return {};
    const QPoint middle = GetRect(server, window.winId()).center();
    std::vector<WId> found;
    for (const xcb_window_t other : GetXProperty(server, server.root, "_NET_CLIENT_LIST_STACKING")) {
        const bool isBelow = other != window.winId() && GetFrameRect(server, other).contains(middle) &&
                             IsOnScreen(server, other);
        if (isBelow) found.push_back(other);
    }
    std::ranges::reverse(found);
    return found;
}

std::vector<QRect> FindOwnWindowsOnTop(const QWindow& window) {
    const XServer server = GetXServer();
    if (!server) return {};
    const QByteArray ownClass = GetClass(server, window.winId());
    const xcb_atom_t above = FindXAtom(server, "_NET_WM_STATE_ABOVE");
    std::vector<QRect> found;
    for (const xcb_window_t other : GetXProperty(server, server.root, "_NET_CLIENT_LIST")) {
        const bool isMeant = other != window.winId() && GetClass(server, other) == ownClass &&
                             std::ranges::count(GetXProperty(server, other, "_NET_WM_STATE"), above) > 0 &&
                             IsOnScreen(server, other);
        if (!isMeant) continue;
        const QRect place = GetRect(server, other);
        found.emplace_back(FromXPixels(place.topLeft()), FromXPixels(place.bottomRight()));
    }
    return found;
}
