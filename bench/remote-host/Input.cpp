// How long a key takes from the viewer's message to an X program, beside a bare call of XTEST. In
// milliseconds.
#include <xcb/xtest.h>

#include <chrono>
#include <functional>
#include <thread>

#include "bench/Figures.h"
#include "bench/remote-host/SharedScreen.h"
#include "platform/XConnection.h"
#include "remote/runner/host/ControlCommands.h"

namespace {

constexpr int kPresses = 500;
constexpr int kKeycodeA = 38;

// The program that gets the key: wherever it is pressed, so that it needs no window, which would be one of
// our own.
XConnection ListenToKey() {
    XConnection connection = ConnectToX();
    xcb_grab_key(connection.get(), false, GetXRoot(connection.get()), XCB_MOD_MASK_ANY, kKeycodeA,
                 XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
    xcb_set_input_focus(connection.get(), XCB_INPUT_FOCUS_NONE, XCB_INPUT_FOCUS_POINTER_ROOT,
                        XCB_CURRENT_TIME);
    free(xcb_get_input_focus_reply(connection.get(), xcb_get_input_focus(connection.get()), nullptr));
    return connection;
}

void WaitForKey(xcb_connection_t* program) {
    while (const XReply<xcb_generic_event_t> event{xcb_wait_for_event(program)}) {
        if (event->response_type == XCB_KEY_PRESS) return;
    }
}

// The median, at the pace of somebody who types fast: nothing is warm any more.
double Measure(xcb_connection_t* program, const std::function<void(bool)>& setKey) {
    std::vector<double> times;
    for (int i = 0; i < kPresses; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        times.push_back(MillisecondsOf([&] {
            setKey(true);
            WaitForKey(program);
        }));
        setKey(false);
    }
    return Median(std::move(times));
}

double MeasureViewer(xcb_connection_t* program) {
    std::atomic<bool> hasPicture = false, hasTyped = false;
    double median = 0;
    SharedScreen screen(
        [&](const std::string&) {
            hasPicture = true;
            hasPicture.notify_all();
        },
        0,
        [&](TestRelay::Connection& ctrl) {
            hasPicture.wait(false);  // no input counts before
            median = Measure(program, [&](bool isDown) {
                ctrl.Send(rc::RC_INPUT, isDown ? R"({"events":[{"t":"kb","hid":4,"down":true}]})"
                                               : R"({"events":[{"t":"kb","hid":4,"down":false}]})");
            });
            hasTyped = true;
            hasTyped.notify_all();
        });
    hasTyped.wait(false);
    return median;
}

}  // namespace

int main() {
    Authority::GetTrusted();
    const XConnection program = ListenToKey();
    const double ours = MeasureViewer(program.get());

    const XConnection hands = ConnectToX();
    const double bare = Measure(program.get(), [&](bool isDown) {
        xcb_test_fake_input(hands.get(), isDown ? XCB_KEY_PRESS : XCB_KEY_RELEASE, kKeycodeA,
                            XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        xcb_flush(hands.get());
    });
    std::printf("A key comes %.3f ms later than from a bare call\n", ours - bare);
    PrintFigure("input", ours, bare);
}
