#include <gmock/gmock.h>

#include <QDir>
#include <QFile>

#include "messenger/files/CollectionHandler.h"
#include "messenger/page/FileFolders.h"
#include "messenger/page/MediaPaths.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;

namespace {

constexpr char kThumbnail[] = "/api/media/file/download/thumb/t";

// The room "r", of which the user is a member from the time 100 on.
class Collection : public HandlerFixture {
protected:
    Collection() {
        Join(collection);
        OpenStores("me");
        servers.SignIn("me");
        store = DBMgr::GetInstance().Get<CChatDB>();
        store->Exec("INSERT INTO channels (channelCode) VALUES ('r')");
        PutMember(*store, "r", "me", 100);
    }
    ~Collection() override {
        collection.Reset();
        QDir(GetDownloadFolder({})).removeRecursively();
        QDir(GetThumbnailCacheFolder()).removeRecursively();
    }

    void AddChat(int64_t sendDate, const std::string& code, int chatType, const std::string& contents,
                 const std::string& additional = {}, const std::string& localPath = {}, int state = 0) {
        store->ExecBound(
            "INSERT INTO chats (channelCode, chatCode, sendDate, chatType, contents, additional, localPath, "
            "state) "
            "VALUES ('r', ?, ?, ?, ?, ?, ?, ?)",
            code, sendDate, chatType, contents, additional, localPath, state);
    }
    void AddFile(const std::string& code, const std::string& localPath, const std::string& more = {}) {
        AddChat(200, code, 8, code, R"({"url":"/u","fileSize":4)" + more + "}", localPath);
    }
    static std::string Write(const QString& path, const QByteArray& content) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size());
        return path.toStdString();
    }

    Json::Value Ask(const std::string& details) {
        collection.OnChatCollection({.callbackId = "1"},
                                    ParseJsonUtf8(R"({"channelCode":"r",)" + details + "}"));
        SettleDbJobs();
        return TakeAnswer();
    }
    static std::vector<std::string> List(const Json::Value& answer, const char* member = "chatCode") {
        std::vector<std::string> values;
        for (const Json::Value& item : answer["items"]) values.push_back(JsonScalarToString(item[member]));
        return values;
    }

    CUserDirectory people;
    CCollectionHandler collection{people};
    CChatDB* store = nullptr;
};

TEST_F(Collection, ShowsTheNewestFirstOfWhatTheUserMaySee) {
    AddChat(300, "c1", 1, "https://one.example https://two.example");
    AddChat(300, "c2", 1, "https://three.example");
    AddChat(400, "c0", 1, "https://four.example");
    AddChat(99, "before", 1, "https://a.example");
    AddChat(500, "deleted", 1, "https://a.example", {}, {}, -1);
    AddChat(500, "system", 32, "https://a.example");
    AddChat(500, "notice", 99, "https://a.example");
    AddChat(500, "burning", 32768, "https://a.example");
    const Json::Value answer = Ask(R"("kind":"link","page":1,"pageSize":3)");
    EXPECT_THAT(List(answer, "url"),
                ElementsAre("https://four.example", "https://three.example", "https://one.example"));
    EXPECT_EQ(answer["total"], 4);
    EXPECT_TRUE(answer["localComplete"].asBool());
    EXPECT_THAT(List(Ask(R"("kind":"link","page":2,"pageSize":3)"), "url"),
                ElementsAre("https://two.example"));
}

TEST_F(Collection, UnderstandsWhateverAPageAsksFor) {
    for (int i = 0; i < 7; ++i) AddChat(200 + i, std::to_string(i), 1, "x", R"({"vote":{}})");
    for (const auto& [details, answered] : std::vector<std::pair<const char*, const char*>>{
             {R"("kind":"vote")", R"("vote" 1 30 7 7)"},
             {R"("kind":"vote","page":"2.7","pageSize":"0x5")", R"("vote" 2 5 7 2)"},
             {R"("kind":"vote","page":2,"pageSize":1.5)", R"("vote" 2 1.5 7 2)"},
             {R"("kind":"vote","page":-3,"pageSize":-5)", R"("vote" 1 1 7 1)"},
             {R"("kind":"vote","page":"Infinity","pageSize":"many")", R"("vote" null 30 7 0)"},
             {R"("kind":"vote","page":{},"pageSize":1e300)", R"("vote" 1 100 7 7)"},
             {R"("kind":"photo")", R"("photo" 1 60 0 0)"},
             {R"("kind":"photos")", R"("photos" 1 30 0 0)"},
             {R"("kind":7)", "7 1 30 0 0"},
             {R"("page":1)", "null 1 30 0 0"}}) {
        const Json::Value answer = Ask(details);
        std::string text;
        for (const char* member : {"kind", "page", "pageSize", "total"})
            text += JsonToUtf8(answer[member]) + " ";
        EXPECT_EQ(text + std::to_string(answer["items"].size()), answered) << details;
        EXPECT_EQ(answer["errorCode"], 0);
    }
    EXPECT_FALSE(Ask(R"("page":1)").isMember("kind"));
}

TEST_F(Collection, IsForTheRoomsMembersAlone) {
    const auto expectError = [&](int code) {
        EXPECT_EQ(Ask(R"("kind":"link")")["errorCode"], code);
        collection.OnChatCollectionFetchOlder({.callbackId = "1"}, ParseJsonUtf8(R"({"channelCode":"r"})"));
        SettleDbJobs();
        const Json::Value answer = TakeAnswer();
        EXPECT_EQ(answer["errorCode"], code);
        EXPECT_EQ(answer["localComplete"].asBool(), code == 0);
    };
    expectError(0);
    store->Exec("UPDATE channelMembers SET unregistDate = 500");
    expectError(-4);
    store->Exec("UPDATE channelMembers SET unregistDate = 0; DELETE FROM channels");
    expectError(-4);
    store->Exec("DROP TABLE channelMembers");
    expectError(-1);
}

TEST_F(Collection, ShowsPhotosFromTheDownloadFolderAndNamesNoPath) {
    const QString folder = GetDownloadFolder({});
    const std::string shown = ",\"fileName\":\"a.png\",\"thumbnail\":\"" + std::string(kThumbnail) + "\"";
    AddFile("1", Write(folder + "/a.png", "1234"), shown);
    AddFile("2", Write(QDir::homePath() + "/b.png", "1234"), shown);
    CacheThumbnail("picture", kThumbnail);
    const Json::Value answer = Ask(R"("kind":"photo")");
    EXPECT_THAT(List(answer, "localPath"), ElementsAre("", StartsWith("morvane://originals/o/")));
    EXPECT_EQ(List(answer, "localThumbPath")[0], GetThumbnailUrl(kThumbnail).toStdString());
    EXPECT_EQ(Ask(R"("kind":"photo")"), answer) << "the address stays";
}

TEST_F(Collection, TellsOnlyOfFilesThatAreStillWhatTheyWere) {
    const std::string there = Write(QDir::homePath() + "/there.txt", "1234");
    AddFile("3", there);
    AddFile("2", Write(QDir::homePath() + "/changed.txt", "12345"));
    AddFile("1", QDir::homePath().toStdString() + "/gone.txt");
    EXPECT_THAT(List(Ask(R"("kind":"file")"), "localPath"), ElementsAre(there, "", ""));
}

TEST_F(Collection, ShowsNoOtherPhotoThatHasTakenTheNameOfOne) {
    const std::string path = Write(GetDownloadFolder({}) + "/image.png", "another");
    AddFile("1", path, R"(,"fileName":"image.png")");
    EXPECT_THAT(List(Ask(R"("kind":"photo")"), "localPath"), ElementsAre(""));
}

TEST_F(Collection, AnswersNobodyOnceTheSessionHasEnded) {
    AddChat(200, "c", 1, "https://one.example");
    const JsRequestContext context{.callbackId = "1"};
    const Json::Value request = ParseJsonUtf8(R"({"channelCode":"r","kind":"photo"})");
    collection.OnChatCollection(context, request);
    collection.Reset();
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), IsEmpty());
    servers.router.SetUserId({});
    collection.OnChatCollection(context, request);
    collection.OnChatCollectionFetchOlder(context, request);
    const std::string refusal = R"(_1Reject({"errorCode":-2,"errorMessage":"not logged in"}))";
    EXPECT_THAT(TakeHeard(), ElementsAre(refusal, refusal));
}

}  // namespace
