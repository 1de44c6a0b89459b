#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "messenger/files/DocStoreHandler.h"
#include "messenger/page/FileFolders.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/files/UploadFixture.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

namespace {

HttpAnswer MakeAnswer(int status, const std::string& body = {}) {
    return {status, {{"Content-Length", std::to_string(body.size())}}, body, {}};
}

class DocStore : public UploadFixture {
protected:
    DocStore() {
        Join(docStore);
        CExtensionRegistry registry;
        docStore.RegisterExtensions(registry);
        registry.GetFileHooks().at(0)({transfers, chunkStore, people});
        for (const auto& [key, value] :
             std::map<QString, QString>{{"provider", "papyra"},
                                        {"url.upload", "https://docs.example/up"},
                                        {"url.download", "https://docs.example/down"},
                                        {"url.delete", "https://docs.example/delete"},
                                        {"param.system-id", "S"},
                                        {"param.drive-id", "D"}}) {
            DBMgr::GetInstance().SetConfig("docstore." + key, value);
        }
        SetCurrentUserId("u1");
    }
    ~DocStore() override {
        SetCurrentUserId({});
        for (const char* key : {"provider", "url.upload", "url.download", "url.delete"}) {
            DBMgr::GetInstance().SetConfig(QString("docstore.") + key, {});
        }
        QDir(GetDownloadFolder({})).removeRecursively();
    }

    using Command = void (CDocStoreHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request) {
        (docStore.*command)({.callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }
    void Download() {
        Ask(&CDocStoreHandler::downloadDocStore,
            R"({"fileName":"a.txt","docDriveID":"D","folderPath":"/방","channelCode":"r","chatCode":"c"})");
    }
    void SendFile(const HttpAnswer& answer) {
        Sent request = std::exchange(sent, {}).at(0);
        if (!answer.body.empty()) request.Give(answer, answer.body);
        request.End(answer);
    }
    static QStringList ListReceived() { return QDir(GetDownloadFolder({})).entryList(QDir::Files); }

    CDocStoreHandler docStore;
};

TEST_F(DocStore, KeepsADocumentAndTellsHowToGetItBack) {
    const QString own = MakeFile(QDir::home().filePath("보고서.txt"), "content");
    Ask(&CDocStoreHandler::uploadDocStore,
        R"({"channelName":"방","fileName":"보고서.txt","_tempSource":true,)"
        R"("nativeTempId":")" +
            own.toStdString() + "\"}");
    EXPECT_EQ(sent.at(0).request.origin, "https://docs.example:443");
    EXPECT_EQ(sent[0].GetHeader("Authorization"), "");
    const std::string body = ReadBody();
    for (const char* part :
         {"\"userID\"\r\n\r\nme\r\n", "\"esntlId\"\r\n\r\nu1\r\n", "\"systemID\"\r\n\r\nS\r\n",
          "\"folderPath\"\r\n\r\n/방/대화방\r\n", "\r\n\r\ncontent\r\n"}) {
        EXPECT_THAT(body, HasSubstr(part));
    }
    AnswerFile(R"({"header":{"resFlag":"S"},"resDatas":{"fileName":"보고서_1.txt"}})");
    EXPECT_EQ(JsonToUtf8(TakeAnswer()),
              R"({"docDriveID":"D","errorCode":0,"fileName":"보고서_1.txt","fileSize":7,)"
              R"("folderPath":"/방/대화방","localPath":")" +
                  own.toStdString() + R"(","source":"docstore"})");
    EXPECT_EQ(Read(own), "content") << "whatever the page says, it is the user's own";
}

TEST_F(DocStore, TellsWhyItHasNotTakenADocument) {
    const char request[] = R"({"channelName":"방","fileName":"x.txt","base64":"aGk="})";
    for (const auto& [answer, problem] : std::vector<std::pair<HttpAnswer, std::string>>{
             {MakeAnswer(200, R"({"header":{"resFlag":"F","resDetailMsg":"full"}})"), "full"},
             {MakeAnswer(200, R"({"resFlag":"S"})"), "upload response missing resDatas.fileName"},
             {MakeAnswer(502, "Bad gateway"), "Bad gateway"},
             {MakeAnswer(0), "no response"}}) {
        Ask(&CDocStoreHandler::uploadDocStore, request);
        sent.at(0).End(answer);
        sent.clear();
        EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), problem);
    }
    EXPECT_THAT(QDir(GetAppTempFolder()).entryList({"ds_*"}), IsEmpty());

    Ask(&CDocStoreHandler::uploadDocStore, R"({"channelName":" ","base64":"aGk="})");
    EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), "channelName missing");
    DBMgr::GetInstance().SetConfig("docstore.provider", "other");
    Ask(&CDocStoreHandler::uploadDocStore, request);
    EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), "provider");
}

TEST_F(DocStore, AnswersUnderNamesOfItsOwn) {
    DBMgr::GetInstance().SetConfig("docstore.provider", {});
    CExtensionRegistry registry;
    docStore.RegisterExtensions(registry);
    for (const auto& [action, name] :
         std::vector<std::pair<QString, std::string>>{{"uploadDocStore", "UploadDocStoreReject("},
                                                      {"downloadDocStore", "DownloadDocStoreResolve("},
                                                      {"saveAsDocStore", "DownloadDocStoreResolve("}}) {
        registry.GetCommands().at(action)({.action = action}, {});
        EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith(name)));
    }
}

TEST_F(DocStore, GivesADocumentBackWholeOrNotAtAll) {
    HttpAnswer broken = MakeAnswer(0, "half");
    broken.failure.status = 200;
    HttpAnswer page = MakeAnswer(200, "<html>");
    page.headers.emplace_back("Content-Type", "text/html");
    for (const auto& [answer, problem] : std::vector<std::pair<HttpAnswer, std::string>>{
             {MakeAnswer(200, R"({"header":{"resFlag":"F","resDetailMsg":"gone"}})"), "gone"},
             {MakeAnswer(500, R"({"resFlag":"F"})"), "download failed"},
             {MakeAnswer(502, "<html>"), "download failed"},
             {page, "download failed"},
             {broken, "no response"}}) {
        Download();
        SendFile(answer);
        EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), problem);
    }
    EXPECT_THAT(ListReceived(), IsEmpty());
    EXPECT_THAT(QDir(GetAppTempFolder()).entryList({"docstore_*"}), IsEmpty());

    for (const char* name : {"a.txt", "a (2).txt"}) {
        Download();
        EXPECT_EQ(sent.at(0).request.body,
                  R"({"header":{"esntlId":"u1","systemID":"S","userID":"me"},)"
                  R"("parameter":{"docDriveID":"D","fileName":"a.txt","folderPath":"/방"}})");
        SendFile(MakeAnswer(200, "a document"));
        EXPECT_EQ(QFileInfo(QString::fromStdString(TakeAnswer()["path"].asString())).fileName(), name);
    }
    EXPECT_EQ(Read(GetDownloadFolder({}) + "/a.txt"), "a document");
}

TEST_F(DocStore, BeginsAnewAfterASignOut) {
    Download();
    docStore.Reset();
    SendFile(MakeAnswer(200, "late"));
    EXPECT_THAT(ListReceived(), IsEmpty());
    Download();
    SendFile(MakeAnswer(200, "a document"));
    EXPECT_THAT(ListReceived(), ElementsAre("a.txt"));
}

TEST_F(DocStore, DeletesWhatLiesInItAndOnlyThen) {
    const std::string document = R"("additional":{"source":"docstore","docDriveID":"D","fileName":"a.txt"})";
    const auto ask = [&](const std::string& additional) {
        Ask(&CDocStoreHandler::deleteChatDocStore, "{" + additional + "}");
    };
    ask(document);
    EXPECT_THAT(sent.at(0).request.body, HasSubstr(R"("deleteType":"delete")"));
    AnswerFile(R"({"resFlag":"S"})");
    EXPECT_TRUE(TakeAnswer()["success"].asBool());
    ask(document);
    AnswerFile(R"({"resFlag":"F"})");
    EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), "docstore delete failed");

    DBMgr::GetInstance().SetConfig("docstore.provider", {});
    ask(document);
    EXPECT_EQ(TakeAnswer()["errorMessage"].asString(), "docstore delete failed");
    ask(R"("additional":{"source":"server"})");
    EXPECT_TRUE(TakeAnswer()["success"].asBool());
    EXPECT_THAT(sent, IsEmpty());
}

}  // namespace
