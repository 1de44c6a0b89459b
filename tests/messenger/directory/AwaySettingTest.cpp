#include "messenger/directory/AwaySetting.h"

#include <gtest/gtest.h>

#include "messenger/common/Config.h"
#include "messenger/common/Json.h"

TEST(AwaySetting, IsTheUsersOwnOrElseTheCompanys) {
    struct Case {
        QString own;
        QString company;
        int minutes;
        std::string shown;
    };
    for (const Case& setting : std::vector<Case>{
             {"", "", 10, R"({"enabled":true,"idleMinutes":10})"},
             {"", "5분", 5, R"({"enabled":true,"idleMinutes":5})"},
             {"", "0", 0, R"({"enabled":false,"idleMinutes":10})"},
             {"never", "-3", -3, R"({"enabled":false,"idleMinutes":10})"},
             {R"({"enabled":true,"idleMinutes":3})", "5", 3, R"({"enabled":true,"idleMinutes":3})"},
             {R"({"enabled":true,"idleMinutes":0})", "5", 10, R"({"enabled":true,"idleMinutes":0})"},
             {R"({"enabled":false,"idleMinutes":3})", "5", 0, R"({"enabled":false,"idleMinutes":3})"},
             {"{}", "5", 0, "{}"}}) {
        ProvideConfig(
            {[&](const QString& key) { return key == "away" ? setting.own : setting.company; }, {}});
        EXPECT_EQ(GetAwayMinutes(), setting.minutes) << setting.own.toStdString();
        EXPECT_EQ(JsonToUtf8(BuildAwaySetting()), setting.shown);
    }
    ProvideConfig({});
}
