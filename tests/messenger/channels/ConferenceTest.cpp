#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::_;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

class Conference : public ChannelFixture {
protected:
    ~Conference() override { ResetServerClock(); }

    using Command = void (CRoomHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& action, const std::string& request) {
        ((*roomHandler).*command)({.callbackId = "1", .action = QString::fromStdString(action)},
                                  ParseJsonUtf8(request));
    }
    void Join() {
        Ask(&CRoomHandler::joinConference, "joinConference", R"({"channelCode":"c","password":"p"})");
    }
    std::string GetStoredConference() {
        return SelectValues(GetChatDB(), "channelCode || ' ' || channelType || ' ' || masterChannelName",
                            "channels") +
               "| " + SelectValues(GetChatDB(), "userId", "channelMembers WHERE unregistDate=0");
    }
};

TEST_F(Conference, IsMadeForAWeekUnlessThePageSaysOtherwise) {
    SetServerClock(1000);
    for (const auto& [request, additional] : std::vector<std::pair<std::string, std::string>>{
             {R"({"password":""})", R"({"expireDate":604801000,"hostUserId":"me"})"},
             {R"({"password":"p","expireDays":60})",
              R"({"expireDate":5184001000,"hostUserId":"me","password":"p"})"},
             {R"({"expireDays":0})", R"({"hostUserId":"me"})"},
             {R"({"password":"p","additional":{"own":1}})", R"({"own":1})"}}) {
        Ask(&CRoomHandler::createConference, "createConference", request);
        EXPECT_THAT(servers.TakeAsked(),
                    ElementsAre(R"(MakeChannel {"additional":)" + additional +
                                R"(,"channelName":"","channelType":"CONFERENCE","deviceType":"PC",)"
                                R"("sendUserId":"me","users":["me"]})"));
    }
}

TEST_F(Conference, IsThereAlsoAfterARestartForWhoeverIsInIt) {
    // The second time, the server says that the user is in it already.
    for (const char* errorCode : {"0", "100003"}) {
        Join();
        EXPECT_THAT(servers.TakeAsked(),
                    ElementsAre(R"(JoinConference {"channelCode":"c","password":"p","userId":"me"})"));
        Answer("JoinConference", R"({"channelName":"설명회","errorCode":)" + std::string(errorCode) + "}");
        EXPECT_THAT(TakeHeard(), IsEmpty());
        Answer("GetChannelInfo", R"({"channel":{"channelCode":"c","channelMemberList":[{"userId":"kim"}]}})");
        EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("MakeChannelEvent {"),
                                             StartsWith(R"(_joinConferenceResolve({"channelCode":"c",)")));
        EXPECT_EQ((*cache.Find("c"))["channelType"], "CONFERENCE");
        EXPECT_TRUE(HasMember((*cache.Find("c"))["members"], "me"));
        EXPECT_EQ(GetStoredConference(), "c CONFERENCE 설명회 | kim me ");

        servers.TakeAsked();
        GetChatDB().DeleteChannelCascade("c");
        cache.Erase("c");
    }
}

TEST_F(Conference, ShowsNobodyWhatIsPinnedThereOfADeletedChat) {
    GetChatDB().DeleteChatHere("c", "1");
    Join();
    Answer("JoinConference", R"({"errorCode":100003})");
    Answer("GetChannelInfo", R"({"channelCode":"c","additional":{
        "pinnedMessages":[{"chatCode":"1","contents":"secret"},{"chatCode":"2","contents":"agenda"}]}})");
    EXPECT_THAT(TakeHeard(), ElementsAre(AllOf(HasSubstr("agenda"), Not(HasSubstr("secret"))), _));
}

TEST_F(Conference, StaysWhenAnOlderListLacksIt) {
    handler->StartChannelSync();
    SettleDbJobs();
    Join();
    Answer("JoinConference", "{}");
    Answer("GetChannelInfo", R"({"channelCode":"c"})");
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":1,"events":[]})");
    EXPECT_EQ(GetStoredRooms(), "c ");
}

TEST_F(Conference, ComesWithTheRoomListWhenTheServerDoesNotDescribeIt) {
    handler->StartChannelSync();
    SettleDbJobs();
    Answer("SyncChannel", R"({"lastEventId":1})");
    Answer("SyncChat", "{}");
    TakeHeard();
    Join();
    Answer("JoinConference", "{}");
    servers.Fail("GetChannelInfo");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_joinConferenceResolve({"channelCode":"c"}))"));
    EXPECT_EQ(GetStoredRooms(), "");
    Wait(std::chrono::seconds(5));
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));
}

TEST_F(Conference, SaysWhyTheServerRefuses) {
    Join();
    Answer("JoinConference", R"({"errorCode":5,"errorMessage":"비밀번호"})");
    EXPECT_FALSE(servers.IsWaiting("GetChannelInfo"));
    Ask(&CRoomHandler::listConference, "listConference", "{}");
    Answer("ListConference", R"({"errorCode":6})");
    Ask(&CRoomHandler::inviteConference, "inviteConference", "{}");
    Answer("InviteConference", R"({"resultCode":7})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":5,"errorMessage":"비밀번호"}))",
                                         R"(_1Reject({"errorCode":6}))", R"(_1Reject({"errorCode":7}))"));
}

TEST_F(Conference, IsListedAndInvitedToByTheServerAlone) {
    Ask(&CRoomHandler::listConference, "listConference", "{}");
    Ask(&CRoomHandler::inviteConference, "inviteConference", R"({"channelCode":"c","userIds":["kim"]})");
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(ListConference {"userId":"me"})",
                            R"(InviteConference {"channelCode":"c","sendUserId":"me","userIds":["kim"]})"));
    Answer("ListConference", R"({"list":[1]})");
    Answer("InviteConference", R"({"more":1})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"list":[1]}))", R"(_1Resolve({"more":1}))"));
}
