// What a page of the room list changes in the channel cache, before and without the store.

#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

class ChannelEvents : public ChannelFixture {
protected:
    ChannelEvents() { DBMgr::GetInstance().CloseAccountStores(); }
};

TEST_F(ChannelEvents, ChangeTheRoomsInMemory) {
    struct Case {
        const char* what;
        const char* before;  // the room "r", empty: not known
        const char* event;
        const char* after;
    };
    for (
        const Case& test : std::vector<Case>{
            {"a room is made", "",
             R"({"eventType":"MAKE_CHANNEL","channel":{"channelCode":"r","channelName":"N","channelType":"GROUP",
                  "sendUserId":"u","additional":{"k":1}},"channelMembers":[{"userId":"u"}]})",
             R"({"additional":{"k":1},"channelCode":"r","channelName":"","channelType":"GROUP","masterChannelName":"N","masterUserId":"u","members":[{"userId":"u"}]})"},
            {"what a known room is stays", R"({"channelType":"DM","masterUserId":"u","members":[1]})",
             R"({"eventType":"MAKE_CHANNEL","channel":{"channelCode":"r","channelType":""}})",
             R"({"additional":null,"channelCode":"r","channelName":"","channelType":"DM","masterUserId":"u","members":[1]})"},
            {"members come, each once", R"({"channelName":"mine","members":[{"userId":"c"}]})",
             R"({"eventType":"ADD_MEMBER","channel":{"channelCode":"r","channelName":"N","state":3,"members":[]},
                  "channelMembers":[{"userId":"b"},{"userId":"a","n":1},{"userId":"c"},{"userId":"a","n":2},{}]})",
             R"({"channelCode":"r","channelName":"mine","masterChannelName":"N","members":[{"userId":"c"},{"n":1,"userId":"a"},{"userId":"b"}]})"},
            {"members of an unknown room come", "",
             R"({"eventType":"ADD_MEMBER","channel":{"channelCode":"r"},"channelMembers":[{"userId":"a"}]})",
             R"({"channelCode":"r","members":[{"userId":"a"}]})"},
            {"members go", R"({"members":[{"userId":"a"},{"userId":"b"},{"n":1}]})",
             R"({"eventType":"REMOVE_MEMBER","channel":{"channelCode":"r"},"channelMembers":[{"userId":"a"},{}]})",
             R"({"members":[{"userId":"b"},{"n":1}]})"},
            {"the user names it", R"({"masterUserId":"u","masterChannelName":"N","members":[]})",
             R"({"eventType":"SET_CHANNEL","channel":{"channelCode":"r","channelName":"mine","masterUserId":""},
                  "channelMembers":[{"userId":"a"}]})",
             R"({"channelCode":"r","channelName":"mine","masterChannelName":"N","masterUserId":"u","members":[{"userId":"a"}]})"},
            {"an unknown room changes", "", R"({"eventType":"MOD_CHANNEL","channel":{"channelCode":"r"}})",
             ""},
            {"I join again", R"({"lastChatDate":5,"unreadCount":2,"additional":{},"members":[]})",
             R"({"eventType":"ADD_MEMBER","channel":{"channelCode":"r"},"channelMembers":[{"userId":"me"}]})",
             R"({"channelCode":"r","lastChatContents":"","lastChatDate":0,"members":[{"userId":"me"}],"unreadCount":0})"},
            {"I leave", R"({"members":[{"userId":"me"},{"userId":"a"}]})",
             R"({"eventType":"REMOVE_CHANNEL","channelCode":"r"})", R"({"members":[{"userId":"a"}]})"},
            {"it is destroyed", "{}", R"({"eventType":"DESTROY_CHANNEL","channelCode":"r"})", ""},
            {"nothing fits", R"({"members":7})",
             R"({"eventType":7,"channel":{"channelCode":"r"},"channelMembers":{}})", R"({"members":7})"},
        }) {
        SCOPED_TRACE(test.what);
        cache.Clear();
        if (*test.before) cache.Merge("r", ParseJsonUtf8(test.before));
        handler->StartChannelSync();
        SettleDbJobs();
        Answer("SyncChannel", std::string(R"({"events":["?",)") + test.event + "]}");
        const Json::Value* room = cache.Find("r");
        EXPECT_EQ(room ? JsonToUtf8(*room) : "", test.after);
    }
}
