#include "messenger/windows/PokeBanner.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QWidget>
#include <QWindow>

#include "platform/IdleClock.h"
#include "platform/ManualClock.h"

using namespace std::chrono_literals;

namespace {

class PokeBanner : public ::testing::Test {
protected:
    // Time passes, and the user touches nothing.
    void Wait(std::chrono::milliseconds time) {
        for (; time > 0ms; time -= 250ms) {
            if (idle.info.idleTime) *idle.info.idleTime += 250ms;
            clock.Advance(250ms);
        }
    }
    void TouchSomething() { idle.info.idleTime = 0ms; }

    bool ShowHeld(int maxHoldMs = 0) {
        return banner.Show("회의", "", {.durationMs = 2000, .holdWhileIdle = true, .maxHoldMs = maxHoldMs});
    }

    static double GetOpacity() {
        for (const QWidget* window : QApplication::topLevelWidgets()) {
            if (window->isVisible()) return window->windowHandle()->opacity();
        }
        return -1;
    }

    ManualClock clock;
    ManualIdleClock idle;
    CPokeBanner banner;
};

}  // namespace

TEST_F(PokeBanner, FadesInStaysForAWhileAndFadesOut) {
    EXPECT_FALSE(banner.Show("", "이두리", {}));
    EXPECT_TRUE(banner.Show("회의", "이두리", {.durationMs = 1}));
    for (const auto& [time, opacity] : std::vector<std::pair<std::chrono::milliseconds, double>>{
             {100ms, 0.5}, {100ms, 1}, {600ms, 1}, {100ms, 0.5}, {90ms, 0.05}, {10ms, -1}}) {
        clock.Advance(time);
        EXPECT_NEAR(GetOpacity(), opacity, 0.01);
    }
    EXPECT_FALSE(banner.IsShowing());
}

TEST_F(PokeBanner, WaitsForAReaderWhoIsAwayAndThenStaysForItsUsualWhile) {
    TouchSomething();
    Wait(60s);
    ASSERT_TRUE(ShowHeld());
    Wait(3h);
    EXPECT_EQ(GetOpacity(), 1);
    EXPECT_TRUE(banner.ReplaceText("점심", "이두리"));
    TouchSomething();
    Wait(2s);
    EXPECT_TRUE(banner.IsShowing());
    Wait(250ms);
    EXPECT_FALSE(banner.IsShowing());
    EXPECT_FALSE(banner.ReplaceText("점심", "이두리"));
}

TEST_F(PokeBanner, WaitsAlsoForWhoLeavesWhileItStands) {
    TouchSomething();
    Wait(59s);
    ShowHeld();
    Wait(10s);
    EXPECT_TRUE(banner.IsShowing());
}

TEST_F(PokeBanner, TakesALockedSessionForAnEmptyChairAndGuessesNothing) {
    for (const auto& [user, isHeld] : std::vector<std::pair<IdleInfo, bool>>{
             {{.idleTime = 0ms, .isLocked = true}, true}, {{.isLocked = true}, true}, {{}, false}}) {
        idle.info = user;
        ShowHeld();
        clock.Advance(3s);
        EXPECT_EQ(banner.IsShowing(), isHeld);
    }
}

TEST_F(PokeBanner, WaitsNoLongerThanItsLimitHoweverManyFollowUntilTheReaderHasBeenBack) {
    TouchSomething();
    Wait(60s);
    ShowHeld(60'000);
    Wait(40s);
    ShowHeld(60'000);
    Wait(19s);
    EXPECT_TRUE(banner.IsShowing());
    Wait(1s);
    EXPECT_FALSE(banner.IsShowing());

    ShowHeld();
    Wait(2s);
    EXPECT_FALSE(banner.IsShowing()) << "not held";

    TouchSomething();
    Wait(5min);
    ShowHeld();
    Wait(2s);
    EXPECT_TRUE(banner.IsShowing());
}
