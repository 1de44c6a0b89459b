#include "platform/Foreground.h"

#include <QWindow>

#include "platform/XServer.h"

void SetForegroundWindow(QWindow& window) {
    window.requestActivate();

    // Qt asks in the program's own name, with the time of the user's last click in it. When that was long
    // ago, the desktop only lets the task bar blink. It never refuses a task bar, which acts for the user.
    const XServer server = GetXServer();
    if (!server) return;

    constexpr uint32_t kFromTaskBar = 2;
    xcb_client_message_event_t request = {};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = window.winId();
    request.type = FindXAtom(server, "_NET_ACTIVE_WINDOW");
    request.data.data32[0] = kFromTaskBar;
    xcb_send_event(server.connection, false, server.root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&request));
    xcb_flush(server.connection);
}
