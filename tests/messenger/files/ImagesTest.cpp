#include <QDir>
#include <QFile>

#include "messenger/page/FileFolders.h"
#include "messenger/page/MediaPaths.h"
#include "tests/messenger/files/FileFixture.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

namespace {

HttpAnswer MakeAnswer(int status, const std::string& body, const std::string& type = "image/jpeg") {
    return {status, {{"Content-Type", type}, {"Content-Length", std::to_string(body.size())}}, body, {}};
}

std::string MakeThumbnailRequest(const std::string& name) {
    return R"({"thumbnail":"/api/media/file/download/thumb/)" + name + "\"}";
}

class Images : public FileFixture {
protected:
    ~Images() override {
        QDir(GetThumbnailCacheFolder()).removeRecursively();
        QDir(GetDownloadFolder({})).removeRecursively();
    }

    void AskForOriginal(const std::string& id, const std::string& fileName = "image.png") {
        Ask(&CFileHandler::getOriginalImage,
            R"({"url":"/api/media/file/download/)" + id + R"(","fileName":")" + fileName + "\"}");
    }
    void SendWhole(Sent request, const HttpAnswer& answer) {
        request.Give(answer, answer.body);
        request.End(answer);
    }
};

TEST_F(Images, AThumbnailIsFetchedOnceForAllWhoAskForIt) {
    for (int i = 0; i < 3; ++i) Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest("a"));
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].request.target, "/api/media/file/download/thumb/a");
    sent[0].End(MakeAnswer(200, "picture"));
    const QString name = GetThumbnailCacheFileName("/api/media/file/download/thumb/a");
    const std::string source = "morvane://thumbnails/" + name.toStdString();
    const std::string fetched = R"(_1Resolve({"cached":false,"errorCode":0,"src":")" + source + "\"})";
    EXPECT_THAT(TakeHeard(), ElementsAre(fetched, fetched, fetched));
    QFile cached(GetThumbnailCacheFolder() + "/" + name);
    EXPECT_TRUE(cached.open(QFile::ReadOnly) && cached.readAll() == "picture");

    Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest("a"));
    EXPECT_TRUE(TakeAnswer()["cached"].asBool());
    EXPECT_EQ(sent.size(), 1u);
}

TEST_F(Images, OnlyWhatTheServerSendsAsAPictureBecomesAThumbnail) {
    for (const HttpAnswer& answer :
         {MakeAnswer(502, "<html>", "text/html"), MakeAnswer(200, "<html>", "text/html"), MakeAnswer(200, ""),
          MakeAnswer(200, R"({"errorCode":5})", "application/json"), MakeAnswer(0, "half")}) {
        Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest("a"));
        sent.back().End(answer);
        EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -2) << answer.status << " " << answer.body;
    }
    sent.clear();
    for (const char* path : {"a%2F..", "a?x", "../a"}) {
        Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest(path));
        EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -1) << path;
    }
    EXPECT_THAT(sent, IsEmpty());
}

TEST_F(Images, ThumbnailsComeFourAtATimeAndBeginAnewAfterASignOut) {
    for (int i = 0; i < 6; ++i) Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest(std::to_string(i)));
    EXPECT_EQ(sent.size(), 4u);
    EXPECT_LE(sent[0].request.limits.silence, std::chrono::seconds(10)) << "the others wait for it";
    sent[1].End(MakeAnswer(500, ""));
    EXPECT_EQ(sent.size(), 5u);
    TakeHeard();

    files.Reset();
    sent.clear();
    for (int i = 0; i < 5; ++i) Ask(&CFileHandler::getThumbnail, MakeThumbnailRequest(std::to_string(i)));
    EXPECT_EQ(sent.size(), 4u);
    for (int i = 0; i < 5; ++i) sent[i].End(MakeAnswer(200, "picture"));
    EXPECT_EQ(TakeHeard().size(), 5u);
}

TEST_F(Images, AnOriginalIsKnownByItsAddressNotByItsName) {
    for (const std::string id : {"1", "2"}) {
        AskForOriginal(id);
        AskForOriginal(id);
        EXPECT_EQ(TakeAnswer()["downloadId"].asString(), "1");
        ASSERT_EQ(sent.size(), std::stoul(id));
        SendWhole(sent.back(), MakeAnswer(200, "picture " + id));
        const std::string name = id == "1" ? "image.png" : "image (2).png";
        const std::string path = GetDownloadFolder({}).toStdString() + "/" + name;
        const std::string progress =
            R"(event {"downloadId":"1","event":"originalImageProgress","percent":100})";
        const std::string completed =
            R"(event {"downloadId":"1","event":"originalImageCompleted","path":")" + path + "\"}";
        EXPECT_THAT(TakeHeard(), ElementsAre(progress, progress, completed, completed));

        AskForOriginal(id);
        const Json::Value answer = TakeAnswer();
        EXPECT_TRUE(answer["cached"].asBool());
        EXPECT_EQ(answer["path"].asString(), path);
        EXPECT_EQ(sent.size(), std::stoul(id));
    }
}

TEST_F(Images, AnOriginalOfAnyNameIsSavedUnderOneThatIsSafe) {
    const std::pair<const char*, const char*> names[] = {
        {"왜?.png", "왜_.png"}, {"끝...png", "끝...png"}, {"../x.png", ".._x.png"}, {"", "download"}};
    int id = 0;
    for (const auto& [name, saved] : names) {
        AskForOriginal(std::to_string(++id), name);
        ASSERT_FALSE(sent.empty()) << name;
        SendWhole(sent.back(), MakeAnswer(200, "picture"));
        EXPECT_TRUE(QFile::exists(GetDownloadFolder({}) + "/" + saved)) << name;
        sent.clear();
    }
}

TEST_F(Images, AnOriginalArrivesWholeOrNotAtAll) {
    HttpAnswer broken = MakeAnswer(0, "");
    broken.failure.status = 200;
    for (const HttpAnswer& answer :
         {broken, MakeAnswer(404, ""), MakeAnswer(200, ""), MakeAnswer(200, "<html>", "text/html"),
          MakeAnswer(200, R"({"errorCode":5})", "application/json")}) {
        AskForOriginal("1");
        TakeHeard();
        if (!answer.body.empty()) sent.back().Give(answer, answer.body);
        sent.back().End(answer);
        EXPECT_THAT(TakeHeard(),
                    ElementsAre(R"(event {"downloadId":"1","errorCode":-2,"event":"originalImageFailed"})"))
            << answer.status << " " << answer.body;
    }
    EXPECT_THAT(QDir(GetDownloadFolder({})).entryList(QDir::Files), IsEmpty());

    AskForOriginal("../1");
    EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -1);
    AskForOriginal("1");
    files.Reset();
    TakeHeard();
    AskForOriginal("1");
    SendWhole(sent.back(), MakeAnswer(200, "picture"));
    EXPECT_THAT(TakeHeard().back(), HasSubstr("originalImageCompleted"));
}

}  // namespace
