#include <gtest/gtest.h>

#include "remote/runner/desktop/Capture.h"
#include "remote/runner/desktop/PipeWireModule.h"
#include "tests/WaitUntil.h"
#include "tests/remote/runner/pipewire/SentScreen.h"

using namespace std::chrono_literals;

namespace rc {
namespace {

constexpr int kPatienceMs = 20'000;

class PortalCaptureTest : public testing::Test {
protected:
    void SetUp() override {
        const auto capture = PipeWireModule::Instance().Load();
        ASSERT_TRUE(capture);
        capture_ = capture(server_.Connect(), screen_.GetStream());
        ASSERT_TRUE(capture_);
        ASSERT_EQ(Acquire(), CaptureResult::Frame);
    }

    CaptureResult Acquire(int timeoutMs = kPatienceMs) { return capture_->Acquire(timeoutMs, frame_); }

    QColor GetColour(int x, int y) const {
        return QImage(frame_.pixels, frame_.width, frame_.height, frame_.bytesPerRow, QImage::Format_RGB32)
            .pixelColor(x, y);
    }

    PipeWireServer server_;
    SentScreen screen_{{401, 300}};
    std::unique_ptr<Capture> capture_;
    CapturedFrame frame_;
};

TEST_F(PortalCaptureTest, TellsWhatHasChanged) {
    EXPECT_TRUE(frame_.newStream);
    EXPECT_EQ(QSize(frame_.width, frame_.height), QSize(400, 300));  // an odd width is cut off
    EXPECT_EQ(frame_.changedRows, 300);

    screen_.Fill({10, 20, 30, 41}, Qt::green);
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(std::pair(frame_.firstChangedRow, frame_.changedRows), std::pair(20, 41));
    EXPECT_EQ(GetColour(10, 60), Qt::green);
    EXPECT_EQ(GetColour(10, 61), Qt::black);
    EXPECT_FALSE(frame_.newStream);

    screen_.Fill({10, 20, 30, 41}, Qt::green);
    EXPECT_EQ(Acquire(100), CaptureResult::Nothing);
    capture_->RequestRefresh();
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(frame_.changedRows, 300);

    screen_.Grow({800, 600});
    const auto show = [this] {
        screen_.Fill({0, 0, 800, 600}, Qt::green);
        return Acquire(50) == CaptureResult::Frame;
    };
    ASSERT_TRUE(WaitUntil(show));
    EXPECT_EQ(QSize(frame_.width, frame_.height), QSize(800, 600));
    EXPECT_TRUE(frame_.newStream);
    EXPECT_EQ(GetColour(799, 599), Qt::green);
}

// On a slow line nobody takes pictures for a while, and then the screen may stand still.
TEST_F(PortalCaptureTest, ShowsTheLastOfWhatWasDrawnWhileNobodyLooked) {
    for (int blue = 0; blue <= 50; ++blue) {
        screen_.Fill({0, 0, 401, 300}, QColor(0, 0, blue));
        Wait(10ms);
    }
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(GetColour(0, 0), QColor(0, 0, 50));
}

TEST_F(PortalCaptureTest, IsLostWithItsMonitorAndTakesNoOther) {
    const SentScreen other({200, 100});
    screen_.Unplug();
    EXPECT_EQ(Acquire(), CaptureResult::Lost);
}

TEST_F(PortalCaptureTest, IsLostWithTheDesktop) {
    server_.Stop();
    EXPECT_EQ(Acquire(), CaptureResult::Lost);
}

}  // namespace
}  // namespace rc
