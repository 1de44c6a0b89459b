#include "remote/app/RootView.h"

#include <gtest/gtest.h>

#include "tests/WaitUntil.h"

TEST(RootView, AsksForItsLaunch) {
    rc::MethodChannels channels;
    std::string asked;
    channels.scheme.GetRunnerEnd().SetHandler(
        [&](const std::string& method, const rcjson::Value&, auto) { asked = method; });
    const rc::RootView view(channels);
    ASSERT_TRUE(WaitUntil([&] { return !asked.empty(); }));
    EXPECT_EQ(asked, "getInitialLaunch");
}
