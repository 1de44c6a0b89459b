#include <sstream>

#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ChannelSync : public ChannelFixture {
protected:
    void Start() {
        handler->StartChannelSync();
        SettleDbJobs();
    }

    // A page of the whole list. `rooms`: their codes, with blanks between them.
    enum class Then { More, End };
    static std::string ListPage(const std::string& rooms, int64_t lastEventId, Then then) {
        Json::Value page;
        page["snapshot"] = true;
        page["hasMore"] = then == Then::More;
        page["lastEventId"] = lastEventId;
        page["events"] = Json::arrayValue;
        std::istringstream codes(rooms);
        for (std::string code; codes >> code;) page["events"].append(MakeRoom(code));
        return JsonToUtf8(page);
    }
    static Json::Value MakeRoom(const std::string& code) {
        return ParseJsonUtf8(
            R"({"eventType":"MAKE_CHANNEL","channel":{"channelType":"GROUP","channelCode":")" + code +
            R"("},"channelMembers":[{"userId":"me","registDate":1}]})");
    }
};

}  // namespace

TEST_F(ChannelSync, BringsTheRoomListPageByPageAndAnswersFromItWhenItIsThere) {
    Start();
    handler->getChannelList({});
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(SyncChannel {"limit":200,"reset":true,"userId":"me"})"));
    Answer("SyncChannel", ListPage("a", 5'000'000'000, Then::More));
    EXPECT_THAT(
        servers.TakeAsked(),
        Contains(R"(SyncChannel {"channelEventOffset":5000000000,"limit":200,"reset":false,"userId":"me"})"));
    Answer("SyncChannel", ListPage("b", 5'000'000'001, Then::End));
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(R"(_getChannelListReject({"errorCode":-1,"errorMessage":"channel sync not completed"}))",
                    "channelReady"));
    EXPECT_EQ(GetStoredRooms(), "a b ");

    handler->getChannelList({});
    const Json::Value rooms = TakeAnswer("_getChannelListResolve")["channels"];
    ASSERT_EQ(rooms.size(), 2);
    EXPECT_EQ(rooms[1]["channelCode"], "b");

    Start();
    EXPECT_THAT(servers.TakeAsked(), Contains(HasSubstr(R"("channelEventOffset":5000000001)")));
}

// A list that broke off goes on where it stopped: without the rooms that came before.
TEST_F(ChannelSync, KeepsTheRoomsOfAListThatBrokeOff) {
    const std::map<std::string, std::function<void()>> interruptions = {
        {"the request fails", [&] { servers.Fail("SyncChannel"); }},
        {"the server refuses", [&] { Answer("SyncChannel", R"({"errorCode":5})"); }},
        {"the program ends", [&] { MakeHandler(); }},
        {"another run begins", [&] { Start(); }},
    };
    for (const auto& [name, interrupt] : interruptions) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(GetChatDB().ResetSyncVersion("channel"));
        Start();
        Answer("SyncChannel", ListPage("a b", 10, Then::More));
        interrupt();
        Start();
        while (servers.IsWaiting("SyncChannel")) Answer("SyncChannel", ListPage("c", 11, Then::End));
        EXPECT_EQ(GetStoredRooms(), "a b c ");
    }

    // Only a list that came whole says that a room is gone.
    ASSERT_TRUE(GetChatDB().ResetSyncVersion("channel"));
    Start();
    Answer("SyncChannel", ListPage("a", 12, Then::More));
    Answer("SyncChannel", ListPage("c", 13, Then::End));
    EXPECT_EQ(GetStoredRooms(), "a c ");
    EXPECT_EQ(cache.Find("b"), nullptr);
}

TEST_F(ChannelSync, DeletesNothingWhenTheListIsNotCertainToBeWhole) {
    const std::map<std::string, std::string> lastPages = {
        {"stalls", R"({"snapshot":true,"hasMore":true,"lastEventId":1,"events":[{"channelCode":"a"}]})"},
        {"has a room without a code", R"({"snapshot":true,"lastEventId":2,"events":[{"channelCode":[]}]})"},
        {"has no list", R"({"snapshot":true,"lastEventId":2,"events":null})"},
        {"has changes only", R"({"lastEventId":2,"events":[]})"},
    };
    for (const auto& [name, lastPage] : lastPages) {
        SCOPED_TRACE(name);
        GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"mine"}])"));
        Start();
        Answer("SyncChannel", lastPage);
        EXPECT_EQ(GetStoredRooms(), "mine ");
        EXPECT_THAT(TakeHeard(), ElementsAre("channelReady"));
    }
}

TEST_F(ChannelSync, KeepsRoomsThatCameMeanwhileAndArchives) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(
        R"([{"channelCode":"old","additional":{"legacyArchive":true}},{"channelCode":"gone"},{"channelCode":"new"}])"));
    Start();
    handler->CountAsListed("new");
    Answer("SyncChannel", ListPage("a", 1, Then::End));
    EXPECT_EQ(GetStoredRooms(), "a new old ");
}

TEST_F(ChannelSync, AsksAgainForAPageThatCouldNotBeStored) {
    Start();
    Answer("SyncChannel", ListPage("a", 10, Then::More));
    BreakWrites(GetChatDB(), "channelMembers", "INSERT");
    Answer("SyncChannel", ListPage("b", 20, Then::More));
    EXPECT_EQ(GetStoredRooms(), "a ") << "half a page";
    MendWrites(GetChatDB());
    Answer("SyncChannel", ListPage("c", 30, Then::More));
    Answer("SyncChannel", ListPage("", 40, Then::End));

    servers.TakeAsked();
    Start();
    EXPECT_THAT(servers.TakeAsked(), Contains(HasSubstr(R"("channelEventOffset":10,)")));
    Answer("SyncChannel", ListPage("b c", 40, Then::End));
    EXPECT_EQ(GetStoredRooms(), "a b c ");
}
