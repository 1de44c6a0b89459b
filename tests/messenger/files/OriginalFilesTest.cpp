#include "messenger/files/OriginalFiles.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <optional>

#include "messenger/files/CollectionThumbnails.h"
#include "messenger/page/MediaPaths.h"
#include "tests/messenger/store/DbJobs.h"

namespace {

constexpr qint64 kLargest = 32 * 1024 * 1024;

// A folder whose photos may be shown, beside others that may not.
class OriginalFilesTest : public ::testing::Test {
protected:
    OriginalFilesTest() { QDir(root.path()).mkpath("received/sub"); }
    ~OriginalFilesTest() override { CollectionThumbnails::Instance().ClearCollectionThumbnails(); }

    QString PathOf(const QString& name) const { return root.filePath(name); }
    void Write(const QString& name, const QByteArray& content = "photo") const {
        QFile file(PathOf(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    QString Register(const QString& path) {
        return files.RegisterOriginalFile(path, PathOf("received") + "/");
    }

    // What a page gets; "refused" when it gets nothing.
    std::string Load(const QString& address) {
        std::string loaded = "refused";
        files.OnOriginalFileRequest(QUrl(address),
                                    [&](const QByteArray& type, std::unique_ptr<QIODevice> picture) {
                                        if (picture)
                                            loaded = (type + " " + picture->readAll().left(10)).toStdString();
                                    });
        SettleDbJobs();
        return loaded;
    }

    const QTemporaryDir root;
    OriginalFiles files;
};

TEST_F(OriginalFilesTest, AreServedUnderNamesThatTellNothing) {
    Write("received/sub/a.JPG");
    const QString address = Register(PathOf("received/sub/../sub/a.JPG"));
    EXPECT_EQ(Load(address), "image/jpeg photo");
    EXPECT_EQ(Register(PathOf("received/sub/a.JPG")), address);
    const QString token = address.section('/', -1);
    EXPECT_EQ(token.size(), 32);
    for (const QString& other :
         {address + "?x", address + "0", address.chopped(1), QString(address).replace(token, token.toUpper()),
          address.chopped(33) + "/../o/" + token}) {
        EXPECT_EQ(Load(other), "refused") << other.toStdString();
    }
    files.ClearOriginalFileRegistry();
    EXPECT_EQ(Load(address), "refused");
    EXPECT_NE(Register(PathOf("received/sub/a.JPG")), address);
}

TEST_F(OriginalFilesTest, HaveNoAddressUnlessTheyArePicturesInTheFolder) {
    for (const char* name : {"a.jpg", "received.jpg", "received/../a.jpg", "received/a", "received/a.txt",
                             "received/a.png.html"}) {
        Write(name);
        EXPECT_EQ(Register(PathOf(name)), "") << name;
    }
    EXPECT_EQ(files.RegisterOriginalFile(PathOf("a.jpg"), ""), "");
    EXPECT_EQ(Register("a.jpg"), "");
}

// Whoever can write into the folder mustn't make pages show other files.
TEST_F(OriginalFilesTest, AreTestedWhenTheyAreOpened) {
    const QString path = PathOf("received/a.png");
    const QString address = Register(path);
    EXPECT_EQ(Load(address), "refused") << "gone";
    Write("outside.png");
    Write("received/text.txt");
    Write("received/other.png");
    QDir().mkdir(PathOf("received/folder.png"));
    for (const auto& [target, loaded] :
         {std::pair("outside.png", "refused"), std::pair("received/text.txt", "refused"),
          std::pair("received/folder.png", "refused"), std::pair("received/other.png", "image/png photo")}) {
        QFile::remove(path);
        ASSERT_TRUE(QFile::link(PathOf(target), path));
        EXPECT_EQ(Load(address), loaded) << target;
    }
    QFile::remove(path);
    for (const auto& [size, isServed] :
         {std::pair(qint64(0), false), std::pair(kLargest, true), std::pair(kLargest + 1, false)}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(size));
        EXPECT_EQ(Load(address) != "refused", isServed) << size;
    }
}

}  // namespace
