#include "messenger/common/ServerClock.h"

#include <gtest/gtest.h>

#include "platform/ManualClock.h"

using namespace std::chrono_literals;

TEST(ServerClock, RunsOnFromWhatTheServerSaidWhateverTheMachinesClockDoes) {
    ManualClock clock(1000);
    EXPECT_EQ(ServerNowMs(), 1000);
    EXPECT_FALSE(IsServerClockValid());

    SetServerClock(6000);
    clock.Advance(10ms);
    clock.SetUnixMs(500);
    EXPECT_EQ(ServerNowMs(), 6010);
    EXPECT_TRUE(IsServerClockValid());

    ResetServerClock();
    EXPECT_EQ(ServerNowMs(), 500);
    EXPECT_FALSE(IsServerClockValid());
}
