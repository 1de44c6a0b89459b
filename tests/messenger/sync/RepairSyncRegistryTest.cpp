#include "messenger/sync/RepairSyncRegistry.h"

#include <gtest/gtest.h>

TEST(RepairSyncRegistry, MakesWhatWasAskedBeforeARepairOutdatedInItsOwnStreamAlone) {
    RepairSyncRegistry registry;
    const int64_t chatBefore = registry.GetGeneration("chat");
    const int64_t notiBefore = registry.GetGeneration("noti");

    registry.Begin("chat");
    EXPECT_TRUE(registry.IsRunning("chat"));
    EXPECT_FALSE(registry.IsCurrent("chat", chatBefore));
    EXPECT_TRUE(registry.IsCurrent("noti", notiBefore));

    const int64_t repair = registry.GetGeneration("chat");
    registry.End("chat");
    EXPECT_FALSE(registry.IsRunning("chat"));
    EXPECT_TRUE(registry.IsCurrent("chat", repair));
}
