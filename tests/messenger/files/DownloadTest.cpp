#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "messenger/page/FileFolders.h"
#include "tests/messenger/common/TemporarySettings.h"
#include "tests/messenger/files/FileFixture.h"

using testing::HasSubstr;
using testing::IsEmpty;

namespace {

std::string ReadAll(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : "no file";
}

HttpAnswer MakeAnswer(int status, const std::string& range = {}) {
    HttpAnswer answer;
    answer.status = status;
    if (!range.empty()) answer.headers = {{"Content-Range", range}};
    return answer;
}

HttpAnswer MakeBroken(int status) {
    HttpAnswer answer;
    answer.failure.status = status;
    return answer;
}

constexpr char kRequest[] = R"({"fileCode":"f1","url":"/files/f1","fileName":"a.txt","fileId":"f1"})";

class Download : public FileFixture {
protected:
    Download() { QDir(GetDownloadFolder("")).removeRecursively(); }
    ~Download() override { QFile::remove(partPath); }

    void LeavePartOfEarlierTry(const std::string& bytes) {
        QFile file(partPath);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes.data(), bytes.size()) >= 0);
    }

    static QString Received(const char* name) { return GetDownloadFolder("") + "/" + name; }

    const QString partPath = MakePartialDownloadPath("f1");
};

}  // namespace

TEST_F(Download, CarriesTheTokenToTheServersAddressesAlone) {
    const TemporarySettings settings("[server]\nrestUrl=https://app.example\n");
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://new.example");  // since the sign-in
    servers.httpClient.SetAccessToken("T");
    for (const auto& [url, header] :
         std::vector<std::pair<std::string, std::string>>{{"/f", "Bearer T"},
                                                          {"f", "Bearer T"},
                                                          {"https://REST.example/f", "Bearer T"},
                                                          {"https://new.example/f", "Bearer T"},
                                                          {"https://app.example/f", "Bearer T"},
                                                          {"https://other.example/f", ""}}) {
        Ask(&CFileHandler::downloadFileResumable, R"({"fileName":"a.txt","fileCode":")" + url +
                                                      R"(","fileId":")" + url + R"(","url":")" + url + "\"}");
        ASSERT_FALSE(sent.empty());
        EXPECT_EQ(sent.back().GetHeader("Authorization"), header) << url;
        sent.back().End(MakeAnswer(404));
        sent.clear();
    }
    DBMgr::GetInstance().ResetServerConfig();
}

TEST_F(Download, GoesOnBehindWhatIsThereOnlyWhereThatIsTheSameFile) {
    struct Case {
        const char* name;
        HttpAnswer answer;  // to the request for "bytes=4-"
        std::string body;
        bool beginsAnew;
    };
    for (const Case& each : std::vector<Case>{
             {"the rest", MakeAnswer(206, "bytes 4-7/8"), "5678", false},
             {"the whole file, since the server knows no ranges", MakeAnswer(200), "12345678", false},
             {"nothing, since all is there", MakeAnswer(416, "bytes */4"), "", false},
             {"another part", MakeAnswer(206, "bytes 0-7/8"), "12345678", true},
             {"that its file is shorter now", MakeAnswer(416, "bytes */3"), "", true},
         }) {
        SCOPED_TRACE(each.name);
        sent.clear();
        LeavePartOfEarlierTry("1234");
        Ask(&CFileHandler::downloadFileResumable, kRequest);
        ASSERT_EQ(sent.size(), 1u);
        EXPECT_EQ(sent[0].GetHeader("Range"), "bytes=4-");
        const bool isTaken = each.body.empty() || sent[0].Give(each.answer, each.body);
        sent[0].End(isTaken ? each.answer : MakeBroken(each.answer.status));
        ASSERT_EQ(sent.size(), each.beginsAnew ? 2u : 1u);
        if (each.beginsAnew) {
            EXPECT_EQ(sent[1].GetHeader("Range"), "");
            sent[1].Give(MakeAnswer(200), "12345678");
            sent[1].End(MakeAnswer(200));
        }
        EXPECT_EQ(ReadAll(Received("a.txt")),
                  each.answer.status == 416 && !each.beginsAnew ? "1234" : "12345678");
        QFile::remove(Received("a.txt"));
    }
}

TEST_F(Download, IsOnlyCompleteWhenAllThatWasAnnouncedHasArrived) {
    Ask(&CFileHandler::downloadFileResumable, kRequest);
    HttpAnswer answer = MakeAnswer(200);
    answer.headers = {{"Content-Length", "8"}};
    sent[0].Give(answer, "1234");
    TakeHeard();
    sent[0].End(MakeBroken(200));
    EXPECT_THAT(TakeHeard(), testing::ElementsAre(HasSubstr("fileDownloadFailed"), HasSubstr("_1Reject")));
    EXPECT_FALSE(QFile::exists(Received("a.txt")));
    EXPECT_EQ(ReadAll(partPath), "1234");
}

TEST_F(Download, EndsItsRequestInAPauseAndOverwritesWhatThatWroteLate) {
    Ask(&CFileHandler::downloadFileResumable, kRequest);
    sent[0].Give(MakeAnswer(200), "1234");
    Ask(&CFileHandler::pauseDownload, kRequest);
    Ask(&CFileHandler::resumeDownload, kRequest);
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[1].GetHeader("Range"), "bytes=4-");
    sent[0].Give(MakeAnswer(200), "late");
    sent[0].End(MakeBroken(200));
    sent[1].Give(MakeAnswer(206, "bytes 4-7/8"), "5678");
    sent[1].End(MakeAnswer(206, "bytes 4-7/8"));
    EXPECT_EQ(ReadAll(Received("a.txt")), "12345678");
}

TEST_F(Download, IsOverOnceItIsCancelled) {
    Ask(&CFileHandler::downloadFileResumable, kRequest);
    sent[0].Give(MakeAnswer(200), "1234");
    Ask(&CFileHandler::pauseDownload, kRequest);
    TakeHeard();
    Ask(&CFileHandler::cancelDownload, kRequest);
    EXPECT_THAT(TakeAnswer()["errorMessage"].asString(), "취소됨");
    EXPECT_FALSE(QFile::exists(partPath));
    Ask(&CFileHandler::resumeDownload, kRequest);
    EXPECT_EQ(sent.size(), 1u);
}

TEST_F(Download, OfAnEmptyFileGivesAnEmptyFile) {
    LeavePartOfEarlierTry("");
    Ask(&CFileHandler::downloadFile, R"({"fileId":"f1/../x","fileName":"a.txt"})");
    EXPECT_EQ(sent[0].request.target, "/api/file/download/f1%2F..%2Fx?userId=me");
    sent[0].End(MakeAnswer(200));
    EXPECT_EQ(ReadAll(Received("a.txt")), "");
}

TEST_F(Download, IsNotNeededForAFileThatLiesHereAsItWas) {
    Ask(&CFileHandler::downloadFile, kRequest);
    sent[0].Give(MakeAnswer(200), "1234");
    sent[0].End(MakeAnswer(200));
    TakeHeard();
    Ask(&CFileHandler::downloadFile, kRequest);
    EXPECT_TRUE(TakeAnswer()["alreadyExists"].asBool());
    EXPECT_EQ(sent.size(), 1u);

    QFile(Received("a.txt")).resize(2);
    Ask(&CFileHandler::openFile, R"({"fileId":"f1","path":")" + Received("a.txt").toStdString() + "\"}");
    EXPECT_EQ(TakeAnswer()["errorCode"].asInt(), -2);
    Ask(&CFileHandler::downloadFile, kRequest);
    ASSERT_EQ(sent.size(), 2u);
    sent[1].Give(MakeAnswer(200), "1234");
    sent[1].End(MakeAnswer(200));
    EXPECT_EQ(TakeAnswer()["path"].asString(), Received("a (2).txt").toStdString());
}

TEST_F(Download, OfAPictureThatThePageHoldsNeedsNoServer) {
    Ask(&CFileHandler::downloadFile, R"({"url":"DATA:image/png;base64,aGFsbG8=","fileName":"../b.png"})");
    EXPECT_EQ(TakeAnswer()["path"].asString(), Received(".._b.png").toStdString());
    EXPECT_EQ(ReadAll(Received(".._b.png")), "hallo");
    Ask(&CFileHandler::downloadFile, R"({"url":"data:image/png;base64,a*","fileName":"c.png"})");
    EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), "base64 디코드 실패");
    EXPECT_FALSE(QFile::exists(Received("c.png")));
    EXPECT_THAT(sent, IsEmpty());
}
