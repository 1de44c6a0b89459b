#include "remote/runner/files/FileSet.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "platform/Folders.h"

using namespace rcfile;

namespace {

class FileSetTest : public ::testing::Test {
protected:
    // A folder when the name ends with "/".
    QString Make(const QString& name, const QByteArray& content = "content") const {
        QDir().mkpath(folder_.filePath(name.section('/', 0, -2)));
        if (!name.endsWith('/')) ReplaceFile(folder_.filePath(name), content);
        return folder_.filePath(name);
    }

    const QTemporaryDir folder_;
};

std::vector<std::string> GetNames(const CollectedEntries& collected) {
    std::vector<std::string> names;
    for (const FileEntry& entry : collected.manifest.entries) names.push_back(entry.name);
    return names;
}

}  // namespace

TEST_F(FileSetTest, HoldsFoldersWithAllThatCanBeSent) {
    Make("photos/여름/1.jpg");
    Make("photos/empty/");
    Make("photos/.hidden");
    QFile::link("/etc", folder_.filePath("photos/link"));
    mkfifo(folder_.filePath("photos/pipe").toUtf8().constData(), 0600);
    const QString link = folder_.filePath("another link");
    QFile::link("/etc/hostname", link);

    const CollectedEntries collected =
        CollectEntries({folder_.filePath("photos//"), link, Make("photos.txt")});
    EXPECT_EQ(collected.fault, CollectFault::None);
    EXPECT_EQ(GetNames(collected),
              (std::vector<std::string>{"photos", "photos.txt", "photos/.hidden", "photos/empty",
                                        "photos/여름", "photos/여름/1.jpg"}));
    EXPECT_EQ(collected.manifest.fileCount, 3u);
    ContainerWriter writer(collected.manifest);
    EXPECT_EQ(writer.Read(1'000'000).size(), collected.manifest.totalBytes);

    EXPECT_EQ(CollectEntries({link}).fault, CollectFault::Unreadable);
}

TEST_F(FileSetTest, SaysWhyItCantBeSent) {
    QDir(folder_.path()).mkpath("case");
    const QString korean = "한글.txt";
    for (const auto& [paths, fault] : std::vector<std::pair<QStringList, CollectFault>>{
             {{}, CollectFault::Unreadable},
             {{folder_.filePath("missing")}, CollectFault::Unreadable},
             {{"/"}, CollectFault::WrongName},
             {{Make("a:b")}, CollectFault::WrongName},
             {{Make("1/con")}, CollectFault::WrongName},
             {{Make("2/a"), Make("3/a")}, CollectFault::DuplicateTopLevel},
             {{Make("4/a"), Make("5/A")}, CollectFault::WrongName},
             {{Make("6/README"), Make("6/ReadMe"), folder_.filePath("6")}, CollectFault::WrongName},
             {{Make("7/" + korean), Make("7/" + korean.normalized(QString::NormalizationForm_D)),
               folder_.filePath("7")},
              CollectFault::WrongName}}) {
        EXPECT_EQ(CollectEntries(paths.size() == 3 ? paths.last(1) : paths).fault, fault)
            << paths.join(' ').toStdString();
    }
    const QByteArray notText = Make("8/").toUtf8() + "\xFF";
    ASSERT_EQ(mkdir(notText.constData(), 0700), 0);
    EXPECT_EQ(CollectEntries({folder_.filePath("8")}).fault, CollectFault::WrongName);
    rmdir(notText.constData());  // QTemporaryDir can't
}

TEST_F(FileSetTest, IsAsLargeAsAContainerMayBe) {
    const QString file = Make("a");
    const qint64 largest = kMaxContainerSize - kEmptyContainerSize - GetContainerSize({.name = "a"});
    QFile::resize(file, largest);
    EXPECT_EQ(CollectEntries({file}).fault, CollectFault::None);
    QFile::resize(file, largest + 1);
    EXPECT_EQ(CollectEntries({file}).fault, CollectFault::TooLarge);
}

TEST_F(FileSetTest, GivesUpAFolderAtItsLimit) {
    Make("full/inner/");
    const QByteArray inner = folder_.filePath("full/inner/").toUtf8();
    for (uint32_t i = 0; i < kMaxEntries - 2; ++i) mkdir((inner + QByteArray::number(i)).constData(), 0700);
    EXPECT_EQ(CollectEntries({folder_.filePath("full")}).manifest.entries.size(), kMaxEntries);
    Make("full/inner/more");
    EXPECT_EQ(CollectEntries({folder_.filePath("full")}).fault, CollectFault::TooManyEntries);
}

TEST_F(FileSetTest, HasAnotherFingerprintOnceAFileHasChanged) {
    const QString path = Make("a");
    const auto getFingerprint = [&] { return FileSetFingerprint(CollectEntries({path}).manifest); };
    const std::string before = getFingerprint();
    EXPECT_EQ(getFingerprint(), before);
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::ReadWrite));
    file.setFileTime(QDateTime::currentDateTime().addSecs(1), QFile::FileModificationTime);
    EXPECT_NE(getFingerprint(), before);
}
