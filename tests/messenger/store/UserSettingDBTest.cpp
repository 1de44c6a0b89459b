#include "messenger/store/UserSettingDB.h"

#include <gtest/gtest.h>

#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

using PostitWindows = std::vector<PostitWindow>;

TEST(UserSettingDB, RemembersWhereEachPostitWindowWasLast) {
    TemporaryStore<CUserSettingDB> settings;
    EXPECT_TRUE(settings->SavePostitWindow({5'000'000'000, {10, 20, 300, 200}}));
    EXPECT_TRUE(settings->SavePostitWindow({7, {1, 2, 3, 4}}));
    EXPECT_TRUE(settings->SavePostitWindow({7, {-1920, -5, 310, 210}}));
    settings.Reopen();

    EXPECT_EQ(settings->LoadPostitWindows(),
              PostitWindows({{7, {-1920, -5, 310, 210}}, {5'000'000'000, {10, 20, 300, 200}}}));
    EXPECT_TRUE(settings->DeletePostitWindow(7));
    EXPECT_EQ(settings->LoadPostitWindows(), PostitWindows({{5'000'000'000, {10, 20, 300, 200}}}));
}

TEST(UserSettingDB, UpgradesAFileOfVersion8AndKeepsItsSettings) {
    TemporaryStore<CUserSettingDB> settings;
    ASSERT_TRUE(
        settings->Exec("ALTER TABLE config DROP COLUMN category; DROP TABLE postitWindows; "
                       "INSERT INTO config (key, value) VALUES ('zoomFactor', '1.5'); "
                       "UPDATE scheme_version SET version=8;"));
    settings.Reopen();

    EXPECT_EQ(settings->Query("SELECT key, value, category FROM config"),
              QueryRows({{"zoomFactor", "1.5", ""}}));
    EXPECT_TRUE(settings->SavePostitWindow({1, {1, 2, 3, 4}}));
    EXPECT_EQ(DescribeSchema(*settings), DescribeSchema(*TemporaryStore<CUserSettingDB>()));
}

}  // namespace
