#include "remote/app/core/FileLog.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "platform/Folders.h"

TEST(FileLog, BeginsAnewWhenItHasGrownTooLarge) {
    constexpr int kLimit = 4194304;
    const QTemporaryDir folder;
    const QString path = folder.filePath("host.log");
    ReplaceFile(path, QByteArray(kLimit, '.'));
    rc::OpenLogFile(folder.path());
    rc::Log(rc::Logger::Core, rc::LogLevel::Error, "start 실패", "BUSY");
    EXPECT_TRUE(ReadFile(path).endsWith("SEVERE [Core] start 실패 — BUSY\n"));
    rc::Log(rc::Logger::App, rc::LogLevel::Info, "앱 종료");
    EXPECT_TRUE(ReadFile(path).endsWith("INFO [App] 앱 종료\n")) << "whoever is killed now";
    EXPECT_TRUE(ReadFile(path + ".1").isEmpty());
    rc::OpenLogFile(folder.path());
    EXPECT_GT(ReadFile(path + ".1").size(), kLimit);
    EXPECT_LT(ReadFile(path).size(), 100);
    rc::OpenLogFile("");
}
