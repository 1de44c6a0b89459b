// What pages get when they ask for mentions, and what they are told when they ask wrongly.

#include "tests/messenger/mentions/MentionFixture.h"

using testing::ElementsAre;

namespace {

class MentionCommands : public MentionFixture {
protected:
    // "30 20": the chats, newest first.
    std::string ListedChats(const std::string& request = "{}") {
        const Json::Value page = Ask(&CMentionHandler::OnMentionList, request);
        std::string codes;
        for (const Json::Value& item : page["items"]) {
            codes += (codes.empty() ? "" : " ") + item["chatCode"].asString();
        }
        return codes;
    }
};

}  // namespace

TEST_F(MentionCommands, RefuseWhatTheyCantRead) {
    LogIn();
    const std::string longText(257, 'a');
    struct Case {
        Question question;
        std::string request;
        std::string code, message;
    };
    for (const auto& [question, request, code, message] : std::vector<Case>{
             {&CMentionHandler::OnMentionList, R"({"limit":0})", "bad_arguments", "limit must be 1..50"},
             {&CMentionHandler::OnMentionList, R"({"limit":51})", "bad_arguments", "limit must be 1..50"},
             {&CMentionHandler::OnMentionList, R"({"limit":5.5})", "bad_arguments", "limit must be 1..50"},
             {&CMentionHandler::OnMentionList, R"({"limit":"10"})", "bad_arguments", "limit must be 1..50"},
             {&CMentionHandler::OnMentionMarkReviewed, R"({"displayedVersion":"t1"})", "bad_arguments",
              "key and displayedVersion required"},
             {&CMentionHandler::OnMentionMarkReviewed,
              R"({"key":{"sourceType":"chat","containerId":"R1","sourceId":"1"}})", "bad_arguments",
              "key and displayedVersion required"},
             {&CMentionHandler::OnMentionMarkAllReviewed, R"({"upTo":"?"})", "bad_arguments",
              "upTo {eventTime, containerId, sourceId} required"},
             {&CMentionHandler::OnMentionOpenSource, R"({"key":"R1"})", "bad_arguments", "key required"},
             {&CMentionHandler::OnSearchQuery, R"({"query":"a"})", "bad_arguments", "requestId required"},
             {&CMentionHandler::OnSearchQuery,
              R"({"query":"a","requestId":")" + longText.substr(0, 129) + "\"}", "bad_arguments",
              "requestId required"},
             {&CMentionHandler::OnSearchQuery, R"({"requestId":"r","query":5})", "bad_arguments",
              "query required"},
             {&CMentionHandler::OnSearchQuery, R"({"requestId":"r","query":")" + longText + "\"}",
              "query_too_long", "query exceeds 256 characters"},
             {&CMentionHandler::OnSearchQuery, R"({"requestId":"r","query":"a","types":["wiki",5]})",
              "bad_arguments", "no supported types"},
             {&CMentionHandler::OnSearchQuery, R"({"requestId":"r","query":"a","limit":1e30})",
              "bad_arguments", "limit must be 1..50"},
             {&CMentionHandler::OnPaletteQuery, R"({"query":")" + longText + "\"}", "query_too_long",
              "query exceeds 256 characters"},
             {&CMentionHandler::OnMentionCount, R"({"sessionGeneration":5})", "session_changed",
              "계정 상태가 바뀌었어요. 다시 시도해 주세요"}}) {
        const Json::Value error = Ask(question, request);
        EXPECT_EQ(error["code"], code) << request;
        EXPECT_EQ(error["message"], message) << request;
        EXPECT_EQ(error["errorMessage"], message);
        EXPECT_EQ(error["errorCode"], -1);
        EXPECT_EQ(error["outcomeUnknown"], false);
    }
}

TEST_F(MentionCommands, ListWhoMentionsTheUserAndWhatOfItWasSeen) {
    directory.UpsertUser("lee", ParseJsonUtf8(R"({"userName":"이두리"})"));
    for (const int time : {10, 20, 30}) MentionMe(time);
    LogIn();

    const Json::Value page = Ask(&CMentionHandler::OnMentionList, R"({"limit":2,"requestId":"r7"})");
    EXPECT_EQ(page["requestId"], "r7");
    EXPECT_EQ(page["indexingState"], "ready");
    ASSERT_EQ(page["items"].size(), 2);
    const Json::Value& newest = page["items"][0];
    EXPECT_EQ(newest["senderName"], "이두리");
    EXPECT_EQ(newest["snippet"], "@me 확인 바랍니다");
    EXPECT_EQ(ListedChats(R"({"cursor":)" + JsonToUtf8(page["nextCursor"]) + "}"), "10");
    EXPECT_EQ(ListedChats(R"({"cursor":"nonsense","limit":null})"), "30 20 10");

    Json::Value mark;
    mark["key"] = newest["key"];
    mark["displayedVersion"] = newest["version"];
    Json::Value marked = Ask(&CMentionHandler::OnMentionMarkReviewed, JsonToUtf8(mark));
    EXPECT_EQ(marked["applied"], true);
    EXPECT_EQ(marked["key"], newest["key"]);
    EXPECT_EQ(marked["unreadCount"], 2);
    EXPECT_THAT(events,
                ElementsAre(R"(event {"event":"mentionChanged","indexingState":"ready","unreadCount":2})"));
    Ask(&CMentionHandler::OnMentionMarkReviewed, JsonToUtf8(mark));
    EXPECT_THAT(events, ElementsAre());
    EXPECT_EQ(ListedChats(R"({"filter":{"state":"unreviewed"}})"), "20 10");

    marked =
        Ask(&CMentionHandler::OnMentionMarkAllReviewed, R"({"upTo":)" + JsonToUtf8(page["nextCursor"]) + "}");
    EXPECT_EQ(marked["updated"], 2);
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCount)["unreadCount"], 0);

    const Json::Value opened =
        Ask(&CMentionHandler::OnMentionOpenSource, R"({"key":)" + JsonToUtf8(newest["key"]) + "}");
    EXPECT_EQ(opened["status"], "opened");
    EXPECT_EQ(opened["sessionGeneration"], page["sessionGeneration"]);
}

TEST_F(MentionCommands, ProposeThePeopleOfARoom) {
    const auto propose = [this](const std::string& request) {
        const Json::Value answer = Ask(&CMentionHandler::OnMentionCandidates, request);
        std::string found = answer["state"].asString();
        for (const Json::Value& person : answer["candidates"]) found += " " + person["name"].asString();
        return found;
    };
    Chats().AddMember("R1", "kim", 1);
    Chats().AddMember("R1", "lee", 1);
    EXPECT_EQ(propose(R"({"contextRef":"R1"})"), "orgNotReady");

    directory.UpsertUser("kim", ParseJsonUtf8(R"({"userName":"Kim","userInfo":{"deptName":"영업"}})"));
    directory.UpsertUser("me", ParseJsonUtf8(R"({"userName":"나"})"));
    directory.UpsertUser("far", ParseJsonUtf8(R"({"userName":"Kim Far"})"));
    for (const auto& [request, found] : std::vector<std::pair<std::string, std::string>>{
             {R"({"contextRef":"R1"})", "ok Kim 나"},
             {R"({"contextRef":{"channelCode":"R1","threadCode":"t"},"limit":-5})", "ok Kim 나"},
             {R"({"contextRef":"R1","limit":1})", "ok Kim"},
             {R"({"contextRef":"R1","query":"KIM"})", "ok Kim"},
             {R"({"contextRef":"R1","query":"영업"})", "ok Kim"},
             {R"({"contextRef":"R2"})", "roomNotFound"},
             {R"({"contextRef":{"threadCode":"t"}})", "unsupported"},
             {R"({"contextRef":5})", "roomNotFound"}}) {
        EXPECT_EQ(propose(request), found) << request;
    }
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCandidates, R"({"contextRef":"R1"})")["unresolvedMembers"], 1);

    servers.router.SetUserId({});
    EXPECT_EQ(propose(R"({"contextRef":"R1"})"), "roomNotFound");
}
