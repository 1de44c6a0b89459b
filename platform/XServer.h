// The X server behind Qt, for what Qt doesn't offer. Only for this folder, and for remote/runner/desktop/
// with connections of its own: whoever else needs more gets a function here whose header doesn't know of X.
// UI thread; a connection of its own may belong to another one.
#pragma once

#include <xcb/xcb.h>

#include <QPoint>
#include <array>
#include <optional>
#include <vector>

#include "platform/XConnection.h"

struct XServer {
    xcb_connection_t* connection = nullptr;  // null without a display, as in most tests
    xcb_window_t root = XCB_WINDOW_NONE;

    explicit operator bool() const { return connection; }
};
XServer GetXServer();

xcb_atom_t FindXAtom(const XServer& server, const char* name);

// A property's numbers, windows or atoms. None when it isn't set.
std::vector<uint32_t> GetXProperty(const XServer& server, xcb_window_t window, xcb_atom_t property);
std::vector<uint32_t> GetXProperty(const XServer& server, xcb_window_t window, const char* name);

// One that nobody sees, for exchanging properties with other programs. The connection hears when they change.
xcb_window_t MakeHiddenXWindow(const XServer& server);

// In the property "_NET_WM_DESKTOP" of a window that is on each of them.
inline constexpr uint32_t kAllDesktops = 0xFFFFFFFF;

// Asks the window manager for something that concerns one of our windows.
void AskWindowManager(const XServer& server, xcb_window_t window, const char* request,
                      const std::array<uint32_t, 5>& details);

// Where a window's upper left corner is on the screens, in the server's pixels. Nothing when it has gone.
std::optional<QPoint> GetXPlace(const XServer& server, xcb_window_t window);
void SetXPlace(const XServer& server, xcb_window_t window, QPoint place);

// A point on the screens as Qt has it. Where everything is drawn larger, Qt scales each screen, but leaves
// its upper left corner where it is.
QPoint FromXPixels(QPoint point);
