#include "platform/Foreground.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QWindow>

namespace {

xcb_atom_t FindAtom(xcb_connection_t* display, const QByteArray& name) {
    const auto request = xcb_intern_atom(display, false, name.size(), name.constData());
    xcb_intern_atom_reply_t* reply = xcb_intern_atom_reply(display, request, nullptr);
    const xcb_atom_t atom = reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
    free(reply);
    return atom;
}

}  // namespace

void SetForegroundWindow(QWindow& window) {
    window.requestActivate();

    // Qt asks in the program's own name, with the time of the user's last click in it. When that was long
    // ago, the desktop only lets the task bar blink. It never refuses a task bar, which acts for the user.
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    xcb_connection_t* display = x11 ? x11->connection() : nullptr;
    if (!display) return;

    constexpr uint32_t kFromTaskBar = 2;
    xcb_client_message_event_t request = {};
    request.response_type = XCB_CLIENT_MESSAGE;
    request.format = 32;
    request.window = window.winId();
    request.type = FindAtom(display, "_NET_ACTIVE_WINDOW");
    request.data.data32[0] = kFromTaskBar;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(display)).data->root;
    xcb_send_event(display, false, root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&request));
    xcb_flush(display);
}
