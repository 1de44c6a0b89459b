#include "tests/messenger/store/RoomsTest.h"

namespace {

using enum CChatDB::Rooms;

class ChatDBChannelsTest : public RoomsTest {
protected:
    int Upsert(const std::string& channels) { return store->UpsertChannelJson(ParseJsonUtf8(channels)); }
    std::string Find(const std::string& members, CChatDB::Rooms rooms = Any) {
        return store->FindRoomWithExactMembers(ParseJsonUtf8(members), rooms);
    }
    // The chat code of the anchor and the read offset.
    std::string Anchor(std::string_view userId) {
        const CChatDB::EntryAnchor anchor = store->GetEntryAnchor("room", userId).value();
        return anchor.chatCode + " " + std::to_string(anchor.readOffset);
    }
};

}  // namespace

TEST_F(ChatDBChannelsTest, StoresRoomsAndGivesThemBack) {
    EXPECT_EQ(Upsert(R"([{"channelCode":"a","channelName":"방","masterChannelName":"m","masterUserId":"lee",
                          "channelType":"GROUP","lastChatDate":"500","lastChatContents":"it's","unreadCount":3,
                          "additional":{"말":"값"}},
                         {"channelName":"without a code"}, "text",
                         {"channelCode":"b","channelName":["odd"],"additional":"[1]"}])"),
              2);
    SetMember("a", "lee", 1, 0);
    SetMember("a", "park", 1, 2);
    store->SetChannelStateBits("a", CChatDB::kChannelFavorite, CChatDB::Bits::Set);

    const std::string room =
        R"("additional":{"말":"값"},"channelCode":"a","channelName":"방","channelType":"GROUP",)"
        R"("lastChatContents":"it's","lastChatDate":500,"masterChannelName":"m","masterUserId":"lee",)";
    EXPECT_EQ(JsonToUtf8(store->GetChannelJson("a")), "{" + room + R"("unreadCount":3})");
    EXPECT_EQ(
        JsonToUtf8(store->GetAllChannelsJson()),
        "[{" + room +
            R"("members":[{"userId":"lee"}],"state":4,"unreadCount":3},)"
            R"({"additional":{},"channelCode":"b","channelName":"","channelType":"","lastChatContents":"",)"
            R"("lastChatDate":0,"masterChannelName":"","masterUserId":"","members":[],"state":0,"unreadCount":0}])");
    EXPECT_TRUE(store->GetChannelJson("c").isNull());
    EXPECT_EQ(Upsert("{}"), 0);
}

TEST_F(ChatDBChannelsTest, KeepsWhatTheServerLeavesEmptyButNotTheNameThatItClears) {
    Upsert(R"([{"channelCode":"room","channelName":"mine","masterChannelName":"m","masterUserId":"lee",
                "channelType":"DM","additional":{"a":1},"lastChatDate":5,"lastChatContents":"last",
                "unreadCount":2}])");
    store->SetPinnedDate("room", 7);
    Upsert(R"([{"channelCode":"room","masterUserId":""}])");
    Upsert(R"([{"channelCode":"room","channelName":"","additional":""}])");
    EXPECT_EQ(store->Query("SELECT channelName, masterChannelName, masterUserId, channelType, additional, "
                           "pinnedDate, lastChatDate, lastChatContents, unreadCount FROM channels"),
              QueryRows({{"", "m", "lee", "DM", R"({"a":1})", "7", "5", "last", "2"}}));
}

TEST_F(ChatDBChannelsTest, KeepsThePinsThatOnlyThisMachineKnows) {
    for (const auto& [given, stored] : std::vector<std::pair<std::string, std::string>>{
             {R"({"b":"값"})", R"({"b":"값","localPins":["c1"]})"},
             {R"("{\"b\":2}")", R"({"b":2,"localPins":["c1"]})"},
             {R"({"localPins":[]})", R"({"localPins":[]})"},
             {R"("no object")", "no object"}}) {
        store->Exec(
            R"(REPLACE INTO channels (channelCode, additional) VALUES ('room', '{"localPins":["c1"]}'))");
        Upsert(R"([{"channelCode":"room","additional":)" + given + "}]");
        EXPECT_EQ(store->GetChannelField("room", CChatDB::ChannelField::Additional), stored);
    }
}

TEST_F(ChatDBChannelsTest, FindsTheOldestRoomOfExactlyTheseMembers) {
    const auto addRoom = [&](const char* room, const char* type, int64_t since,
                             std::initializer_list<const char*> members) {
        AddRoom(room, type);
        for (const char* member : members) SetMember(room, member, since, 0);
    };
    addRoom("bigger", "DM", 1, {"kim", "lee", "park"});
    addRoom("left", "DM", 1, {"kim", "lee"});
    SetMember("left", "lee", 1, 2);
    addRoom("group", "GROUP", 3, {"kim", "lee"});
    addRoom("younger", "dm", 5, {"kim", "lee"});
    addRoom("direct", "dm", 4, {"kim", "lee"});
    SetMember("direct", "park", 1, 2);
    addRoom("quoted", "GROUP", 1, {"o'neil", "\"a\""});

    EXPECT_EQ(Find(R"(["lee","kim"])"), "group");
    EXPECT_EQ(Find(R"(["lee",{"userId":"kim"}])", DirectOnly), "direct");
    EXPECT_EQ(Find(R"(["kim"])"), "left");
    EXPECT_EQ(Find(R"(["o'neil","\"a\""])"), "quoted");
    for (const char* nobody :
         {R"(["kim","lee","kim"])", R"(["kim","lee",{}])", R"(["kim","choi"])", "[]", "{}"}) {
        EXPECT_EQ(Find(nobody), "") << nobody;
    }
}

TEST_F(ChatDBChannelsTest, EntersARoomAtTheFirstUnreadChat) {
    AddChat("room", 100);
    AddChat("room", 200, "kim");
    AddChat("room", 300, "lee", 32);
    AddChat("room", 400, "lee", 32769);
    AddChat("room", 600);
    AddChat("room", 500, "lee", 1, -1);
    AddChat("other", 150);
    EXPECT_EQ(Anchor("kim"), " 0") << "nobody knows what a user without a member row has read";
    SetMember("room", "kim", 0, 0);
    EXPECT_EQ(Anchor("kim"), "100 0");
    store->UpsertChannelOffset("room", "kim", 100);
    EXPECT_EQ(Anchor("kim"), "500 100");
    SetMember("room", "kim", 550, 0);
    EXPECT_EQ(Anchor("kim"), "600 100");
    store->UpsertChannelOffset("room", "kim", 600);
    EXPECT_EQ(Anchor("kim"), " 600");
    store->UpsertChannelOffset("room", "choi", 100);
    EXPECT_EQ(Anchor("choi"), "200 100");
    EXPECT_EQ(Anchor(""), " 0");
    store->Exec("DROP TABLE channelOffsets");
    EXPECT_FALSE(store->GetEntryAnchor("room", "kim"));
}
