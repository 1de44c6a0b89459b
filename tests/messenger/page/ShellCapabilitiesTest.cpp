#include "messenger/page/ShellCapabilities.h"

#include <gtest/gtest.h>

TEST(ShellCapabilities, AreFoundAsWholeWordsOnly) {
    const QString list = "window.pokebanner.idlehold\twindow.shake  tray.menu";
    EXPECT_TRUE(HasCapabilityWord(list, "window.shake"));
    EXPECT_FALSE(HasCapabilityWord(list, "window.pokebanner"));
    EXPECT_FALSE(HasCapabilityWord(list, "Tray.menu"));
    EXPECT_FALSE(HasCapabilityWord(list, ""));
}

TEST(ShellCapabilities, AreAnnouncedWithTheExtraOnesAtTheEnd) {
    const QString script = BuildShellCapabilitiesScript(" \textra.one  extra.two ");
    EXPECT_TRUE(script.startsWith("window.QZ_SHELL_CAPABILITIES=\"http.request http.auth notify.remote "));
    EXPECT_TRUE(
        script.endsWith(" chat.search.filter extra.one extra.two\";window.__qzCaps=Object.assign("
                        "window.__qzCaps||{},{resolveDroppedFiles:true});"));
}
