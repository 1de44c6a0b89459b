#include "platform/PointerWatch.h"

#include <QCursor>
#include <QGuiApplication>

#include "platform/XServer.h"

namespace {

constexpr std::chrono::milliseconds kPeriod(10);

ManualPointer* manualPointer = nullptr;

XReply<xcb_query_pointer_reply_t> AskForPointer(const XServer& server) {
    const auto request = xcb_query_pointer(server.connection, server.root);
    return XReply<xcb_query_pointer_reply_t>(xcb_query_pointer_reply(server.connection, request, nullptr));
}

// Qt has the size; the place comes from the server.
QRect GetPlace(const QWindow& window) {
    const XServer server = manualPointer ? XServer() : GetXServer();
    const std::optional<QPoint> place = server ? GetXPlace(server, window.winId()) : std::nullopt;
    return place ? QRect(FromXPixels(*place), window.size()) : window.geometry();
}

// A desktop that took the drag over in the moment in which the button was released doesn't know that it was:
// the window would hang on the mouse. Any other has ended the drag before it hears this.
void EndSystemMove(const QWindow& window) {
    constexpr uint32_t kCancel = 11;
    const XServer server = GetXServer();
    if (server) AskWindowManager(server, window.winId(), "_NET_WM_MOVERESIZE", {0, 0, kCancel});
}

}  // namespace

PointerState GetPointer() {
    if (manualPointer) return manualPointer->state;
    const XServer server = GetXServer();
    if (!server) return {QCursor::pos(), QGuiApplication::mouseButtons().testFlag(Qt::LeftButton)};
    const XReply<xcb_query_pointer_reply_t> reply = AskForPointer(server);
    if (!reply) return {};
    return {FromXPixels({reply->root_x, reply->root_y}), (reply->mask & XCB_BUTTON_MASK_1) != 0};
}

// The server gets the place in its own pixels: for Qt, scaled screens have a gap between them.
void MoveToPointer(QWindow& window, QPoint grabbedAt) {
    const XServer server = manualPointer ? XServer() : GetXServer();
    if (!server) return window.setPosition(GetPointer().position - grabbedAt);
    const XReply<xcb_query_pointer_reply_t> pointer = AskForPointer(server);
    if (!pointer) return;
    SetXPlace(server, window.winId(),
              QPoint(pointer->root_x, pointer->root_y) - grabbedAt * window.devicePixelRatio());
}

void PointerWatch::Start(QWindow& window) {
    window_ = &window;
    last_ = {GetPointer().position, GetPlace(window)};
    isReleased_ = false;
    timer_.StartRepeating(kPeriod);
}

void PointerWatch::Stop() {
    timer_.Stop();
}

void PointerWatch::Look() {
    if (!window_) return Stop();
    const PointerState pointer = GetPointer();
    const Step step = {pointer.position, GetPlace(*window_)};
    const Step before = std::exchange(last_, step);
    if (pointer.isPressed) {
        if (step != before) onStep_(step);
        return;
    }
    if (!std::exchange(isReleased_, true)) EndSystemMove(*window_);
    if (step.window != before.window) return;
    Stop();
    onEnd_();
}

ManualPointer::ManualPointer() {
    manualPointer = this;
}

ManualPointer::~ManualPointer() {
    manualPointer = nullptr;
}
