#include "messenger/net/KelCommands.h"
#include "tests/messenger/chat/ChatFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class SendChat : public ChatFixture {
protected:
    void Send(const std::string& members) {
        Ask(&CChatHandler::sendChat, R"({"channelCode":"r","contents":"안녕")" + members + "}");
    }
};

TEST_F(SendChat, AsksTheServerForWhatThePageMeans) {
    for (const auto& [members, sent] : std::vector<std::pair<std::string, std::string>>{
             {"", R"("chatType":1,)"},
             {R"(,"chatType":null)", R"("chatType":1,)"},
             {R"(,"chatType":"FILE")", R"("chatType":8,)"},
             {R"(,"chatType":0)", ""},
             {R"(,"additional":{"a":1,"localPath":"/x"})", R"("additional":{"a":1},"chatType":1,)"},
             {R"(,"additional":"{\"a\":1}")", R"("additional":{"a":1},"chatType":1,)"},
             {R"(,"additional":"no JSON")", R"("chatType":1,)"}}) {
        Send(members);
        Json::Value body = servers.GetWaiting("SendChat");
        const Json::Value expected =
            ParseJsonUtf8("{" + sent + R"("channelCode":"r","contents":"안녕","sendUserId":"me"})");
        body.removeMember("deviceType");
        EXPECT_EQ(JsonToUtf8(body), JsonToUtf8(expected)) << members;
        servers.Fail("SendChat");
    }
}

TEST_F(SendChat, RefusesWhatItCannotSend) {
    Ask(&CChatHandler::sendChat, R"({"channelCode":"r","contents":""})");
    Send(R"(,"additional":{"base64":"AA*A"})");
    Send(R"(,"additional":{"base64":null})");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Reject({"errorCode":-1,"errorMessage":"channelCode/contents 누락"}))",
                            R"(_1Reject({"errorCode":-1,"errorMessage":"base64 디코드 실패"}))",
                            R"(_1Reject({"errorCode":-1,"errorMessage":"base64 디코드 실패"}))"));
}

TEST_F(SendChat, UploadsTheFileInItFirst) {
    for (const char* additional :
         {R"({"base64":"","fileName":"a","x":1})", R"("{\"base64\":\"aGk=\",\"fileName\":\"a\",\"x\":1}")"}) {
        Send(R"(,"chatType":8,"additional":)" + std::string(additional));
        EXPECT_FALSE(servers.IsWaiting("SendChat"));
        Answer("UploadMedia", R"({"errorCode":0,"fileId":"9","fileName":"b","base64":"aGk="})");
        EXPECT_EQ(JsonToUtf8(servers.GetWaiting("SendChat")["additional"]),
                  R"({"errorCode":0,"fileId":"9","fileName":"b","x":1})");
        servers.Fail("SendChat");
    }
}

TEST_F(SendChat, SendsNothingWhenItsFileHasNotArrived) {
    struct Case {
        int status;
        std::string reply;
        std::string told;
    };
    for (const Case& upload : std::vector<Case>{
             {200, "{}", R"("errorCode":-1,"errorMessage":"업로드 응답에 파일 식별자 누락")"},
             {200, R"({"errorCode":5,"errorMessage":"full"})", R"("errorCode":5,"errorMessage":"full")"},
             {413, "<html>", R"("errorCode":413)"},
             {0, "", R"("errorCode":-999)"}}) {
        Send(R"(,"additional":{"base64":"aGk="})");
        TakeHeard();
        Answer("UploadMedia", upload.reply, upload.status);
        EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(upload.told)));
        EXPECT_FALSE(servers.IsWaiting("SendChat"));
    }
}

TEST_F(SendChat, StoresWhatTheServerTookAndShowsItEverywhere) {
    MakeRoom("r");
    Send(R"(,"localPath":"/home/me/a.txt")");
    EXPECT_EQ(StoredChats(), "");
    Answer("SendChat", R"({"errorCode":0,"chatCode":"c1","dateTime":100})");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(R"(SendChatEvent {"channelCode":"r","chatCode":"c1","chatType":1,"contents":"안녕",)"
                    R"("sendDate":100,"sendUserId":"me"})",
                    R"(_1Resolve({"chatCode":"c1","dateTime":100,"errorCode":0}))",
                    R"(_readChatResolve({"channelCode":"r"}))"));
    EXPECT_EQ(StoredChats(), "c1=안녕 ");
    EXPECT_EQ(Store().GetChatLocalPath("r", "c1"), "/home/me/a.txt");
    EXPECT_EQ(CachedRoom("r"), "안녕 @100 unread 0");
    EXPECT_EQ(StoredRoom("r"), "안녕 @100 unread 0");
}

// The push of the chat itself may come first, and then what others do with it.
TEST_F(SendChat, ShowsTheChatAsItIsByNowWhenItsAnswerIsLate) {
    MakeRoom("r");
    Send(R"(,"additional":{"vote":{"votes":{}}})");
    Push(KelPush::SendChatEvent, R"({"channelCode":"r","chatCode":"c1","contents":"안녕","sendUserId":"me",
                                     "sendDate":100,"additional":{"vote":{"votes":{}}}})");
    Push(KelPush::VoteEvent, R"({"channelCode":"r","chatCode":"c1","vote":{"votes":{"0":["kim"]}}})");
    TakeHeard();
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_THAT(TakeHeard().front(), HasSubstr(R"("additional":{"vote":{"votes":{"0":["kim"]}}})"));
}

TEST_F(SendChat, ShowsTheTextThatItsPushWithheld) {
    MakeRoom("r");
    Send(R"(,"chatType":32769)");
    Push(KelPush::SendChatEvent, R"({"channelCode":"r","chatCode":"c1","contents":"","redacted":true,
                                     "sendUserId":"me","sendDate":100,"chatType":32769})");
    TakeHeard();
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_THAT(TakeHeard().front(), HasSubstr("안녕"));
}

TEST_F(SendChat, ShowsNothingOfAChatThatIsDeletedBeforeItsAnswer) {
    MakeRoom("r");
    for (const char* chatType : {"1", "32769"}) {
        Send(R"(,"additional":{"link":"비밀"},"chatType":)" + std::string(chatType));
        const std::string codes = R"({"channelCode":"r","chatCode":"c)" + std::string(chatType) + R"(")";
        Push(KelPush::SendChatEvent,
             codes + R"(,"contents":"안녕","sendUserId":"me","sendDate":100,"chatType":)" + chatType +
                 R"(,"additional":{"link":"비밀"}})");
        Push(KelPush::DeleteChatEvent, codes + "}");
        TakeHeard();
        Answer("SendChat", R"({"dateTime":100,"chatCode":"c)" + std::string(chatType) + R"("})");
        const std::string event = TakeHeard().front();
        EXPECT_THAT(event, HasSubstr(R"("state":-1)"));
        EXPECT_THAT(event, testing::Not(testing::AnyOf(HasSubstr("안녕"), HasSubstr("비밀"))));
    }
}

// The sender has read the room by writing into it: the server need not be told, but the badge must go.
TEST_F(SendChat, TakesTheBadgeFromTheRoom) {
    MakeRoom("r");
    Store().SetUnreadCount("r", 3);
    channelCache.Merge("r", ParseJsonUtf8(R"({"unreadCount":3})"));
    Send("");
    servers.TakeAsked();
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_EQ(CachedRoom("r"), "안녕 @100 unread 0");
    EXPECT_EQ(StoredRoom("r"), "안녕 @100 unread 0");
}

TEST_F(SendChat, KeepsNothingOfWhatTheServerRefused) {
    MakeRoom("r");
    Send("");
    Answer("SendChat", R"({"errorCode":7,"errorMessage":"no"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":7,"errorMessage":"no"}))"));

    servers.router.SetDefaultMode(RequestRoad::Kel);
    Send("");
    Answer("SendChat", R"({"resultCode":7,"resultMsg":"no"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":7,"errorMessage":"no"}))"));
    EXPECT_EQ(StoredChats(), "");
}

TEST_F(SendChat, LeavesTheNextUsersStoreAloneWhenItsAnswerIsLate) {
    MakeRoom("r");
    Send("");
    chats.Reset();
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_EQ(StoredChats(), "");
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

TEST_F(SendChat, BringsADirectRoomBackWithWhatWasWrittenSinceTheUserLeft) {
    MakeRoom("r", "DM");
    Store().UpsertMember("r", "me", 50);
    Send("");
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_EQ(TakeHeard().front(), R"(MakeChannelEvent {"channelCode":"r"})");
    EXPECT_EQ(StoredChats(), "c1=안녕 ");
    EXPECT_EQ(StoredRoom("r"), "안녕 @100 unread 0");
    EXPECT_EQ(Store().GetMemberRows("r")->at("me"), (MemberRow{51, 0}));

    // By this machine's word the user leaves later than the server takes the chat.
    Store().UpsertMember("r", "me", 300);
    Send("");
    Answer("SendChat", R"({"chatCode":"c2","dateTime":200})");
    EXPECT_EQ(StoredChats(), "c2=안녕 ");
    EXPECT_EQ(StoredRoom("r"), "안녕 @200 unread 0");
}

TEST_F(SendChat, KeepsTheHistoryOfARoomInWhichTheOwnMemberRowIsMissing) {
    MakeRoom("r", "DM");
    Push(KelPush::SendChatEvent, R"({"channelCode":"r","chatCode":"c0","sendUserId":"kim","sendDate":50})");
    Store().Exec("DELETE FROM channelMembers WHERE userId='me'");
    Send("");
    Answer("SendChat", R"({"chatCode":"c1","dateTime":100})");
    EXPECT_EQ(StoredChats(), "c0= c1=안녕 ");
    Answer("GetChannelInfo", R"({"channelCode":"r","members":[{"userId":"me","registDate":10}]})");
    EXPECT_TRUE(Store().HasMemberRow("r", "me"));
}

TEST_F(SendChat, HasTheStreamCheckedThatItMoved) {
    SetCurrentUserId("me");
    engine.OnHiResponse(ParseJsonUtf8(R"({"v":1,"domains":["uch","room"]})"));
    Store().PutSyncStream({.stream = MakeStreamKey("room", "r"), .gen = "g", .seq = 5, .state = "LIVE"}, 1);
    Send("");
    Answer("SendChat",
           R"({"chatCode":"c1","dateTime":100,"syncSeq":[{"d":"room","s":"r","g":"g","from":6,"to":6}]})");
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    clock.Advance(1500ms);
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("GetCommDiff"));
    SetCurrentUserId({});
}

TEST_F(SendChat, KeepsTheOrderInWhichTheChatsOfARoomWereWritten) {
    const auto write = [this](const std::string& room, const std::string& text) {
        Ask(&CChatHandler::sendChat, R"({"channelCode":")" + room + R"(","contents":")" + text + R"("})");
    };
    const auto takeSent = [this] {
        std::string sent;
        for (const std::string& request : servers.TakeAsked()) {
            const Json::Value body = ParseJsonUtf8(request.substr(request.find(' ')));
            if (request.starts_with("SendChat ")) sent += JsonGetString(body, "contents") + " ";
        }
        return sent;
    };
    for (const char* text : {"1", "2", "3", "4"}) write("r", text);
    write("other", "a");
    EXPECT_EQ(takeSent(), "1 a ");
    Answer("SendChat", R"({"errorCode":0,"chatCode":"c1","dateTime":100})");
    EXPECT_EQ(takeSent(), "2 ");
    servers.Fail("SendChat");  // that of the other room
    servers.Fail("SendChat");
    EXPECT_EQ(takeSent(), "3 ");

    Wait(9s);
    EXPECT_EQ(takeSent(), "");
    Wait(1s);
    EXPECT_EQ(takeSent(), "4 ") << "a server that is silent holds up nobody for long";
    write("r", "5");
    Answer("SendChat", "{}");  // at last, to the third
    EXPECT_EQ(takeSent(), "");
    Answer("SendChat", "{}");
    EXPECT_EQ(takeSent(), "5 ");
}
