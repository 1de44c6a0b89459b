#include "remote/runner/files/StagingArea.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QThread>
#include <csignal>

#include "platform/Folders.h"

using namespace rcfile;

namespace {

QStringList List(const QString& folder) {
    return QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
}

// The downloads lie on the disk of the staging area, or on another one.
class LandingTest : public ::testing::TestWithParam<const char*> {
protected:
    QString Stage(const QString& name, const QByteArray& content = "new") const {
        QDir().mkpath(QFileInfo(folder_ + "/" + name).path());
        ReplaceFile(folder_ + "/" + name, content);
        return folder_ + "/" + name.section('/', 0, 0);
    }
    QString Download(const QString& name) const { return downloads_.filePath(name); }

    const QTemporaryDir root_;
    const QTemporaryDir downloads_{GetParam()};
    StagingArea staging_{root_.path()};
    const QString folder_ = staging_.CreateTransferFolder();
};
INSTANTIATE_TEST_SUITE_P(Disk, LandingTest, ::testing::Values("/tmp/downloads-XXXXXX", "/dev/shm/XXXXXX"));

}  // namespace

TEST_P(LandingTest, ReplacesNothingOfTheUser) {
    for (const char* name : {"report.pdf", "report (2).pdf", ".env"}) ReplaceFile(Download(name), "old");
    QDir(downloads_.path()).mkdir("photos.2024");
    QFile::link("nowhere", Download("link"));

    const QStringList staged = {Stage("report.pdf"), Stage(".env"), Stage("photos.2024/여름/1.jpg"),
                                Stage("link"), Stage("free")};
    EXPECT_EQ(staging_.MoveStagedToTarget(staged, downloads_.path()), 5);

    for (const char* name :
         {"report (3).pdf", " (2).env", "photos (2).2024/여름/1.jpg", "link (2)", "free"}) {
        EXPECT_EQ(ReadFile(Download(name)), "new") << name;
    }
    for (const char* name : {"report.pdf", "report (2).pdf", ".env"})
        EXPECT_EQ(ReadFile(Download(name)), "old") << name;
    EXPECT_EQ(List(downloads_.path()).size(), 10);
}

TEST_P(LandingTest, GivesFilesTheUsualRights) {
    ReplaceFile(Download("usual"), "");
    QDir(downloads_.path()).mkdir("usual folder");
    ASSERT_EQ(staging_.MoveStagedToTarget({Stage("a/b")}, downloads_.path()), 1);
    EXPECT_EQ(QFile::permissions(Download("a")), QFile::permissions(Download("usual folder")));
    EXPECT_EQ(QFile::permissions(Download("a/b")), QFile::permissions(Download("usual")));
}

TEST_P(LandingTest, LandsEverythingOrNothing) {
    const QStringList staged = {Stage("a"), Stage("b/c"), folder_ + "/missing"};
    EXPECT_EQ(staging_.MoveStagedToTarget(staged, downloads_.path()), 0);
    EXPECT_EQ(List(downloads_.path()), QStringList());
    EXPECT_EQ(List(folder_), QStringList({"a", "b"}));
    EXPECT_EQ(staging_.MoveStagedToTarget({staged.first()}, ""), 0);
}

TEST_P(LandingTest, LandsTheRestWhenItsProgramWasKilledInBetween) {
    constexpr int kFiles = 2000;
    const pid_t program = fork();
    if (program == 0) {
        StagingArea staging(root_.path());
        const QString folder = staging.CreateTransferFolder();
        QStringList paths;
        for (int i = 0; i < kFiles; ++i) {
            paths += folder + "/" + QString::number(i);
            QFile(paths.back()).open(QFile::WriteOnly);
        }
        staging.MoveStagedToTarget(paths, downloads_.path());
        _exit(0);
    }
    while (!QFile::exists(Download("10")) && waitpid(program, nullptr, WNOHANG) == 0) QThread::usleep(100);
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    staging_.DeleteAbandoned();
    EXPECT_EQ(List(downloads_.path()).size(), kFiles);
    EXPECT_EQ(List(root_.path()).size(), 2) << "the folder of this test, and its lock";
}

TEST(StagingArea, StopsInTheMiddleOfACopy) {
    const QTemporaryDir root, downloads("/dev/shm/XXXXXX");
    StagingArea staging(root.path());
    const QString file = staging.CreateTransferFolder() + "/large";
    ReplaceFile(file, "x");
    QFile::resize(file, 100'000'000'000);

    std::stop_source stop;
    const std::unique_ptr<QThread> user(QThread::create([&] {
        while (List(downloads.path()).isEmpty()) QThread::msleep(1);
        stop.request_stop();
    }));
    user->start();
    EXPECT_EQ(staging.MoveStagedToTarget({file}, downloads.path(), stop.get_token()), 0);
    user->wait();
    EXPECT_EQ(List(downloads.path()), QStringList());
}

// A pipe that nobody writes to holds up the copy for as long as it takes.
TEST(StagingArea, LeavesNothingForGoodWhenItsProgramIsKilled) {
    const QTemporaryDir root, downloads("/dev/shm/XXXXXX");
    const pid_t program = fork();
    if (program == 0) {
        StagingArea staging(root.path());
        const QString folder = staging.CreateTransferFolder();
        ReplaceFile(folder + "/1", "complete");
        mkfifo(QFile::encodeName(folder + "/2").constData(), 0600);
        staging.MoveStagedToTarget({folder + "/1", folder + "/2"}, downloads.path());
        _exit(1);
    }
    const auto findCopy = [&] {
        const QStringList found = List(downloads.path());
        return found.size() == 1 ? ReadFile(downloads.filePath(found[0]) + "/1") : QByteArray();
    };
    while (findCopy() != "complete" && waitpid(program, nullptr, WNOHANG) == 0) QThread::msleep(1);

    StagingArea next(root.path());
    next.DeleteAbandoned();
    EXPECT_EQ(findCopy(), "complete") << "taken from a program that still runs";

    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    EXPECT_EQ(QDir(downloads.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList());
    next.DeleteAbandoned();
    EXPECT_EQ(List(downloads.path()), QStringList());
    EXPECT_EQ(List(root.path()), QStringList());
}

TEST(StagingArea, DeletesNothingThatIsNotItsOwn) {
    const QTemporaryDir root;
    const QStringList ofTheUser = {"2026-20261231", "Documents", "letter.lock"};
    for (const QString& name : ofTheUser) QDir(root.path()).mkdir(name);

    StagingArea other(root.path());
    const QString filling = other.CreateTransferFolder();
    QString abandoned;
    {
        StagingArea ended(root.path());
        abandoned = ended.CreateTransferFolder();
        ReplaceFile(abandoned + "/a", "a");
        QFile::link(root.filePath("Documents"), abandoned + "/link");
        QFile::setPermissions(abandoned + "/a", QFile::ReadOwner);
    }
    StagingArea staging(root.path());
    const QString first = staging.CreateTransferFolder();
    staging.RetainForClipboard(first);
    EXPECT_FALSE(QFile::exists(abandoned));
    staging.DeleteAbandoned();
    EXPECT_TRUE(QFile::exists(first)) << "somebody may still paste it";

    const QString second = staging.CreateTransferFolder();
    const QString third = staging.CreateTransferFolder();
    staging.RetainForClipboard(second);
    staging.Release(third);
    staging.Release(root.filePath("Documents"));
    staging.Release("");

    QStringList expected = ofTheUser;
    for (const QString& folder : {filling, second}) expected += QFileInfo(folder).fileName();
    QStringList folders = QDir(root.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    EXPECT_EQ(QSet<QString>(folders.begin(), folders.end()), QSet<QString>(expected.begin(), expected.end()));
}

TEST(StagingArea, LiesInTheUsersCacheUnlessAWholePathSaysOtherwise) {
    const QTemporaryDir cache, chosen;
    qputenv("XDG_CACHE_HOME", cache.path().toUtf8());
    for (const auto& [variable, root] :
         std::vector<std::pair<QString, QString>>{{"", cache.filePath("qz_remote/file-staging")},
                                                  {"relative", cache.filePath("qz_remote/file-staging")},
                                                  {chosen.path(), chosen.path()}}) {
        qputenv("QZ_REMOTE_FILE_STAGING", variable.toUtf8());
        const QFileInfo folder(StagingArea().CreateTransferFolder());
        EXPECT_EQ(folder.path(), root);
        EXPECT_EQ(QFile::permissions(root) & 0x77, 0) << "others can read it";
        EXPECT_EQ(folder.permissions() & 0x77, 0);
    }
    qunsetenv("QZ_REMOTE_FILE_STAGING");
    qunsetenv("XDG_CACHE_HOME");
}
