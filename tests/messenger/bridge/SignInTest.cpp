// Signing in and out, from the page's request to its answer. The test plays page and servers.

#include <gmock/gmock.h>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/OrgDB.h"
#include "tests/messenger/bridge/SignInFixture.h"
#include "tests/messenger/common/DebugLogOf.h"
#include "tests/messenger/store/KeyringOnly.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

namespace {

const QString kCancelled = R"(_loginReject({"errorCode":-1,"errorMessage":"로그인이 취소되었습니다."}))";

class SignIn : public SignInFixture {};

// Whose user has a room, a chat, a note and a colleague, each with a secret.
class SignOut : public SignInFixture {
protected:
    SignOut() {
        const auto read = [](const char* json) { return ParseJsonUtf8(json); };
        CompleteLogin();
        DBMgr& stores = DBMgr::GetInstance();
        CChatDB& rooms = *stores.Get<CChatDB>();
        rooms.AddMember("r", "u1", 1);
        rooms.UpsertChannelJson(read(R"([{"channelCode":"r","channelName":"secret room"}])"));
        rooms.UpsertChatsJson(read(R"([{"channelCode":"r","chatCode":"c","sendUserId":"u2","sendDate":5,)"
                                   R"("contents":"secret chat","chatType":1}])"),
                              "u1");
        stores.Get<CMessageDB>()->UpsertMessageJson(
            read(R"({"messageCode":"m","sendUserId":"u2","contents":"secret note"})"), MessageRole::Receive);
        stores.Get<OrgDB>()->UpsertUsers(
            read(R"([{"userId":"u2","userInfo":{"userName":"secret person"}}])"));
        Ask(R"({"action":"logout"})");
    }

    // A page's request, with the codes of them all.
    void AskAbout(const QString& action) {
        Ask(QString(R"({"action":"%1","channelCode":"r","chatCode":"c","messageCode":"m","userId":"u2",)"
                    R"("userIds":["u2"],"cursor":{"chatCode":"d","sendDate":9},"requestId":"q",)"
                    R"("keyword":"secret","query":"secret"})")
                .arg(action)
                .toUtf8());
        SettleDbJobs();
    }
    // What the page hears then. No other window hears more.
    std::string HearAfter(const QString& action) {
        AskAbout(action);
        return (std::exchange(page.scripts, {}) + std::exchange(page.posts, {})).join('\n').toStdString();
    }

    void SignInAndSeeSecrets() {
        servers.AnswerAllLate();  // what the session before still waited for
        CompleteLogin();
        for (const char* command : {"SyncChannel", "SyncChat"}) {
            servers.Answer(command, R"({"lastEventId":70})");
            SettleDbJobs();
        }
        for (const auto& [action, secret] :
             std::vector<std::pair<QString, const char*>>{{"getChannelList", "secret room"},
                                                          {"getChatList", "secret chat"},
                                                          {"getMessageDetail", "secret note"},
                                                          {"openUserDetail", "secret person"}}) {
            EXPECT_THAT(HearAfter(action), HasSubstr(secret));
        }
    }

    // All ways in which a session ends for good.
    void ForEachEnd(const std::function<void()>& check) {
        SignInAndSeeSecrets();
        Ask(R"({"action":"logout"})");
        TakeCalls();
        check();

        SignInAndSeeSecrets();
        BeginLogin();
        AcceptPassword();
        servers.Fail("SyncConfig");
        TakeCalls();
        check();

        // A session that had to make room is over, too.
        SignInAndSeeSecrets();
        servers.LoseConnection();
        BeginLogin();
        servers.Answer("Login", R"({"errorCode":1001})", 401);
        TakeCalls();
        check();
    }
};

}  // namespace

TEST_F(SignIn, GoesOverRestAndKelAndAnswersThePage) {
    PendingPortalTicket() = "ticket";
    Ask(R"({"action":"login","_callbackId":"7","userId":"hana","password":"secret","port":0})");
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(AllOf(StartsWith("Login "), HasSubstr(R"("deviceType":"pc")"),
                                  HasSubstr(R"("loginId":"hana","password":"secret"})"))));
    EXPECT_EQ(PendingPortalTicket(), "");

    AcceptPassword();
    EXPECT_EQ(GetCurrentUserId(), "u1");
    EXPECT_EQ(GetAccountUserId(), "hana");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre("GetClientConfig null", R"(SyncConfig {"lastSyncTime":0})"));

    TellSettings();
    EXPECT_EQ(servers.transport.params.host, "kel.example");
    EXPECT_EQ(servers.transport.params.port, 7443);
    GreetServer();
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(HasSubstr(R"("accessToken":"A-u1")")));
    EXPECT_EQ(TakeCalls(), QStringList());

    AcceptHi();
    EXPECT_EQ(TakeCalls(), QStringList(R"(_loginResolve({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    EXPECT_EQ(window.asked, QStringList("main layout"));

    // From now on only what changes is asked for, and the known address serves.
    CompleteLogin();
    BeginLogin();
    AcceptPassword();
    EXPECT_EQ(servers.GetWaiting("SyncConfig")["lastSyncTime"], 7);
    servers.Answer("SyncConfig", R"({"configs":[]})");
    EXPECT_EQ(servers.transport.params.port, 7443);
}

TEST_F(SignIn, TellsThePageHowItFailed) {
    const auto toConfig = [&] { AcceptPassword(); };
    const auto toHi = [&] {
        AcceptPassword();
        TellSettings();
        GreetServer();
    };
    struct Case {
        const char* step;
        std::function<void()> reach;
        const char* answer;
        int httpStatus;
        QString call;
    };
    for (const auto& [step, reach, answer, httpStatus, call] : std::vector<Case>{
             {"Login", [] {}, R"({"errorCode":1001,"errorMessage":"틀림"})", 401,
              R"(_loginReject({"errorCode":1001,"errorMessage":"틀림"}))"},
             {"Login", [] {}, "[]", 502, R"(_loginReject({"errorCode":502}))"},
             {"Login", [] {}, "", 0, R"(_loginReject({"errorCode":-999}))"},
             {"Login", [] {}, "<html>", 200, R"(_loginReject({"errorCode":-999}))"},
             {"Login", [] {}, R"({"userId":"u1"})", 200, R"(_loginReject({"errorCode":-999,"userId":"u1"}))"},
             {"Login", [] {}, R"({"candidates":[1],"errorCode":100020,"loginStatus":"SELECT_REQUIRED"})", 409,
              R"(_loginResolve({"candidates":[1],"errorCode":100020,"loginStatus":"SELECT_REQUIRED"}))"},
             {"SyncConfig", toConfig, R"({"resultCode":-5})", 200,
              R"(_loginReject({"errorCode":-5,"errorMessage":"SyncConfig failed"}))"},
             {"SyncConfig", toConfig, "", 200,
              R"(_loginReject({"errorCode":-999,"errorMessage":"서버 응답 본문이 비어 있음"}))"},
             {"HI", toHi, "<html>", 200, R"(_loginReject({"errorCode":-1,"errorMessage":"HI failed"}))"},
             {"HI", toHi, R"({"errorCode":401})", 200,
              R"(_loginReject({"errorCode":-1,"errorMessage":"HI failed"}))"}}) {
        BeginLogin();
        reach();
        servers.Answer(step, answer, httpStatus);
        EXPECT_EQ(TakeCalls(), QStringList(call));
        servers.TakeAsked();
        ExpectNobodySignsInLater();
    }
}

TEST_F(SignIn, HasFailedWhenTheLineIsLostBeforeHiIsAnswered) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    servers.TakeAsked();
    servers.LoseConnection();
    EXPECT_EQ(TakeCalls(), QStringList(R"(_loginReject({"errorCode":-1,"errorMessage":"HI failed"}))"));
    EXPECT_EQ(page.posts.filter("kel"),
              QStringList({R"({"event":"kelConnected"})", R"({"event":"kelDisconnected"})"}));
    ExpectNobodySignsInLater();
}

TEST_F(SignIn, IsRefusedBeforeAnythingIsSentWhileTheStoresHaveNoKey) {
    FakeKeyring locked;
    locked.answers = false;
    const KeyringOnly machine(locked);
    DBMgr::GetInstance().InitPath("somebody");
    BeginLogin();
    EXPECT_THAT(TakeCalls().value(0).toStdString(),
                AllOf(StartsWith(R"(_loginReject({"errorCode":-1,)"), HasSubstr("키링")));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    locked.answers = true;
    clock.Advance(10s);
    EXPECT_TRUE(DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://rest.example"));
    BeginLogin();
    EXPECT_TRUE(servers.IsWaiting("Login"));
}

TEST_F(SignIn, IsRefusedWhenAStoreOfTheAccountDoesNotOpen) {
    const StoreFactory factory = SetStoreFactory(
        StoreKind::Org, [](const StoreLocation&) -> std::unique_ptr<Database> { return nullptr; });
    BeginLogin();
    AcceptPassword();
    TellSettings();
    EXPECT_THAT(TakeCalls().value(0).toStdString(),
                AllOf(StartsWith(R"(_loginReject({"errorCode":-1,)"), HasSubstr("org.db")));
    servers.TakeAsked();
    ExpectNobodySignsInLater();

    SetStoreFactory(StoreKind::Org, factory);
    CompleteLogin();
}

TEST_F(SignIn, IsOverWhenTheUserSignsOutMeanwhile) {
    const std::vector<std::function<void()>> steps = {[&] { BeginLogin(); }, [&] { AcceptPassword(); },
                                                      [&] { TellSettings(); }, [&] { GreetServer(); }};
    for (size_t reached = 1; reached <= steps.size(); ++reached) {
        SCOPED_TRACE(reached);
        for (size_t step = 0; step < reached; ++step) steps[step]();
        Ask(R"({"action":"logout","_callbackId":"out"})");
        EXPECT_EQ(TakeCalls(), QStringList({kCancelled, "_outResolve({})"}));

        servers.AnswerAllLate();
        if (servers.transport.attempt) servers.Connect();
        servers.TakeAsked();
        ExpectNobodySignsInLater();
    }
}

TEST_F(SignIn, IsOverWhenTheProgramEndsMeanwhile) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    Bridge().Shutdown();
    servers.TakeAsked();
    GreetServer();
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(SignIn, TakesThePlaceOfALiveSessionForGood) {
    CompleteLogin();
    credentials.SaveCredentialUserId("u1");
    credentials.SaveRefreshToken("R-u1");
    BeginLogin();
    EXPECT_EQ(page.posts.filter("kel"), QStringList(R"({"event":"kelDisconnected"})"));
    servers.Answer("Login", R"({"errorCode":1001})", 401);
    EXPECT_EQ(TakeCalls(), QStringList(R"(_loginReject({"errorCode":1001}))"));
    servers.TakeAsked();
    ExpectNobodySignsInLater();
}

TEST_F(SignIn, AnswersTheLastOfTwoRequestsAlone) {
    BeginLogin();
    BeginLogin();
    AcceptPassword();  // for the first one
    EXPECT_FALSE(servers.IsWaiting("SyncConfig"));
    AcceptPassword();
    BeginLogin();
    TellSettings();
    EXPECT_FALSE(kelClient.IsLoggingIn());
    EXPECT_EQ(TakeCalls(), QStringList());
}

TEST_F(SignIn, OfAnotherUserFindsNothingOfTheFirst) {
    for (const bool isConnected : {true, false}) {
        SCOPED_TRACE(isConnected);
        CompleteLogin("u1");
        credentials.SaveRefreshToken("R-u1");
        if (!isConnected) servers.LoseConnection();

        BeginLogin();
        AcceptPassword("u2");
        EXPECT_FALSE(credentials.HasSavedRefreshToken());
        EXPECT_EQ(TakeCalls(), QStringList("_logoutResolve({})"));
        EXPECT_EQ(GetCurrentUserId(), "u2");
        EXPECT_EQ(httpClient.GetAccessToken(), "A-u2");

        TellSettings();
        GreetServer();
        AcceptHi();
        EXPECT_THAT(TakeCalls().join("|").toStdString(),
                    AllOf(StartsWith("_loginResolve("), HasSubstr(R"("userId":"u2")")));
    }
}

TEST_F(SignIn, ClosesASessionThatNobodyWantsAnyMore) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    Bridge().ResetSessionState();
    EXPECT_EQ(TakeCalls(), QStringList(kCancelled));
    AcceptHi();
    EXPECT_FALSE(kelClient.IsConnected());
}

TEST_F(SignIn, EndsWhenTheAccountSignsInElsewhere) {
    CompleteLogin();
    credentials.SaveRefreshToken("R-u1");
    servers.Push(0x0A10, R"({"newDeviceType":"pc"})");
    EXPECT_EQ(TakeCalls(), QStringList("_logoutResolve({})"));
    EXPECT_EQ(page.posts.filter("event\":"),
              QStringList({R"({"event":"kelDisconnected"})",
                           R"({"command":"DualConnectionKickEvent","data":{"newDeviceType":"pc"},)"
                           R"("event":"kelPush"})"}));
    EXPECT_EQ(window.asked, QStringList("login layout"));
    EXPECT_FALSE(credentials.HasSavedRefreshToken());
    ExpectNobodySignsInLater();
}

TEST_F(SignIn, PutsTheServersSettingsIntoForce) {
    BeginLogin();
    AcceptPassword();
    servers.Answer("SyncConfig",
                   R"({"configs":[{"key":"SEARCH_USER_KEYS","value":"nickName"},)"
                   R"({"key":"quorvel.rest.endpoints.chat.SendChat","value":"/api/v2/send"}]})");
    EXPECT_EQ(session.GetRouter().GetEndpointPath(KelCommand::SendChat), "/api/v2/send");
    userDirectory.UpsertUser("u5", ParseJsonUtf8(R"({"userName":"kim","nickName":"lee"})"));
    EXPECT_EQ(userDirectory.FindByKeyword("lee").size(), 1);
    EXPECT_EQ(userDirectory.FindByKeyword("kim").size(), 0);

    Ask(R"({"action":"logout"})");
    EXPECT_EQ(session.GetRouter().GetEndpointPath(KelCommand::SendChat), "/api/comm/sendchat");
    EXPECT_TRUE(userDirectory.IsEmpty());
}

// Its end goes out with reports of crashes.
TEST_F(SignIn, LeavesTheServersSettingsAndWhatIsAskedForOutOfTheLog) {
    const std::string log = DebugLogOf(clock, [this] {
        BeginLogin();
        AcceptPassword();
        servers.Answer("SyncConfig", R"({"configs":[{"key":"MAIL_PASSWORD","value":"hidden"}]})");
        Ask(R"({"action":"httpRequest","method":"GET","url":"/api/x?name=hidden","deadlineMs":5000,)"
            R"("headers":{"Authorization":"hidden"}})");
        servers.Answer("/api/x?name=hidden", "", 401);
        clock.Advance(10s);
    });
    for (const char* shown : {"MAIL_PASSWORD", "GET /api/x", "401 수신(/api/x", "기한 초과"}) {
        EXPECT_THAT(log, HasSubstr(shown));
    }
    EXPECT_THAT(log, Not(HasSubstr("hidden")));
}

TEST_F(SignIn, MovesTheFrontEndAfterTheAnswer) {
    window.isIndexUrlChanged = true;
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    EXPECT_EQ(TakeCalls().size(), 1);
    EXPECT_EQ(window.asked, QStringList({"main layout", "navigate"}));
}

TEST_F(SignIn, KnowsWhichFeaturesTheServerHasSwitchedOff) {
    const auto signIn = [&](const std::string& loginReply) {
        BeginLogin();
        servers.Answer("Login", R"({"accessToken":"A",)" + loginReply.substr(1));
        TellSettings();
        GreetServer();
        AcceptHi();
        const QString answer = TakeCalls().last();
        return answer.contains("disabledFeatures")
                   ? answer.section("disabledFeatures\":", 1).section(']', 0, 0) + "]"
                   : "none";
    };
    for (const auto& [reply, expected] : std::vector<std::pair<std::string, QString>>{
             {R"({"userId":"u1","disabledFeatures":["call",5]})", R"(["call",5])"},
             {R"({"userId":"u1"})", R"(["call",5])"},
             {R"({"userId":"u1","disabledFeatures":"call"})", R"(["call",5])"},
             {R"({"userId":"u1","disabledFeatures":[]})", "[]"},
             {R"({"userId":"u2"})", "none"}}) {
        EXPECT_EQ(signIn(reply), expected) << reply;
    }
    signIn(R"({"userId":"u1","disabledFeatures":["call"]})");
    EXPECT_TRUE(Bridge().IsFeatureDisabled("call"));
    EXPECT_FALSE(Bridge().IsFeatureDisabled("Call"));
}

TEST_F(SignIn, EndsForGoodWhenTheUserSignsOutDuringAReconnect) {
    const std::vector<std::function<void()>> steps = {
        [&] { servers.LoseConnection(); }, [&] { clock.Advance(3s); },
        [&] { servers.Answer("RefreshToken", R"({"accessToken":"A2","refreshToken":"R2"})"); },
        [&] { TellSettings(); }, [&] { GreetServer(); }};
    for (size_t reached = 1; reached <= steps.size(); ++reached) {
        SCOPED_TRACE(reached);
        CompleteLogin();
        for (size_t step = 0; step < reached; ++step) steps[step]();
        Ask(R"({"action":"logout"})");
        EXPECT_EQ(TakeCalls().last(), "_logoutResolve({})");

        servers.AnswerAllLate();
        servers.Connect();
        servers.TakeAsked();
        ExpectNobodySignsInLater();
    }
}

TEST_F(SignIn, OutlastsAShutdownThatIsCalledOffUnlessNobodyWasSignedIn) {
    for (const bool isConnected : {true, false}) {
        SCOPED_TRACE(isConnected);
        CompleteLogin();
        if (!isConnected) servers.LoseConnection();
        session.OnEndOfDesktop(ServerSession::EndOfDesktop::Shutdown);
        ExpectNobodySignsInLater();
        Bridge().OnShutdownCalledOff();
        clock.Advance(3s);
        EXPECT_TRUE(servers.IsWaiting("RefreshToken"));
    }
    Ask(R"({"action":"logout"})");
    TakeCalls();
    servers.TakeAsked();
    session.OnEndOfDesktop(ServerSession::EndOfDesktop::Shutdown);
    Bridge().OnShutdownCalledOff();
    ExpectNobodySignsInLater();
}

TEST_F(SignOut, LetsNobodyReadWhatIsStored) {
    ForEachEnd([this] {
        for (const QString& action : Bridge().GetActions()) {
            if (QStringList{"login", "autoLogin", "ssoLogin"}.contains(action)) continue;
            EXPECT_THAT(HearAfter(action), Not(HasSubstr("secret"))) << action.toStdString();
        }
    });
}

TEST_F(SignOut, LetsNobodyChangeAnything) {
    ForEachEnd([this] {
        for (const char* action :
             {"createChatRoom", "addBuddy", "deleteBuddyGroup", "renameBuddyGroup", "setChannelPin",
              "deleteChatLocal", "pinMessage", "unpinMessage", "setUserConfig", "changeStatus",
              "updateProfile", "exportChat", "apiPost", "fullSync", "openWindow", "dragOutChat"}) {
            AskAbout(action);
            const QStringList calls = TakeCalls();
            ASSERT_EQ(calls.size(), 1) << action;
            EXPECT_TRUE(calls[0].startsWith(QString("_%1Reject(").arg(action))) << calls[0].toStdString();
        }
    });
}

TEST_F(SignIn, LetsOnlyThePageThatTypedThePasswordChooseAmongAccounts) {
    BeginLogin();
    Ask(R"({"action":"autoLogin"})");
    servers.Answer("Login", R"({"loginStatus":"SELECT_REQUIRED"})");
    EXPECT_EQ(
        TakeCalls(),
        QStringList({R"(_loginResolve({"loginStatus":"SELECT_REQUIRED"}))",
                     R"(_autoLoginReject({"errorCode":-1,"errorMessage":"로그인이 취소되었습니다."}))"}));
}
