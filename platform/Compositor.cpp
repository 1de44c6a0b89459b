#include "platform/Compositor.h"

#include "platform/XServer.h"

bool IsCompositorRunning() {
    const XServer server = GetXServer();
    if (!server) return false;
    const auto request = xcb_get_selection_owner(server.connection, FindXAtom(server, "_NET_WM_CM_S0"));
    const XReply<xcb_get_selection_owner_reply_t> reply(
        xcb_get_selection_owner_reply(server.connection, request, nullptr));
    return reply && reply->owner != XCB_WINDOW_NONE;
}
