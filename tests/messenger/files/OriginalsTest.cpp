#include <QDir>
#include <QFile>

#include "messenger/page/FileFolders.h"
#include "tests/messenger/files/FileFixture.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

namespace {

HttpAnswer MakeAnswer(int status, const std::string& body, const std::string& type = "image/jpeg") {
    return {status, {{"Content-Type", type}, {"Content-Length", std::to_string(body.size())}}, body, {}};
}

class Originals : public FileFixture {
protected:
    ~Originals() override { QDir(GetDownloadFolder({})).removeRecursively(); }

    void AskForOriginal(const std::string& id, const std::string& fileName = "image.png") {
        Ask(&CFileHandler::getOriginalImage,
            R"({"url":"/api/media/file/download/)" + id + R"(","fileName":")" + fileName + "\"}");
    }
    void SendWhole(Sent request, const HttpAnswer& answer) {
        request.Give(answer, answer.body);
        request.End(answer);
    }
};

TEST_F(Originals, AreKnownByTheirAddressesNotByTheirNames) {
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

TEST_F(Originals, AreSavedUnderNamesThatAreSafe) {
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

TEST_F(Originals, ArriveWholeOrNotAtAll) {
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
