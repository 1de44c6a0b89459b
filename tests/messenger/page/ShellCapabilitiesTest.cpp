#include "messenger/page/ShellCapabilities.h"

#include <gtest/gtest.h>

TEST(ShellCapabilities, AreFoundAsWholeWordsOnly) {
    const QString list = "window.pokebanner.idlehold\twindow.shake  tray.menu";
    EXPECT_TRUE(HasCapabilityWord(list, "window.shake"));
    EXPECT_FALSE(HasCapabilityWord(list, "window.pokebanner"));
    EXPECT_FALSE(HasCapabilityWord(list, "Tray.menu"));
    EXPECT_FALSE(HasCapabilityWord(list, ""));
}

// Or the front end passes pushes on to the popups once more.
TEST(ShellCapabilities, SayThatEveryWindowHearsOfPushes) {
    EXPECT_TRUE(HasCapabilityWord(GetShellCapabilities(), "push.all.direct"));
}

TEST(ShellCapabilities, AreAnnouncedWithTheExtraOnesAtTheEndUnlessDisabled) {
    const QString script = BuildShellCapabilitiesScript(" \textra.one  capture.area extra.two ");
    EXPECT_EQ(script.contains("capture.area"), !IsShellCapabilityDisabled("capture.area"));
    EXPECT_EQ(script.contains("{resolveDroppedFiles:true}"), !IsShellCapabilityDisabled("upload.droppath"));
    EXPECT_TRUE(script.startsWith("window.QZ_SHELL_CAPABILITIES=\""));
    EXPECT_TRUE(script.contains("extra.one "));
    EXPECT_TRUE(script.contains("extra.two\";window.__qzCaps=Object.assign(window.__qzCaps||{},{"));
}
