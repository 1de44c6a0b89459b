#include "platform/DetachedProgram.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <QFile>
#include <QTemporaryDir>
#include <array>

#include "platform/Folders.h"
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

// Every user of the PC can read what a program is started with.
TEST(OwnProgram, GetsLinksWhereOnlyItsUserCanReadThemAndHidesThoseThatOthersHaveGivenIt) {
    const QTemporaryDir folder;
    const QString link = "app://open?t=1", other = "app://open?t=2",
                  script = "env > seen; echo $@ >> seen; mv seen done";
    ASSERT_TRUE(StartOwnProgram("/bin/sh", {"-c", script, "sh", link, "--flag", other}, folder.path()));
    ASSERT_TRUE(WaitUntil([&] { return QFile::exists(folder.filePath("done")); }));
    const QByteArray seen = ReadFile(folder.filePath("done"));
    EXPECT_TRUE(seen.endsWith("\n--flag\n")) << seen.toStdString();
    const qsizetype begin = seen.lastIndexOf('\n', seen.indexOf(link.toUtf8())) + 1;
    const QByteArray name = seen.mid(begin, seen.indexOf('=', begin) - begin);

    std::string program = "app", flag = "--server=https://a", given = "app://open?t=3";
    std::array arguments = {program.data(), flag.data(), given.data()};
    qputenv(name, (link + "\n" + other).toUtf8());
    EXPECT_EQ(GetOwnLinks(), QStringList({link, other}));
    EXPECT_EQ(TakeArguments(arguments.size(), arguments.data()),
              QStringList({"--server=https://a", "app://open?t=3", link, other}));
    EXPECT_EQ(given, std::string(given.size(), '\0'));
    EXPECT_FALSE(qEnvironmentVariableIsSet(name));
    EXPECT_EQ(TakeArguments(2, arguments.data()), QStringList("--server=https://a"));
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
