#include "messenger/channels/ChannelCache.h"

#include <gtest/gtest.h>

#include <functional>

#include "messenger/common/Json.h"

namespace {

std::string AllOf(const CChannelCache& cache) {
    Json::Value channels;
    for (const auto& [code, channel] : cache.GetChannels()) channels.append(*channel);
    return JsonToUtf8(channels);
}

}  // namespace

TEST(ChannelCache, NeverForgetsWhatARoomIsWhenAnUpdateDoesNotSay) {
    CChannelCache cache;
    cache.Merge("r", ParseJsonUtf8(R"({"channelType":"DM","masterUserId":null,"masterChannelName":"",)"
                                   R"("a":1,"state":4})"));
    EXPECT_EQ(AllOf(cache), R"([{"a":1,"channelType":"DM","masterChannelName":""}])");

    cache.Merge("r", ParseJsonUtf8(R"({"channelType":"","masterUserId":"u","a":null,"state":4})"));
    cache.Merge("r", ParseJsonUtf8(R"({"masterUserId":null,"b":2})"));
    cache.Merge("r", Json::Value());
    EXPECT_EQ(AllOf(cache),
              R"([{"a":null,"b":2,"channelType":"DM","masterChannelName":"","masterUserId":"u"}])");
}

TEST(ChannelCache, LoadsRoomsInPlaceOfWhatItKnewOfThem) {
    CChannelCache cache;
    for (const char* stored : {R"([{"channelCode":"b","x":1},{"channelCode":"B"}])",
                               R"([{"channelCode":7},"a",{"channelCode":"b","state":1,"channelType":""}])",
                               R"({"channelCode":"c"})"}) {
        cache.LoadFromArray(ParseJsonUtf8(stored), cache.GetRevision());
    }
    EXPECT_EQ(AllOf(cache), R"([{"channelCode":"B"},{"channelCode":"b","channelType":""}])");
}

TEST(ChannelCache, KeepsOnlyWhatHasChangedWhileAJobReadTheStore) {
    const std::string stored =
        R"({"additional":{"a":1},"channelCode":"r","channelName":"new","members":[{"userId":"u"}],"unreadCount":1})";
    for (
        const auto& [change, expected] :
        std::vector<std::pair<std::function<void(CChannelCache&)>, std::string>>{
            {[](CChannelCache&) {}, stored},
            {[](CChannelCache& cache) { cache.Merge("r", ParseJsonUtf8(R"({"unreadCount":2})")); },
             R"({"additional":{"a":1},"channelCode":"r","channelName":"new","members":[{"userId":"u"}],"unreadCount":2})"},
            {[](CChannelCache& cache) { cache.AddMembers("r", {"me"}); },
             R"({"additional":{"a":1},"channelCode":"r","channelName":"new","members":[{"userId":"me"}],"unreadCount":1})"},
            {[](CChannelCache& cache) { cache.ClearLastChat("r"); },
             R"({"channelCode":"r","channelName":"new","lastChatContents":"","lastChatDate":0,"members":[{"userId":"u"}],"unreadCount":0})"},
            {[](CChannelCache& cache) { cache.Erase("r"); }, ""},
            {[](CChannelCache& cache) {
                 cache.Erase("r");
                 cache.Merge("r", ParseJsonUtf8(R"({"channelCode":"r"})"));
             },
             R"({"channelCode":"r"})"}}) {
        CChannelCache cache;
        cache.Merge("r", ParseJsonUtf8(R"({"channelCode":"r","channelName":"old","members":[]})"));
        const int revision = cache.GetRevision();
        change(cache);
        cache.LoadFromArray(ParseJsonUtf8("[" + stored + "]"), revision);
        const Json::Value* room = cache.Find("r");
        EXPECT_EQ(room ? JsonToUtf8(*room) : "", expected);
    }
}

TEST(ChannelCache, LeavesTheRoomsAloneThatItHasGivenAway) {
    CChannelCache cache;
    cache.Merge("r", ParseJsonUtf8(R"({"unreadCount":1})"));
    const CChannelCache::Rooms given = cache.GetChannels();
    cache.Merge("r", ParseJsonUtf8(R"({"unreadCount":2})"));
    cache.ClearLastChat("r");
    EXPECT_EQ(JsonToUtf8(*given.at("r")), R"({"unreadCount":1})");
}

TEST(ChannelCache, ShowsARoomAsEmptyOnceItsLastChatIsCleared) {
    CChannelCache cache;
    cache.Merge("r", ParseJsonUtf8(R"({"additional":{},"lastChatContents":"hi","unreadCount":3})"));
    cache.ClearLastChat("r");
    cache.ClearLastChat("unknown");
    EXPECT_EQ(AllOf(cache), R"([{"lastChatContents":"","lastChatDate":0,"unreadCount":0}])");
}

TEST(ChannelCache, AddsMembersOnceToARoomThatItKnows) {
    CChannelCache cache;
    cache.Merge("r", ParseJsonUtf8(R"({"members":null})"));
    for (const char* room : {"r", "r", "unknown"}) cache.AddMembers(room, {"u", "", "v", "u"});
    EXPECT_EQ(AllOf(cache), R"([{"members":[{"userId":"u"},{"userId":"v"}]}])");
}

TEST(ChannelCache, TitlesADirectConversationWithTheOtherPerson) {
    CUserDirectory directory;
    directory.UpsertUser("me", ParseJsonUtf8(R"({"userName":"나"})"));
    directory.UpsertUser("you", ParseJsonUtf8(R"({"userName":"너","deptName":"팀"})"));
    for (const auto& [room, preferred, title] : std::vector<std::tuple<std::string, QString, QString>>{
             {R"({"channelType":"DM","members":["","me",{"userId":"you"},"me"]})", "p", "너(팀)"},
             {R"({"channelType":"DM","members":["me"]})", "p", "나"},
             {R"({"channelType":"DM","members":["me","stranger"],"channelName":"n"})", "p", "p"},
             {R"({"channelType":"DM","members":{"userId":"you"},"channelName":"n"})", "", "n"},
             {R"({"channelType":"GROUP","members":["you"],"channelName":"n"})", "p", "p"},
             {R"({"channelName":"","masterChannelName":"m"})", "", "m"},
             {R"({"channelName":"n","masterChannelName":"m"})", "", "n"}}) {
        CChannelCache cache;
        cache.Merge("r", ParseJsonUtf8(room));
        EXPECT_EQ(cache.GetTitle("r", directory, "me", preferred), title) << room;
        EXPECT_EQ(cache.GetTitle("unknown", directory, "me", preferred), preferred);
    }
}
