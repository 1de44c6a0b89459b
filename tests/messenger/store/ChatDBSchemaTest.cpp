#include <gtest/gtest.h>

#include "messenger/store/ChatDB.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

// chats.db as a release of long ago made it, at version 7: rooms have no state, chats no local path and no
// deadlines.
class OldChatStore : public Database {
public:
    explicit OldChatStore(const StoreLocation& location) : Database(location) { Open(); }

private:
    void FillSchema(SchemaStatements& schema) const override {
        schema = {
            "CREATE TABLE channels (channelCode TEXT, channelName TEXT, masterChannelName TEXT, sendUserId "
            "TEXT, "
            "channelType TEXT, lastChatDate INTEGER, lastChatContents TEXT, unreadCount INTEGER, additional "
            "TEXT, "
            "PRIMARY KEY (channelCode));",
            "CREATE TABLE channelMembers (channelCode TEXT NOT NULL, userId TEXT NOT NULL, registDate "
            "INTEGER, "
            "unregistDate INTEGER, PRIMARY KEY (channelCode, userId));",
            "CREATE TABLE channelOffsets (channelCode TEXT NOT NULL, userId TEXT NOT NULL, offsetDate "
            "INTEGER, "
            "PRIMARY KEY (channelCode, userId));",
            "CREATE TABLE chats (channelCode TEXT NOT NULL, chatCode TEXT NOT NULL, sendUserId TEXT, "
            "contents TEXT, "
            "sendDate INTEGER, additional TEXT, chatType INTEGER, systemCommand TEXT, chatFont TEXT, state "
            "INTEGER, "
            "PRIMARY KEY (channelCode, chatCode));",
            "CREATE TABLE chatEvents (eventId INTEGER, command TEXT, channelCode TEXT, chatCode TEXT, "
            "sendUserId TEXT, sendDate INTEGER, PRIMARY KEY (eventId));",
            "CREATE INDEX idx_chatEvents_channelCode ON chatEvents(channelCode);",
            "CREATE INDEX idx_chats_channel_date ON chats(channelCode, sendDate DESC);",
        };
    }
};

}  // namespace

TEST(ChatDBSchema, BringsAnOldStoreToWhatANewOneHas) {
    TemporaryStore<OldChatStore> old;
    old->Exec("INSERT INTO channels (channelCode, sendUserId) VALUES ('room', 'lee')");
    old->Exec("INSERT INTO chats (channelCode, chatCode, contents) VALUES ('room', 'c1', '안녕')");
    old->Exec("INSERT INTO chats (channelCode, chatCode, contents) VALUES ('room', 'c2', 'no kind')");
    old.Close();

    CChatDB upgraded(old.GetLocation());
    EXPECT_EQ(DescribeSchema(upgraded), DescribeSchema(*TemporaryStore<CChatDB>()));
    EXPECT_EQ(upgraded.Query("SELECT masterUserId, state, pinnedDate FROM channels"),
              QueryRows({{"lee", "0", "0"}}));
    EXPECT_EQ(upgraded.GetChatField("room", "c1", CChatDB::ChatField::Contents), "안녕");
    // A row without a kind can still be replaced.
    Json::Value chats;
    chats[0]["channelCode"] = "room";
    chats[0]["chatCode"] = "c2";
    chats[0]["contents"] = "has one";
    EXPECT_EQ(upgraded.UpsertChatsJson(chats, {}), 1);
    EXPECT_EQ(upgraded.GetChatField("room", "c2", CChatDB::ChatField::Contents), "has one");
}

TEST(ChatDBSchema, ErasesWhatHasExpiredWhileTheProgramWasNotRunning) {
    ManualClock clock(1000);
    TemporaryStore<CChatDB> store;
    store->Exec(
        "INSERT INTO chats (channelCode, chatCode, contents, chatType, burnRoom) VALUES "
        "('room', 'due', 'secret', 32769, 2000), ('room', 'later', 'secret', 32769, 2001)");
    store.Close();
    clock.SetUnixMs(2000);
    store.Reopen();
    EXPECT_EQ(store->Query("SELECT chatCode, contents, state FROM chats"),
              QueryRows({{"due", "", "-1"}, {"later", "secret", ""}}));
}

TEST(ChatDBSchema, TellsTheSearchIndexWhichChatsAndMembersHaveChanged) {
    TemporaryStore<CChatDB> store;
    const auto expectDirty = [&](const char* queue, const char* change, QueryRows keys) {
        store->Exec(std::string("DELETE FROM ") + queue);
        ASSERT_TRUE(store->Exec(change));
        EXPECT_EQ(store->Query(std::string("SELECT k1, k2 FROM ") + queue), keys) << change;
    };
    expectDirty("qzIndexDirty", "INSERT INTO chats (channelCode, chatCode) VALUES ('room', 'c1')",
                {{"room", "c1"}});
    expectDirty("qzIndexDirty", "UPDATE chats SET contents = 'new'", {{"room", "c1"}});
    expectDirty("qzIndexDirty", "UPDATE chats SET localPath = 'file'", {});
    expectDirty("qzIndexMemberDirty",
                "INSERT INTO channelMembers (channelCode, userId) VALUES ('room', 'kim')", {{"room", ""}});
    expectDirty("qzIndexMemberDirty", "UPDATE channelMembers SET unregistDate = 5", {{"room", ""}});
}
