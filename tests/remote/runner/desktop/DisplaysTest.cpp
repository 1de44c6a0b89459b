#include "remote/runner/desktop/Displays.h"

#include <gtest/gtest.h>

TEST(DesktopGeometry, SpansAllMonitors) {
    const rc::DesktopGeometry geometry({{.id = 0, .place = {0, 0, 1920, 1080}, .name = "left"},
                                        {.id = 1, .place = {2000, -100, 1280, 720}, .name = "right"}});
    EXPECT_EQ(geometry.screen, QRect(0, -100, 3280, 1180));
    EXPECT_FALSE(rc::DesktopGeometry().IsValid());
}
