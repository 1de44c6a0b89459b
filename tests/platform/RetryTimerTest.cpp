#include "platform/RetryTimer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "platform/Clock.h"
#include "platform/ManualClock.h"

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(RetryTimer, TriesAfterGrowingPausesAndSoonAgainOnceItHasSucceeded) {
    ManualClock clock;
    int64_t failedAt = TickMs();
    std::vector<int64_t> pauses;
    RetryTimer timer([&] { pauses.push_back((TickMs() - failedAt) / 1000); });
    const auto fail = [&] {
        failedAt = TickMs();
        timer.Schedule();
        timer.Schedule();  // another part of the same work
        clock.Advance(601s);
    };
    for (int failure = 0; failure < 9; ++failure) fail();
    EXPECT_THAT(pauses, ElementsAre(5, 10, 20, 40, 80, 160, 320, 600, 600));

    timer.Schedule();
    timer.Reset();
    clock.Advance(601s);
    EXPECT_EQ(pauses.size(), 9u);
    fail();
    EXPECT_EQ(pauses.back(), 5);
}
