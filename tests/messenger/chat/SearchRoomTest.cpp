#include "messenger/store/ChatJson.h"
#include "tests/messenger/chat/ChatFixture.h"

using testing::ElementsAre;

class SearchRoom : public ChatFixture {
protected:
    SearchRoom() { MakeRoom("r"); }

    static void AddChat(const std::string& code, int sendDate, const std::string& contents,
                        const std::string& sender = "kim") {
        Json::Value chats;
        Json::Value& chat = chats.append(Json::objectValue);
        chat["channelCode"] = "r";
        chat["chatCode"] = code;
        chat["sendDate"] = sendDate;
        chat["sendUserId"] = sender;
        chat["contents"] = contents;
        Store().UpsertChatsJson(chats, "me");
    }

    // The codes of what is found, or why nothing was looked for.
    std::string Search(const std::string& conditions) {
        Ask(&CChatHandler::searchChatMessages, R"({"channelCode":"r",)" + conditions + "}");
        const Json::Value answer = TakeAnswer();
        if (answer["errorCode"] != 0) return answer["errorMessage"].asString();
        std::string codes;
        for (const Json::Value& message : answer["messages"]) codes += message["id"].asString() + " ";
        return codes;
    }
};

TEST_F(SearchRoom, TakesEachConditionAsPagesWriteIt) {
    AddChat("c1", 1499, "회의 자료");
    AddChat("c2", 1500, "<p>회의&nbsp; 시간</p>", "lee");
    AddChat("c3", 2000, "점심 회의", "lee");
    for (const auto& [conditions, found] : std::vector<std::pair<std::string, std::string>>{
             {R"("keyword":"회의")", "c3 c2 c1 "},
             {R"("keyword":" \t회의 \n 시간　")", "c2 "},
             {R"("keyword":"ㅎㅇ")", "c3 c2 c1 "},
             {R"("keyword":"ㅅㄱ","senderId":"lee")", "c2 "},
             {R"("keyword":null,"senderId":" lee ")", "c3 c2 "},
             {R"("keyword":"회의","senderId":"null","beforeChatCode":"c3")", "c2 c1 "},
             {R"("from":1500)", "c3 c2 "},
             {R"("from":"1.5e3","to":2000.0)", "c2 "},
             {R"("from":" 0150000e-2 ","to":"+20.0e2")", "c2 "},
             {R"("from":0,"to":"1500.")", "c1 "},
             {R"("from":"-0","to":"")", "c3 c2 c1 "},
             {R"("keyword":"   ")", ""},
             {R"("beforeChatCode":"c3")", ""},
             {R"("keyword":7,"senderId":"lee")", ""},
             {R"("keyword":"회의\u0000")", ""}}) {
        EXPECT_EQ(Search(conditions), found) << conditions;
    }
}

TEST_F(SearchRoom, RefusesWhatIsNoCondition) {
    for (const char* time :
         {"1.5", "-1", "9007199254740992", "1e300", "true", "[]", R"("1.5")", R"("-3")", R"("15e-1")",
          R"("1e16")", R"("9007199254740992")", R"("1e9999999999")", R"(".")", R"("5 0")", R"("0x10")"}) {
        EXPECT_EQ(Search(std::string(R"("from":)") + time), "invalid from") << time;
    }
    EXPECT_EQ(Search(R"("to":"soon","beforeChatCode":5)"), "invalid to");
    EXPECT_EQ(Search(R"("senderId":5,"from":-1)"), "invalid senderId");
    EXPECT_EQ(Search(R"("beforeChatCode":"c\u0000")"), "invalid beforeChatCode");
    EXPECT_EQ(Search(R"("channelCode":"r\u0000")"), "invalid channelCode");
    EXPECT_EQ(Search(R"("channelCode":"")"), "channelCode 누락");
}

TEST_F(SearchRoom, GivesFiveHundredAtATime) {
    for (int chat = 1001; chat <= 1501; ++chat) AddChat(std::to_string(chat), chat, "안녕");
    Ask(&CChatHandler::searchChatMessages, R"({"channelCode":"r","keyword":"안녕"})");
    const Json::Value page = TakeAnswer();
    EXPECT_EQ(page["total"], 500);
    EXPECT_EQ(page["hasMore"], true);
    EXPECT_EQ(page["nextCursor"], "1002");
    Ask(&CChatHandler::searchChatMessages, R"({"channelCode":"r","keyword":"안녕","beforeChatCode":"1002"})");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(
            R"(_1Resolve({"errorCode":0,"hasMore":false,"messages":[{"id":"1001","sendDate":1001,"text":"안녕",)"
            R"("user":"kim"}],"nextCursor":null,"total":1}))"));
}

TEST_F(SearchRoom, SaysWhenItCouldNotLook) {
    Store().Exec("DROP TABLE chats");
    EXPECT_EQ(Search(R"("keyword":"회의")"), "local chat query failed");
}
