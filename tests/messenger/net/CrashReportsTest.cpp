#include "messenger/net/CrashReports.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QThreadPool>

#include "messenger/common/CrashHandler.h"
#include "messenger/common/Instance.h"
#include "platform/Folders.h"
#include "tests/messenger/net/FakeServers.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr char kReport[] = "/api/diag/report";

void WriteFile(const QString& path, const QByteArray& text, const QDateTime& time) {
    CreateDirectoryTree(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(text);
    file.flush();
    file.setFileTime(time, QFileDevice::FileModificationTime);
}

class CrashReports : public testing::Test {
protected:
    CrashReports() { qputenv("XDG_CONFIG_HOME", home_.path().toUtf8()); }

    void CrashEarlier(const QByteArray& lines) { WriteFile(GetCrashBufferPath(), lines, crashTime_); }

    // What lies on the disk, once the worker has done what it was asked for; "no file" without one.
    QByteArray ReadCrashBuffer() {
        SettleWorker();
        QFile file(GetCrashBufferPath());
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "no file";
    }

    // A new run, in which somebody signs in.
    std::vector<std::string> Upload() {
        reports_ = std::make_unique<CCrashReports>(servers_.httpClient);
        reports_->UploadCrashReports("device");
        SettleWorker();
        return servers_.TakeAsked();
    }

    QTemporaryDir home_;
    const QDateTime crashTime_ = QDateTime::currentDateTime().addSecs(-3600);
    FakeServers servers_;

private:
    static void SettleWorker() {
        QThreadPool::globalInstance()->waitForDone();
        QCoreApplication::processEvents();
    }

    std::unique_ptr<CCrashReports> reports_;
};

}  // namespace

TEST_F(CrashReports, StayOnTheDiskUntilAllAreAnsweredAndThenThoseThatFailed) {
    const QByteArray lines = "{\"n\":1}\n{\"n\":2}\r\n\n{\"n\":3}\n[4]\n{\"n\":5\n{\"n\":6}\n{\"n\":7}\n";
    CrashEarlier(lines);
    ASSERT_THAT(Upload(), SizeIs(5));
    servers_.Answer(kReport, "{}");
    servers_.Answer(kReport, "{}", 503);
    servers_.Answer(kReport, "<html>", 200);
    servers_.Answer(kReport, R"({"errorCode":5})");
    EXPECT_EQ(ReadCrashBuffer(), lines);
    servers_.Answer(kReport, "");
    EXPECT_EQ(ReadCrashBuffer(), "{\"n\":2}\n{\"n\":3}\n{\"n\":6}\n");

    ASSERT_THAT(Upload(), SizeIs(3));
    for (const int status : {200, 404, 200}) servers_.Answer(kReport, "{}", status);  // it may take none
    EXPECT_EQ(ReadCrashBuffer(), "no file");
    EXPECT_THAT(Upload(), IsEmpty());
}

TEST_F(CrashReports, TellWhoseTheyAreAndHowTheLogOfTheCrashedRunEnds) {
    const QByteArray log = "begin" + QByteArray("가").repeated(6000);
    WriteFile(GetDataFilePath("log/1_Debug.txt"), "older", crashTime_.addSecs(-60));
    WriteFile(GetDataFilePath("log/2_Debug.txt"), log, crashTime_.addSecs(-1));
    WriteFile(GetDataFilePath("log/3_Debug.txt"), "of this run", crashTime_.addSecs(60));
    CrashEarlier("{\"appVersion\":\"\",\"platform\":\"x\"}\n{}\n");
    ASSERT_THAT(Upload(), SizeIs(2));

    Json::Value report = servers_.GetWaiting(kReport);
    const std::string logTail = "\uFFFD" + QString("가").repeated(5461).toStdString();
    EXPECT_EQ(JsonGetString(report, "logSnapshot"), logTail);
    report.removeMember("logSnapshot");
    EXPECT_EQ(JsonToUtf8(report),
              R"({"appVersion":"","deviceId":"device","platform":"windows","source":"CLIENT_AUTO"})");
    servers_.Answer(kReport, "{}");
    EXPECT_EQ(JsonGetString(servers_.GetWaiting(kReport), "appVersion"), "1.0.0");

    servers_.Answer(kReport, "{}", 503);
    EXPECT_EQ(ReadCrashBuffer(), "{}\n");
    ASSERT_THAT(Upload(), SizeIs(1));
    EXPECT_EQ(JsonGetString(servers_.GetWaiting(kReport), "logSnapshot"), logTail);
}

TEST_F(CrashReports, AreTheLastFiftyOfAFileThatIsNotTooLarge) {
    QByteArray lines;
    for (int i = 0; i < 60; ++i) lines += "{\"n\":" + QByteArray::number(i) + "}\n";
    CrashEarlier(lines);
    ASSERT_THAT(Upload(), SizeIs(50));
    EXPECT_EQ(JsonGetInt(servers_.GetWaiting(kReport), "n"), 10);

    CrashEarlier(lines + QByteArray(8 * 1024 * 1024 - lines.size(), '\n'));
    EXPECT_THAT(Upload(), IsEmpty());
}
