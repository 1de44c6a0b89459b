// Staying signed in: the page's commands for it, and what the program does by itself.

#include "messenger/common/Instance.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/ChatDB.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/bridge/SignInFixture.h"
#include "tests/messenger/store/KeyringOnly.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class AutoLogin : public SignInFixture {
protected:
    // The program has been started anew since the user asked to stay signed in.
    void SaveLogin() {
        LoadCredentials();
        credentials.SaveCredentialUserId("hana");
        credentials.SaveRefreshToken("R-1");
    }

    void BeginAutoLogin() { Ask(R"({"action":"autoLogin"})"); }
    void AcceptToken(const std::string& newToken) {
        servers.Answer("RefreshToken",
                       R"({"userId":"u1","accessToken":"A","refreshToken":")" + newToken + "\"}");
    }
    void CompleteSignIn() {
        TellSettings();
        GreetServer();
        AcceptHi();
        EXPECT_TRUE(kelClient.IsSignedIn());
    }
    std::string AskedToken() {
        const std::string token = servers.GetWaiting("RefreshToken")["refreshToken"].asString();
        servers.TakeAsked();
        return token;
    }

    // What the sign-in page is told about the saved login.
    QString AskForCredential() { return CallsAfter(R"({"action":"GetCredential"})").value(0); }
};

}  // namespace

TEST_F(AutoLogin, UsesTheSavedLoginAndBringsALostSessionBackWithTheNewestToken) {
    SaveLogin();
    BeginAutoLogin();
    EXPECT_EQ(AskedToken(), "R-1");
    AcceptToken("R-2");
    EXPECT_EQ(GetCurrentUserId(), "u1");
    EXPECT_EQ(GetAccountUserId(), "hana");
    CompleteSignIn();
    EXPECT_EQ(TakeCalls(), QStringList(R"(_autoLoginResolve({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    EXPECT_EQ(credentials.LoadRefreshToken(), "R-2");

    servers.LoseConnection();
    clock.Advance(3s);
    EXPECT_EQ(AskedToken(), "R-2");
    servers.Answer("RefreshToken", R"({"accessToken":"A"})");
    EXPECT_EQ(GetCurrentUserId(), "u1");
    EXPECT_EQ(GetAccountUserId(), "hana");
    CompleteSignIn();

    // A server needn't send a new one.
    servers.LoseConnection();
    clock.Advance(3s);
    EXPECT_EQ(AskedToken(), "R-2");
}

TEST_F(AutoLogin, ShowsTheUserAsOfflineInTheTrayUntilTheLineIsBack) {
    CompleteLogin();
    EXPECT_EQ(window.presence, 1);
    servers.LoseConnection();
    EXPECT_EQ(window.presence, 0);
    clock.Advance(3s);
    AcceptToken("R-2");
    CompleteSignIn();
    EXPECT_EQ(window.presence, 1);
}

// Only a sign-in replaces a damaged store. A disk that goes on breaking mustn't make a loop.
TEST_F(AutoLogin, BeginsAnewForADamagedStoreOnceInTenMinutes) {
    const auto destroyPage = [] {
        CChatDB& store = *DBMgr::GetInstance().Get<CChatDB>();
        store.Exec("CREATE TABLE big AS SELECT zeroblob(1000000)");
        store.Exec("PRAGMA wal_checkpoint(TRUNCATE)");
        QFile file(store.GetLocation().file);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(500'000) && file.write("x"));
        file.close();
        EXPECT_FALSE(store.Query("SELECT * FROM big"));
        SettleDbJobs();
    };
    const auto liveOn = [&](std::chrono::seconds time) {
        for (; time > 0s; time -= 1s) {
            clock.Advance(1s);
            while (servers.IsWaiting("noop")) servers.Answer("noop", "{}");
        }
    };
    BeginLogin();
    AcceptPassword();
    TellSettings();
    destroyPage();
    GreetServer();
    AcceptHi();
    EXPECT_TRUE(TakeCalls().contains(R"(_loginResolve({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    clock.Advance(3s);
    AcceptToken("R-2");
    EXPECT_FALSE(DBMgr::GetInstance().HasDamagedStore());
    CompleteSignIn();
    CompleteSync();

    destroyPage();
    liveOn(9min);
    EXPECT_TRUE(kelClient.IsSignedIn());
    liveOn(1min);
    EXPECT_FALSE(kelClient.IsSignedIn());
}

TEST_F(AutoLogin, AnswersAPageThatWasLoadedAnewWithoutAskingAnybody) {
    CompleteLogin();
    for (const auto& [ids, name] : std::vector<std::pair<QString, QString>>{
             {R"("_loginCallbackId":"new_1","_callbackId":"7")", "_new_1Resolve"},
             {R"("_callbackId":"7")", "_7Resolve"},
             {R"("data":{})", "_autoLoginResolve"}}) {
        EXPECT_EQ(CallsAfter(R"({"action":"autoLogin",)" + ids + "}"),
                  QStringList(name + R"(({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    }
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    // Not while HI waits for its answer: nobody is signed in yet.
    servers.LoseConnection();
    clock.Advance(3s);
    AcceptToken("R-2");
    TellSettings();
    GreetServer();
    EXPECT_EQ(CallsAfter(R"({"action":"autoLogin"})"), QStringList());
}

TEST_F(AutoLogin, GivesAPageThatWasLoadedAnewTheNewestToken) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    servers.Answer("HI", R"({"accessToken":"A-1"})");
    httpClient.SetAccessToken("A-2");
    TakeCalls();
    EXPECT_THAT(CallsAfter(R"({"action":"autoLogin"})").value(0).toStdString(),
                HasSubstr(R"("accessToken":"A-2")"));
}

TEST_F(AutoLogin, AnswersUnderThePagesOwnNameWhereThatIsOne) {
    LoadCredentials();
    for (const auto& [id, name] : std::vector<std::pair<QString, QString>>{
             {R"("a_1")", "_a_1Reject"},
             {R"("a-1")", "_autoLoginReject"},
             {R"("a\n")", "_autoLoginReject"},
             {'"' + QString(64, 'a') + '"', "_" + QString(64, 'a') + "Reject"},
             {'"' + QString(65, 'a') + '"', "_autoLoginReject"},
             {"5", "_autoLoginReject"},
             {R"("")", "_autoLoginReject"}}) {
        EXPECT_EQ(CallsAfter(R"({"action":"autoLogin","_loginCallbackId":)" + id + "}"),
                  QStringList({name + R"(({"errorCode":-1,"errorMessage":"저장된 credential 없음"}))",
                               "_logoutResolve({})"}));
    }
    ExpectNobodySignsInLater();
}

TEST_F(AutoLogin, EndsTheLoginOnlyWhenTheServerRefusesTheToken) {
    struct Case {
        const char* answer;
        int httpStatus;
        bool isLoginDead;
    };
    for (const auto& [answer, httpStatus, isLoginDead] :
         std::vector<Case>{{R"({"errorCode":-2})", 401, true},
                           {R"({"resultCode":-2})", 200, true},
                           {R"({"errorCode":-3})", 401, false},
                           {R"({"errorCode":-2})", 200, false},
                           {R"({"errorCode":-2})", 403, false},
                           {R"({"userId":"u1"})", 200, false},
                           {"<html>", 503, false},
                           {"", 0, false}}) {
        SCOPED_TRACE(std::string(answer) + std::to_string(httpStatus));
        SaveLogin();
        BeginAutoLogin();
        servers.TakeAsked();
        servers.Answer("RefreshToken", answer, httpStatus);
        const QStringList calls = TakeCalls();
        EXPECT_THAT(calls.value(0).toStdString(), StartsWith("_autoLoginReject({"));
        EXPECT_EQ(calls.size(), isLoginDead ? 2 : 1);
        EXPECT_EQ(credentials.HasSavedLogin(), !isLoginDead);
        EXPECT_EQ(GetCurrentUserId(), "");
        ExpectNobodySignsInLater();  // the page asks again
    }
}

TEST_F(AutoLogin, TriesAgainWhicheverStepOfAReconnectFails) {
    CompleteLogin();
    servers.LoseConnection();
    const auto reconnect = [&] {
        clock.Advance(1min);
        EXPECT_NE(AskedToken(), "");
    };
    reconnect();
    servers.Fail("RefreshToken");
    reconnect();
    AcceptToken("R-2");
    servers.Fail("SyncConfig");
    reconnect();
    AcceptToken("R-3");
    TellSettings();
    servers.LoseConnection();
    reconnect();
    AcceptToken("R-4");
    TellSettings();
    GreetServer();
    servers.Answer("HI", R"({"errorCode":401})");
    reconnect();
    AcceptToken("R-5");
    TellSettings();
    GreetServer();
    servers.TakeAsked();
    clock.Advance(30s);
    servers.Answer("HI", "{}");  // too late
    reconnect();
    AcceptToken("R-6");
    CompleteSignIn();
}

TEST_F(AutoLogin, NeverSendsATokenThatIsOutAlready) {
    SaveLogin();
    const auto askDuringRefresh = [&] {
        httpClient.JoinRefresh({});
        BeginAutoLogin();
        EXPECT_THAT(servers.TakeAsked(), ElementsAre(StartsWith("RefreshToken")));
    };
    askDuringRefresh();
    AcceptToken("R-2");
    EXPECT_EQ(AskedToken(), "R-2");
    servers.Fail("RefreshToken");
    TakeCalls();

    askDuringRefresh();
    servers.Fail("RefreshToken");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_EQ(TakeCalls(), QStringList("_autoLoginReject({\"errorCode\":-1,\"errorMessage\":"
                                       "\"로그인 정보를 갱신하지 못했습니다.\"})"));
}

TEST_F(AutoLogin, AnswersAllWhoAskMeanwhile) {
    CompleteLogin();
    servers.LoseConnection();
    Ask(R"({"action":"autoLogin","_loginCallbackId":"first"})");
    clock.Advance(3s);  // the reconnect's turn
    AcceptToken("R-2");
    TellSettings();
    GreetServer();
    Ask(R"({"action":"autoLogin","_loginCallbackId":"second"})");  // the page has heard "kelConnected"
    AcceptHi();
    EXPECT_TRUE(kelClient.IsSignedIn());
    EXPECT_THAT(TakeCalls().join('|').toStdString(),
                AllOf(StartsWith("_firstResolve("), HasSubstr("|_secondResolve(")));
}

TEST_F(AutoLogin, GivesWayToWhoeverTypesAPassword) {
    SaveLogin();
    BeginAutoLogin();
    BeginLogin();
    AcceptToken("R-2");
    EXPECT_EQ(GetCurrentUserId(), "");
    EXPECT_EQ(httpClient.GetAccessToken(), "");
    EXPECT_EQ(credentials.LoadRefreshToken(), "R-2");  // the first one is dead
    AcceptPassword("u2");
    CompleteSignIn();
    EXPECT_THAT(TakeCalls().last().toStdString(), AllOf(StartsWith("_loginResolve"), HasSubstr("u2")));
}

TEST_F(AutoLogin, WaitsForTheKeyringButNotInAnybodysWay) {
    keyring.items[GetInstanceName()].secret = "hana";
    BeginAutoLogin();
    EXPECT_EQ(TakeCalls(), QStringList());
    BeginLogin();
    LoadCredentials();
    AcceptPassword();
    CompleteSignIn();
}

TEST_F(AutoLogin, LeavesALoginAloneThatTheKeyringHasNotShown) {
    LoadCredentials();
    keyring.items[MakeTokenCredentialName()].secret = "R-1";  // its user has sent the question away
    BeginAutoLogin();
    EXPECT_THAT(TakeCalls().value(0).toStdString(), StartsWith("_autoLoginReject("));
    credentials.SaveCredentialUserId("written last");
    EXPECT_TRUE(WaitUntil([&] { return keyring.Holds(GetInstanceName()); }));
    EXPECT_TRUE(keyring.Holds(MakeTokenCredentialName()));
}

TEST_F(AutoLogin, IsRefusedBeforeAnythingIsSentWhileTheStoresHaveNoKey) {
    SaveLogin();
    FakeKeyring locked;
    locked.answers = false;
    const KeyringOnly machine(locked);
    DBMgr::GetInstance().InitPath("somebody");
    BeginAutoLogin();
    EXPECT_THAT(TakeCalls().value(0).toStdString(),
                AllOf(StartsWith(R"(_autoLoginReject({"errorCode":-1,)"), HasSubstr("키링")));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_TRUE(credentials.HasSavedLogin());
}

TEST_F(AutoLogin, IsOfferedForTheLoginThatThePageAskedToKeep) {
    LoadCredentials();
    EXPECT_EQ(AskForCredential(), R"(_GetCredentialResolve({"autoLogin":false,"password":"","userId":""}))");
    CompleteLogin();
    for (const auto& [request, expectedAnswer, expectedToken] :
         std::vector<std::tuple<QString, QString, QString>>{
             {R"("userId":"hana","autoLogin":true)", R"({"errorCode":0})", "R-u1"},
             {R"("data":{"userId":"hana","autoLogin":0})", R"({"errorCode":0})", ""},
             {R"("data":"{\"userId\":\"hana\",\"autoLogin\":1}")", R"({"errorCode":0})", "R-u1"},
             {R"("data":{"autoLogin":true})", R"({"errorCode":-1,"errorMessage":"userId 없음"})", "R-u1"},
             {R"("autoLogin":false)", R"({"errorCode":-1,"errorMessage":"userId 없음"})", "R-u1"}}) {
        EXPECT_EQ(CallsAfter(R"({"action":"SetCredential",)" + request + "}"),
                  QStringList("_SetCredentialResolve(" + expectedAnswer + ")"));
        EXPECT_EQ(credentials.LoadRefreshToken(), expectedToken) << request.toStdString();
        EXPECT_EQ(credentials.HasSavedLogin(), !expectedToken.isEmpty());
    }
    EXPECT_EQ(AskForCredential(),
              R"(_GetCredentialResolve({"autoLogin":true,"password":"","userId":"hana"}))");

    Ask(R"({"action":"logout"})");
    TakeCalls();
    EXPECT_EQ(AskForCredential(),
              R"(_GetCredentialResolve({"autoLogin":false,"password":"","userId":"hana"}))");
}

TEST_F(AutoLogin, IsOfferedWhileASessionThatIsNotKeptHasLostItsLine) {
    CompleteLogin();
    servers.LoseConnection();
    EXPECT_EQ(AskForCredential(),
              R"(_GetCredentialResolve({"autoLogin":true,"password":"","userId":"hana"}))");
    Ask(R"({"action":"logout"})");
    TakeCalls();
    EXPECT_EQ(AskForCredential(), R"(_GetCredentialResolve({"autoLogin":false,"password":"","userId":""}))");
}

TEST_F(AutoLogin, IsNeverOfferedWithATokenOfSomebodyElse) {
    SaveLogin();
    Ask(R"({"action":"SetCredential","userId":"hana","autoLogin":true})");
    EXPECT_TRUE(credentials.HasSavedLogin());
    Ask(R"({"action":"SetCredential","userId":"duri","autoLogin":true})");
    EXPECT_FALSE(credentials.HasSavedLogin());

    credentials.DeleteCredentialUserId();
    credentials.SaveRefreshToken("nobody's");
    TakeCalls();
    EXPECT_THAT(AskForCredential().toStdString(), HasSubstr(R"("autoLogin":false)"));
    EXPECT_FALSE(credentials.HasSavedRefreshToken());
}

TEST_F(AutoLogin, TakesOverTheLoginOfTheProcessThatRestartedForAnUpdate) {
    LoadCredentials();
    const QString argument = SaveRestartResumeLogin(keyring, {"hana", "R-1"});
    credentials.TakeRestartResumeLogin({argument});
    AskForCredential();
    EXPECT_TRUE(WaitUntil([&] { return !page.scripts.isEmpty(); }));
    EXPECT_EQ(TakeCalls().value(0),
              R"(_GetCredentialResolve({"autoLogin":true,"password":"","userId":"hana"}))");
    BeginAutoLogin();
    EXPECT_EQ(AskedToken(), "R-1");
    AcceptToken("R-2");
    CompleteSignIn();
    EXPECT_EQ(GetAccountUserId(), "hana");
    EXPECT_FALSE(credentials.HasSavedLogin());
}

TEST_F(AutoLogin, ForgetsTheLoginOfTheEarlierProcessWhenSomebodySignsIn) {
    const QString argument = SaveRestartResumeLogin(keyring, {"hana", "R-1"});
    credentials.TakeRestartResumeLogin({argument});
    LoadCredentials();
    CompleteLogin();
    Ask(R"({"action":"logout"})");
    TakeCalls();
    EXPECT_EQ(AskForCredential(), R"(_GetCredentialResolve({"autoLogin":false,"password":"","userId":""}))");
}
