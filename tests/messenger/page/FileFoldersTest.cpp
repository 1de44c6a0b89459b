#include "messenger/page/FileFolders.h"

#include <gtest/gtest.h>

TEST(FileFolders, GiveEachFileANameOfItsOwnAndADownloadTheSameOneAgain) {
    EXPECT_NE(MakeTempFilePath("paste", ".png"), MakeTempFilePath("paste", ".png"));
    const QString download = MakePartialDownloadPath("../a file");
    EXPECT_EQ(download, MakePartialDownloadPath("../a file"));
    EXPECT_NE(download, MakePartialDownloadPath("a file"));
    EXPECT_EQ(download.section('/', 0, -2), GetAppTempFolder());
}
