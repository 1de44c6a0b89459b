#include <gtest/gtest.h>
#include <xcb/composite.h>

#include <QImage>
#include <functional>
#include <optional>

#include "remote/runner/desktop/DesktopDuplicator.h"
#include "remote/runner/desktop/Windows.h"
#include "tests/WaitUntil.h"
#include "tests/remote/runner/desktop/OtherProgram.h"

namespace rc {
namespace {

// What draws shadows and transparent windows has all windows redirected already.
class Compositor {
public:
    // Returns when it has done so.
    explicit Compositor(xcb_window_t window) {
        process_.start("picom", {"--config", "/dev/null", "--backend", "xrender"});
        const XConnection x = ConnectToX();
        xcb_discard_reply(x.get(), xcb_composite_query_version(x.get(), 0, 4).sequence);
        EXPECT_TRUE(WaitUntil([&] {
            const auto question = xcb_composite_name_window_pixmap_checked(x.get(), FindFrame(window),
                                                                           xcb_generate_id(x.get()));
            return !XReply<xcb_generic_error_t>(xcb_request_check(x.get(), question));
        }));
    }
    ~Compositor() {
        process_.kill();
        process_.waitForFinished();
    }

private:
    QProcess process_;
};

// A screen of 1000 x 800, on which another program has a window with a frame. It draws only when the test
// does.
class WindowCaptureTest : public testing::TestWithParam<bool> {
protected:
    WindowCaptureTest() {
        if (GetParam()) compositor_.emplace(program_.GetWindow());
        duplicator_.SetArmed(true);
        Fill(Qt::green);
    }

    void Fill(QColor colour) { Fill(program_, colour); }
    void Fill(const OtherProgram& program, QColor colour) {
        screen_.Fill({0, 0, 600, 400}, colour, program.GetWindow());
    }
    void Change(const QStringList& xdotoolArguments) { ChangeWindow(program_.GetWindow(), xdotoolArguments); }

    std::optional<WindowEntry> Lookup(const OtherProgram& program) const {
        return LookupShareableWindow(program.GetWindow(), geometry_);
    }
    bool Select(const WindowEntry& window) {
        return duplicator_.SelectWindow({window.handle, window.pid, window.lifetime});
    }
    void Begin() {
        ASSERT_TRUE(Select(Lookup(program_).value()));
        ASSERT_EQ(duplicator_.AcquireFrame(0, frame_), CaptureResult::Frame);
    }

    // Takes pictures until this holds.
    bool AcquireUntil(const std::function<bool()>& condition) {
        return WaitUntil([&] {
            result_ = duplicator_.AcquireFrame(20, frame_);
            return condition();
        });
    }
    bool AcquireUntil(CaptureResult result) {
        return AcquireUntil([&] { return result_ == result; });
    }
    bool AcquireUntil(QColor colour) {
        return AcquireUntil([&] { return result_ == CaptureResult::Frame && GetMiddle() == colour; });
    }

    QImage GetPicture() const {
        return {frame_.pixels, frame_.width, frame_.height, frame_.bytesPerRow, QImage::Format_RGB32};
    }
    QColor GetMiddle() const { return GetPicture().pixelColor(150, 150); }

    VirtualScreen screen_{{1000, 800}};
    WindowManager manager_;
    std::optional<Compositor> compositor_;
    const DesktopGeometry geometry_{ListMonitors()};
    OtherProgram program_{{{"shown", {100, 100, 300, 200}}}};
    DesktopDuplicator duplicator_;
    CapturedFrame frame_;
    CaptureResult result_ = CaptureResult::Nothing;
};

INSTANTIATE_TEST_SUITE_P(WithAndWithoutCompositor, WindowCaptureTest, testing::Bool());

TEST_P(WindowCaptureTest, ShowsTheWindowWithItsFrameWhereverItIs) {
    Begin();
    const QSize size = Lookup(program_)->place.size();
    EXPECT_EQ(GetPicture().size(), QSize(size.width() & ~1, size.height() & ~1));
    EXPECT_EQ(GetMiddle(), Qt::green);
    EXPECT_NE(GetPicture().pixelColor(150, 2), Qt::green) << "its title bar";

    const OtherProgram above({{"above", {100, 100, 300, 200}}});
    Fill(above, Qt::red);
    Fill(Qt::blue);
    EXPECT_TRUE(AcquireUntil(Qt::blue));

    screen_.MovePointer({0, 0});
    Change({"windowmove", "900", "100"});
    EXPECT_TRUE(AcquireUntil(CaptureResult::Hidden)) << "partly outside, it may not be shown";
    Change({"windowmove", "500", "400"});
    EXPECT_TRUE(AcquireUntil(CaptureResult::Frame));
    EXPECT_TRUE(WaitUntil([&] { return Lookup(program_)->place.topLeft() == QPoint(500, 400); }));
    EXPECT_TRUE(AcquireUntil(CaptureResult::Nothing));
    screen_.Fill({10, 20, 30, 40}, Qt::yellow, program_.GetWindow());
    EXPECT_TRUE(AcquireUntil(CaptureResult::Frame));
    EXPECT_EQ(frame_.changedRows, 40);
    EXPECT_EQ(GetPicture().pixelColor(20, frame_.firstChangedRow), Qt::yellow);
}

TEST_P(WindowCaptureTest, FollowsItsSize) {
    Begin();
    for (const QSize size : {QSize(401, 301), QSize(200, 180)}) {
        Change({"windowsize", QString::number(size.width()), QString::number(size.height())});
        EXPECT_TRUE(AcquireUntil([&] { return frame_.width / 20 == size.width() / 20; }));
        EXPECT_TRUE(frame_.newStream);
        EXPECT_EQ(frame_.changedRows, frame_.height);
        EXPECT_EQ((frame_.width | frame_.height) & 1, 0);
        Fill(Qt::blue);
        EXPECT_TRUE(AcquireUntil(Qt::blue));
        EXPECT_EQ(GetPicture().pixelColor(frame_.width - 10, frame_.height - 10), Qt::blue);
        Fill(Qt::green);
    }
}

TEST_P(WindowCaptureTest, TellsAMinimisedWindowFromOneThatHasGone) {
    const WindowEntry window = Lookup(program_).value();
    Begin();
    Change({"windowminimize"});
    EXPECT_TRUE(AcquireUntil(CaptureResult::Hidden));
    duplicator_.RequestRefresh();
    EXPECT_EQ(duplicator_.AcquireFrame(50, frame_), CaptureResult::Nothing);
    EXPECT_FALSE(Select(window));

    Change({"windowactivate"});
    EXPECT_TRUE(AcquireUntil(CaptureResult::Frame));
    Fill(Qt::blue);
    EXPECT_TRUE(AcquireUntil(Qt::blue));

    program_.Quit();
    EXPECT_TRUE(AcquireUntil(CaptureResult::Lost));
    const OtherProgram next({{"next", {100, 100, 300, 200}}});
    ASSERT_EQ(next.GetWindow(), window.handle) << "the server gives its number again";
    EXPECT_FALSE(Select(window));
}

TEST_P(WindowCaptureTest, ShowsWindowsWithoutAFrame) {
    const OtherProgram frameless({{"frameless", {100, 100, 300, 200}, true}});
    Fill(frameless, Qt::blue);
    ASSERT_TRUE(Select(Lookup(frameless).value()));
    ASSERT_TRUE(AcquireUntil(Qt::blue));
    EXPECT_EQ(GetPicture().size(), QSize(300, 200));
    EXPECT_EQ(GetPicture().pixelColor(0, 0), Qt::blue);

    SetProperty(frameless.GetWindow(), "_NET_WM_WINDOW_TYPE", {"_NET_WM_WINDOW_TYPE_UTILITY"});
    EXPECT_TRUE(AcquireUntil(CaptureResult::Hidden)) << "tools aren't shown";
    SetProperty(frameless.GetWindow(), "_NET_WM_WINDOW_TYPE", {"_NET_WM_WINDOW_TYPE_NORMAL"});
    EXPECT_TRUE(AcquireUntil(Qt::blue)) << "nothing has been drawn since";
}

// The server lets a picture begin with what lies on the screen.
TEST_P(WindowCaptureTest, NeverShowsWhatCoversTheWindow) {
    const OtherProgram above({{"above", {100, 100, 300, 200}}});
    Fill(above, Qt::red);
    const auto showsRed = [this] {
        const QImage picture = GetPicture();
        int red = 0;
        for (int y = 30; y < picture.height(); ++y) {
            for (int x = 0; x < picture.width(); ++x) red += picture.pixelColor(x, y) == Qt::red;
        }
        return red > 0;
    };
    const XConnection connection = ConnectToX();
    constexpr uint32_t kExposures = XCB_EVENT_MASK_EXPOSURE;
    free(xcb_request_check(connection.get(),
                           xcb_change_window_attributes_checked(connection.get(), program_.GetWindow(),
                                                                XCB_CW_EVENT_MASK, &kExposures)));
    Begin();
    EXPECT_FALSE(showsRed());
    EXPECT_TRUE(WaitUntil([&] {
        return XReply<xcb_generic_event_t>(xcb_poll_for_event(connection.get())) != nullptr;
    })) << "its program should draw again";
    for (const char* size : {"200", "350"}) {
        Change({"windowsize", size, size});
        ASSERT_TRUE(AcquireUntil(CaptureResult::Frame));
        EXPECT_FALSE(showsRed());
    }
    Fill(Qt::blue);
    EXPECT_TRUE(AcquireUntil(Qt::blue));
}

}  // namespace
}  // namespace rc
