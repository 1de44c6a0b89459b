#include "setup/UserSettings.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <QFile>
#include <QTemporaryDir>

TEST(UserSettings, LoseTheSessionLogAndNothingElse) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("app.ini");
    ResetSessionLog(path);
    EXPECT_FALSE(QFile::exists(path));

    const QByteArray rest = "\r\n[other]\r\nsessionLog=1\r\n한글=예\r\n";
    for (const auto& [before, after] : std::vector<std::pair<QByteArray, QByteArray>>{
             {"[dev]\r\na=b\r\nsessionLog=1", "[dev]\r\na=b\r\nsessionLog=0"},
             {"[Dev]\n SessionLog = 25", "[Dev]\n SessionLog =0"},
             {"\xEF\xBB\xBF[dev]\nsessionLog=1\n;\xC7\xD1", "\xEF\xBB\xBF[dev]\nsessionLog=0\n;\xC7\xD1"},
             {"[dev]\na=sessionLog=1", "[dev]\na=sessionLog=1"},
             {"[dev]", "[dev]"}}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(before + rest);
        file.close();
        ResetSessionLog(path);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        EXPECT_EQ(file.readAll(), after + rest);
    }
}

TEST(UserSettings, StayWholeWhenTheDiskIsFull) {
    const QTemporaryDir folder;
    QFile file(folder.filePath("app.ini"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("[dev]\nsessionLog=1");
    file.close();

    const auto before = signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {1, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    ResetSessionLog(file.fileName());
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, before);

    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), "[dev]\nsessionLog=1");
}
