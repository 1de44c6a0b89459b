#include <QFile>

#include "tests/messenger/files/ThumbnailFixture.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

using Thumbnails = ThumbnailFixture;

TEST_F(Thumbnails, AreFetchedOnceForAllWhoAskForThem) {
    for (int i = 0; i < 3; ++i) AskFor("a");
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].request.target, "/api/media/file/download/thumb/a");
    sent[0].End(MakeAnswer(200, "picture"));
    const QString name = GetThumbnailCacheFileName(AddressOf("a"));
    const std::string source = "morvane://thumbnails/" + name.toStdString();
    const std::string fetched = R"(_1Resolve({"cached":false,"errorCode":0,"src":")" + source + "\"})";
    EXPECT_THAT(TakeHeard(), ElementsAre(fetched, fetched, fetched));
    QFile cached(GetThumbnailCacheFolder() + "/" + name);
    EXPECT_TRUE(cached.open(QFile::ReadOnly) && cached.readAll() == "picture");

    AskFor("a");
    EXPECT_TRUE(TakeAnswer()["cached"].asBool());
    EXPECT_EQ(sent.size(), 1u);
}

TEST_F(Thumbnails, AreOnlyWhatTheServerSendsAsAPicture) {
    for (const HttpAnswer& answer :
         {MakeAnswer(502, "<html>", "text/html"), MakeAnswer(200, "<html>", "text/html"), MakeAnswer(200, ""),
          MakeAnswer(200, R"({"errorCode":5})", "application/json"), MakeAnswer(0, "half")}) {
        AskFor("a");
        sent.back().End(answer);
        EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -2) << answer.status << " " << answer.body;
    }
    sent.clear();
    for (const char* path : {"a%2F..", "a?x", "../a"}) {
        AskFor(path);
        EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -1) << path;
    }
    EXPECT_THAT(sent, IsEmpty());
}

TEST_F(Thumbnails, ComeFourAtATimeAndBeginAnewAfterASignOut) {
    for (int i = 0; i < 6; ++i) AskFor(std::to_string(i));
    EXPECT_EQ(sent.size(), 4u);
    EXPECT_LE(sent[0].request.limits.silence, std::chrono::seconds(10)) << "the others wait for it";
    sent[1].End(MakeAnswer(500, ""));
    EXPECT_EQ(sent.size(), 5u);
    TakeHeard();

    handler.Reset();
    sent.clear();
    for (int i = 0; i < 5; ++i) AskFor(std::to_string(i));
    EXPECT_EQ(sent.size(), 4u);
    for (int i = 0; i < 5; ++i) sent[i].End(MakeAnswer(200, "picture"));
    EXPECT_EQ(TakeHeard().size(), 5u);
}
