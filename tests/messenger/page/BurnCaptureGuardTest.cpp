#include "messenger/page/BurnCaptureGuard.h"

#include <gtest/gtest.h>

TEST(BurnCaptureGuard, ProtectsFromTheFirstMessageUntilTheLastDeadline) {
    CBurnCaptureGuard guard;
    int starts = 0;
    guard.SetProtectionStartedCallback([&] { ++starts; });
    guard.Acquire("", "c1", 10);
    guard.Acquire("r1", "c1", 0);
    EXPECT_FALSE(guard.IsActive());

    guard.Acquire("r1", "c1", 30);
    guard.Acquire("r1", "c1", 20);
    guard.Acquire("r1", "c1", 40);
    guard.Acquire("r1", "c2", 25);
    EXPECT_EQ(starts, 1);
    guard.Release("r1", "c2");
    guard.ReleaseExpired(19);
    EXPECT_TRUE(guard.IsActive());
    guard.ReleaseExpired(20);
    EXPECT_FALSE(guard.IsActive());

    guard.Acquire("r1", "c3", 50);
    EXPECT_EQ(starts, 2);
    guard.ReleaseAll();
    EXPECT_FALSE(guard.IsActive());
}
