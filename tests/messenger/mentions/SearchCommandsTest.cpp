// What pages find: people, rooms, chats, notes and files.

#include "messenger/mentions/SearchItems.h"
#include "tests/messenger/mentions/MentionFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class SearchCommands : public MentionFixture {
protected:
    // `members` are further ones of the request.
    Json::Value Search(const std::string& query, const std::string& types, const std::string& members = "") {
        Json::Value request =
            ParseJsonUtf8(R"({"requestId":"r")" + (members.empty() ? "" : "," + members) + "}");
        request["query"] = query;
        for (const QString& type : QString::fromStdString(types).split(' ')) {
            request["types"].append(type.toStdString());
        }
        return Ask(&CMentionHandler::OnSearchQuery, JsonToUtf8(request));
    }
    static std::vector<std::string> Ids(const Json::Value& answer) {
        std::vector<std::string> ids;
        for (const Json::Value& item : answer["items"]) ids.push_back(item["sourceId"].asString());
        return ids;
    }
    static std::string Cursor(const Json::Value& answer) {
        return R"("cursor":)" + JsonToUtf8(answer["nextCursor"]);
    }
    void AddUser(const std::string& userId, const std::string& name) {
        Json::Value user;
        user["userName"] = name;
        directory.UpsertUser(userId, user);
    }
};

}  // namespace

TEST_F(SearchCommands, FindChatsNotesAndFilesWithWhatPagesShowOfThem) {
    AddUser("lee", "이두리");
    AddChat("R1", 10, "<p>Die <b>Quartalszahlen</b> sind da</p>");
    AddChat("R1", 20, "", R"("chatType":8,"additional":{"fileName":"quartal 3.xlsx"})");
    AddNote("n1", 30, "Bericht", "Quartalszahlen");
    LogIn();
    const Json::Value found = Search("QUARTAL", "chat file note wiki");
    EXPECT_EQ(found["groups"].size(), 3);
    EXPECT_EQ(found["indexVersion"], 2);
    EXPECT_FALSE(found.isMember("items"));
    EXPECT_EQ(JsonToUtf8(found["providerStatus"]), R"({"chat":"ok","file":"ok","note":"ok"})");

    Json::Value chat = found["groups"][0]["items"][0];
    const std::string version = chat["sourceVersion"].asString();
    chat.removeMember("sourceVersion");
    EXPECT_EQ(JsonToUtf8(chat),
              R"({"containerId":"R1","highlight":[[4,11]],)"
              R"("navigationTarget":{"channelCode":"R1","chatCode":"10","type":"chat"},)"
              R"("senderId":"lee","senderName":"이두리","snippet":"Die Quartalszahlen sind da",)"
              R"("sourceId":"10","sourceType":"chat","timestamp":10,"title":"개발 회의"})");
    EXPECT_EQ(found["groups"][1]["items"][0]["snippet"], "quartal 3.xlsx");
    EXPECT_EQ(found["groups"][2]["items"][0]["title"], "Bericht");

    AddChat("R1", 10, "Die Quartalszahlen fehlen");
    EXPECT_NE(Search("quartal", "chat")["items"][0]["sourceVersion"], version);
}

TEST_F(SearchCommands, LeadFromPageToPageThroughWhatIsGone) {
    for (int time = 1; time <= 6; ++time) AddChat("R1", time, "회의록 " + std::to_string(time));
    LogIn();
    // The index hasn't heard of it yet.
    Chats().RemoveChangeListener("mention.dirty");
    Chats().ExecBound("UPDATE chats SET state = -1 WHERE chatCode IN ('5', '6')");
    Chats().ExecBound("DELETE FROM qzIndexDirty");

    for (const std::string sort : {R"("limit":2,"sort":"newest")", R"("limit":2,"sort":"relevance")"}) {
        std::vector<std::string> ids;
        Json::Value page;
        page["nextCursor"] = "";
        int pages = 0;
        for (; !page["nextCursor"].isNull(); ++pages) {
            page = Search("회의록", "chat", sort + "," + Cursor(page));
            for (const std::string& id : Ids(page)) ids.push_back(id);
        }
        EXPECT_EQ(pages, 3);
        EXPECT_THAT(ids, ElementsAre("4", "3", "2", "1")) << sort;
    }

    const Json::Value page = Search("회의록", "chat", R"("limit":3)");
    const Json::Value other = Search("회의", "chat", Cursor(page));
    EXPECT_EQ(other["groups"][0]["cursorReset"], true);
    EXPECT_THAT(Ids(other), ElementsAre("4", "3", "2", "1"));
}

TEST_F(SearchCommands, LookForShortTextsInTheNewestDocumentsOnly) {
    MakeRoom("R2", R"("channelName":"잡담")");
    AddChat("R1", 1, "내일 회의 합니다");
    AddChat("R2", 2, "회식");
    LogIn();
    const Json::Value found = Search("회의", "chat");
    EXPECT_THAT(Ids(found), ElementsAre("1"));
    const Json::Value& group = found["groups"][0];
    EXPECT_EQ(group["status"], "partial");
    EXPECT_EQ(group["coverage"], "recent2000");
    EXPECT_EQ(group["coverageScope"], "all");
    const Json::Value inRoom = Search("회", "chat", R"("scope":{"channelCode":"R2"})");
    EXPECT_THAT(Ids(inRoom), ElementsAre("2"));
    EXPECT_EQ(inRoom["groups"][0]["coverageScope"], "channel");
    EXPECT_EQ(Search("👍👍", "chat")["groups"][0]["status"], "partial");  // characters, not units
    EXPECT_THAT(Ids(Search(" ", "chat")), IsEmpty());
    EXPECT_THAT(Ids(Search("\"회의\" OR", "chat")), IsEmpty());
}

TEST_F(SearchCommands, FindWordsWhateverPartsThem) {
    AddChat("R1", 1, "내일  회의\n자료\u3000지참");
    AddNote("n", 2, "내일 \u00A0회의", "자료\r\n\r\n지참");
    LogIn();
    EXPECT_THAT(Ids(Search("내일  회의\n자료 지참", "chat")), ElementsAre("1"));
    EXPECT_THAT(Ids(Search("내일 회의", "note")), ElementsAre("n"));
    const Json::Value note = Search("자료 지참", "note")["items"][0];
    EXPECT_EQ(JsonToUtf8(note["highlight"]), "[[0,5]]");
}

TEST_F(SearchCommands, FilterBySenderTimeAndRoom) {
    MakeRoom("R2", R"("channelName":"잡담")");
    AddChat("R1", 1, "회의록 하나");
    AddChat("R1", 2, "회의록 둘", R"("chatType":1,"sendUserId":"kim")");
    AddChat("R2", 3, "회의록 셋");
    AddNote("n", 4, "회의록", "넷");
    LogIn();
    for (const auto& [filter, ids] : std::vector<std::pair<std::string, std::vector<std::string>>>{
             {R"("filters":{"senderId":"kim"})", {"2"}},
             {R"("filters":{"from":2,"to":2})", {"2"}},
             {R"("filters":{"from":"2","to":-1})", {"3", "2", "1"}},
             {R"("scope":{"channelCode":"R1"})", {"2", "1"}},
             {R"("scope":{"channelCode":")" + std::string(201, 'R') + "\"}", {"3", "2", "1"}}}) {
        EXPECT_EQ(Ids(Search("회의록", "chat", filter)), ids) << filter;
    }
    EXPECT_THAT(Ids(Search("회의록", "note", R"("scope":{"channelCode":"R1"})")), IsEmpty());
}

TEST_F(SearchCommands, FindPeoplePageByPageUntilTheDirectoryChanges) {
    for (int number = 10; number < 35; ++number) {
        AddUser("u" + std::to_string(number), "김" + std::to_string(number));
    }
    LogIn();
    const Json::Value first = Search("김", "people");
    EXPECT_EQ(first["items"].size(), 20);
    EXPECT_EQ(first["items"][0]["title"], "김10");
    EXPECT_EQ(JsonToUtf8(first["items"][0]["highlight"]), "[[0,1]]");
    const Json::Value second = Search("김", "people", Cursor(first));
    EXPECT_THAT(Ids(second), ElementsAre("u30", "u31", "u32", "u33", "u34"));
    EXPECT_TRUE(second["nextCursor"].isNull());
    AddUser("u99", "이");
    EXPECT_EQ(Ids(Search("김", "people", Cursor(first)))[0], "u10");
}

TEST_F(SearchCommands, FindRoomsByWhatTheyAreCalled) {
    AddUser("lee", "이두리");
    AddUser("kim", "김하나");
    MakeRoom("R2", R"("channelName":"개발","lastChatDate":5)");
    MakeRoom("R3", R"("channelName":"개발","lastChatDate":9)");
    MakeRoom("R4", R"("channelName":"개발")");
    Chats().SetMemberLeft("R4", "me");
    MakeRoom("__R5", R"("channelName":"개발")");
    MakeRoom("R6", R"("members":[{"userId":"me"},{"userId":"lee"},"kim",{"userId":"gone"}])");
    MakeRoom("R7", R"("channelType":"DM","members":[{"userId":"me"},{"userId":"lee"}])");
    LogIn();
    const Json::Value found = Search("개발", "rooms", R"("limit":2)");
    EXPECT_THAT(Ids(found), ElementsAre("R3", "R2"));
    EXPECT_THAT(Ids(Search("개발", "rooms", R"("limit":2,)" + Cursor(found))), ElementsAre("R1"));
    EXPECT_EQ(Search("하나", "rooms")["items"][0]["title"], "이두리, 김하나");
    EXPECT_THAT(Ids(Search("ㅇㄷㄹ", "rooms")), ElementsAre("R6", "R7"));

    AddChat("R6", 10, "안녕하세요");
    EXPECT_EQ(Search("안녕하", "chat")["items"][0]["title"], "이두리, 김하나");
}

TEST_F(SearchCommands, AnswerTheNewestQueryAndCancelTheOthers) {
    LogIn();
    const auto ask = [this](const char* id, int generation) {
        Json::Value request;
        request["requestId"] = id;
        request["query"] = "a";
        request["queryGeneration"] = generation;
        handler.OnSearchQuery({.callbackId = id}, request);
    };
    const auto cancel = [this](const std::string& id) {
        return Ask(&CMentionHandler::OnSearchCancel, R"({"requestId":")" + id + "\"}")["cancelled"];
    };
    const auto answers = [this] {
        std::string outcomes;
        SettleDbJobs();
        for (const std::string& heard : TakeHeard()) {
            outcomes += heard.substr(0, heard.find('(')) + " ";
            EXPECT_EQ(heard.find("Reject") != heard.npos, heard.find(R"("code":"cancelled")") != heard.npos);
        }
        return outcomes;
    };
    TakeHeard();
    ask("a", 5);
    ask("b", 6);
    ask("c", 5);
    EXPECT_EQ(answers(), "_aReject _bResolve _cResolve ");
    ask("a", 7);
    ask("a", 7);  // another window
    ask("b", 8);
    EXPECT_EQ(answers(), "_aResolve _aReject _bResolve ");

    EXPECT_EQ(cancel("b"), false);
    ask("d", 9);
    handler.OnSearchCancel({.callbackId = "x"}, ParseJsonUtf8(R"({"requestId":"d"})"));
    EXPECT_EQ(answers(), "_xResolve _dReject ");
}

TEST_F(SearchCommands, GiveThePaletteAFewOfEach) {
    for (int number = 0; number < 5; ++number) {
        AddUser("u" + std::to_string(number), "회의실 " + std::to_string(number));
        AddChat("R1", number + 1, "회의실에서");
        AddNote("n" + std::to_string(number), 10, "회의실", "");
    }
    LogIn();
    const Json::Value found = Ask(&CMentionHandler::OnPaletteQuery, R"({"query":"회의실","limit":20})");
    EXPECT_FALSE(found.isMember("requestId"));
    ASSERT_EQ(found["groups"].size(), 2);
    EXPECT_EQ(found["groups"][0]["group"], "people");
    EXPECT_EQ(found["groups"][0]["items"].size(), 3);
    EXPECT_EQ(found["groups"][0]["items"][0]["stableId"], "user:u0");
    EXPECT_EQ(found["groups"][1]["group"], "content");
    EXPECT_EQ(found["groups"][1]["items"].size(), 2);
    EXPECT_EQ(found["groups"][1]["items"][1]["stableId"], "chat:R1:4");
    EXPECT_EQ(Ask(&CMentionHandler::OnPaletteQuery)["providerStatus"].size(), 5);

    const Json::Value able = Ask(&CMentionHandler::OnPaletteCapabilities);
    EXPECT_EQ(able["capabilities"]["search"], true);
    EXPECT_EQ(able["providers"]["note"], true);
    EXPECT_EQ(able["platform"], "windows");
}

TEST(SearchItems, ShowTheTextAroundTheFirstMatch) {
    const auto snippet = [](const QString& text) {
        SearchDoc doc;
        doc.body = text.toStdString();
        const Json::Value item = MakeDocItem(doc, "Wort");
        return JsonToCString(item["snippet"]) + JsonToCString(item["highlight"]);
    };
    const QString x = "x";
    const QString thumb = "👍";  // two units
    EXPECT_EQ(snippet(x.repeated(100) + "wort" + x.repeated(76)),
              "\"…" + x.repeated(40) + "wort" + x.repeated(76) + "\"[[41,45]]");
    EXPECT_EQ(snippet("wort" + x.repeated(117)), "\"wort" + x.repeated(116) + "…\"[[0,4]]");
    EXPECT_EQ(snippet(thumb.repeated(30) + "xwortx" + thumb.repeated(60)),
              "\"…" + thumb.repeated(19) + "xwortx" + thumb.repeated(37) + "…\"[[40,44]]");
}
