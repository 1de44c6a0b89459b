#include "messenger/sync/RepairSyncRegistry.h"

#include <gtest/gtest.h>

TEST(RepairSyncRegistry, CountsTheRepairsOfEachStreamByItself) {
    RepairSyncRegistry registry;
    registry.Begin("chat");
    EXPECT_TRUE(registry.IsRunning("chat"));
    EXPECT_FALSE(registry.IsRunning("noti"));
    EXPECT_EQ(registry.GetGeneration("chat"), 1);
    EXPECT_EQ(registry.GetGeneration("noti"), 0);

    registry.End("chat");
    EXPECT_FALSE(registry.IsRunning("chat"));
    EXPECT_EQ(registry.GetGeneration("chat"), 1);
}
