#include "messenger/windows/CaptureStore.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include "messenger/common/ProcessState.h"
#include "messenger/page/FileFolders.h"

namespace {

constexpr WindowId kRoom = 7;
const QUrl kOurPage("morvane://html/page.html");

QString Write(const QString& name) {
    QFile file(GetCaptureTempFolder() + "/" + name);
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    return file.fileName();
}

class CaptureStoreTest : public ::testing::Test {
protected:
    CaptureStoreTest() { SetCurrentUserId("hana"); }
    ~CaptureStoreTest() override {
        store.ReleaseAll();
        SetCurrentUserId("");
    }

    QString AddPicture(WindowId owner) {
        const QString id = CaptureStore::NewId();
        Write(id + ".png");
        EXPECT_TRUE(store.Add(id, owner, "hana"));
        return id;
    }
    static bool HasFile(const QString& id) { return QFile::exists(CaptureStore::PathForId(id)); }

    CaptureStore store;
};

}  // namespace

TEST_F(CaptureStoreTest, ServesAPictureToItsWindowForItsUserAlone) {
    const QString id = AddPicture(kRoom);
    const QString address = CaptureStore::PreviewUrl(id);
    const auto isServed = [&](const QString& url, const QUrl& initiator, std::optional<uint64_t> window) {
        return store.OnResourceRequested({QUrl(url), initiator, window}) == CaptureStore::PathForId(id);
    };
    EXPECT_TRUE(isServed(address, kOurPage, kRoom));
    EXPECT_FALSE(isServed(address, kOurPage, kMainWindow));
    EXPECT_FALSE(isServed(address, kOurPage, std::nullopt));
    EXPECT_FALSE(isServed(address, QUrl("https://outside.example"), kRoom));
    EXPECT_FALSE(isServed(address, QUrl(), kRoom));
    EXPECT_FALSE(isServed(address + "?1", kOurPage, kRoom));
    EXPECT_FALSE(isServed(address.toUpper(), kOurPage, kRoom));
    EXPECT_FALSE(isServed(CaptureStore::PreviewUrl(CaptureStore::NewId()), kOurPage, kRoom));
    SetCurrentUserId("duri");
    EXPECT_FALSE(isServed(address, kOurPage, kRoom));
}

TEST_F(CaptureStoreTest, ShowsNoPictureOfTheMainWindowToAPageThatNobodyHasMarked) {
    const QUrl address(CaptureStore::PreviewUrl(AddPicture(kMainWindow)));
    EXPECT_FALSE(store.OnResourceRequested({address, kOurPage, kMainWindow}).isEmpty());
    EXPECT_TRUE(store.OnResourceRequested({address, kOurPage, std::nullopt}).isEmpty());
}

TEST_F(CaptureStoreTest, DeletesAPictureForItsOwnWindowAndWithIt) {
    const QString released = AddPicture(kRoom);
    const QString left = AddPicture(kRoom);
    const QString others = AddPicture(kMainWindow);
    store.Release(released, kMainWindow);
    EXPECT_TRUE(HasFile(released));
    store.Release(released, kRoom);
    EXPECT_FALSE(HasFile(released));

    store.OnOwnerGone(kRoom, CaptureStore::OwnerGone::Navigated);
    EXPECT_FALSE(HasFile(left));
    EXPECT_TRUE(HasFile(others));
}

TEST_F(CaptureStoreTest, DeletesAtTheStartWhatACrashHasLeftAndNothingElse) {
    const QString id = CaptureStore::NewId();
    const QString left = Write(id + ".png");
    const QString others = Write("my own.png");
    const QString another = Write(id.toUpper() + ".png");
    CaptureStore::CleanupLeftovers();
    EXPECT_FALSE(QFile::exists(left));
    EXPECT_TRUE(QFile::remove(others));
    EXPECT_TRUE(QFile::remove(another));
}
