#include "platform/Foreground.h"

#include <QGuiApplication>
#include <QWindow>

#include "platform/DesktopPortal.h"
#include "platform/XServer.h"

namespace {

xcb_window_t FindKeyboardOwner(const XServer& server) {
    const auto request = xcb_get_input_focus(server.connection);
    const XReply<xcb_get_input_focus_reply_t> reply(
        xcb_get_input_focus_reply(server.connection, request, nullptr));
    return reply ? reply->focus : xcb_window_t{XCB_WINDOW_NONE};
}

}  // namespace

void SetForegroundWindow(QWindow& shown) {
    // One that waits for an answer leaves the keyboard with the question, which brings it to the front, too.
    // What the desktop itself asks has a window of ours that nobody sees.
    QWindow* question = QGuiApplication::modalWindow();
    const bool isAsking = question && question->isVisible() && shown.isAncestorOf(question);
    QWindow& window = isAsking ? *question : shown;
    window.requestActivate();

    // Qt asks in the program's own name, with the time of the user's last click in it. When that was long
    // ago, the desktop only lets the task bar blink. It never refuses a task bar, which acts for the user.
    constexpr uint32_t kFromTaskBar = 2;
    const XServer server = GetXServer();
    if (server) AskWindowManager(server, window.winId(), "_NET_ACTIVE_WINDOW", {kFromTaskBar});
}

KeyboardLoan::KeyboardLoan(QWindow& window)
    : borrower_(window),
      owner_(GetXServer() ? FindKeyboardOwner(GetXServer()) : xcb_window_t{XCB_WINDOW_NONE}) {
    const XServer server = GetXServer();
    if (!server || !UsesPortal()) {
        window.requestActivate();
        return;
    }
    // On Wayland GNOME passes keys on to the window that it sees getting the keyboard, and to none when it
    // doesn't know that one yet. It knows all that were shown before a question, once it answers that.
    answer_ = MakeHiddenXWindow(server);
    qGuiApp->installNativeEventFilter(this);
    AskWindowManager(server, answer_, "_NET_REQUEST_FRAME_EXTENTS", {});
}

KeyboardLoan::~KeyboardLoan() {
    const XServer server = GetXServer();
    if (!server) return;
    if (answer_) xcb_destroy_window(server.connection, answer_);
    if (FindKeyboardOwner(server) != borrower_.winId()) return;
    xcb_set_input_focus(server.connection, XCB_INPUT_FOCUS_PARENT, owner_, XCB_CURRENT_TIME);
}

bool KeyboardLoan::nativeEventFilter(const QByteArray& type, void* message, qintptr*) {
    if (type != "xcb_generic_event_t") return false;
    const auto& event = *static_cast<const xcb_property_notify_event_t*>(message);
    if (event.response_type == XCB_PROPERTY_NOTIFY && event.window == answer_) borrower_.requestActivate();
    return false;
}
