#include "messenger/net/ReconnectScheduler.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/Clock.h"
#include "platform/ManualClock.h"

using namespace std::chrono_literals;

namespace {

class ReconnectScheduler : public ::testing::Test {
protected:
    // How long the next attempt takes to begin; -1: there is none.
    int64_t WaitForAttempt() {
        const int before = attempts;
        const int64_t start = TickMs();
        while (attempts == before) {
            if (TickMs() - start > 60'000) return -1;
            clock.Advance(1ms);
        }
        return TickMs() - start;
    }

    ManualClock clock;
    int attempts = 0;
    CReconnectScheduler scheduler{[this] { ++attempts; }};
};

}  // namespace

TEST_F(ReconnectScheduler, WaitsAtMostThreeTimesAsLongAsBeforeAndNeverOverAMinute) {
    scheduler.Schedule();
    int64_t previous = 1000, longest = 0;
    for (int i = 0; i < 100; ++i) {
        const int64_t delay = WaitForAttempt();
        ASSERT_GE(delay, 1000);
        ASSERT_LE(delay, std::min<int64_t>(3 * previous, 60'000));
        previous = delay;
        longest = std::max(longest, delay);
        scheduler.OnFailure();
    }
    EXPECT_GT(longest, 9000) << "the delays don't grow";

    scheduler.OnSuccess();
    scheduler.Schedule();
    EXPECT_LE(WaitForAttempt(), 3000) << "a success forgets the delays";
}

TEST_F(ReconnectScheduler, GoesOnUntilTheUserIsSignedInNotJustConnected) {
    scheduler.Schedule();
    WaitForAttempt();
    scheduler.OnConnectionUp();
    EXPECT_TRUE(scheduler.IsAttempting());
    scheduler.OnFailure();  // HI was refused
    EXPECT_NE(WaitForAttempt(), -1);

    // The same when the page has brought the line up while an attempt was armed.
    scheduler.OnFailure();
    scheduler.OnConnectionUp();
    EXPECT_EQ(WaitForAttempt(), -1) << "nothing may cross the sign-in that is under way";
    scheduler.OnFailure();
    EXPECT_NE(WaitForAttempt(), -1);

    scheduler.OnConnectionUp();
    scheduler.OnSuccess();
    scheduler.OnFailure();
    EXPECT_EQ(WaitForAttempt(), -1);
}

TEST_F(ReconnectScheduler, HasOneAttemptArmedOrRunning) {
    scheduler.AttemptNow("nothing is armed");
    EXPECT_EQ(attempts, 0);

    scheduler.Schedule();
    scheduler.Schedule();
    scheduler.AttemptNow("the network is back");
    EXPECT_EQ(attempts, 1);
    scheduler.AttemptNow("and again");
    EXPECT_EQ(WaitForAttempt(), -1);

    scheduler.Schedule();  // the line was lost before the attempt had told its outcome
    scheduler.OnFailure();
    EXPECT_NE(WaitForAttempt(), -1);
    EXPECT_EQ(WaitForAttempt(), -1);
}

TEST_F(ReconnectScheduler, ForgetsWhatIsArmedOrRunningWhenItIsSwitchedOff) {
    scheduler.Schedule();
    scheduler.Disable();
    scheduler.Schedule();
    scheduler.Enable();
    EXPECT_EQ(WaitForAttempt(), -1);

    scheduler.Schedule();
    WaitForAttempt();
    scheduler.Disable();
    scheduler.Enable();
    scheduler.OnFailure();
    EXPECT_EQ(WaitForAttempt(), -1);
}
