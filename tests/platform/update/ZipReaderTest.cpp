#include "platform/update/ZipReader.h"

#include <gtest/gtest.h>
#include <minizip/zip.h>

#include <QTemporaryDir>

namespace {

struct Item {
    QByteArray name;
    QByteArray contents;
    uLong mode = 0644;
    QByteArray extra{};
};

void WriteArchive(const QString& path, const std::vector<Item>& items) {
    const zipFile archive = zipOpen(QFile::encodeName(path).constData(), APPEND_STATUS_CREATE);
    for (const Item& item : items) {
        zip_fileinfo info = {};
        info.tmz_date = {.tm_sec = 6, .tm_min = 5, .tm_hour = 4, .tm_mday = 3, .tm_mon = 1, .tm_year = 2026};
        info.external_fa = item.mode << 16;
        constexpr uLong kMadeByUnix = 3 << 8;
        zipOpenNewFileInZip4(archive, item.name.constData(), &info, nullptr, 0, item.extra.constData(),
                             item.extra.size(), nullptr, 0, 0, 0, -MAX_WBITS, DEF_MEM_LEVEL,
                             Z_DEFAULT_STRATEGY, nullptr, 0, kMadeByUnix, 0);
        zipWriteInFileInZip(archive, item.contents.constData(), item.contents.size());
        zipCloseFileInZip(archive);
    }
    zipClose(archive, nullptr);
}

QByteArray ReadFile(const QString& path) {
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    return file.readAll();
}

class ZipReaderTest : public testing::Test {
protected:
    QTemporaryDir folder_;
    QString archive_ = folder_.filePath("archive.zip");
};

}  // namespace

TEST_F(ZipReaderTest, CleansNamesButLeavesAStepAtTheirBeginning) {
    const std::vector<std::pair<QByteArray, QString>> names = {{"lib/app/Update", "lib/app/Update"},
                                                               {"/etc/passwd", "etc/passwd"},
                                                               {"C:\\x\\y", "x\\y"},
                                                               {"lib/app/../../secret/../x", "x"},
                                                               {"../x", "../x"},
                                                               {"한글.txt", "한글.txt"}};
    std::vector<Item> items;
    for (const auto& [stored, clean] : names) items.push_back({stored, "x"});
    WriteArchive(archive_, items);

    const auto reader = ZipReader::OpenZip(archive_);
    ASSERT_EQ(reader->GetItemCount(), int(names.size()));
    for (int i = reader->GetItemCount() - 1; i >= 0; --i) {
        EXPECT_EQ(reader->GetZipItem(i)->name, names[i].second);
    }
    EXPECT_FALSE(reader->GetZipItem(int(names.size())));
    EXPECT_FALSE(reader->GetZipItem(-1));
}

TEST_F(ZipReaderTest, GivesFilesTheirContentsPermissionsAndTimes) {
    const QByteArray program(300'000, 'p');
    // A long block of a kind that nobody knows, then 2001-09-09T01:46:40Z.
    const QByteArray extra = QByteArray("\x99\x99\x2c\x01", 4) + QByteArray(300, 0) +
                             QByteArray("UT\x05\x00\x01\x00\xca\x9a\x3b", 9);
    WriteArchive(archive_,
                 {{"program", program, 0755, extra}, {"read-only", "", 0444}, {"folder/", "", 040755}});
    const auto reader = ZipReader::OpenZip(archive_);

    const QString target = folder_.filePath("new/folders/program");
    for (int time = 0; time < 2; ++time) {  // the second one replaces the first
        ASSERT_EQ(reader->UnzipItemToFile(0, target), ZipResult::Success);
    }
    EXPECT_EQ(ReadFile(target), program);
    EXPECT_TRUE(QFileInfo(target).isExecutable());
    EXPECT_EQ(QFileInfo(target).lastModified().toSecsSinceEpoch(), 1'000'000'000);

    ASSERT_EQ(reader->UnzipItemToFile(1, target), ZipResult::Success);
    EXPECT_FALSE(QFileInfo(target).permissions() & (QFile::WriteOwner | QFile::ExeOwner));
    EXPECT_EQ(QFileInfo(target).lastModified(), QDateTime(QDate(2026, 2, 3), QTime(4, 5, 6)));

    EXPECT_EQ(reader->UnzipItemToFile(2, folder_.filePath("made")), ZipResult::Success);
    EXPECT_TRUE(QFileInfo(folder_.filePath("made")).isDir());
    EXPECT_EQ(reader->UnzipItemToFile(0, folder_.filePath("made")), ZipResult::CannotOpen);
    EXPECT_EQ(reader->UnzipItemToFile(3, target), ZipResult::BadArgument);
}

TEST_F(ZipReaderTest, NoticesADamagedEntryAndWhatIsNoArchive) {
    WriteArchive(archive_, {{"text", "The quick brown fox jumps over the lazy dog"}});
    QByteArray contents = ReadFile(archive_);
    const qsizetype stored = contents.indexOf("quick");
    ASSERT_GT(stored, 0);  // level 0 keeps the text as it is
    contents[stored] = 'Q';
    QFile file(archive_);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("a program before it" + contents + "a signature behind it");
    file.close();

    const auto reader = ZipReader::OpenZip(archive_);
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->UnzipItemToFile(0, folder_.filePath("text")), ZipResult::Damaged);
    EXPECT_FALSE(reader->ReadItem(0));
    EXPECT_FALSE(ZipReader::OpenZip(folder_.filePath("text")));
}
