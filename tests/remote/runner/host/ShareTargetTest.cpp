#include "remote/runner/host/ShareTarget.h"

#include <gtest/gtest.h>

namespace rc {

TEST(ShareTarget, IsDescribedForWhoeverChooses) {
    const std::vector<DisplayInfo> displays = {{0, {0, 0, 1920, 1080}, false, "HDMI-1"},
                                               {1, {1920, 0, 2560, 1440}, true, "DP-1"}};
    const std::vector<WindowEntry> windows = {
        {.handle = 6699, .app = "writer", .title = "편지", .place = {5, 5, 300, 200}, .lifetime = 3},
        {.handle = 7, .app = "game"}};
    EXPECT_EQ(
        rcjson::Serialize(DescribeShareSources(displays, {windows[0]})),
        R"({"displays":[{"height":1080,"id":0,"name":"모니터 1","primary":false,)"
        R"("sourceId":"HDMI-1","width":1920,"x":0,"y":0},)"
        R"({"height":1440,"id":1,"name":"모니터 2 · 주 모니터","primary":true,)"
        R"("sourceId":"DP-1","width":2560,"x":1920,"y":0}],"supportsFull":false,)"
        R"("windows":[{"app":"writer","height":200,"id":6699,"sourceId":"6699:3","title":"편지","width":300}]})");
    EXPECT_EQ(rcjson::Serialize(DescribeChoices({displays[1]}, windows)),
              R"([{"displayId":1,"label":"모니터 1 (2560×1440) · 주 모니터","scope":"display"},)"
              R"({"label":"writer — 편지","scope":"window","windowId":6699},)"
              R"({"label":"game","scope":"window","windowId":7}])");
}

}  // namespace rc
