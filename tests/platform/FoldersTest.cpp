#include "platform/Folders.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

TEST(Folders, AreMadeAlongTheWholePathForThisUserAlone) {
    const QTemporaryDir root;
    const QString folder = root.filePath("가/b/c");
    CreateDirectoryTree(folder);
    CreateDirectoryTree(folder);

    for (const QString& made : {folder, root.filePath("가")}) {
        struct stat facts = {};
        ASSERT_EQ(stat(QFile::encodeName(made).constData(), &facts), 0) << made.toStdString();
        EXPECT_EQ(facts.st_mode & 0777, 0700u) << made.toStdString();
    }
}

TEST(Folders, FollowTheDesktopsSettingsWhereTheyAreWholePaths) {
    const QByteArray before = qgetenv("XDG_CONFIG_HOME");
    for (const auto& [setting, folder] :
         std::vector<std::pair<QByteArray, QString>>{{"/srv/kim//config/", "/srv/kim/config"},
                                                     {"config", qEnvironmentVariable("HOME") + "/.config"},
                                                     {"", qEnvironmentVariable("HOME") + "/.config"}}) {
        qputenv("XDG_CONFIG_HOME", setting);
        EXPECT_EQ(GetAppDataDir(), folder) << setting.constData();
    }
    qputenv("XDG_CONFIG_HOME", before);
}

TEST(Folders, AreDeletedAlsoByTheirPathWithoutTheLinksBeforeThem) {
    const QTemporaryDir disk;
    const QString home = disk.filePath("home");
    CreateDirectoryTree(disk.filePath("srv/app"));
    QFile::link(disk.filePath("srv"), home);
    const QByteArray before = qgetenv("XDG_DATA_HOME");
    qputenv("XDG_DATA_HOME", QFile::encodeName(home));

    const QString program = QFileInfo(home + "/app").canonicalFilePath();  // as a running program knows it
    EXPECT_TRUE(DeleteFolderTree(program + "/next"));
    EXPECT_TRUE(DeleteFolderTree(program));
    EXPECT_FALSE(QFile::exists(program));
    EXPECT_FALSE(DeleteFolderTree(disk.filePath("srv")));
    qputenv("XDG_DATA_HOME", before);
}

TEST(Folders, AreDeletedOnlyBelowTheUsersOwnTwoAndNeverThroughALink) {
    const QTemporaryDir elsewhere;
    const QString kept = elsewhere.filePath("kept/inner");
    const QString root = GetLocalAppDataDir();
    CreateDirectoryTree(kept);
    CreateDirectoryTree(root + "/app/data");
    QFile::link(elsewhere.path(), root + "/app/data/link");
    QFile::link(elsewhere.path(), root + "/link");

    for (const QString& refused : {QString(), QString("/"), root, root + "/", root + "/app/..",
                                   root + "/../x", elsewhere.path(), root + "/link", root + "/link/kept"}) {
        EXPECT_FALSE(DeleteFolderTree(refused)) << refused.toStdString();
    }
    EXPECT_TRUE(QFile::exists(root + "/app/data"));
    EXPECT_TRUE(DeleteFolderTree(root + "/app"));
    EXPECT_FALSE(QFile::exists(root + "/app"));
    EXPECT_TRUE(DeleteFolderTree(root + "/app"));
    EXPECT_TRUE(QFile::exists(kept));
    QFile::remove(root + "/link");
}

TEST(Folders, AreDeletedWhateverTheNamesInThem) {
    const QString folder = GetLocalAppDataDir() + "/app";
    CreateDirectoryTree(folder + "/\n* -rf");
    const QByteArray korean = QFile::encodeName(folder) + "/\xb0\xa1.txt";  // as older programs wrote it
    ASSERT_EQ(mkfifo(korean.constData(), 0600), 0);
    EXPECT_TRUE(DeleteFolderTree(folder));
    EXPECT_FALSE(QFile::exists(folder));
}

TEST(Files, KeepTheirContentWhenTheDiskHasNoRoomForANewOne) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("file");
    ASSERT_EQ(ReplaceFile(path, "old"), 0);

    const auto before = signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {1, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const int error = ReplaceFile(path, "new");
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, before);

    EXPECT_EQ(error, EFBIG);
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), "old");
}
