#include "tests/remote/JoinedChannels.h"

#include <gtest/gtest.h>

#include <future>

TEST(JoinedChannels, CarryFramesAndTellHowTheLineIs) {
    JoinedChannels line;
    const auto host = line.Make(JoinedChannels::Host), viewer = line.Make(JoinedChannels::Viewer);
    std::string heard;
    std::promise<void> isRefused;
    viewer->SetCallbacks({.onFrame = [&](const rc::Frame& frame) { heard += frame.body + " "; },
                          .onStatus =
                              [&](bool connected, bool final, const std::string&) {
                                  heard += connected ? "up " : final ? "over" : "down ";
                                  if (final) isRefused.set_value();
                              }});
    ASSERT_TRUE(host->Start({.channel = "file"}));
    ASSERT_TRUE(viewer->Start({.channel = "file"}));

    host->SendFrame(1, 1, "one");
    line.Drop();
    host->SendFrame(1, 2, "two");
    line.Restore();
    line.Refuse(2);
    isRefused.get_future().wait();

    EXPECT_EQ(heard, "up one down up two down over");
    EXPECT_TRUE(viewer->IsSessionOver());
}
