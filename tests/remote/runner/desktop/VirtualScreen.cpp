#include "tests/remote/runner/desktop/VirtualScreen.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>

VirtualScreen::VirtualScreen(QSize size) {
    server_.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    server_.start("Xvfb", {"-displayfd", "1", "-noreset", "-nolisten", "tcp", "-screen", "0",
                           QString("%1x%2x24").arg(size.width()).arg(size.height())});
    while (!server_.canReadLine() && server_.waitForReadyRead()) {
    }
    qputenv("DISPLAY", ":" + server_.readLine().trimmed());
    qunsetenv("WAYLAND_DISPLAY");
    connection_ = ConnectToX();
    if (!connection_) throw std::runtime_error("Xvfb doesn't start");
    pen_ = xcb_generate_id(connection_.get());
    // Windows don't hide what is drawn on the root.
    const uint32_t includeInferiors = XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS;
    xcb_create_gc(connection_.get(), pen_, GetXRoot(connection_.get()), XCB_GC_SUBWINDOW_MODE,
                  &includeInferiors);
}

VirtualScreen::~VirtualScreen() {
    Stop();
    qunsetenv("DISPLAY");
}

void VirtualScreen::ChangeMonitors(const QStringList& xrandrArguments) {
    QProcess xrandr;
    xrandr.start("xrandr", xrandrArguments);
    EXPECT_TRUE(xrandr.waitForFinished());
    EXPECT_EQ(xrandr.exitCode(), 0) << xrandr.readAllStandardError().toStdString();
}

void VirtualScreen::Fill(const QRect& place, QColor colour, xcb_window_t window) {
    const uint32_t pixel = colour.rgb() & 0xFFFFFF;
    const xcb_rectangle_t area = {static_cast<int16_t>(place.x()), static_cast<int16_t>(place.y()),
                                  static_cast<uint16_t>(place.width()),
                                  static_cast<uint16_t>(place.height())};
    xcb_change_gc(connection_.get(), pen_, XCB_GC_FOREGROUND, &pixel);
    free(xcb_request_check(
        connection_.get(),
        xcb_poly_fill_rectangle_checked(connection_.get(), window ? window : GetXRoot(connection_.get()),
                                        pen_, 1, &area)));
}

void VirtualScreen::MovePointer(QPoint place) {
    free(xcb_request_check(connection_.get(),
                           xcb_warp_pointer_checked(connection_.get(), XCB_NONE, GetXRoot(connection_.get()),
                                                    0, 0, 0, 0, place.x(), place.y())));
}

void VirtualScreen::Stop() {
    connection_.reset();
    server_.kill();
    server_.waitForFinished();
}
