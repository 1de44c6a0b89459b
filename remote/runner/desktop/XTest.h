// Keys, buttons and the pointer, moved as if by the user's own hands: by X's extension for tests. Only for
// this folder.
#pragma once

#include <xcb/xtest.h>

#include <QPoint>

#include "platform/XConnection.h"
#include "remote/runner/desktop/Hands.h"

namespace rc {

inline void Press(xcb_connection_t* connection, Holdable what) {
    const uint8_t press = what.kind == Holdable::Kind::Key ? XCB_KEY_PRESS : XCB_BUTTON_PRESS;
    xcb_test_fake_input(connection, press, what.number, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
}

inline void LetGo(xcb_connection_t* connection, Holdable what) {
    const uint8_t release = what.kind == Holdable::Kind::Key ? XCB_KEY_RELEASE : XCB_BUTTON_RELEASE;
    xcb_test_fake_input(connection, release, what.number, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
}

inline void Tap(xcb_connection_t* connection, Holdable what) {
    Press(connection, what);
    LetGo(connection, what);
}

inline void MovePointer(xcb_connection_t* connection, QPoint place) {
    constexpr uint8_t kAbsolute = 0;
    xcb_test_fake_input(connection, XCB_MOTION_NOTIFY, kAbsolute, XCB_CURRENT_TIME, GetXRoot(connection),
                        place.x(), place.y(), 0);
}

// Returns when all of it has been done. What has only been sent is lost when the connection ends with answers
// unread.
inline void WaitForServer(xcb_connection_t* connection) {
    free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
}

}  // namespace rc
