// What a page of the room list changes in the rooms that the pages read.

#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

TEST_F(ChannelFixture, TakesEveryChangeOfTheRoomListIntoMemory) {
    struct Case {
        const char* what;
        const char* event;
        const char* after;  // name, members and last chat of the room "r"; empty: it is gone
    };
    for (const Case& test : std::vector<Case>{
             {"others come",
              R"({"eventType":"ADD_MEMBER","channel":{"channelCode":"r"},
                  "channelMembers":[{"channelCode":"r","userId":"lee"}]})",
              "점심: kim lee me, 안녕"},
             {"somebody goes",
              R"({"eventType":"REMOVE_MEMBER","channel":{"channelCode":"r"},
                  "channelMembers":[{"channelCode":"r","userId":"kim","unregistDate":20}]})",
              "점심: me, 안녕"},
             {"the user names it",
              R"({"eventType":"SET_CHANNEL","channel":{"channelCode":"r","channelName":"저녁"}})",
              "저녁: kim me, 안녕"},
             {"the user joins again",
              R"({"eventType":"ADD_MEMBER","eventDate":30,"channel":{"channelCode":"r"},
                  "channelMembers":[{"channelCode":"r","userId":"me"}]})",
              "점심: kim me, "},
             {"the user leaves", R"({"eventType":"REMOVE_CHANNEL","channelCode":"r","eventDate":30})",
              "점심: kim, "},
             {"it is destroyed", R"({"eventType":"DESTROY_CHANNEL","channelCode":"r"})", ""},
             {"nothing fits", R"({"eventType":7,"channel":{"channelCode":"r"},"channelMembers":{}})",
              "점심: kim me, 안녕"},
         }) {
        SCOPED_TRACE(test.what);
        GetChatDB().DeleteChannelCascade("r");
        GetChatDB().UpsertChannelJson(ParseJsonUtf8(
            R"([{"channelCode":"r","channelName":"점심","lastChatDate":10,"lastChatContents":"안녕"}])"));
        for (const char* member : {"kim", "me"}) GetChatDB().AddMember("r", member, 5);
        cache.Clear();
        handler->StartChannelSync();
        SettleDbJobs();
        Answer("SyncChannel", std::string(R"({"events":["?",)") + test.event + "]}");

        std::string after;
        if (const Json::Value* room = cache.Find("r")) {
            after = JsonGetString(*room, "channelName") + ":";
            for (const Json::Value& member : (*room)["members"])
                after += " " + JsonGetString(member, "userId");
            after += ", " + JsonGetString(*room, "lastChatContents");
        }
        EXPECT_EQ(after, test.after);
    }
}
