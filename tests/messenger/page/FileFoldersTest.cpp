#include "messenger/page/FileFolders.h"

#include <gtest/gtest.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

namespace {

QString MakeFile(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
    return path;
}

}  // namespace

TEST(FileFolders, ReceivedFilesNeverReplaceEachOtherNorLeaveTheirFolder) {
    const QTemporaryDir root;
    const QString folder = root.filePath("received");
    QDir().mkpath(folder);
    const QString longName = QString(90, QChar(0xD55C)) + ".pdf";  // 270 bytes and more
    const std::vector<std::pair<QString, QString>> cases = {
        {"image.png", "image.png"},
        {"image.png", "image (2).png"},
        {"image.png", "image (3).png"},
        {".profile", ".profile"},
        {".profile", ".profile (2)"},
        {"../../.config/autostart/x.desktop", ".._.._.config_autostart_x.desktop"},
        {"..", "download"},
        {"a:b?\n.txt", "a_b__.txt"},
        {longName, QString(83, QChar(0xD55C)) + ".pdf"},
        {longName, QString(82, QChar(0xD55C)) + " (2).pdf"},
    };
    for (const auto& [name, landed] : cases) {
        const QString path = MoveToFreeName(MakeFile(root.filePath("part"), name.toUtf8()), folder, name);
        EXPECT_EQ(path, folder + "/" + landed);
        EXPECT_FALSE(QFile::exists(root.filePath("part")));
    }
    EXPECT_EQ(QDir(folder).entryList(QDir::Files | QDir::Hidden).size(),
              static_cast<qsizetype>(cases.size()));
    EXPECT_EQ(MoveToFreeName(root.filePath("missing"), folder, "x"), "");
    EXPECT_FALSE(QFile::exists(folder + "/x"));
    EXPECT_EQ(MoveToFreeName(MakeFile(root.filePath("part"), "x"), "", "x"), "");
}

TEST(FileFolders, AFileFromAnotherDiskReplacesNoneEither) {
    const QTemporaryDir root;
    const QTemporaryDir inMemory("/dev/shm/XXXXXX");
    for (const QString landed : {"x", "x (2)"}) {
        const QString path = MakeFile(inMemory.filePath("part"), landed.toUtf8());
        EXPECT_EQ(MoveToFreeName(path, root.path(), "x"), root.filePath(landed));
        EXPECT_FALSE(QFile::exists(path));
        EXPECT_EQ(QFileInfo(root.filePath(landed)).size(), landed.size());
    }
}

// Pasted pictures are all called alike.
TEST(FileFolders, FindAPlaceBehindThousandsOfTheirName) {
    const QTemporaryDir folder("/dev/shm/XXXXXX");
    MakeFile(folder.filePath("image.png"), {});
    for (int number = 2; number <= 10'000; ++number) {
        MakeFile(folder.filePath(QString("image (%1).png").arg(number)), {});
    }
    for (const char* landed : {"image (10001).png", "image (10002).png"}) {
        const QString path = MakeFile(folder.filePath("part"), landed);
        EXPECT_EQ(MoveToFreeName(path, folder.path(), "image.png"), folder.filePath(landed));
    }
}

TEST(FileFolders, WritesOnlyWholeBase64) {
    const QTemporaryDir root;
    const QString path = root.filePath("file");
    QString error;
    EXPECT_TRUE(DecodeBase64ToFile("data:text/plain;base64,aGFs\r\nbG8=", path, error));
    EXPECT_EQ(QFileInfo(path).size(), 5);
    EXPECT_FALSE(DecodeBase64ToFile("aGFs*G8=", root.filePath("other"), error));
    EXPECT_EQ(error, "base64 디코드 실패");
    EXPECT_FALSE(QFile::exists(root.filePath("other")));
}

TEST(FileFolders, GiveEachFileANameOfItsOwnAndADownloadTheSameOneAgain) {
    EXPECT_NE(MakeTempFilePath("paste", ".png"), MakeTempFilePath("paste", ".png"));
    const QString download = MakePartialDownloadPath("../a file");
    EXPECT_EQ(download, MakePartialDownloadPath("../a file"));
    EXPECT_NE(download, MakePartialDownloadPath("a file"));
    EXPECT_EQ(download.section('/', 0, -2), GetAppTempFolder());
}

TEST(FileFolders, LoseWhatWasAbandonedInTheTempFolder) {
    for (const int days : {29, 31}) {
        QFile file(GetAppTempFolder() + QString("/%1").arg(days));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.setFileTime(QDateTime::currentDateTime().addDays(-days), QFile::FileModificationTime);
    }
    DeleteAbandonedTempFiles();
    EXPECT_EQ(QDir(GetAppTempFolder()).entryList(QDir::Files), QStringList("29"));
}
