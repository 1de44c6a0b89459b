// Searching a room, and what the search index reads.

#include "tests/messenger/store/RoomsTest.h"

namespace {

class ChatSearchTest : public RoomsTest {
protected:
    // The codes of the chats found, in their order.
    std::string Search(const ChatSearchFilter& filter, int limit = 500) {
        result = store->SearchChatsInRoom("R1", filter, "kim", limit);
        return Codes(result.messages, "id");
    }
    static std::string Codes(const Json::Value& rows, const char* member) {
        std::string codes;
        for (const Json::Value& row : rows) codes += row[member].asString() + " ";
        return codes;
    }

    ChatSearchFilter filter;
    ChatSearchResult result;
};

}  // namespace

TEST_F(ChatSearchTest, FindsByTextSenderAndDate) {
    AddChat("R1", 100);
    AddChat("R1", 200, "park");
    AddChat("R1", 300, "park");
    AddChat("R2", 400);
    const auto search = [&](const char* keyword, const char* sender, int64_t from, int64_t to) {
        return Search({keyword, sender, from, to, ""});
    };
    EXPECT_EQ(search("TEXT", "", -1, -1), "300 200 100 ");
    EXPECT_EQ(search("of 2", "", -1, -1), "200 ");
    EXPECT_EQ(search("text", "park", 200, 300), "200 ");
    EXPECT_EQ(search("", "lee", -1, -1), "100 ");
    EXPECT_EQ(search("", "", 0, 200), "100 ");
    EXPECT_EQ(search("", "", -1, -1), "");
    EXPECT_EQ(search("' OR 1=1 --", "", -1, -1), "");

    search("of 2", "", -1, -1);
    EXPECT_EQ(JsonToUtf8(result.messages[0]),
              R"({"id":"200","sendDate":200,"text":"text of 200","user":"park"})");
}

TEST_F(ChatSearchTest, GoesOnBelowTheLastPage) {
    for (int chat = 101; chat <= 105; ++chat) AddChat("R1", chat);
    filter.keyword = "text";
    EXPECT_EQ(Search(filter, 2), "105 104 ");
    EXPECT_TRUE(result.hasMore);
    EXPECT_EQ(result.nextCursor, "104");

    filter.beforeChatCode = "104";
    EXPECT_EQ(Search(filter, 3), "103 102 101 ");  // exactly full is not more
    EXPECT_FALSE(result.hasMore);
    EXPECT_EQ(result.nextCursor, "");

    EXPECT_EQ(Search({"", "", -1, -1, "104"}), "");  // a cursor alone looks for nothing
}

TEST_F(ChatSearchTest, LeavesOutWhatIsNoMessageToThisUser) {
    AddChat("R1", 100);
    AddChat("R1", 200, "lee", 4);  // an emoticon has no text
    AddChat("R1", 201, "lee", 6);
    AddChat("R1", 202, "lee", 32);
    AddChat("R1", 203, "lee", 64 + 1);
    AddChat("R1", 204, "lee", 32768 + 1);
    AddChat("R1", 205, "lee", 1, -1);
    store->ExecBound(
        "INSERT INTO chats (channelCode, chatCode, sendUserId, sendDate) VALUES ('R1', '206', 'lee', 206)");
    AddChat("R1", 300);
    SetMember("R1", "kim", 100, 300);

    filter.keyword = "text";
    EXPECT_EQ(Search(filter), "100 ");
    EXPECT_EQ(Search({"", "lee", -1, -1, ""}), "206 200 100 ");
}

TEST_F(ChatSearchTest, GivesTheIndexRowsOfFixedKinds) {
    const auto add = [&](const char* code, const char* additional) {
        store->ExecBound("INSERT INTO chats (channelCode, chatCode, additional) VALUES ('R1', ?, ?)", code,
                         additional);
    };
    store->ExecBound(
        "INSERT INTO chats (channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, "
        "state) VALUES ('R1', '1', 'lee', 'hello', 5, '{\"mention\":[\"kim\"]}', 1, 0)");
    add("2", "[\"mention\"]");
    add("3", "no JSON, no mention");
    store->Exec("INSERT INTO chats (channelCode, chatCode) VALUES ('R1', '4')");
    add("5", "");

    const Json::Value chats = store->GetChatsAfterRowid(0, 500).value();
    ASSERT_EQ(chats.size(), 5);
    EXPECT_EQ(JsonToUtf8(chats[0]),
              R"({"additional":{"mention":["kim"]},"channelCode":"R1","chatCode":"1","chatType":1,)"
              R"("contents":"hello","rid":1,"sendDate":5,"sendUserId":"lee","state":0})");
    for (int empty = 1; empty < 5; ++empty) {
        Json::Value chat = chats[empty];
        chat.removeMember("chatCode");
        chat.removeMember("rid");
        EXPECT_EQ(JsonToUtf8(chat),
                  R"({"additional":{},"channelCode":"R1","chatType":0,"contents":"","sendDate":0,)"
                  R"("sendUserId":"","state":0})");
    }

    EXPECT_EQ(Codes(store->GetChatsAfterRowid(1, 2).value(), "chatCode"), "2 3 ");
    EXPECT_EQ(store->GetChatsAfterRowid(5, 2).value(), Json::arrayValue);
    EXPECT_EQ(Codes(store->GetMentionChatsAfterRowid("R1", 0, 500).value(), "chatCode"), "1 2 ");
    EXPECT_EQ(store->GetMentionChatsAfterRowid("R2", 0, 500).value(), Json::arrayValue);
}

TEST_F(ChatSearchTest, GivesTheIndexWhatALongListNames) {
    std::vector<ChatKey> keys = {{"R2", "1000"}};
    for (int chat = 1000; chat < 1801; ++chat) {
        AddChat("R1", chat);
        keys.emplace_back("R1", std::to_string(chat));
    }
    EXPECT_EQ(store->GetChatsByKeys(keys).value().size(), 801);
    EXPECT_EQ(store->GetChatsByKeys({}).value(), Json::arrayValue);

    AddRoom("R1", "group");
    store->SetChannelName("R1", "팀");
    AddRoom("R2", "group");
    EXPECT_EQ(JsonToUtf8(store->GetChannelNames({"R1", "R2", "R3"}).value()),
              R"([{"channelCode":"R1","channelName":"팀"},{"channelCode":"R2","channelName":""}])");

    SetMember("R1", "kim", 5, 0);
    SetMember("R2", "lee", 5, 0);
    store->Exec("INSERT INTO channelMembers (channelCode, userId) VALUES ('R3', 'kim')");
    EXPECT_EQ(JsonToUtf8(store->GetMembershipWindows("kim", {"R1", "R2", "R3"}).value()),
              R"([{"channelCode":"R1","registDate":5,"unregistDate":0},)"
              R"({"channelCode":"R3","registDate":0,"unregistDate":0}])");
}
