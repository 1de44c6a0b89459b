#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

class CreateRoom : public ChannelFixture {
protected:
    // One with kim that is stored already.
    void AddRoom(const std::string& code, const std::string& type, const std::string& more = "{}") {
        Json::Value room = ParseJsonUtf8(more);
        room["channelCode"] = code;
        room["channelType"] = type;
        cache.Merge(QString::fromStdString(code), room);
        GetChatDB().UpsertChannelJson(ParseJsonUtf8("[" + JsonToUtf8(room) + "]"));
        for (const char* member : {"me", "kim"}) GetChatDB().AddMember(code, member, 1);
    }

    using Command = void (CRoomHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request, const QString& action) {
        ((*roomHandler).*command)({.callbackId = "1", .action = action}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    std::string StoredRoomRow(const std::string& code) {
        return SelectValues(GetChatDB(), "channelType || ' ' || masterUserId || ' ' || masterChannelName",
                            "channels WHERE channelCode='" + code + "'");
    }
    std::string StoredMembers(const std::string& code) {
        return SelectValues(GetChatDB(), "userId",
                            "channelMembers WHERE unregistDate=0 AND channelCode='" + code + "'");
    }
};

TEST_F(CreateRoom, TakesTheDirectRoomThatIsThere) {
    AddRoom("dm", "DM");
    AddRoom("group", "GROUP");
    Ask(&CRoomHandler::createChatRoom, R"({"userId":"kim"})", "createChatRoom");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"channelCode":"dm","errorCode":0}))"));
}

TEST_F(CreateRoom, MakesAGroupAndTellsAllPagesBeforeItAnswers) {
    Ask(&CRoomHandler::createGroupChatRoom,
        R"({"channelName":"점심","userIds":["kim","lee"],"forceCreate":true})", "createGroupChatRoom");
    EXPECT_THAT(
        servers.TakeAsked(),
        ElementsAre(
            R"(MakeChannel {"channelName":"점심","channelType":"GROUP","deviceType":"PC","forceCreate":true,)"
            R"("sendUserId":"me","users":["kim","lee","me"]})"));
    Answer("MakeChannel", R"({"channelCode":"g","eventId":7,"dateTime":"1500"})");
    EXPECT_EQ(StoredRoomRow("g"), "GROUP me 점심 ");
    EXPECT_EQ(StoredMembers("g"), "kim lee me ");
    EXPECT_EQ(SelectValues(GetChatDB(), "eventId || ' ' || command || ' ' || sendDate", "chatEvents"),
              "7 MakeChannelEvent 1500 ");
    EXPECT_THAT(TakeHeard(), IsEmpty());

    Answer("GetChannelInfo", R"({"channel":{"channelCode":"g","channelMemberList":[{"userId":"me"}]}})");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(
            R"(MakeChannelEvent {"channelCode":"g","channelMemberList":[{"userId":"me"}],"members":[{"userId":"me"}]})",
            R"(_createGroupChatRoomResolve({"channelCode":"g","errorCode":0}))"));
}

TEST_F(CreateRoom, AnswersWithoutTheRoomsDescriptionToo) {
    Ask(&CRoomHandler::createChatRoom, R"({"userId":"kim"})", "createChatRoom");
    EXPECT_THAT(
        servers.TakeAsked(),
        ElementsAre(
            R"(MakeChannel {"channelName":"","deviceType":"PC","sendUserId":"me","users":["me","kim"]})"));
    Answer("MakeChannel", R"({"channelCode":"d"})");
    servers.Fail("GetChannelInfo");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_createChatRoomResolve({"channelCode":"d","errorCode":0}))"));
    EXPECT_EQ(StoredRoomRow("d"), "DM me  ");
}

TEST_F(CreateRoom, KeepsWhatIsKnownOfARoomThatTheServerFinds) {
    AddRoom("g", "GROUP", R"({"channelName":"내 이름","masterChannelName":"점심","masterUserId":"kim",
                              "lastChatDate":5,"lastChatContents":"안녕","unreadCount":2})");

    const auto create = [&](const std::string& code) {
        Ask(&CRoomHandler::createGroupChatRoom, R"({"channelName":"저녁","userIds":["kim"]})",
            "createGroupChatRoom");
        Answer("MakeChannel", R"({"errorCode":100003,"channelCode":")" + code + R"("})");
    };
    create("g");
    EXPECT_EQ(JsonGetString(*cache.Find("g"), "masterUserId"), "kim");
    EXPECT_EQ(JsonGetString(*cache.Find("g"), "channelName"), "내 이름");
    Answer("GetChannelInfo", R"({"channelCode":"g","masterChannelName":"점심"})");
    EXPECT_EQ(StoredRoomRow("g"), "GROUP kim 점심 ");
    EXPECT_EQ(SelectValues(GetChatDB(), "lastChatContents || ' ' || lastChatDate || ' ' || unreadCount",
                           "channels WHERE channelCode='g'"),
              "안녕 5 2 ");

    create("unknown");
    EXPECT_EQ(StoredRoomRow("unknown"), "");
    Answer("GetChannelInfo", R"({"channelCode":"unknown","channelType":"GROUP","masterUserId":"lee"})");
    EXPECT_EQ(StoredRoomRow("unknown"), "GROUP lee  ");
    EXPECT_EQ(StoredMembers("unknown"), "kim me ");
}

TEST_F(CreateRoom, KeepsTheRoomWhenAnOlderListLacksIt) {
    handler->StartChannelSync();
    SettleDbJobs();
    Ask(&CRoomHandler::createChatRoom, R"({"userId":"kim"})", "createChatRoom");
    Answer("MakeChannel", R"({"channelCode":"d"})");
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":1,"events":[]})");
    EXPECT_EQ(StoredRoomRow("d"), "DM me  ");
}

// The page listens under both names.
TEST_F(CreateRoom, SaysWhyThereIsNoRoom) {
    Ask(&CRoomHandler::createChatRoom, R"({"userId":"kim"})", "createChatRoom");
    Answer("MakeChannel", R"({"errorCode":100003,"errorMessage":"있음"})");
    servers.LoseConnection();
    Ask(&CRoomHandler::createGroupChatRoom, "{}", "createGroupChatRoom");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(
            R"(_createChatRoomReject({"errorCode":100003,"errorMessage":"있음"}))",
            R"(_1Reject({"errorCode":-999,"errorMessage":"메인 소켓 끊어짐 — 재연결 후 다시 시도"}))"));
}
