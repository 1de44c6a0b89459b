#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

// Two rooms with me and kim.
class LeaveChannel : public ChannelFixture {
protected:
    LeaveChannel() {
        for (const char* code : {"a", "b"}) {
            Json::Value rooms;
            rooms[0]["channelCode"] = code;
            rooms[0]["lastChatContents"] = "안녕";
            GetChatDB().UpsertChannelJson(rooms);
            cache.Merge(code, rooms[0]);
            for (const char* member : {"me", "kim"}) {
                GetChatDB().AddMember(code, member, 5);
                cache.AddMembers(code, {member});
            }
        }
    }

    void Ask(void (CRoomHandler::*command)(const JsRequestContext&, const Json::Value&),
             const std::string& request) {
        ((*roomHandler).*command)({.callbackId = "1"}, ParseJsonUtf8(request));
    }
    // Who is in the rooms, by the cache and by the store: "a:me a:kim | a:me a:kim".
    std::string GetMembers() {
        std::string members;
        for (const auto& [code, room] : cache.GetChannels()) {
            for (const Json::Value& member : (*room)["members"]) {
                members += code.toStdString() + ":" + member["userId"].asString() + " ";
            }
        }
        return members + "| " +
               SelectValues(GetChatDB(), "channelCode || ':' || userId",
                            "channelMembers WHERE unregistDate=0");
    }
};

TEST_F(LeaveChannel, TakesTheUserOutOnceTheServerHas) {
    Ask(&CRoomHandler::removeChannelMember, R"({"channelCode":"a"})");
    EXPECT_THAT(
        servers.TakeAsked(),
        ElementsAre(
            R"(RemoveChannelMember {"channelCode":"a","deviceType":"PC","sendUserId":"me","userId":"me"})"));
    EXPECT_EQ(GetMembers(), "a:me a:kim b:me b:kim | a:kim a:me b:kim b:me ");
    Answer("RemoveChannelMember", R"({"errorCode":0,"dateTime":30})");
    EXPECT_EQ(GetMembers(), "a:kim b:me b:kim | a:kim b:kim b:me ");
    EXPECT_EQ(GetChatDB().GetMembershipsOfUser("me")["a"], 30);
    EXPECT_EQ((*cache.Find("a"))["lastChatContents"], "");

    // Somebody else, who isn't there any more.
    Ask(&CRoomHandler::removeChannelMember, R"({"channelCode":"b","userId":"kim"})");
    Answer("RemoveChannelMember", R"({"errorCode":100004})");
    EXPECT_EQ(GetMembers(), "a:kim b:me | a:kim b:me ");
    EXPECT_EQ((*cache.Find("b"))["lastChatContents"], "안녕");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0}))", R"(_1Resolve({"errorCode":0}))"));
}

TEST_F(LeaveChannel, LeavesSeveralRoomsAtOnce) {
    Ask(&CRoomHandler::removeChannel, R"({"channelCodeList":["a","b"]})");
    Answer("RemoveChannel", R"({"dateTime":30,"more":1})");
    EXPECT_EQ(GetMembers(), "a:kim b:kim | a:kim b:kim ");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"dateTime":30,"more":1}))"));
}

TEST_F(LeaveChannel, ChangesNothingWhenTheServerRefuses) {
    const std::string members = GetMembers();
    Ask(&CRoomHandler::removeChannel, R"({"channelCodeList":[]})");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    Ask(&CRoomHandler::removeChannel, R"({"channelCodeList":["a"]})");
    Answer("RemoveChannel", R"({"errorCode":100004,"errorMessage":"no"})");
    Ask(&CRoomHandler::removeChannelMember, R"({"channelCode":"a"})");
    Answer("RemoveChannelMember", "{}");
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Reject({"errorCode":-1,"errorMessage":"channelCodeList 누락"}))",
                            R"(_1Reject({"errorCode":100004,"errorMessage":"no"}))",
                            R"(_1Reject({"errorCode":-1}))"));
    EXPECT_EQ(GetMembers(), members);
}

TEST_F(LeaveChannel, LeavesARoomThatOnlyAnEarlierProgramKnewThoughTheServerRefuses) {
    for (const char* code : {"a", "b"}) cache.SetAdditional(code, "isImported", true);
    const std::string members = GetMembers();
    Ask(&CRoomHandler::removeChannelMember, R"({"channelCode":"a"})");
    Answer("RemoveChannelMember", R"({"errorCode":5})");
    Ask(&CRoomHandler::removeChannel, R"({"channelCodeList":["b"]})");
    Answer("RemoveChannel", R"({"errorCode":5})");
    EXPECT_EQ(GetMembers(), members) << "the server has other reasons";
    TakeHeard();

    Ask(&CRoomHandler::removeChannelMember, R"({"channelCode":"a"})");
    Answer("RemoveChannelMember", R"({"errorCode":100001})");
    Ask(&CRoomHandler::removeChannel, R"({"channelCodeList":["b"]})");
    Answer("RemoveChannel", R"({"errorCode":100001})");
    EXPECT_EQ(GetMembers(), "a:kim b:kim | a:kim b:kim ");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0}))", R"(_1Resolve({"errorCode":0}))"));
}
