#include "platform/WindowStack.h"

#include <algorithm>

#include "platform/XServer.h"

namespace {

constexpr uint32_t kAllDesktops = 0xFFFFFFFF;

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
