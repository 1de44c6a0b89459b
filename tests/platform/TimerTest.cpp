#include "platform/Timer.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>

#include "platform/Clock.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"

using namespace std::chrono_literals;

TEST(ManualClock, FiresTimersInTheOrderOfTheirTimesWhileTheClockMoves) {
    ManualClock clock(1000);
    const int64_t start = TickMs();
    std::string fired;
    Timer late([&] { fired += "late@" + std::to_string(TickMs() - start) + " "; });
    Timer again([&] { fired += "again@" + std::to_string(TickMs() - start) + " "; });
    late.StartOnce(25ms);
    again.StartRepeating(10ms);

    clock.Advance(30ms);

    EXPECT_EQ(fired, "again@10 again@20 late@25 again@30 ");
    EXPECT_EQ(UnixMs(), 1030);
    EXPECT_FALSE(late.IsActive());
    EXPECT_TRUE(again.IsActive());
}

TEST(Timer, GoesOnWhenItsCallThrows) {
    int calls = 0;
    Timer timer([&] {
        if (++calls == 1) throw std::runtime_error("expected by this test");
    });
    timer.StartRepeating(1ms);
    EXPECT_TRUE(WaitUntil([&] { return calls > 1; }));
}

TEST(ManualClock, LetsATimerRestartOrDestroyItselfInItsOwnCall) {
    ManualClock clock;
    int count = 0;
    std::unique_ptr<Timer> timer;
    timer = std::make_unique<Timer>([&] {
        if (++count == 3) {
            timer.reset();
        } else {
            timer->StartOnce(5ms);
        }
    });
    timer->StartOnce(5ms);

    clock.Advance(1s);

    EXPECT_EQ(count, 3);
}
