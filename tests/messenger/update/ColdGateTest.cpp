#include "messenger/update/ColdGate.h"

#include <QApplication>
#include <QDateTime>
#include <QElapsedTimer>
#include <QFileInfo>
#include <QMessageBox>
#include <QTimer>

#include "messenger/common/CrashHandler.h"
#include "platform/Folders.h"
#include "tests/messenger/update/InstalledProgram.h"

using namespace std::chrono_literals;

namespace {

class Gate : public InstalledProgram {
protected:
    Gate() {
        // The user reads what is shown and closes it.
        reader.callOnTimeout([this] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
                shown += box->text().section('\n', 0, 0);
                box->close();
            }
        });
        reader.start(5ms);
    }

    bool Decide(ColdGate::Start start = ColdGate::Start::Ordinary) {
        releases.done.clear();
        ColdGate gate(start, {folder, "1.4.2", FakeUpdateManager::MakeFactory(releases)});
        return gate.Decide([] { return QStringList("--resume=1"); }, [this] { releases.done += "touch"; });
    }

    QTimer reader;
    QStringList shown;
};

}  // namespace

TEST_F(Gate, LetsAnUpToDateProgramPassAndAnyWithoutAPolicy) {
    for (const auto& [policy, status] : std::vector<std::pair<std::string, std::string>>{
             {R"({"latestVersion":"1.4.2","minSupportedVersion":"1.4.2"})", "200 OK"},
             {R"({"latestVersion":"9","minSupportedVersion":"9"})", "503 Busy"},
             {"<html>", "200 OK"},
             {"[]", "200 OK"},
             {R"({"latestVersion":"9"})" + std::string(2 << 20, ' '), "200 OK"}}) {
        SetPolicy(policy, status);
        EXPECT_FALSE(Decide()) << policy.substr(0, 100);
    }
    EXPECT_EQ(releases.done + shown, QStringList());
}

TEST_F(Gate, DoesNotWaitLongForAServerThatSaysNothing) {
    LocalServer silent([](LocalServer::Connection& connection) { connection.Read(1 << 20); });
    Write("current/update.json",
          R"({"updateUrl":"https://u/","policyUrl":")" + silent.GetOrigin() + R"(/version.json"})");
    QElapsedTimer time;
    time.start();
    EXPECT_FALSE(Decide());
    EXPECT_LT(time.elapsed(), 4000);
}

TEST_F(Gate, AppliesWhatIsDownloadedWithoutAskingAnybody) {
    releases.pending = {"1.5.0", "p"};
    SetPolicy("", "503 Busy");
    EXPECT_TRUE(Decide());
    EXPECT_EQ(releases.done, QStringList({"touch", "apply 1.5.0 --resume=1"}));
}

TEST_F(Gate, DownloadsANewerReleaseAndTellsOnceWhenThatDoesNotWork) {
    releases.offered = {"1.5.0", "p"};
    SetPolicy(R"({"latestVersion":"1.6.0","minSupportedVersion":"1.4.0"})");
    EXPECT_TRUE(Decide());
    EXPECT_EQ(releases.done,
              QStringList({"check 1.6.0", "download 1.5.0", "touch", "apply 1.5.0 --resume=1"}));

    // The old version has been started again.
    EXPECT_FALSE(Decide());
    EXPECT_EQ(shown, QStringList("업데이트 적용에 실패했습니다."));
    EXPECT_EQ(releases.done, QStringList());
    EXPECT_TRUE(Decide());

    // The feed was a release behind the policy, and its release runs now.
    Write("mt_swap_attempt.txt", "1.4.2");
    releases.offered.reset();
    EXPECT_FALSE(Decide());
    EXPECT_EQ(shown.size(), 1);
}

TEST_F(Gate, DoesNotTryAReleaseThatCannotStartHereAtEachStart) {
    releases.pending = {"1.5.0", "p"};
    releases.error = "it can't start here";
    SetPolicy(R"({"latestVersion":"1.5.0"})");
    const QStringList tried = {"touch", "apply 1.5.0 --resume=1"};
    for (const QStringList& expected : {tried, {}}) {
        EXPECT_FALSE(Decide());
        EXPECT_EQ(releases.done, expected);
    }
    // That start came to nothing, or the program crashed later, and this one does well. A crash may have to
    // wait for long until a server takes its report.
    qputenv("XDG_CONFIG_HOME", QFileInfo(folder).path().toUtf8());
    QDir().mkpath(QFileInfo(GetCrashBufferPath()).path());
    for (const QString& trace : {QFileInfo(folder).path() + "/mt_start.txt", GetCrashBufferPath()}) {
        EXPECT_EQ(ReplaceFile(trace, "x"), 0);
        for (const QStringList& expected : {tried, {}}) {
            EXPECT_FALSE(Decide());
            EXPECT_EQ(releases.done, expected);
        }
        QFile::remove(trace);
    }
    EXPECT_EQ(shown, QStringList());

    EXPECT_FALSE(Decide(ColdGate::Start::ForUpdate));
    EXPECT_EQ(releases.done, tried);
    EXPECT_EQ(shown, QStringList("업데이트 적용에 실패했습니다."));

    QFile note(QFileInfo(folder).path() + "/mt_failed_update.txt");
    ASSERT_TRUE(note.open(QIODevice::ReadWrite));
    note.setFileTime(QDateTime::currentDateTime().addDays(-1), QFileDevice::FileModificationTime);
    note.close();
    EXPECT_FALSE(Decide());
    EXPECT_EQ(releases.done, tried);

    SetPolicy(R"({"latestVersion":"1.5.1"})");
    EXPECT_FALSE(Decide());
    EXPECT_EQ(releases.done, QStringList("check 1.5.1"));
    SetPolicy(R"({"latestVersion":"1.5.0","minSupportedVersion":"1.5.0"})");
    EXPECT_TRUE(Decide());
    EXPECT_EQ(releases.done, QStringList("check 1.5.0"));
}

TEST_F(Gate, LeavesADownloadedReleaseAloneThatIsHeldBackAndFetchesADamagedOneAnew) {
    releases.pending = {"1.5.0", "p"};
    SetPolicy(R"({"latestVersion":"1.4.2"})");
    EXPECT_FALSE(Decide());
    EXPECT_EQ(releases.done, QStringList());

    SetPolicy(R"({"latestVersion":"1.5.0"})");
    releases.error = "it is damaged";
    ColdGate gate(ColdGate::Start::Ordinary, {folder, "1.4.2", FakeUpdateManager::MakeFactory(releases)});
    EXPECT_FALSE(gate.Decide([] { return QStringList(); }, [this] { releases.pending.reset(); }));
    EXPECT_EQ(releases.done, QStringList({"apply 1.5.0", "check 1.5.0"}));
}

TEST_F(Gate, EndsAVersionThatIsNotSupportedAndCannotBeUpdated) {
    releases.offered = {"1.5.0", "p"};
    releases.error = "the disk is full";
    SetPolicy(R"({"latestVersion":"1.5.0","minSupportedVersion":"1.5.0"})");
    EXPECT_TRUE(Decide());
    EXPECT_EQ(shown, QStringList("이 버전은 더 이상 지원되지 않습니다."));
    EXPECT_FALSE(Exists("mt_swap_attempt.txt"));
}
