#include <curl/curl.h>

#include <QDir>
#include <QFileInfo>

#include "messenger/page/FileFolders.h"
#include "platform/DroppedFiles.h"
#include "tests/messenger/files/UploadFixture.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

namespace {

constexpr int64_t kMiB = 1024 * 1024;

class Uploads : public UploadFixture {
protected:
    ~Uploads() override {
        QDir(GetAppTempFolder()).removeRecursively();
        QDir(GetDownloadFolder({})).removeRecursively();
    }

    void Upload(const QString& path, const std::string& more = {}) {
        Ask(&CFileHandler::uploadFile, R"({"nativeTempId":")" + path.toStdString() + "\"" + more + "}");
    }
    void UploadInChunks(const QString& path, const std::string& fileCode = "f") {
        Ask(&CFileHandler::uploadFileChunked,
            R"({"fileCode":")" + fileCode + R"(","filePath":")" + path.toStdString() + "\"}");
    }
    static void Touch(const QString& path) {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::ReadWrite));
        file.setFileTime(QDateTime::fromSecsSinceEpoch(1), QFile::FileModificationTime);
    }
    void Steer(void (CFileHandler::*command)(const JsRequestContext&, const Json::Value&)) {
        Ask(command, R"({"fileCode":"f"})");
    }

    const QString ownFile = MakeFile(QDir::home().filePath("보고서.txt"), "content");
};

TEST_F(Uploads, SendTheFileAndLeaveItWhereItIs) {
    // A page may say that the file is a temporary one.
    for (const std::string more : {"", R"(,"_deleteAfterUpload":true)"}) {
        Upload(ownFile, more);
        EXPECT_EQ(GetRequest(), "POST /api/media/file/upload");
        const std::string body = ReadBody();
        EXPECT_THAT(body, HasSubstr("name=\"userId\"\r\n\r\nme\r\n"));
        EXPECT_THAT(body, HasSubstr("filename=\"보고서.txt\""));
        EXPECT_THAT(body, HasSubstr("\r\n\r\ncontent\r\n"));
        // Many servers call an answer to a form so.
        AnswerFile(R"({"errorCode":0,"fileId":"9"})", 200, {{"Content-Type", "text/html;charset=UTF-8"}});
        EXPECT_THAT(TakeHeard().back(), HasSubstr(R"("fileId":"9")"));
        EXPECT_EQ(Read(ownFile), "content");
    }
}

TEST_F(Uploads, KeepWhatWasMadeForThemAmongTheReceivedFiles) {
    MakeFile(GetDownloadFolder({}) + "/x.txt", "another one");
    for (const auto& [purpose, kept] :
         std::vector<std::pair<std::string, QString>>{{"chat", "x (2).txt"}, {"message-inline", {}}}) {
        Ask(&CFileHandler::uploadFile,
            R"({"base64":"data:text/plain;base64,aGk=","fileName":"x.txt","context":")" + purpose + "\"}");
        EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("fileUploadStarted"))) << "it answers at the end";
        EXPECT_THAT(ReadBody(), HasSubstr("\r\n\r\nhi\r\n"));
        AnswerFile(R"({"fileId":"9"})");
        const Json::Value answer = TakeAnswer();
        EXPECT_EQ(JsonGetString(answer, "fileId"), "9");
        const QString path = JsonGetCString(answer, "localPath");
        EXPECT_EQ(QFileInfo(path).fileName(), kept);
        EXPECT_EQ(Read(path), kept.isEmpty() ? "no file" : "hi");
        EXPECT_TRUE(QDir(GetAppTempFolder()).entryList(QDir::Files).isEmpty());
    }
    Ask(&CFileHandler::uploadFile, R"({"base64":"&&&&","fileName":"x.txt"})");
    EXPECT_THAT(TakeHeard().back(), HasSubstr("base64 디코드 실패"));
}

TEST_F(Uploads, FailWhenTheServerHasNotTakenTheFile) {
    struct Case {
        int status;
        std::string body;
        HttpHeaders headers;
        std::string told;
    };
    for (const Case& refusal : std::vector<Case>{
             {500, "", {}, R"("errorCode":500)"},
             {0, "", {}, R"("errorCode":-1)"},
             {200, R"({"errorCode":7})", {}, R"x("error":"서버 업로드 실패 (errorCode=7)","errorCode":7)x"},
             {200, R"({"errorCode":7,"errorMessage":"full"})", {}, R"("error":"full")"},
             {200, "<html>", {{"Content-Type", "text/html"}}, R"("errorCode":-1)"}}) {
        Upload(ownFile);
        AnswerFile(refusal.body, refusal.status, refusal.headers);
        const std::string heard = TakeHeard().back();
        EXPECT_THAT(heard, HasSubstr("fileUploadFailed"));
        EXPECT_THAT(heard, HasSubstr(refusal.told));
    }
    Upload("/no/such/file");
    EXPECT_THAT(TakeHeard().back(), HasSubstr("파일 없음"));
}

// A server that refuses the token before it has the whole file closes the line, and its 401 is lost. It may
// also have refused the size: so the second time the file waits for its answer.
TEST_F(Uploads, AreSentOnceMoreWithANewTokenWhenTheLineBreaksMeanwhile) {
    servers.httpClient.SetAccessToken("old");
    Upload(ownFile);
    servers.httpClient.SetAccessToken("new");
    for (const std::string token : {"Bearer old", "Bearer new"}) {
        ASSERT_EQ(sent.size(), 1u);
        EXPECT_EQ(sent[0].GetHeader("Authorization"), token);
        EXPECT_EQ(sent[0].GetHeader("Expect"), token == "Bearer new" ? "100-continue" : "");
        HttpAnswer broken;
        broken.failure.code = CURLE_SEND_ERROR;
        std::exchange(sent, {})[0].End(broken);
    }
    EXPECT_EQ(GetRequest(), "0 requests");
    EXPECT_THAT(TakeHeard().back(), HasSubstr("fileUploadFailed"));
}

TEST_F(Uploads, AskNoMoreThroughAProxyThatRefusesTheQuestion) {
    servers.httpClient.SetAccessToken("old");
    Upload(ownFile);
    servers.httpClient.SetAccessToken("new");
    AnswerFile("", 401);
    EXPECT_EQ(sent.at(0).GetHeader("Expect"), "100-continue");
    AnswerFile("", 417);
    EXPECT_EQ(sent.at(0).GetHeader("Expect"), "");
    EXPECT_THAT(ReadBody(), HasSubstr("\r\n\r\ncontent\r\n"));
    AnswerFile("", 417);
    EXPECT_EQ(GetRequest(), "0 requests") << "that is the answer";
}

TEST_F(Uploads, GetThePathsOfFilesThatWereDroppedOnThePage) {
    const std::string path = ownFile.toStdString();
    for (const auto& [told, paths] : std::vector<std::pair<std::string, std::vector<std::string>>>{
             {R"([{"fileName":"a"},{"fileName":"b"},{"fileName":"c"}])", {path, "", ""}},
             {"[]", {path, ""}}}) {
        DroppedPathList() = {ownFile, QDir::homePath()};
        Ask(&CFileHandler::resolveDroppedFiles, R"({"files":)" + told + "}");
        const Json::Value answer = TakeAnswer();
        std::vector<std::string> resolved;
        for (const Json::Value& file : answer["files"]) {
            resolved.push_back(JsonGetString(file, "nativeTempId", "none"));
        }
        EXPECT_EQ(resolved, paths);
        EXPECT_TRUE(DroppedPathList().isEmpty());
    }
}

TEST_F(Uploads, InChunksSendWhatTheServerLacks) {
    const QString path = MakeFile(QDir::home().filePath("large"), QByteArray(10 * kMiB, 'a') + "end");
    UploadInChunks(path);
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init");
    EXPECT_EQ(ReadBody(), R"({"chunkSize":5242880,"fileName":"large","fileSize":10485763,"totalChunks":3})");
    AnswerFile(R"({"sessionId":"s/1"})");
    EXPECT_EQ(GetRequest(), "GET /api/file/upload/status/s%2F1");
    AnswerFile(R"({"completedChunks":[1,1,"x"]})");
    EXPECT_THAT(ReadBody(), HasSubstr("name=\"chunkIndex\"\r\n\r\n0\r\n"));

    Steer(&CFileHandler::pauseUpload);
    AnswerFile("{}");
    EXPECT_EQ(GetRequest(), "0 requests");
    Steer(&CFileHandler::resumeUpload);
    EXPECT_THAT(ReadBody(), HasSubstr("\r\n\r\nend\r\n"));
    AnswerFile(R"({"errorCode":5})");
    EXPECT_EQ(GetRequest(), "0 requests");
    Wait(std::chrono::seconds(1));
    EXPECT_THAT(ReadBody(), HasSubstr("\r\n\r\nend\r\n")) << "once more";
    AnswerFile("{}");
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/complete/s%2F1");
    TakeHeard();
    AnswerFile(R"({"fileId":"9"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("event":"fileUploadCompleted")")));
}

TEST_F(Uploads, InChunksSendAFileAnewThatWasChangedSinceItsFirstTry) {
    const std::string nextRequests[] = {"GET /api/file/upload/status/s", "POST /api/file/upload/chunk",
                                        "POST /api/file/upload/chunk"};
    for (const std::string& next : nextRequests) {
        UploadInChunks(ownFile);
        AnswerFile(R"({"sessionId":"s"})");
        EXPECT_EQ(GetRequest(), next);
        Steer(&CFileHandler::cancelUpload);
        sent.clear();
        if (&next == nextRequests) Touch(ownFile);
    }
}

TEST_F(Uploads, InChunksFailWhenTheFileChangesOnTheWay) {
    UploadInChunks(ownFile);
    AnswerFile(R"({"sessionId":"s"})");
    AnswerFile("{}");
    Touch(ownFile);
    AnswerFile("{}");
    EXPECT_EQ(GetRequest(), "0 requests");
    EXPECT_THAT(TakeHeard().back(), HasSubstr(R"("error":"전송 중 파일이 변경됨","errorCode":-2)"));
}

TEST_F(Uploads, InChunksWaitForOneThatTheServerTakesForTheSame) {
    UploadInChunks(ownFile);
    UploadInChunks(ownFile, "for another room");
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init");
    sent.clear();
    Steer(&CFileHandler::cancelUpload);
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init");
}

TEST_F(Uploads, InChunksGiveWayToOneThatWaitsWhileTheyArePaused) {
    UploadInChunks(ownFile);
    UploadInChunks(ownFile, "for another room");
    Steer(&CFileHandler::pauseUpload);
    AnswerFile(R"({"sessionId":"s"})");
    AnswerFile("{}");
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init");
    Steer(&CFileHandler::resumeUpload);
    for (const char* answer : {R"({"sessionId":"s"})", "{}", "{}"}) AnswerFile(answer);
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/complete/s");
    AnswerFile("{}");
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init") << "of the first one, anew";
}

TEST_F(Uploads, InChunksGiveUpAfterThreeTries) {
    UploadInChunks(ownFile);
    AnswerFile(R"({"sessionId":"s"})");
    AnswerFile("", 404);
    for (const int seconds : {1, 2, 0}) {
        ASSERT_EQ(GetRequest(), "POST /api/file/upload/chunk");
        AnswerFile("", 503);
        Wait(std::chrono::seconds(seconds));
    }
    EXPECT_THAT(TakeHeard().back(), HasSubstr(R"("error":"청크 0 업로드 실패","errorCode":503)"));
}

TEST_F(Uploads, EndWhenTheyAreCancelledAndBeginAnewAfterASignOut) {
    UploadInChunks(ownFile);
    AnswerFile(R"({"sessionId":"s"})");
    Steer(&CFileHandler::pauseUpload);
    AnswerFile("{}");
    TakeHeard();
    Steer(&CFileHandler::cancelUpload);
    Steer(&CFileHandler::pauseUpload);
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("취소됨")));

    UploadInChunks(ownFile);
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_1Resolve")));
    files.Reset();
    AnswerFile(R"({"sessionId":"too late"})");
    EXPECT_EQ(GetRequest(), "0 requests");
    UploadInChunks(ownFile);
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_1Resolve")));
    EXPECT_EQ(GetRequest(), "POST /api/file/upload/init");
}

TEST_F(Uploads, APhotoIsNoFilm) {
    QFile film(QDir::home().filePath("film.mp4"));
    ASSERT_TRUE(film.open(QFile::WriteOnly) && film.resize(31 * kMiB));
    Ask(&CFileHandler::uploadProfilePhoto,
        R"({"file":{"filePath":")" + film.fileName().toStdString() + "\"}}");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("사진이 30MB를 넘음")));
}

TEST_F(Uploads, AChangedPhotoCountsEvenWhenNobodyIsTold) {
    Ask(&CFileHandler::uploadProfilePhoto, R"({"file":{"filePath":")" + ownFile.toStdString() + "\"}}");
    Answer("UploadPhoto", R"({"errorCode":0,"photo":"new"})");
    Answer("SetPhoto", R"({"errorCode":3})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0,"photo":"new"}))"));
    Ask(&CFileHandler::deleteProfilePhoto, "{}");
    Answer("DeletePhoto", R"({"errorCode":4,"errorMessage":"no"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("_1Reject")));
    Ask(&CFileHandler::deleteProfilePhoto, "{}");
    Answer("DeletePhoto", "<h1>Under maintenance</h1>");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("_1Reject")));
}

}  // namespace
