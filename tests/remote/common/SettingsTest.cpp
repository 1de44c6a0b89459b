#include "remote/common/Settings.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

namespace rc {
namespace {

TEST(Settings, AreThoseBesideTheProgramElseTheMessengers) {
    const QTemporaryDir messenger;
    const QString program = messenger.filePath("qz_remote");
    CreateDirectoryTree(program);
    ASSERT_EQ(ReplaceFile(messenger.filePath("app.ini"), "[server]"), 0);
    EXPECT_EQ(FindSettingsFile("app.ini", program), messenger.filePath("app.ini"));

    ASSERT_EQ(ReplaceFile(program + "/app.ini", "[server]"), 0);
    EXPECT_EQ(FindSettingsFile("app.ini", program), program + "/app.ini");
}

}  // namespace
}  // namespace rc
