#include "messenger/shell/CommandLine.h"

#include <gtest/gtest.h>

TEST(CommandLine, ShowsNothingOfAQuery) {
    EXPECT_EQ(MaskCommandLine("morvane://open?t=secret&x=a?b"), "morvane://open?<masked>");
    EXPECT_EQ(MaskCommandLine("--restart-after-update"), "--restart-after-update");
}

TEST(CommandLine, TakesTheUrlAmongTheArguments) {
    EXPECT_EQ(FindLaunchUrl({"--x=https://a", "file", "s://open?t=1", "s://open?t=2"}), "s://open?t=1");
    EXPECT_EQ(FindLaunchUrl({"file"}), "");
}
