#include "messenger/files/CollectionThumbnails.h"

#include "tests/messenger/common/TemporarySettings.h"
#include "tests/messenger/files/ThumbnailFixture.h"

using namespace std::chrono_literals;
using ::testing::IsEmpty;
using ::testing::StartsWith;

namespace {

constexpr WindowId kCollectWindow = 7;

class CollectionThumbnailsTest : public ThumbnailFixture {
protected:
    CollectionThumbnailsTest() { bridge.popups.types[kCollectWindow] = PopupWindowType::Collect; }

    // The source of the picture that the window gets, which the server has if it is asked.
    std::string Load(int number, WindowId window = kCollectWindow) {
        const size_t known = sent.size();
        AskFor(std::to_string(number), window);
        if (sent.size() > known) sent.back().End(MakeAnswer(200, "picture"));
        return TakeAnswer()["src"].asString();
    }
    static QString AddressOf(int number) { return ThumbnailFixture::AddressOf(std::to_string(number)); }
    static QStringList GetCachedFiles() { return QDir(GetThumbnailCacheFolder()).entryList(QDir::Files); }

    CollectionThumbnails& thumbnails = CollectionThumbnails::Instance();
};

TEST_F(CollectionThumbnailsTest, StayInMemoryUnlessAnotherWindowWantsThem) {
    const std::string source = Load(1);
    EXPECT_THAT(source, StartsWith("morvane://originals/t/"));
    EXPECT_EQ(thumbnails.Open(CollectionThumbnails::ParseName(QUrl(source.c_str())))->readAll(), "picture");
    EXPECT_EQ(Load(1), source);
    EXPECT_EQ(sent.size(), 1u);
    EXPECT_THAT(GetCachedFiles(), IsEmpty());

    const std::string cached = GetThumbnailUrl(AddressOf(1)).toStdString();
    EXPECT_EQ(Load(1, kMainWindow), cached);
    EXPECT_EQ(Load(1), cached);
    EXPECT_EQ(sent.size(), 2u);
}

TEST_F(CollectionThumbnailsTest, GoWithTheSessionAlsoThoseThatAreOnTheirWay) {
    Load(1);
    AskFor("2", kCollectWindow);
    handler.Reset();
    sent.back().End(MakeAnswer(200, "picture"));
    for (const int number : {1, 2}) EXPECT_EQ(thumbnails.LookupCollectionThumbnail(AddressOf(number)), "");
}

TEST_F(CollectionThumbnailsTest, MakeRoomForNewOnes) {
    for (int number = 0; number < 601; ++number) thumbnails.StoreCollectionThumbnail(AddressOf(number), "x");
    EXPECT_EQ(thumbnails.LookupCollectionThumbnail(AddressOf(0)), "");
    EXPECT_NE(thumbnails.LookupCollectionThumbnail(AddressOf(1)), "");
    thumbnails.StoreCollectionThumbnail(AddressOf(700), QByteArray(64 * 1024 * 1024 - 1, 'x'));
    EXPECT_EQ(thumbnails.LookupCollectionThumbnail(AddressOf(599)), "");
    EXPECT_NE(thumbnails.LookupCollectionThumbnail(AddressOf(600)), "");
}

TEST_F(CollectionThumbnailsTest, ReachTheDiskOneByOneWhenTheInstallationWantsIt) {
    const TemporarySettings settings("[dev]\ncollectThumbDiskSave=1\n");
    const std::string source = Load(1);
    Load(2);
    for (const int saved : {0, 1, 2}) {
        EXPECT_EQ(GetCachedFiles().size(), saved);
        clock.Advance(500ms);
        SettleDbJobs();
    }
    EXPECT_EQ(thumbnails.LookupCollectionThumbnail(AddressOf(1)), "");
    EXPECT_EQ(Load(1), GetThumbnailUrl(AddressOf(1)).toStdString());
}

}  // namespace
