#include "messenger/windows/WindowShake.h"

#include <gtest/gtest.h>

#include <QScreen>
#include <QWidget>
#include <functional>

#include "platform/ManualClock.h"

using namespace std::chrono_literals;

namespace {

constexpr QPoint kPlace(200, 100);

class WindowShake : public ::testing::Test {
protected:
    WindowShake() {
        window.setWindowFlag(Qt::FramelessWindowHint);
        window.setGeometry(QRect(kPlace, QSize(300, 200)));
        window.show();
    }

    // How far it has come from its place while the time passes: the rectangle of all offsets.
    QRect WatchFor(std::chrono::milliseconds time) {
        QRect reach(0, 0, 1, 1);
        for (; time > 0ms; time -= 10ms) {
            clock.Advance(10ms);
            reach |= QRect(window.pos() - kPlace, QSize(1, 1));
        }
        return reach;
    }

    ManualClock clock;
    QWidget window;
    CWindowShake shake{window};
};

}  // namespace

TEST_F(WindowShake, SwingsLessAndLessAndEndsWhereItBegan) {
    ASSERT_EQ(shake.Start(1000, 60'000), ShakeResult::Ok);
    const QRect atFirst = WatchFor(500ms);
    EXPECT_GT(atFirst.right(), 40);
    EXPECT_LT(atFirst.left(), -20);
    EXPECT_LE(atFirst.right(), 64);
    EXPECT_GT(atFirst.bottom(), 10);
    WatchFor(1500ms);
    EXPECT_LT(WatchFor(990ms).right(), 5);
    EXPECT_TRUE(shake.IsRunning());
    WatchFor(10ms);
    EXPECT_FALSE(shake.IsRunning());
    EXPECT_EQ(window.pos(), kPlace);
}

TEST_F(WindowShake, BeginsAnewFromTheSamePlace) {
    shake.Start(20, 1000);
    WatchFor(40ms);
    ASSERT_NE(window.pos(), kPlace);
    EXPECT_EQ(shake.Start(20, 1000), ShakeResult::Ok);
    WatchFor(1000ms);
    EXPECT_EQ(window.pos(), kPlace);
}

TEST_F(WindowShake, NeverLiftsTheCaptionOffTheScreen) {
    window.move(kPlace.x(), 0);
    shake.Start(64, 1000);
    const QRect reach = WatchFor(1000ms);
    EXPECT_EQ(reach.top(), -kPlace.y());
    EXPECT_GT(reach.bottom(), -kPlace.y() + 10);
}

TEST_F(WindowShake, LeavesAWindowAloneThatCantBeShakenSensibly) {
    const QRect place = window.geometry();
    EXPECT_EQ(shake.Start(0, 500), ShakeResult::Invalid);
    EXPECT_EQ(shake.Start(10, 0), ShakeResult::Invalid);
    for (const auto& [prepare, result] : std::vector<std::pair<std::function<void()>, ShakeResult>>{
             {[&] { window.showMinimized(); }, ShakeResult::Minimized},
             {[&] { window.showMaximized(); }, ShakeResult::Maximized},
             {[&] { window.setGeometry(window.screen()->geometry() - QMargins(2, 2, 2, 2)); },
              ShakeResult::Fullscreen},
             {[&] { window.hide(); }, ShakeResult::Hidden}}) {
        window.showNormal();
        window.setGeometry(place);
        prepare();
        EXPECT_EQ(shake.Start(10, 500), result);
    }
    EXPECT_FALSE(shake.IsRunning());
}

TEST_F(WindowShake, GivesWayToTheUsersHandAndRestsForAMomentAfterwards) {
    shake.Start(20, 1000);
    WatchFor(40ms);
    shake.OnEnterSizeMove();
    EXPECT_EQ(window.pos(), kPlace);
    EXPECT_EQ(shake.Start(20, 1000), ShakeResult::Dragging);
    shake.OnExitSizeMove();
    clock.Advance(599ms);
    EXPECT_EQ(shake.Start(20, 1000), ShakeResult::Dragging);
    clock.Advance(1ms);
    EXPECT_EQ(shake.Start(20, 1000), ShakeResult::Ok);
}

TEST_F(WindowShake, LeavesTheWindowWhereSomebodyElseHasPutIt) {
    shake.Start(20, 1000);
    WatchFor(40ms);
    window.move(500, 300);
    WatchFor(1000ms);
    EXPECT_EQ(window.pos(), QPoint(500, 300));
}
