#include "setup/FolderLockers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QThread>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

QStringList GetLabels(const std::vector<FolderLocker>& lockers) {
    QStringList labels;
    for (const FolderLocker& locker : lockers) labels += locker.label;
    return labels;
}

// An installation with a program of its own, and a neighbour whose name begins the same.
class FolderLockersTest : public testing::Test {
protected:
    FolderLockersTest() {
        QDir().mkpath(folder_ + "/current");
        QDir().mkpath(folder_ + "2");
        QFile::copy("/bin/sleep", program_);
    }
    ~FolderLockersTest() override {
        for (const auto& process : processes_) {
            process->kill();
            process->waitForFinished();
        }
    }

    void Start(const QString& program, const QStringList& arguments, const QString& workingDir = "/") {
        auto process = std::make_unique<QProcess>();
        process->setWorkingDirectory(workingDir);
        process->start(program, arguments);
        ASSERT_TRUE(process->waitForStarted());
        processes_.push_back(std::move(process));
    }

    const QTemporaryDir root_;
    const QString folder_ = root_.filePath("MorvaneTalk");
    const QString program_ = folder_ + "/current/messenger";
    std::vector<std::unique_ptr<QProcess>> processes_;
};

}  // namespace

TEST_F(FolderLockersTest, AreProgramsOfTheFolderAndThoseThatWorkOrReadThere) {
    QFile file(folder_ + "/current/notes");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    EXPECT_THAT(ListFolderLockers(folder_), IsEmpty());

    Start(program_, {"100"});
    Start("/bin/sleep", {"100"}, folder_ + "/current");
    Start("/bin/sleep", {"100"}, folder_ + "2");
    Start("/usr/bin/tail", {"-f", file.fileName()});
    EXPECT_THAT(GetLabels(ListFolderLockers(folder_)), UnorderedElementsAre("messenger", "sleep", "tail"));
}

TEST_F(FolderLockersTest, OfTheFoldersOwnProgramsEndWhenAskedAndNoOthers) {
    QFile script(folder_ + "/current/remote");
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    script.write("#!/bin/sh\nwhile true; do sleep 0.1; done\n");
    script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    script.close();
    Start(program_, {"100"});
    Start(script.fileName(), {});
    EXPECT_THAT(EndProgramsIn(folder_), IsEmpty());

    Start("/bin/sleep", {"100"}, folder_);
    EXPECT_EQ(GetLabels(EndProgramsIn(folder_, std::chrono::milliseconds(100))), QStringList("sleep"));
    EXPECT_EQ(processes_.back()->state(), QProcess::Running);
}

TEST_F(FolderLockersTest, WithoutTheChildrenThatEndWithTheirProgram) {
    QFile::copy("/bin/bash", folder_ + "/current/parent");
    Start(folder_ + "/current/parent", {"-c", program_ + " 100 & cd " + folder_ + "; sleep 100 & wait"});
    while (ListFolderLockers(folder_).size() < 3) QThread::msleep(5);
    // "sleep" is another application: it goes on when the messenger ends.
    EXPECT_THAT(GetLabels(DropChildLockers(ListFolderLockers(folder_))),
                UnorderedElementsAre("parent", "sleep"));
}

TEST(LockedFolderMessage, NamesEightProgramsAndCountsTheRest) {
    std::vector<FolderLocker> lockers = {{"a", 1, {}}, {"b", 2, {}}, {"a", 3, {}}};
    EXPECT_EQ(BuildLockedFolderMessage(lockers, 16),
              "다음 프로그램이 메신저 설치 폴더를 사용 중이라\n재설치를 진행할 수 없습니다.\n\n"
              "  • a ×2\n  • b\n"
              "\n위 프로그램(창)을 닫은 뒤 [다시 시도]를 누르세요.\n\n오류 코드: 16");

    for (const char* label : {"c", "d", "e", "f", "g", "h", "i", "j"}) lockers.push_back({label, 9, {}});
    const QString many = BuildLockedFolderMessage(lockers, 16);
    EXPECT_TRUE(many.contains("  • h\n  … 외 2개\n\n위")) << many.toStdString();
    EXPECT_TRUE(BuildLockedFolderMessage({}, 13).endsWith("설치해 주세요.\n\n오류 코드: 13"));
}
