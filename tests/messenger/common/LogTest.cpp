#include "messenger/common/Log.h"

#include <gtest/gtest.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Instance.h"
#include "platform/ManualClock.h"

using namespace std::chrono_literals;

namespace {

constexpr char kMark[] = "\xEF\xBB\xBF";

int64_t LocalMs(const char* time) {
    return QDateTime::fromString(time, "yyyy-MM-dd HH:mm:ss").toMSecsSinceEpoch();
}

void WriteFile(const QString& path, const QByteArray& text = {}) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(text);
}

QByteArray ReadFile(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : "no file";
}

// Each test has a data folder of its own, and a clock that begins at 2026-03-01 09:30:00.
class LogTest : public testing::Test {
protected:
    LogTest() {
        qputenv("XDG_CONFIG_HOME", home_.path().toUtf8());
        AppSettings::UseFile(home_.filePath("installed.ini"));
        static std::chrono::hours start = 0h;
        clock_.Advance(start += 100h);  // ticks never go back
        clock_.SetUnixMs(LocalMs("2026-03-01 09:30:00"));
    }

    void SwitchSessionLog(const QByteArray& value) {
        WriteFile(GetDataFilePath("app.ini"), "[dev]\nsessionLog=" + value);
        InitSessionLog();
    }

    QTemporaryDir home_;
    ManualClock clock_;
};

}  // namespace

TEST_F(LogTest, DebugLogFollowsTheFlagFileAndKeepsToOneFile) {
    const QString flag = GetDataFilePath("enable_debug_log.flag");
    DebugLog("switched off");
    WriteFile(flag);
    DebugLog("within two seconds of the last look");
    clock_.Advance(2s);
    DebugLog("가나");
    DebugLog("a line\n");
    DebugLog("");
    QFile::remove(flag);
    clock_.Advance(2s);
    DebugLog("switched off again");
    WriteFile(flag);
    clock_.Advance(24h);
    DebugLog("next day");

    EXPECT_EQ(QDir(GetDataFilePath("log")).entryList(QDir::Files), QStringList("20260301_093002_Debug.txt"));
    EXPECT_EQ(ReadFile(GetDataFilePath("log/20260301_093002_Debug.txt")),
              "[2026-03-01 09:30:02] 가나\r\n\r\n"
              "[2026-03-01 09:30:02] a line\n\r\n"
              "[2026-03-01 09:30:02] \r\n"
              "[2026-03-02 09:30:04] next day\r\n\r\n");
}

TEST_F(LogTest, DebugLogHasWhatQtWarnsOfButNothingThatPagesWrite) {
    WriteFile(GetDataFilePath("enable_debug_log.flag"));
    LogQtMessages();
    qWarning("a warning");
    qDebug("just so");
    QMessageLogger(nullptr, 0, nullptr, "js").warning("a page's token");
    qInstallMessageHandler(nullptr);
    EXPECT_EQ(ReadFile(GetDataFilePath("log/20260301_093000_Debug.txt")),
              "[2026-03-01 09:30:00] [Qt] a warning\r\n\r\n");
}

TEST_F(LogTest, TheUsersIniOverridesTheInstalledOneForTheSessionLog) {
    struct Case {
        QByteArray installed, users;
        bool on;
        const char* source;
    };
    for (const Case& expected :
         {Case{"", "", false, "off"}, Case{"1", "", true, "app.ini(설치 폴더)"},
          Case{"1", "0", false, "off(사용자 폴더 app.ini)"}, Case{"", "2", true, "app.ini(사용자 폴더)"}}) {
        WriteFile(home_.filePath("installed.ini"), "[dev]\nsessionLog=" + expected.installed);
        WriteFile(GetDataFilePath("app.ini"), "[dev]\nsessionLog=" + expected.users);
        const SessionLogSwitch decision = IsSessionLogEnabled();
        EXPECT_EQ(decision.on, expected.on) << expected.source;
        EXPECT_EQ(decision.source, expected.source);
    }
}

TEST_F(LogTest, SessionLogWritesOneFileADayAndItsLinesGoToTheDebugLogToo) {
    WriteFile(GetDataFilePath("enable_debug_log.flag"));
    SwitchSessionLog("0");
    SessionLog("kept out of both logs");
    EXPECT_EQ(QDir(GetLogFolder()).entryList(QDir::Files), QStringList());

    SwitchSessionLog("1");
    clock_.SetUnixMs(LocalMs("2026-03-02 00:00:00") + 7);
    SessionLog("[Net] 연결");
    SessionLog("[Net] 끊김");

    EXPECT_TRUE(ReadFile(GetLogFolder() + "/session_20260301.log")
                    .startsWith(QByteArray(kMark) + "[2026-03-01 09:30:00.000] [App] 시작 v="));
    EXPECT_EQ(ReadFile(GetLogFolder() + "/session_20260302.log"),
              QByteArray(kMark) +
                  "[2026-03-02 00:00:00.007] [Net] 연결\r\n"
                  "[2026-03-02 00:00:00.007] [Net] 끊김\r\n");
    const QStringList debugLogs = QDir(GetLogFolder()).entryList({"*_Debug.txt"});
    ASSERT_EQ(debugLogs.size(), 1);
    EXPECT_TRUE(
        ReadFile(GetLogFolder() + "/" + debugLogs[0]).endsWith("[2026-03-02 00:00:00] [Net] 끊김\r\n\r\n"));
}

TEST_F(LogTest, SessionLogsOlderThanThirtyDaysGoAtTheStart) {
    const QString folder = GetDataFilePath("log");
    QDir().mkpath(folder);
    const QDateTime now = QDateTime::fromMSecsSinceEpoch(LocalMs("2026-03-01 09:30:00"));
    for (const auto& [name, time] :
         std::vector<std::pair<QString, QDateTime>>{{"session_old.log", now.addDays(-30).addSecs(-1)},
                                                    {"session_kept.log", now.addDays(-30)},
                                                    {"session_future.log", now.addDays(400)},
                                                    {"other.log", now.addDays(-400)}}) {
        QFile file(folder + "/" + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.setFileTime(time, QFileDevice::FileModificationTime);
    }

    SwitchSessionLog("1");

    EXPECT_EQ(QDir(folder).entryList(QDir::Files),
              QStringList({"other.log", "session_20260301.log", "session_future.log", "session_kept.log"}));
}

TEST_F(LogTest, RetentionLogIsAlwaysWrittenAndKeepsTwelveMonths) {
    InitSessionLog();
    ASSERT_FALSE(IsSessionLogOn());
    const QString folder = GetLogFolder();
    QDir().mkpath(folder);
    for (const char* name : {"retention_202502.log", "retention_202503.log", "retention_202413.log"}) {
        WriteFile(folder + "/" + name);
    }

    WriteRetentionLog(LocalMs("2026-03-05 01:02:03"), "kim", {"방 1개", "쪽지 2개"});
    WriteRetentionLog(0, "kim", {"언제?"});
    WriteRetentionLog(LocalMs("2026-04-05 01:02:03"), "kim", {});

    EXPECT_EQ(QDir(folder).entryList(QDir::Files),
              QStringList({"retention_202413.log", "retention_202503.log", "retention_202603.log"}));
    EXPECT_EQ(ReadFile(folder + "/retention_202603.log"), QByteArray(kMark) +
                                                              "[2026-03-05 01:02:03] [acct=kim] 방 1개\r\n"
                                                              "[2026-03-05 01:02:03] [acct=kim] 쪽지 2개\r\n"
                                                              "[-] [acct=kim] 언제?\r\n");
}
