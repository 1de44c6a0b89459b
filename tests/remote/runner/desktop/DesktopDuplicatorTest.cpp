#include "remote/runner/desktop/DesktopDuplicator.h"

#include <gtest/gtest.h>

#include <QImage>

#include "tests/remote/runner/desktop/VirtualScreen.h"

namespace rc {
namespace {

constexpr int kPatienceMs = 2000;

// Two monitors of 400 x 300 with a gap of 100 between them, and the pointer in that gap.
class DesktopDuplicatorTest : public testing::Test {
protected:
    DesktopDuplicatorTest() {
        screen_.ChangeMonitors({"--setmonitor", "left", "400/100x300/75+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", "401/100x300/75+500+0", "none"});
        screen_.MovePointer({450, 150});
        duplicator_.SetArmed(true);
    }

    void Open(const std::string& displayName) {
        ASSERT_EQ(duplicator_.Open(displayName), "");
        ASSERT_EQ(duplicator_.AcquireFrame(kPatienceMs, frame_), CaptureResult::Frame);
        EXPECT_TRUE(frame_.newStream);
        EXPECT_EQ(frame_.changedRows, frame_.height);
    }

    CaptureResult Acquire(int timeoutMs = kPatienceMs) { return duplicator_.AcquireFrame(timeoutMs, frame_); }

    QImage GetPicture() const {
        return {frame_.pixels, frame_.width, frame_.height, frame_.bytesPerRow, QImage::Format_RGB32};
    }
    QColor GetColour(int x, int y) const { return GetPicture().pixelColor(x, y); }

    VirtualScreen screen_{{901, 300}};
    DesktopDuplicator duplicator_;
    CapturedFrame frame_;
};

TEST_F(DesktopDuplicatorTest, OpensNothingBeforeItIsAllowed) {
    duplicator_.SetArmed(false);
    EXPECT_EQ(duplicator_.Open(""), "캡처 미무장 — 연결 허용 전에는 화면을 열지 않습니다");
    EXPECT_EQ(Acquire(0), CaptureResult::Nothing);
}

TEST_F(DesktopDuplicatorTest, ShowsWhatChangesOnItsMonitorAndNothingElse) {
    Open("right");
    EXPECT_EQ(QSize(frame_.width, frame_.height), QSize(400, 300));  // an odd width is cut off

    screen_.Fill({510, 20, 30, 41}, Qt::green);
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(std::pair(frame_.firstChangedRow, frame_.changedRows), std::pair(20, 41));
    EXPECT_EQ(GetColour(10, 60), Qt::green);
    EXPECT_EQ(GetColour(10, 61), Qt::black);
    EXPECT_FALSE(frame_.newStream);

    screen_.Fill({0, 0, 500, 300}, Qt::red);
    EXPECT_EQ(Acquire(100), CaptureResult::Nothing);

    duplicator_.RequestRefresh();
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(frame_.changedRows, 300);
    EXPECT_EQ(GetColour(10, 60), Qt::green);
}

TEST_F(DesktopDuplicatorTest, ShowsNothingThatLiesBetweenTheMonitors) {
    screen_.Fill({0, 0, 901, 300}, Qt::red);
    Open("");
    EXPECT_EQ(duplicator_.GetTarget().place, QRect(0, 0, 900, 300));
    EXPECT_EQ(GetColour(399, 0), Qt::red);
    EXPECT_EQ(GetColour(400, 0), Qt::black);
    EXPECT_EQ(GetColour(499, 299), Qt::black);
    EXPECT_EQ(GetColour(500, 299), Qt::red);
}

TEST_F(DesktopDuplicatorTest, DrawsThePointerAndTakesItAwayAgain) {
    Open("left");
    const auto countDrawn = [this] {
        const QImage picture = GetPicture();
        int drawn = 0;
        for (int y = 0; y < picture.height(); ++y) {
            for (int x = 0; x < picture.width(); ++x) drawn += picture.pixelColor(x, y) != Qt::blue;
        }
        return drawn;
    };
    screen_.Fill({0, 0, 400, 300}, Qt::blue);
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(countDrawn(), 0);

    for (const QPoint corner :
         {QPoint(200, 100), QPoint(0, 0), QPoint(399, 0), QPoint(0, 299), QPoint(399, 299)}) {
        screen_.MovePointer(corner);
        ASSERT_EQ(Acquire(), CaptureResult::Frame);
        EXPECT_GT(countDrawn(), 0) << corner.x() << ", " << corner.y();
    }
    screen_.MovePointer({450, 150});
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_EQ(countDrawn(), 0);
}

TEST_F(DesktopDuplicatorTest, NeverShowsAnotherMonitorInThePlaceOfOneThatHasGone) {
    Open("left");
    screen_.ChangeMonitors({"--delmonitor", "left"});
    screen_.Fill({0, 0, 400, 300}, Qt::red);  // somebody's film moves there
    EXPECT_EQ(Acquire(), CaptureResult::Lost);
    EXPECT_EQ(Acquire(), CaptureResult::Lost);

    EXPECT_EQ(duplicator_.Open("left"), "선택된 디스플레이 없음");
    EXPECT_EQ(Acquire(), CaptureResult::Lost);
}

TEST_F(DesktopDuplicatorTest, KeepsWhatItShowsWhenAnotherChoiceCantBeHad) {
    Open("left");
    EXPECT_NE(duplicator_.SelectDisplay("projector"), "");
    EXPECT_EQ(duplicator_.GetTarget().displayName, "left");
    EXPECT_EQ(Acquire(0), CaptureResult::Nothing);
    EXPECT_EQ(duplicator_.SelectDisplay("right"), "");
    ASSERT_EQ(Acquire(), CaptureResult::Frame);
    EXPECT_TRUE(frame_.newStream);
}

TEST_F(DesktopDuplicatorTest, IsLostWithTheDisplayServer) {
    Open("");
    screen_.Stop();
    EXPECT_EQ(Acquire(), CaptureResult::Lost);
    EXPECT_EQ(duplicator_.Open(""), "캡처 가능한 디스플레이 없음");
}

// The encoder takes 4096 x 2304 pixels, or as many in another form.
TEST(DesktopDuplicator, TakesThePrimaryMonitorWhenAllTogetherAreTooLarge) {
    VirtualScreen screen({7680, 2160});
    screen.ChangeMonitors({"--setmonitor", "left", "3840/800x2160/450+0+0", "none"});
    screen.ChangeMonitors({"--setmonitor", "*right", "3840/800x2160/450+3840+0", "screen"});
    DesktopDuplicator duplicator;
    duplicator.SetArmed(true);
    ASSERT_EQ(duplicator.Open(""), "");
    EXPECT_EQ(duplicator.GetTarget().displayName, "right");
    EXPECT_EQ(duplicator.SelectDisplay(""), "공유 화면이 GPU 텍스처 한계(9437184px)를 초과");
}

}  // namespace
}  // namespace rc
