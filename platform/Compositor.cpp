#include "platform/Compositor.h"

#include <QWindow>

#include "platform/XServer.h"

bool IsCompositorRunning() {
    const XServer server = GetXServer();
    if (!server) return true;  // as every desktop without X does
    const auto request = xcb_get_selection_owner(server.connection, FindXAtom(server, "_NET_WM_CM_S0"));
    const XReply<xcb_get_selection_owner_reply_t> reply(
        xcb_get_selection_owner_reply(server.connection, request, nullptr));
    return reply && reply->owner != XCB_WINDOW_NONE;
}

void SetOpacity(QWindow& window, double opacity) {
    window.setOpacity(opacity);
    // Else it waits for whatever Qt has to say next.
    if (const XServer server = GetXServer()) xcb_flush(server.connection);
}
