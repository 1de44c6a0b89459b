#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectDB.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class ProjectDBThreadsTest : public testing::Test {
protected:
    void Apply(const std::string& events) {
        EXPECT_TRUE(store->RunRepeatableTransaction([&] {
            store->ApplyThreadEvents(ParseJsonUtf8(events));
            return true;
        }));
    }
    // "count/contents/preview/additional/participants" of each of its rows.
    std::string Thread(const std::string& code = "t1") {
        return SelectValues(
            *store,
            "commentCount || '/' || chatContents || '/' || chatPreview || '/' || additional || '/' || "
            "participants",
            "chatThreads WHERE threadCode='" + code + "'");
    }
    std::string Comments() {
        return SelectValues(*store, "commentId || '=' || contents || '@' || threadCode", "threadComments");
    }
    std::string Issues() {
        return SelectValues(*store, "issueCode || '=' || COALESCE(threadCode, '') || ':' || commentCount",
                            "issues");
    }

    TemporaryStore<CProjectDB> store;
};

constexpr char kCreate[] = R"([{"eventType": "CREATE_CHAT_THREAD", "threadCode": "t1", "chatCode": "c1",
    "channelCode": "r1", "modDate": 5, "sendUserId": "kim", "chatContents": "text", "chatPreview": "short",
    "additional": {"파일": 1}, "participants": ["kim"], "chatDate": 4, "chatType": "TEXT"}])";

}  // namespace

TEST_F(ProjectDBThreadsTest, KeepsAThreadsMembersUntilOthersCome) {
    Apply(kCreate);
    const char thread[] =
        R"([{"additional":"{\"파일\":1}","channelCode":"r1","channelName":"","chatCode":"c1",)"
        R"("chatContents":"text","chatDate":4,"chatDeleted":0,"chatPreview":"short","chatType":1,)"
        R"("commentCount":0,"createdDate":5,"creatorUserId":"kim","participants":["kim"],"threadCode":"t1"}])";
    EXPECT_EQ(JsonToUtf8(store->GetChatThreadJson("t1")), thread);
    Apply(
        R"([{"eventType": "CREATE_CHAT_THREAD", "threadCode": "t1", "chatCode": "c1", "channelCode": ""}])");
    EXPECT_EQ(JsonToUtf8(store->GetChannelThreadsJson("r1")), thread);
    EXPECT_EQ(JsonToUtf8(store->GetChatThreadOfChatJson("c1")), thread);

    EXPECT_EQ(store->UpsertChatThreadJson(ParseJsonUtf8(R"([{"threadCode": "t2", "chatCode": "c1"},
        {"threadCode": "no chat"}, {"chatCode": "no thread"}, 7])")),
              1);
    EXPECT_EQ(Thread("t2"), "0//// ");
    EXPECT_EQ(store->GetChatThreadJson("t2")[0]["participants"], Json::Value(Json::arrayValue));
}

TEST_F(ProjectDBThreadsTest, NeverStoresTheTextOfAChatThatDisappears) {
    const std::string text = R"("threadCode": "t1", "chatCode": "c1", "chatContents": "SECRET",
                                "chatPreview": "SECRET", "additional": {"file": "SECRET"}})";
    const std::string create = R"({"eventType": "CREATE_CHAT_THREAD", )";
    const std::string comment = R"({"eventType": "ADD_COMMENT", )";
    const std::string burn = R"("chatType": "BURN", )";
    for (const auto& [events, wasStored] : std::vector<std::pair<std::string, bool>>{
             {create + burn + text, false},
             {create + burn + text + ", " + comment + text, false},
             {create + burn + text + ", " + create + R"("chatType": 1, )" + text + ", " + create + text,
              false},
             {create + text + ", " + comment + burn + text + ", " + comment + text, true}}) {
        Apply("[" + events + "]");
        EXPECT_EQ(Thread(), "0//// ") << events;
        EXPECT_EQ(store->CheckpointIfRequested(), wasStored) << events;
        store->Exec("DELETE FROM chatThreads");
    }
}

TEST_F(ProjectDBThreadsTest, ForgetsTheTextOfDeletedChats) {
    const char otherThread[] = R"([{"eventType": "CREATE_CHAT_THREAD", "threadCode": "t2", "chatCode": "c2",
        "chatContents": "text"}])";
    const char again[] = R"([{"eventType": "ADD_COMMENT", "threadCode": "t1", "chatContents": "text"}])";
    Apply(otherThread);
    for (const char* deletion : {"", R"([{"eventType": "MOD_COMMENT", "threadCode": "t1", "chatDeleted": true,
                                          "chatContents": "text"}])"}) {
        store->DeleteChatThreadCascade("t1");
        Apply(kCreate);
        store->CheckpointIfRequested();
        if (*deletion) {
            Apply(deletion);
        } else {
            EXPECT_EQ(store->MarkChatThreadsDeleted({"", "c1", "unknown", "c1"}), 1);
        }
        EXPECT_TRUE(store->CheckpointIfRequested());
        Apply(again);
        Apply(kCreate);
        EXPECT_EQ(Thread(), R"(0////["kim"] )");
        EXPECT_EQ(store->GetChatThreadJson("t1")[0]["chatDeleted"], 1);
    }
    EXPECT_EQ(Thread("t2"), "0/text/// ");
}

TEST_F(ProjectDBThreadsTest, CountsCommentsAsTheServerDoes) {
    Apply(kCreate);
    store->UpsertIssueJson(ParseJsonUtf8(R"([{"issueCode": "i1"}, {"issueCode": "i2", "threadCode": "t9",
        "commentCount": 9}, {"issueCode": "i3"}])"));
    Apply(R"([
        {"eventType": "CREATE_ISSUE_THREAD", "issueCode": "i1", "threadCode": "t1", "commentCount": 2},
        {"eventType": "ADD_COMMENT", "issueCode": "i2", "threadCode": "t1", "commentCount": 7, "commentId": 1,
         "commentContents": "하나", "sendUserId": "lee", "userId": "x", "modDate": 11}])");
    EXPECT_EQ(Issues(), "i1=t1:7 i2=t9:9 i3=:0 ");
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 7);
    EXPECT_EQ(JsonToUtf8(store->GetThreadCommentsJson("t1")),
              R"([{"commentId":1,"contents":"하나","createdDate":11,"threadCode":"t1","userId":"lee"}])");

    // Without a count, a thread, a text, or an id.
    Apply(R"([{"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 2, "sendUserId": "lee"},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentContents": "no id"},
              {"eventType": "ADD_COMMENT", "commentCount": 5}])");
    EXPECT_EQ(Issues(), "i1=t1:7 i2=t9:9 i3=:0 ");
    EXPECT_EQ(Comments(), "1=하나@t1 ");
    EXPECT_EQ(store->GetChatThreadJson("t1")[0]["participants"], ParseJsonUtf8(R"(["kim", "lee"])"));

    Apply(R"([{"eventType": "MOD_COMMENT", "commentId": 1, "commentContents": "둘"},
              {"eventType": "MOD_COMMENT", "commentId": 8, "commentContents": "unknown"}])");
    EXPECT_EQ(Comments(), "1=둘@t1 ");
    Apply(R"([{"eventType": "DELETE_COMMENT", "threadCode": "t1", "commentId": 1, "commentCount": 0,
               "participants": ["park"]}])");
    EXPECT_EQ(Thread(), R"(0/text/short/{"파일":1}/["park"] )");
    EXPECT_EQ(Comments(), "");
    EXPECT_EQ(store->GetThreadCommentCount("t9"), -1);
}

TEST_F(ProjectDBThreadsTest, KnowsTheCountAlsoWhenTheIssueComesBehindItsComments) {
    Apply(R"([{"eventType": "CREATE_ISSUE_THREAD", "threadCode": "t1", "issueCode": "i1"},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "issueCode": "i1", "commentCount": 2}])");
    store->ApplyIssueEvents(ParseJsonUtf8(R"([{"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1",
                                               "threadCode": "t1", "commentCount": 0}}])"));
    EXPECT_EQ(Issues(), "i1=t1:2 ");
}

TEST_F(ProjectDBThreadsTest, PassesOverWhatItCannotRead) {
    Apply(R"([7, null, [], {"eventType": {}}, {"eventType": "ADD_COMMENT", "threadCode": [], "commentId": {},
               "commentCount": {}, "participants": 3, "sendUserId": []},
              {"eventType": "CREATE_CHAT_THREAD", "threadCode": "t1", "chatCode": "c1", "additional": 5,
               "chatType": {}, "chatContents": [], "commentCount": "3"},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": "4", "commentContents": "text"}])");
    EXPECT_EQ(Thread(), "3//// ");
    EXPECT_EQ(Comments(), "4=text@t1 ");
    Apply("{}");

    const int token = store->GetBatchToken();
    BreakWrites(*store, "threadComments", "INSERT");
    Apply(R"([{"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 5, "commentContents": "text"}])");
    EXPECT_NE(store->GetBatchToken(), token);
}

TEST_F(ProjectDBThreadsTest, DeletesThreadsWithTheirComments) {
    const char threads[] = R"([
        {"eventType": "CREATE_CHAT_THREAD", "threadCode": "t1", "chatCode": "c1"},
        {"eventType": "CREATE_CHAT_THREAD", "threadCode": "t2", "chatCode": "c1"},
        {"eventType": "CREATE_CHAT_THREAD", "threadCode": "t3", "chatCode": "c3"},
        {"eventType": "CREATE_ISSUE_THREAD", "threadCode": "t4", "issueCode": "i1", "commentCount": 1},
        {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 1, "commentContents": "x"},
        {"eventType": "ADD_COMMENT", "threadCode": "t2", "commentId": 2, "commentContents": "x"},
        {"eventType": "ADD_COMMENT", "threadCode": "t3", "commentId": 3, "commentContents": "x"},
        {"eventType": "ADD_COMMENT", "threadCode": "t4", "commentId": 4, "commentContents": "x"}])";
    for (const auto& [deletion, left] : std::vector<std::pair<const char*, const char*>>{
             {R"([{"eventType": "DELETE_CHAT_THREAD", "threadCode": "t1", "chatCode": "c1"}])",
              "t2 t3 t4 2=x@t2 3=x@t3 4=x@t4 "},
             {R"([{"eventType": "DELETE_CHAT_THREAD", "chatCode": "c1"}])", "t3 t4 3=x@t3 4=x@t4 "},
             {R"([{"eventType": "DELETE_ISSUE_THREAD", "threadCode": "t4"}])",
              "t1 t2 t3 t4 1=x@t1 2=x@t2 3=x@t3 "},
             {R"([{"eventType": "DELETE_CHAT_THREAD"}, {"eventType": "DELETE_ISSUE_THREAD"}])",
              "t1 t2 t3 t4 1=x@t1 2=x@t2 3=x@t3 4=x@t4 "}}) {
        Apply(threads);
        EXPECT_EQ(SelectValues(*store, "threadCode", "chatThreads") +
                      SelectValues(*store, "threadCode", "issueThreads") + Comments(),
                  "t1 t2 t3 t4 1=x@t1 2=x@t2 3=x@t3 4=x@t4 ");
        Apply(deletion);
        EXPECT_EQ(SelectValues(*store, "threadCode", "chatThreads") +
                      SelectValues(*store, "threadCode", "issueThreads") + Comments(),
                  left);
    }
}

TEST_F(ProjectDBThreadsTest, ReplacesTheCommentsOfAThread) {
    Apply(R"([{"eventType": "CREATE_ISSUE_THREAD", "threadCode": "t1", "issueCode": "i1", "commentCount": 5},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 1, "commentContents": "gone"},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 2, "commentContents": "old"},
              {"eventType": "ADD_COMMENT", "threadCode": "t2", "commentId": 3, "commentContents": "other"}])");
    const Json::Value digest = store->GetThreadCommentDigestJson("t1");
    EXPECT_EQ(JsonToUtf8(digest), R"({"commentCount":5,"contents":["gone","old"],"ids":[1,2]})");

    store->ReplaceThreadComments("t1", ParseJsonUtf8(R"([{"commentId": 2, "contents": "new"}, 7, {},
        {"commentId": 4, "threadCode": "t9", "contents": "four"}, {"commentId": 4, "contents": "4"}])"));
    EXPECT_EQ(Comments(), "2=new@t1 3=other@t2 4=4@t1 ");
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 2);
    EXPECT_NE(store->GetThreadCommentDigestJson("t1"), digest);
    EXPECT_TRUE(store->CheckpointIfRequested());

    store->ReplaceThreadComments("t1", Json::Value());
    store->ReplaceThreadComments("", Json::arrayValue);
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 2);
    store->ReplaceThreadComments("t1", Json::arrayValue);
    EXPECT_EQ(Comments(), "3=other@t2 ");
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 0);
}

TEST_F(ProjectDBThreadsTest, LowersTheCountWithADeletedComment) {
    Apply(kCreate);
    Apply(R"([{"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 1, "commentContents": "x"},
              {"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 2, "commentContents": "x",
               "commentCount": 1}])");
    EXPECT_FALSE(store->DeleteCommentAndDecrement(0));
    EXPECT_FALSE(store->DeleteCommentAndDecrement(9));
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 1);
    EXPECT_TRUE(store->DeleteCommentAndDecrement(1));
    EXPECT_TRUE(store->DeleteCommentAndDecrement(2));
    EXPECT_EQ(store->GetThreadCommentCount("t1"), 0);
    EXPECT_EQ(Comments(), "");
}

TEST_F(ProjectDBThreadsTest, ShowsTheNewestThreadsFirst) {
    std::string events = "[7";
    for (int i = 0; i < 60; ++i) {
        const std::string code = std::to_string(100 + i / 2 * 2);
        events += std::string(R"(, {"issueCode": "i", "chatCode": "c", "eventType": "CREATE_)") +
                  (i % 2 ? "CHAT" : "ISSUE") + R"(_THREAD", "threadCode": ")" + code +
                  R"(", "createdDate": )" + std::to_string(i / 4) + "}";
    }
    Apply(events + "]");
    std::string all;
    for (const auto& [offset, count, hasMore] :
         std::vector<std::tuple<int, unsigned, bool>>{{0, 25, true}, {25, 25, true}, {50, 10, false}}) {
        const auto feed = store->GetThreadFeedJson(25, offset);
        ASSERT_TRUE(feed);
        EXPECT_EQ(feed->rows.size(), count);
        EXPECT_EQ(feed->hasMore, hasMore);
        for (const Json::Value& thread : feed->rows) {
            all += thread["threadCode"].asString() + thread["eventType"].asString().substr(7, 1) + " ";
        }
    }
    EXPECT_TRUE(all.starts_with("158C 158I 156C 156I 154C 154I ")) << all;
    EXPECT_TRUE(all.ends_with("102C 102I 100C 100I ")) << all;
    EXPECT_FALSE(store->GetThreadFeedJson(35, 25)->hasMore);

    store->Exec("DROP TABLE issueThreads");
    EXPECT_FALSE(store->GetThreadFeedJson(50, 0));
}
