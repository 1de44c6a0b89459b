#include "platform/DetachedProgram.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <QFile>
#include <QTemporaryDir>

#include "tests/WaitUntil.h"

TEST(DetachedProgram, GetsNoneOfOurOpenFiles) {
    const QTemporaryDir folder;
    const int ours = open("/dev/null", O_RDONLY);  // as libraries leave them
    ASSERT_TRUE(StartDetached("/bin/sh", {"-c", "ls -l /proc/$$/fd > files; mv files done"}, folder.path()));
    QFile files(folder.filePath("done"));
    ASSERT_TRUE(WaitUntil([&] { return files.exists(); }));
    ASSERT_TRUE(files.open(QIODevice::ReadOnly));
    EXPECT_FALSE(files.readAll().contains(" " + QByteArray::number(ours) + " -> /dev/null"));
    close(ours);
    EXPECT_FALSE(StartDetached("/no/such/program", {}));
}

TEST(DetachedProgram, GetsOurWebEnginesSettingsOnlyWhenItIsMeantTo) {
    qputenv("QTWEBENGINE_REMOTE_DEBUGGING", "127.0.0.1:1");
    for (const auto& [settings, seen] :
         {std::pair{EngineSettings::PassOn, "127.0.0.1:1\n"}, {EngineSettings::Keep, "\n"}}) {
        const QTemporaryDir folder;
        const QString write = "echo $QTWEBENGINE_REMOTE_DEBUGGING > port; mv port done";
        ASSERT_TRUE(StartDetached("/bin/sh", {"-c", write}, folder.path(), settings));
        QFile port(folder.filePath("done"));
        ASSERT_TRUE(WaitUntil([&] { return port.exists(); }));
        ASSERT_TRUE(port.open(QIODevice::ReadOnly));
        EXPECT_EQ(port.readAll(), seen);
    }
    qunsetenv("QTWEBENGINE_REMOTE_DEBUGGING");
}
