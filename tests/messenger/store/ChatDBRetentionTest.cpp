#include "tests/messenger/store/RoomsTest.h"

namespace {

using Texts = std::vector<std::string>;
using enum PurgeScope;

class ChatDBRetentionTest : public RoomsTest {
protected:
    ChatDBRetentionTest() { room.channelCode = "room"; }

    int Purge(int64_t cutoff, PurgeScope scope = All, int limit = 100) {
        return store->PurgeRoomChatsBefore(cutoff, scope, "kim", limit, room, thumbnails);
    }
    std::string Chats() { return Select("sendDate", "chats"); }

    RetentionRoomState room;
    Texts thumbnails;
};

}  // namespace

TEST_F(ChatDBRetentionTest, FindsTheRoomsWithOldChats) {
    AddChat("a", 100);
    AddChat("a", 101);
    AddChat("b", 200);
    AddChat("c", 0);
    EXPECT_EQ(store->GetRoomsWithChatsBefore(200), Texts{"a"});
    EXPECT_EQ(store->GetRoomsWithChatsBefore(0), Texts());
    store->Exec("DROP TABLE chats");
    EXPECT_FALSE(store->GetRoomsWithChatsBefore(200));
}

TEST_F(ChatDBRetentionTest, DeletesTheOldestFirstAndEndsWithTheRoomsNewState) {
    AddRoom("room", "GROUP");
    for (int date : {0, 100, 200, 300, 400}) AddChat("room", date);
    AddChat("other", 100);
    store->Exec(
        R"(UPDATE chats SET additional='{"thumbnail":"' || sendDate || '.png"}' WHERE sendDate < 300)");

    EXPECT_EQ(Purge(400, All, 2), 2);
    EXPECT_EQ(Chats(), "0 100 300 400 ");
    EXPECT_FALSE(room.lastBatchDone);
    EXPECT_EQ(Select("lastChatContents", "channels"), "last ");

    EXPECT_EQ(Purge(400, All, 1), 1);
    EXPECT_EQ(Chats(), "0 100 400 ");
    EXPECT_TRUE(room.lastBatchDone) << "a full batch may be the last one: none may follow it";
    EXPECT_EQ(Select("lastChatContents || ', unread ' || unreadCount", "channels"), "text of 400, unread 1 ");
    EXPECT_EQ(room.stats.count, 3);
    EXPECT_EQ(room.stats.oldest, 100);
    EXPECT_EQ(room.stats.newest, 300);
    EXPECT_EQ(thumbnails, Texts({"100.png", "200.png"}));
    EXPECT_EQ(room.readOffset, -1);
    EXPECT_TRUE(store->CheckpointIfRequested());
}

TEST_F(ChatDBRetentionTest, KeepsWhatTheUserHasNotRead) {
    for (int date : {100, 200, 300}) AddChat("room", date);
    AddChat("room", 400, "kim");
    EXPECT_EQ(Purge(1000, ReadOnly), 1);
    EXPECT_EQ(Chats(), "100 200 300 ");
    EXPECT_EQ(room.readOffset, 0);
    store->UpsertChannelOffset("room", "kim", 200);
    EXPECT_EQ(Purge(1000, ReadOnly), 2);
    EXPECT_EQ(Chats(), "300 ");
    EXPECT_EQ(room.readOffset, 200);
}

TEST_F(ChatDBRetentionTest, TakesThePinsOfDeletedChatsAlong) {
    AddRoom("room", "GROUP");
    for (int date : {100, 200, 300}) AddChat("room", date);
    const char pinned[] =
        R"({"localPins":["100","300"],"pinnedMessages":[{"chatCode":"200"},{"chatCode":"300"},7],"z":1})";
    store->SetChannelAdditional("room", ParseJsonUtf8(pinned));
    EXPECT_EQ(Purge(100), 0);

    EXPECT_EQ(Purge(300), 2);
    EXPECT_EQ(room.unpinned, 2);
    EXPECT_EQ(JsonToUtf8(store->GetChannelAdditional("room")),
              R"({"localPins":["300"],"pinnedMessages":[{"chatCode":"300"},7],"z":1})");
}

TEST_F(ChatDBRetentionTest, LeavesNoTraceOfABatchThatFails) {
    AddRoom("room", "GROUP");
    AddChat("room", 100);
    BreakWrites("channels", "UPDATE");
    EXPECT_EQ(Purge(200), -1);
    MendWrites();
    EXPECT_TRUE(store->RunInTransaction([&] { return Purge(200) == -1; }));
    EXPECT_EQ(Purge(0), -1);
    EXPECT_EQ(Purge(200, All, 0), -1);
    EXPECT_EQ(store->PurgeRoomChatsBefore(200, ReadOnly, "", 9, room, thumbnails), -1);
    EXPECT_EQ(Chats(), "100 ");
    EXPECT_EQ(room.stats.count, 0);
    EXPECT_EQ(Purge(200), 1);
}
