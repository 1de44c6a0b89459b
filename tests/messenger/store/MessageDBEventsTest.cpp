#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/store/MessageDB.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

using Texts = std::vector<std::string>;

// Three notes: one that the user has sent to lee and park, one received, and an older one.
class MessageDBEventsTest : public testing::Test {
protected:
    MessageDBEventsTest() {
        store->Exec(R"(
            INSERT INTO messages (messageCode, sendUserId, messageType, state, sendDate, contents, receivers) VALUES
            ('sent', 'kim', 1, 0, 300, 'sent text', '[{"list":[{"key":"lee","readDate":350},{"key":"park"}]}]'),
            ('received', 'lee', 2, 0, 200, 'received text', '[{"list":[{"key":"kim"}]}]'),
            ('old', 'lee', 2, 0, 100, 'old text', '');)");
    }

    bool Apply(const char* events) { return store->ApplyMessageEvents(ParseJsonUtf8(events), removed); }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*store, column, from);
    }

    const ManualClock clock{5000};
    TemporaryStore<CMessageDB> store;
    Texts removed;
};

}  // namespace

TEST_F(MessageDBEventsTest, AppliesEventsInTheirOrder) {
    EXPECT_TRUE(Apply(R"([
        {"eventType": "SEND", "eventId": 1, "message": {"messageCode": "n1", "sendUserId": "kim", "sendDate": 400,
            "receivers": [{"list": [{"key": "lee"}]}], "attachs": [{"fileId": "f1", "localPath": "/etc/passwd"}]}},
        {"eventType": "RECEIVE", "eventId": 2, "receive": true, "messageCode": "n2", "sendUserId": "lee",
            "sendDate": 500, "read": true, "attachs": [], "attachInfo": "[{\"fileId\": \"f2\"}]"},
        {"command": "SendMessageEvent", "eventId": 3, "messageCode": "n3"},
        {"eventType": "READ", "eventId": 4, "readUserId": "lee", "readDate": 450, "message": {"messageCode": "n1"}},
        {"command": "ReadMessageEvent", "eventId": 5, "message": {"messageCode": "unknown", "readUserId": "lee", "readDate": 460}},
        {"eventType": "DEL", "eventId": 6, "message": {"messageCode": "received"}},
        {"eventType": "RETRIEVE", "eventId": 7, "message": {"messageCode": "old"}},
        {"eventType": "DEL", "eventId": 8, "message": {"messageCode": "n3"}},
        {"eventType": "OTHER", "eventId": 9, "message": {"messageCode": "sent"}}])"));

    EXPECT_EQ(
        store->Query("SELECT messageCode, messageType, state, receivers FROM messages ORDER BY sendDate"),
        QueryRows({{"old", "2", "20", ""},
                   {"sent", "1", "0", R"([{"list":[{"key":"lee","readDate":350},{"key":"park"}]}])"},
                   {"n1", "1", "12", R"([{"list":[{"key":"lee","readDate":450}]}])"},
                   {"n2", "2", "12", ""}}));
    EXPECT_EQ(store->Query("SELECT messageCode, fileId, localPath FROM attachs"),
              QueryRows({{"n1", "f1", ""}, {"n2", "f2", ""}}));
    EXPECT_EQ(store->Query("SELECT * FROM messageEvents"),
              QueryRows({{"1", "SEND", "n1", "kim", "400", "0"},
                         {"2", "RECEIVE", "n2", "lee", "500", "1"},
                         {"4", "READ", "n1", "lee", "450", "0"},
                         {"5", "READ", "unknown", "lee", "460", "0"},
                         {"6", "DEL", "received", "", "0", "0"},
                         {"7", "RETRIEVE", "old", "", "0", "0"},
                         {"8", "DEL", "n3", "", "0", "0"},
                         {"9", "OTHER", "sent", "", "0", "0"}}));
    EXPECT_EQ(removed, Texts({"received text", "old text"}));
}

TEST_F(MessageDBEventsTest, LetsNoOddEventStopTheSync) {
    store->Exec("UPDATE messages SET receivers='{broken' WHERE messageCode='received'");
    EXPECT_TRUE(Apply(R"([7, null, [], {}, {"message": 7}, {"eventType": {}, "message": {"messageCode": {}}},
        {"eventType": "READ", "readUserId": "kim", "message": {"messageCode": "received"}},
        {"eventType": "READ", "message": {"messageCode": "old"}},
        {"eventType": "SEND", "message": {"messageCode": "n1", "attachs": "{broken", "receivers": 7}}])"));
    EXPECT_TRUE(Apply("{}"));
    EXPECT_EQ(Select("messageCode", "messages WHERE state & 4"), "old received ");
    EXPECT_EQ(Select("messageCode", "messages"), "n1 old received sent ");
}

TEST_F(MessageDBEventsTest, FailsWhenAnyStatementFails) {
    for (const auto& [table, change, event] : std::vector<std::tuple<const char*, const char*, const char*>>{
             {"messages", "INSERT", R"([{"eventType": "SEND", "message": {"messageCode": "n1"}}])"},
             {"attachs", "INSERT",
              R"([{"eventType": "SEND", "message": {"messageCode": "n1", "attachs": [{"fileId": "f"}]}}])"},
             {"messageEvents", "INSERT",
              R"([{"eventType": "DEL", "eventId": 1, "message": {"messageCode": "n1"}}])"},
             {"messages", "UPDATE OF state", R"([{"eventType": "READ", "message": {"messageCode": "old"}}])"},
             {"messages", "UPDATE OF receivers",
              R"([{"eventType": "READ", "readUserId": "kim", "message": {"messageCode": "received"}}])"},
             {"messages", "UPDATE", R"([{"eventType": "RETRIEVE", "message": {"messageCode": "old"}}])"},
             {"messages", "DELETE", R"([{"eventType": "DEL", "message": {"messageCode": "old"}}])"}}) {
        BreakWrites(*store, table, change);
        EXPECT_FALSE(Apply(event)) << event;
        MendWrites(*store);
        EXPECT_TRUE(Apply(event)) << event;
    }
}

TEST_F(MessageDBEventsTest, AppliesPushes) {
    const CMessageDB::PushRules strict = {.strict = true};
    const CMessageDB::PushRules lenient = {};
    const CMessageDB::PushRules ownRead = {.ownRead = true};
    struct Push {
        const char* name;
        const char* body;
        CMessageDB::PushRules rules;
        bool applied;
        const char* note;  // its role and state after that
    };
    for (const Push& push : std::vector<Push>{
             {"SendMessageEvent", R"({"messageCode": "n1", "eventType": "RECEIVE"})", strict, true, "2 0 "},
             {"SendMessageEvent", R"({"messageCode": "n2"})", strict, false, ""},
             {"SendMessageEvent", R"({"messageCode": "n2"})", lenient, true, "0 0 "},
             {"ReadMessageEvent", R"({"messageCode": "old"})", strict, false, "2 0 "},
             {"ReadMessageEvent", R"({"messageCode": "old"})", lenient, true, "2 0 "},
             {"ReadMessageEvent", R"({"messageCode": "sent", "readUserId": "park"})", lenient, true, "1 0 "},
             {"ReadMessageEvent", R"({"messageCode": "old", "readUserId": "kim"})", ownRead, true, "2 4 "},
             {"ReadMessageEvent", R"({"messageCode": "received", "readUserId": "kim"})", strict, true,
              "2 4 "},
             {"RetrieveMessageEvent", R"({"messageCode": "received"})", strict, true, "2 20 "},
             {"DeleteMessageEvent", R"({"messageCode": "received"})", strict, true, ""},
             {"OtherEvent", R"({"messageCode": "old"})", lenient, false, "2 4 "}}) {
        MessagePushEffects effects;
        const Json::Value body = ParseJsonUtf8(push.body);
        EXPECT_EQ(store->ApplyMessagePush(push.name, body, push.rules, effects), push.applied)
            << push.name << push.body;
        EXPECT_EQ(Select("messageType || ' ' || state",
                         "messages WHERE messageCode='" + body["messageCode"].asString() + "'"),
                  push.note)
            << push.name << push.body;
        EXPECT_EQ(effects.noRoleEvidence, body["messageCode"] == "n2");
        removed.insert(removed.end(), effects.removedContents.begin(), effects.removedContents.end());
    }
    EXPECT_EQ(removed, Texts({"received text", "received text"}));
    MessagePushEffects effects;
    EXPECT_FALSE(store->ApplyMessagePush("DeleteMessageEvent", ParseJsonUtf8("[]"), lenient, effects));
}

TEST_F(MessageDBEventsTest, DeletesWhatASnapshotLacks) {
    const auto apply = [&](int64_t from, const char* items, const char* tombstones) {
        return store->ApplyMessageSnapshot(from, ParseJsonUtf8(items), Json::arrayValue,
                                           ParseJsonUtf8(tombstones), removed);
    };
    const char none[] = "[]";
    EXPECT_FALSE(apply(0, none, none));
    EXPECT_FALSE(apply(200, "{}", none));
    EXPECT_FALSE(apply(200, none, "null"));
    EXPECT_EQ(removed, Texts());

    store->Exec(
        "INSERT INTO messages (messageCode, sendDate, messageType) VALUES ('local', 500, 9), ('gone', 500, "
        "1)");
    EXPECT_TRUE(apply(200, R"([{"eventType": "SEND", "message": {"messageCode": "new", "sendDate": 600}}])",
                      R"([{"eventType": "RETRIEVE", "message": {"messageCode": "sent"}},
                          {"eventType": "DEL", "message": {"messageCode": "gone"}}])"));
    EXPECT_EQ(Select("messageCode", "messages"), "local new old sent ");
    EXPECT_EQ(Select("state", "messages WHERE messageCode='sent'"), "20 ");
    EXPECT_EQ(removed, Texts({"received text", "sent text"}));

    BreakWrites(*store, "messages", "DELETE");
    EXPECT_FALSE(apply(1, none, none));
}

TEST_F(MessageDBEventsTest, RaisesTheReadDatesOfSentNotes) {
    const auto push = [&](const char* body) { return store->ApplySentReadPush(ParseJsonUtf8(body)); };
    EXPECT_TRUE(store->ApplySentReads(ParseJsonUtf8(R"([
        {"eventType": "READ", "message": {"messageCode": "sent", "readUserId": "lee", "readDate": 340}},
        {"eventType": "READ", "message": {"messageCode": "sent", "readUserId": "park", "readDate": "360"}},
        {"eventType": "READ", "message": {"messageCode": "received", "readUserId": "kim", "readDate": 360}},
        {"eventType": "SEND", "message": {"messageCode": "sent", "readUserId": "lee", "readDate": 999}}, 7])")));
    EXPECT_TRUE(push(R"({"messageCode": "sent", "readUserId": "kim", "readDate": 999})"));
    EXPECT_TRUE(push(R"({"messageCode": "sent", "readUserId": "lee"})"));
    EXPECT_FALSE(push("7"));
    EXPECT_EQ(
        Select("receivers", "messages WHERE receivers <> ''"),
        R"([{"list":[{"key":"kim"}]}] [{"list":[{"key":"lee","readDate":350},{"key":"park","readDate":360}]}] )");

    BreakWrites(*store, "messages", "UPDATE");
    EXPECT_FALSE(push(R"({"messageCode": "sent", "readUserId": "lee", "readDate": 999})"));
}

// The list of a note to the whole company is long.
TEST_F(MessageDBEventsTest, WriteANotesReceiversOnceForAllWhoHaveReadIt) {
    store->Exec("CREATE TABLE writes (n)");
    store->Exec(
        "CREATE TRIGGER t AFTER UPDATE OF receivers ON messages BEGIN INSERT INTO writes VALUES (1); END");
    const std::string page = R"([
        {"eventType": "READ", "message": {"messageCode": "sent", "readUserId": "lee", "readDate": 400}},
        {"eventType": "READ", "message": {"messageCode": "sent", "readUserId": "park", "readDate": 410}}])";
    EXPECT_TRUE(Apply(page.c_str()));
    EXPECT_EQ(Select("receivers", "messages WHERE messageCode='sent'"),
              R"([{"list":[{"key":"lee","readDate":400},{"key":"park","readDate":410}]}] )");
    EXPECT_EQ(Select("count(*)", "writes"), "1 ");

    Json::Value later = ParseJsonUtf8(page);
    for (Json::Value& event : later) event["message"]["readDate"] = 500;
    EXPECT_TRUE(store->ApplySentReads(later));
    EXPECT_EQ(Select("count(*)", "writes"), "2 ");
}

// As the sync engine applies a page.
TEST_F(MessageDBEventsTest, KeepsTheCursorBehindRowsThatFindNoRoom) {
    Json::Value page;
    for (int id = 1; id <= 100; ++id) {
        Json::Value& event = page.append(Json::objectValue);
        event["eventType"] = "RECEIVE";
        event["eventId"] = id;
        event["message"]["messageCode"] = std::to_string(id);
        event["message"]["contents"] = std::string(3000, 'x');
    }
    ASSERT_TRUE(store->PutSyncStream({.stream = "msg", .gen = "gen", .state = "LIVE"}, 0));
    const auto apply = [&] {
        return store->RunInTransaction([&] {
            return store->ApplyMessageEvents(page, removed) &&
                   store->AdvanceSyncStreamSeq("msg", "gen", 0, 100, 0);
        });
    };
    store->Exec("PRAGMA max_page_count=70");
    EXPECT_FALSE(apply());
    EXPECT_EQ(Select("seq", "sync_stream"), "0 ");
    EXPECT_EQ(Select("count(*)", "messages"), "3 ");
    store->Exec("PRAGMA max_page_count=1000000");
    EXPECT_TRUE(apply());
    EXPECT_EQ(Select("seq", "sync_stream"), "100 ");
    EXPECT_EQ(Select("count(*)", "messages"), "103 ");
}
