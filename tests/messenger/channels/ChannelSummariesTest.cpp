#include "messenger/common/Json.h"
#include "messenger/store/StoreJobs.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::ElementsAre;

TEST_F(ChannelFixture, CountsWhatWaitsToBeReadForPagesCacheAndStore) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"},{"channelCode":"empty"}])"));
    cache.Merge("r", ParseJsonUtf8(R"({"channelCode":"r"})"));
    GetChatDB().AddMember("r", "me", 1);
    GetChatDB().UpsertChatsJson(
        ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c1","sendDate":10,"sendUserId":"kim","contents":"1"},
                          {"channelCode":"r","chatCode":"c2","sendDate":20,"sendUserId":"kim","contents":"2"},
                          {"channelCode":"r","chatCode":"c3","sendDate":30,"sendUserId":"me","contents":"3"}])"),
        "me");
    GetChatDB().UpsertChannelOffset("r", "me", 10);

    roomHandler->getChannelSummaries({.callbackId = "1"}, {});
    SettleDbJobs();
    const std::string channels =
        R"({"channelCode":"r","lastChat":"3","lastChatContents":"3","lastChatDate":30,"lastChatState":0,)"
        R"("lastChatType":0,"unreadCount":1},{"channelCode":"empty","lastChat":"","lastChatContents":"",)"
        R"("lastChatDate":0,"lastChatState":0,"lastChatType":0,"unreadCount":0})";
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Resolve({"errorCode":0,"offsets":[{"channelCode":"r","offsetDate":10,)"
                            R"("userId":"me"}],"channels":[)" +
                            channels + "]})"));
    EXPECT_EQ((*cache.Find("r"))["unreadCount"], 1);
    EXPECT_EQ(cache.Find("empty"), nullptr);
    EXPECT_EQ(GetChatDB().GetChannelJson("r")["unreadCount"], 1);
}

TEST_F(ChannelFixture, CountsAChatThatComesBetweenTwoPagesQuestions) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"}])"));
    cache.Merge("r", ParseJsonUtf8(R"({"channelCode":"r"})"));
    roomHandler->getChannelSummaries({}, {});
    PostStoreJob<CChatDB>([](CChatDB& store) {
        store.UpsertChatsJson(
            ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c1","sendDate":10,"sendUserId":"kim"}])"), "me");
    });
    roomHandler->getChannelSummaries({}, {});
    SettleDbJobs();
    EXPECT_EQ((*cache.Find("r"))["unreadCount"], 1);
    EXPECT_EQ(TakeAnswer()["channels"][0]["unreadCount"], 1);
}

TEST_F(ChannelFixture, StoresOnlyTheCountsThatHaveChanged) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"},{"channelCode":"empty"}])"));
    int stored = 0;
    const auto countStoredAfterQuestion = [&] {
        stored = 0;
        roomHandler->getChannelSummaries({}, {});
        SettleDbJobs();
        return stored;
    };
    GetChatDB().SetChangeListener("test", [&](std::string_view table) { stored += table == "channels"; });
    countStoredAfterQuestion();
    EXPECT_EQ(countStoredAfterQuestion(), 0);
    GetChatDB().UpsertChatsJson(
        ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c1","sendDate":10,"sendUserId":"kim"}])"), "me");
    EXPECT_EQ(countStoredAfterQuestion(), 1);
    GetChatDB().RemoveChangeListener("test");
}

TEST_F(ChannelFixture, KeepsAReadMarkThatIsNewerThanTheCount) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"}])"));
    GetChatDB().UpsertChatsJson(
        ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c1","sendDate":10,"sendUserId":"kim"}])"), "me");
    cache.Merge("r", ParseJsonUtf8(R"({"channelCode":"r","unreadCount":1})"));
    roomHandler->getChannelSummaries({}, {});
    cache.Merge("r", ParseJsonUtf8(R"({"unreadCount":0})"));
    SettleDbJobs();
    EXPECT_EQ((*cache.Find("r"))["unreadCount"], 0);
    EXPECT_EQ(TakeAnswer()["channels"][0]["unreadCount"], 0);
}
