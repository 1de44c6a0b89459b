#include "messenger/store/MessageDB.h"

#include <gtest/gtest.h>

#include <thread>

#include "messenger/common/Json.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

using enum MessageRole;
using Texts = std::vector<std::string>;

class MessageDBTest : public testing::Test {
protected:
    bool Upsert(const char* note, MessageRole role) {
        return store->UpsertMessageJson(ParseJsonUtf8(note), role);
    }
    // A note with little more than its state.
    void AddNote(const char* code, int messageType, int state, int sendDate = 100) {
        store->ExecBound(
            "INSERT INTO messages (messageCode, messageType, state, sendDate, sendUserId, contents) "
            "VALUES (?1, ?, ?, ?, 'lee', 'text of ' || ?1)",
            code, messageType, state, sendDate);
    }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*store, column, from);
    }

    TemporaryStore<CMessageDB> store;
};

}  // namespace

TEST(MessageJson, TellsTheStateOfANote) {
    for (const auto& [note, role, state] : std::vector<std::tuple<const char*, MessageRole, int>>{
             {R"({"read": true})", Receive, 0x4},
             {R"({"read": true})", Send, 0},  // somebody else has read it
             {R"({"sendDate": 5, "retrieved": true})", None, 0x18},
             {R"({"scheduleDate": 0, "scheduledDate": 5})", Send, 0},
             {R"({"scheduledDate": "5", "individual": true, "important": true})", Send, 0x620},
             {R"({"messageState": 2048, "state": 1, "sendDate": 5})", None, 0x808},
             {R"({"state": 1, "important": "no", "sendDate": {}})", None, 1},
             {"[]", Receive, 0}}) {
        EXPECT_EQ(MessageStateFromJson(ParseJsonUtf8(note), role), state) << note;
    }
    for (const auto& [note, state] : std::vector<std::pair<const char*, int>>{
             {R"({"contents": "hello", "attachs": [], "attachInfo": "[]"})", 1},
             {R"({"contents": "see https://host"})", 129},
             {R"({"attachInfo": "[{}]"})", 257}}) {
        EXPECT_EQ(ComputeNewNoteState(ParseJsonUtf8(note)), state) << note;
    }
}

TEST(MessageJson, WritesNoListAsAnEmptyText) {
    for (const auto& [json, text] : std::vector<std::pair<const char*, const char*>>{
             {"null", ""},
             {"[]", ""},
             {"{}", ""},
             {"7", ""},
             {R"(" [] \n")", ""},
             {R"(" \t")", ""},
             {R"(" [1] ")", "[1]"},
             {R"([{"name": "가"}])", R"([{"name":"\uac00"}])"}}) {
        EXPECT_EQ(JsonToCompactString(ParseJsonUtf8(json)), text) << json;
    }
}

TEST_F(MessageDBTest, KeepsWhatASecondCopyOfANoteLacks) {
    EXPECT_TRUE(Upsert(R"({"messageCode": "n1", "sendUserId": "kim", "title": "old", "contents": "text",
                           "rtfContents": "rtf", "sendDate": 100, "important": true, "scheduleCreatedDate": 90,
                           "receivers": [{"list": [{"key": "lee", "readDate": 150}]}]})",
                       Send));
    // The user is a receiver too, and the copy comes without its text.
    EXPECT_TRUE(
        Upsert(R"({"messageCode": "n1", "sendUserId": "kim", "title": "new", "sendDate": 101, "read": true,
                           "receivers": [{"list": [{"key": "lee"}]}]})",
               Receive));
    Json::Value note = store->GetMessageRow("n1");
    EXPECT_EQ(JsonToUtf8(note), JsonToUtf8(ParseJsonUtf8(R"({
        "messageCode": "n1", "sendUserId": "kim", "title": "new", "contents": "text", "rtfContents": "rtf",
        "sendDate": 101, "scheduleDate": 0, "state": 1036, "messageType": 3, "scheduleCreatedDate": 90,
        "receivers": "[{\"list\":[{\"key\":\"lee\",\"readDate\":150}]}]"})")));

    // What its sender says of the receivers holds.
    EXPECT_TRUE(Upsert(R"({"messageCode": "n1", "receivers": "[{}]"})", Send));
    EXPECT_EQ(store->GetMessageRow("n1")["receivers"], "[{}]");
    EXPECT_FALSE(Upsert(R"({"title": "without a code"})", Send));
    EXPECT_EQ(store->GetMessageRow("n2"), Json::Value(Json::objectValue));
}

TEST_F(MessageDBTest, CountsTheMailboxes) {
    const auto expectCounts = [&](const char* counts) {
        EXPECT_EQ(JsonToUtf8(store->GetMailboxCounts()), counts);
    };
    expectCounts(R"({"inbox":0,"inboxUnread":0,"sent":0,"star":0})");
    AddNote("unread", 2, 0);
    AddNote("starred", 2, 1024);
    AddNote("read", 2, 4 | 1024);
    AddNote("sent", 1, 1024);
    AddNote("to myself", 3, 0);
    AddNote("taken back", 3, 16 | 1024);
    store->Exec("INSERT INTO messages (messageCode, messageType, state) VALUES ('old', 2, NULL)");
    expectCounts(R"({"inbox":5,"inboxUnread":4,"sent":2,"star":2})");
    EXPECT_EQ(store->GetUnreadReceivedMessages().size(), 4u);

    EXPECT_TRUE(store->MarkMessageRetrieved("starred"));
    store->MarkMessagesRead(store->GetUnreadReceivedMessages());
    store->MarkMessagesRead(ParseJsonUtf8(R"(["read", 5, {"messageCode": "unknown"}])"));
    expectCounts(R"({"inbox":4,"inboxUnread":0,"sent":2,"star":1})");
    EXPECT_EQ(store->GetUnreadReceivedMessages(), Json::Value(Json::arrayValue));
}

TEST_F(MessageDBTest, TakesContentsThatWereFetchedLater) {
    AddNote("full", 2, 0);
    Upsert(R"({"messageCode": "n1", "receivers": "[1]"})", Receive);
    Upsert(R"({"messageCode": "n2", "sendDate": 5})", Receive);
    EXPECT_EQ(store->GetMessagesWithoutContents(20), Texts({"n2", "n1"}));
    EXPECT_EQ(store->GetMessagesWithoutContents(1), Texts({"n2"}));
    store->UpdateMessageContents("n1", "text", "rtf", "", 7);
    store->UpdateMessageContents("n2", "text 2", "", "[2]", 7);
    EXPECT_EQ(
        store->Query(
            "SELECT contents, rtfContents, receivers, sendDate FROM messages WHERE messageCode <> 'full'"),
        QueryRows({{"text", "rtf", "[1]", "7"}, {"text 2", "", "[2]", "5"}}));
    EXPECT_EQ(store->GetMessagesWithoutContents(20), Texts());
    EXPECT_EQ(store->GetMessageContents({"n2", "unknown", "full"}), Texts({"text 2", "text of full"}));
}

TEST_F(MessageDBTest, KeepsWhoHasReadANoteWhileItsContentsWereFetched) {
    Upsert(
        R"({"messageCode": "n1", "receivers": [{"list": [{"key": "lee", "readDate": 9}, {"key": "park"}]}]})",
        Send);
    store->UpdateMessageContents(
        "n1", "text", "", R"([{"list":[{"key":"lee"},{"key":"park","readDate":7},{"key":"kim"}]}])", 0);
    EXPECT_EQ(store->GetMessageRow("n1")["receivers"],
              R"([{"list":[{"key":"lee","readDate":9},{"key":"park","readDate":7},{"key":"kim"}]}])");
}

TEST_F(MessageDBTest, KeepsWhereItsAttachmentsLie) {
    AddNote("n1", 1, 0);
    const auto upsert = [&](const Json::Value& attachments, CMessageDB::LocalPaths paths) {
        return store->UpsertAttachJson("n1", attachments, paths);
    };
    const char sent[] =
        R"([{"fileId": "f1", "filePath": "/p", "url": "/u", "name": "a.pdf", "size": 5, "localPath": "/home/a.pdf"},
                            {"name": "no id"}, 7])";
    EXPECT_TRUE(upsert(sent, CMessageDB::LocalPaths::Keep));
    EXPECT_EQ(store->GetAttachLocalPath("n1", "f1"), "/home/a.pdf");
    EXPECT_EQ(store->GetAttachFileLength("n1", "f1"), 5);

    // The server's copy knows no path of this machine, and mustn't give one.
    const Json::Value copy = ParseJsonUtf8(
        R"([{"fileId": "f1", "url": "/u", "fileName": "1.pdf", "originalFileName": "b.pdf", "fileLength": 6, "localPath": "/etc/passwd"}])");
    EXPECT_TRUE(upsert(copy, CMessageDB::LocalPaths::Ignore));
    EXPECT_EQ(
        store->GetRecentMessages(5)[0]["attachInfo"],
        R"([{"fileId":"f1","fileName":"1.pdf","localPath":"/home/a.pdf","name":"b.pdf","size":6,"url":"/u"}])");
    store->SetAttachLocalPath("n1", "f1", "/home/b.pdf");
    EXPECT_EQ(store->GetAttachLocalPath("n1", "f1"), "/home/b.pdf");

    for (const char* nothing : {"null", "\"\"", "[]", "{}"}) {
        EXPECT_TRUE(upsert(ParseJsonUtf8(nothing), CMessageDB::LocalPaths::Keep)) << nothing;
    }
    EXPECT_FALSE(upsert("{broken", CMessageDB::LocalPaths::Keep));
    EXPECT_EQ(Select("fileId", "attachs"), "f1 ");
    BreakWrites(*store, "attachs", "INSERT");
    EXPECT_FALSE(upsert(copy, CMessageDB::LocalPaths::Ignore));
}

TEST_F(MessageDBTest, LosesNoReadersDateWhenManyReadAtOnce) {
    constexpr int kReaders = 4;
    constexpr int kReadings = 50;
    Json::Value note;
    note["messageCode"] = "n1";
    for (int reader = 0; reader < kReaders; ++reader) {
        note["receivers"][0]["list"][reader]["key"] = std::to_string(reader);
        note["receivers"][0]["list"][reader]["name"] = "가";
    }
    store->UpsertMessageJson(note, Send);
    std::vector<std::jthread> threads;
    for (int reader = 0; reader < kReaders; ++reader) {
        threads.emplace_back([&, reader] {
            for (int date = 1; date <= kReadings; ++date) {
                store->SetReceiverReadDate("n1", std::to_string(reader), date);
                // Whatever the others write meanwhile, this reader's last date stands.
                const Json::Value row = store->GetMessageRow("n1");
                EXPECT_EQ(ParseJsonUtf8(row["receivers"].asString())[0]["list"][reader]["readDate"], date);
            }
        });
    }
    threads.clear();
}

TEST_F(MessageDBTest, TakesNoTimeAsNow) {
    const ManualClock clock(5000);
    Upsert(
        R"({"messageCode": "n1", "receivers": [{"list": [{"key": "lee", "readDate": 9000}, 7]}, 7, {"list": 7}]})",
        Send);
    EXPECT_TRUE(store->SetReceiverReadDate("n1", "lee", 0));
    const char expected[] = R"([{"list":[{"key":"lee","readDate":5000},7]},7,{"list":7}])";
    EXPECT_EQ(store->GetMessageRow("n1")["receivers"], expected);
    EXPECT_TRUE(store->SetReceiverReadDate("n1", "park", 6000));
    EXPECT_TRUE(store->SetReceiverReadDate("unknown", "lee", 6000));
    EXPECT_FALSE(store->SetReceiverReadDate("n1", "", 6000));
    EXPECT_EQ(store->GetMessageRow("n1")["receivers"], expected);
}

TEST_F(MessageDBTest, DeletesOldNotesWithTheirAttachments) {
    PurgeStats received;
    PurgeStats sent;
    Texts contents;
    const auto purge = [&](PurgeScope scope, int limit = 100) {
        return store->PurgeMessagesBefore(200, scope, limit, received, sent, contents);
    };
    AddNote("no date", 2, 4, 0);
    AddNote("unread", 2, 0, 100);
    AddNote("read", 2, 4, 110);
    AddNote("sent", 1, 0, 120);
    AddNote("at the cutoff", 2, 4, 200);
    store->Exec("INSERT INTO attachs (messageCode, fileId) SELECT messageCode, 'f' FROM messages");

    BreakWrites(*store, "attachs", "DELETE");
    EXPECT_EQ(purge(PurgeScope::All), -1);
    MendWrites(*store);
    EXPECT_TRUE(store->RunInTransaction([&] { return purge(PurgeScope::All) == -1; }));
    EXPECT_EQ(purge(PurgeScope::All, 0), -1);
    EXPECT_EQ(store->PurgeMessagesBefore(0, PurgeScope::All, 9, received, sent, contents), -1);
    EXPECT_EQ(Select("count(*)", "messages"), "5 ");
    EXPECT_EQ(received.count + sent.count + static_cast<int>(contents.size()), 0);

    EXPECT_EQ(purge(PurgeScope::ReadOnly), 2);
    EXPECT_EQ(Select("messageCode", "attachs"), "at the cutoff no date unread ");
    EXPECT_EQ(purge(PurgeScope::All), 1);
    EXPECT_EQ(Select("messageCode", "messages"), "at the cutoff no date ");
    EXPECT_EQ(received.count, 2);
    EXPECT_EQ(received.oldest, 100);
    EXPECT_EQ(received.newest, 110);
    EXPECT_EQ(sent.count, 1);
    EXPECT_EQ(contents.size(), 3u);
}

TEST_F(MessageDBTest, GivesTheSearchIndexItsNotes) {
    AddNote("n1", 2, 4);
    store->Exec("INSERT INTO messages (messageCode, title, state) VALUES ('n2', NULL, NULL)");
    const char first[] =
        R"({"contents":"text of n1","messageCode":"n1","messageType":2,"rtfContents":"","sendDate":100,"sendUserId":"lee","state":4,"title":""})";
    const char second[] =
        R"({"contents":"","messageCode":"n2","messageType":0,"rtfContents":"","sendDate":0,"sendUserId":"","state":0,"title":""})";
    EXPECT_EQ(JsonToUtf8(store->GetMessagesByCodes({"n2", "unknown", "n1"}).value()),
              std::string("[") + second + "," + first + "]");

    EXPECT_EQ(store->GetMessagesAfterRowid(0, 1).value().size(), 1u);
    const Json::Value rest = store->GetMessagesAfterRowid(1, 10).value();
    ASSERT_EQ(rest.size(), 1u);
    EXPECT_EQ(rest[0]["rid"], 2);
    EXPECT_EQ(rest[0]["messageCode"], "n2");
}

TEST_F(MessageDBTest, TakesOverThePreviousProgramsNotes) {
    CMessageDB::ImportedMessage note = {.receivers = "[1]",
                                        .messageCode = "n1",
                                        .sendUserId = "lee",
                                        .title = "title",
                                        .sendDate = "100",
                                        .scheduleDate = "",
                                        .messageType = "2",
                                        .state = "5",
                                        .contents = R"(a{\n}b{RTF}c{\t}{RTF}d)"};
    EXPECT_TRUE(store->ImportPrevDataMessage(note));
    const char columns[] =
        "SELECT contents, rtfContents, sendDate, state, messageType, receivers FROM messages";
    EXPECT_EQ(store->Query(columns), QueryRows({{"a\nb", "c\t{RTF}d", "100", "5", "2", "[1]"}}));

    store->MarkMessageRetrieved("n1");
    const auto retrieved = store->Query(columns);
    EXPECT_TRUE(store->ImportPrevDataMessage(note));
    EXPECT_EQ(store->Query(columns), retrieved);
    store->DeleteMessage("n1");
    EXPECT_TRUE(store->ImportPrevDataMessage(note));
    EXPECT_EQ(store->Query(columns), QueryRows());
}
