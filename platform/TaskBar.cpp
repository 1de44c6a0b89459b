#include "platform/TaskBar.h"

#include <QWindow>

#include "platform/XServer.h"

void HideFromTaskBar(const QWindow& window) {
    constexpr uint32_t kAdd = 1;
    constexpr uint32_t kFromProgram = 1;
    const XServer server = GetXServer();
    if (!server) return;
    const std::array<xcb_atom_t, 2> states = {FindXAtom(server, "_NET_WM_STATE_SKIP_TASKBAR"),
                                              FindXAtom(server, "_NET_WM_STATE_SKIP_PAGER")};
    if (window.isVisible()) {
        AskWindowManager(server, window.winId(), "_NET_WM_STATE", {kAdd, states[0], states[1], kFromProgram});
    } else {
        // Qt adds what it knows of the window itself.
        xcb_change_property(server.connection, XCB_PROP_MODE_REPLACE, window.winId(),
                            FindXAtom(server, "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, states.size(),
                            states.data());
    }
}
