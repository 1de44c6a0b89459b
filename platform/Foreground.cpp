#include "platform/Foreground.h"

#include <QGuiApplication>
#include <QWindow>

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
    : borrower_(static_cast<uint32_t>(window.winId())),
      owner_(GetXServer() ? FindKeyboardOwner(GetXServer()) : xcb_window_t{XCB_WINDOW_NONE}) {
    window.requestActivate();
}

KeyboardLoan::~KeyboardLoan() {
    const XServer server = GetXServer();
    if (!server || FindKeyboardOwner(server) != borrower_) return;
    xcb_set_input_focus(server.connection, XCB_INPUT_FOCUS_PARENT, owner_, XCB_CURRENT_TIME);
}
