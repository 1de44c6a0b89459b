#include "messenger/windows/FrameTheme.h"

#include <gtest/gtest.h>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"

TEST(FrameTheme, GivesWindowsTheColoursOfADarkThemeAndKeepsThem) {
    QString setting = "not JSON";
    int writes = 0;
    ProvideConfig({.get = [&](const QString&) { return setting; },
                   .set =
                       [&](const QString&, const QString& value) {
                           setting = value;
                           ++writes;
                       }});
    EXPECT_EQ(ApplyFrameColor(true), QColor("#B4B4B4"));
    for (const auto& [theme, stored, active, inactive] :
         std::vector<std::tuple<QString, QString, QString, QString>>{
             {R"({"dark":true,"frameColor":"#1e90ff"})", R"({"dark":true,"frameColor":"#1E90FF"})", "#1E90FF",
              "#1E90FF"},
             {R"({"dark":true,"frameColor":"#1E90FF","frameColorInactive":"#222222"})",
              R"({"dark":true,"frameColor":"#1E90FF","frameColorInactive":"#222222"})", "#1E90FF", "#222222"},
             {R"({"dark":true,"frameColorInactive":"#222222"})", R"({"dark":true})", "#5A5A5A", "#3C3C3C"},
             {R"({"dark":true,"frameColor":"#12345G"})", R"({"dark":true})", "#5A5A5A", "#3C3C3C"},
             {R"({"dark":false,"frameColor":"#FF0000"})", "", "#B4B4B4", "#D2D2D2"},
             {R"({"dark":"true"})", "", "#B4B4B4", "#D2D2D2"},
             {R"([true])", "", "#B4B4B4", "#D2D2D2"}}) {
        BroadcastFrameTheme(ParseJsonText(theme));
        EXPECT_EQ(setting, stored);
        EXPECT_EQ(ApplyFrameColor(true), QColor(active)) << theme.toStdString();
        EXPECT_EQ(ApplyFrameColor(false), QColor(inactive)) << theme.toStdString();
    }
    EXPECT_EQ(writes, 4) << "only what has changed";
    ProvideConfig({});
}
