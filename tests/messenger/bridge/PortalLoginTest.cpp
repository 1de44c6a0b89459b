// Signing in without a password: by the company portal's ticket, or by the token of a QR sign-in.

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>

#include "messenger/common/ProcessState.h"
#include "messenger/login/PortalLaunch.h"
#include "tests/messenger/bridge/SignInFixture.h"
#include "tests/messenger/store/KeyringOnly.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class PortalLogin : public SignInFixture {
protected:
    ~PortalLogin() override { PendingPortalTicket().clear(); }

    void OpenPortalLink(const QString& ticket = "T-1") {
        PendingPortalTicket() = ticket;
        CheckTicket();
        LoadCredentials();
    }
    void CheckTicket() { Ask(R"({"action":"checkPortalTicket"})"); }
    void AcceptTicket(const std::string& userId, const std::string& more = "") {
        servers.Answer("LoginSso", R"({"userId":")" + userId + R"(","accessToken":"A-)" + userId +
                                       R"(","refreshToken":"R-)" + userId + "\"" + more + "}");
    }
    // As the next start of the program does it, with this keyring's logins.
    void StartWith(CredentialStore& logins) {
        Ask(R"({"action":"logout"})");
        bridge = std::make_unique<CWebView2Bridge>(session, logins, popups, toast, extensions);
        bridge->Attach(page, window);
        TakeCalls();
    }
    void CompleteSignIn() {
        TellSettings();
        GreetServer();
        AcceptHi();
        ASSERT_TRUE(kelClient.IsSignedIn());
    }
    // Whether another account may take the place of the user's.
    static QMessageBox* FindQuestion() {
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            if (auto* question = qobject_cast<QMessageBox*>(widget)) return question;
        }
        return nullptr;
    }
    static void AnswerQuestion(const QString& answer) {
        QMessageBox* question = FindQuestion();
        ASSERT_TRUE(question);
        for (QAbstractButton* button : question->buttons()) {
            if (button->text() == answer) button->click();
        }
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_FALSE(FindQuestion());
    }
    std::string JoinedCalls() { return TakeCalls().join('|').toStdString(); }
};

class QrLogin : public PortalLogin {
protected:
    void HandInToken(const QString& more = "") {
        page.SendMessage(R"({"action":"ssoLogin","userId":"u1","refreshToken":"Q-1")" + more + "}");
    }
    void AcceptToken(const std::string& userId = "u1") {
        servers.Answer("RefreshToken", R"({"errorCode":0,"accessToken":"A-Q","userId":")" + userId + "\"}");
    }
};

}  // namespace

TEST_F(PortalLogin, NeedsNoPasswordAndTellsThePageOnceWhereToGo) {
    OpenPortalLink();
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(AllOf(StartsWith("LoginSso "), HasSubstr("\"pc\""),
                                                       HasSubstr(R"("ticket":"T-1"})"))));
    CheckTicket();  // the page was loaded anew: the one answer serves both
    AcceptTicket("u1", R"(,"loginId":"hana","target":"notes")");
    EXPECT_EQ(GetAccountUserId(), "hana");
    CheckTicket();
    EXPECT_EQ(TakeCalls(), QStringList());
    CompleteSignIn();
    EXPECT_EQ(TakeCalls(), QStringList("_checkPortalTicketResolve("
                                       R"({"errorCode":0,"nick":"하나","target":"notes","userId":"u1"}))"));
    CheckTicket();
    EXPECT_EQ(TakeCalls(), QStringList("_checkPortalTicketResolve("
                                       R"({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    EXPECT_FALSE(credentials.HasSavedLogin());

    servers.LoseConnection();
    clock.Advance(3s);
    EXPECT_EQ(servers.GetWaiting("RefreshToken")["refreshToken"], "R-u1");
}

TEST_F(PortalLogin, IsNotTriedWithoutATicket) {
    CheckTicket();
    EXPECT_EQ(TakeCalls(), QStringList(R"(_checkPortalTicketResolve({"hasTicket":false}))"));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(PortalLogin, LeavesTheSessionOfTheSameAccountAlone) {
    CompleteLogin();
    OpenPortalLink();
    AcceptTicket("u1", R"(,"target":"notes","accessToken":"A-2")");
    EXPECT_EQ(TakeCalls(),
              QStringList(R"(_checkPortalTicketResolve({"alreadyLoggedIn":true,"target":"notes"}))"));
    EXPECT_EQ(httpClient.GetAccessToken(), "A-u1");
    EXPECT_FALSE(servers.IsWaiting("SyncConfig"));
}

TEST_F(PortalLogin, OfTheSameAccountEndsNoSessionThatHasOnlyLostItsLine) {
    const std::vector<std::function<void()>> failures = {[&] { servers.Fail("SyncConfig"); },
                                                         [&] {
                                                             TellSettings();
                                                             servers.LoseConnection();
                                                         },
                                                         [&] {
                                                             TellSettings();
                                                             GreetServer();
                                                             servers.Answer("HI", R"({"errorCode":5})");
                                                         }};
    for (const std::chrono::seconds downFor : {0s, 3s}) {  // the reconnect is planned, or under way
        for (size_t failure = 0; failure < failures.size(); ++failure) {
            SCOPED_TRACE(std::to_string(downFor.count()) + " " + std::to_string(failure));
            CompleteLogin();
            servers.LoseConnection();
            clock.Advance(downFor);
            OpenPortalLink();
            AcceptTicket("u1", R"(,"refreshToken":"R-new")");
            failures[failure]();
            EXPECT_THAT(JoinedCalls(), HasSubstr("_checkPortalTicketReject("));
            EXPECT_EQ(GetCurrentUserId(), "u1");

            servers.AnswerAllLate();
            clock.Advance(1min);
            EXPECT_EQ(servers.GetWaiting("RefreshToken")["refreshToken"], "R-new");
            servers.Answer("RefreshToken", R"({"accessToken":"A2"})");
            CompleteSignIn();
        }
    }
}

TEST_F(PortalLogin, OfAnotherAccountFindsNothingOfTheFirst) {
    for (const bool isConnected : {true, false}) {
        SCOPED_TRACE(isConnected);
        CompleteLogin("u1");
        credentials.SaveRefreshToken("R-u1");
        if (!isConnected) servers.LoseConnection();
        OpenPortalLink();
        AcceptTicket("u2");
        AnswerQuestion("예");
        EXPECT_EQ(TakeCalls(), QStringList("_logoutResolve({})"));
        EXPECT_FALSE(credentials.HasSavedRefreshToken());
        CompleteSignIn();
        clock.Advance(1min);  // a reconnect of the first would have begun by then
        EXPECT_FALSE(servers.IsWaiting("RefreshToken"));
        EXPECT_EQ(GetCurrentUserId(), "u2");
        EXPECT_THAT(JoinedCalls(),
                    HasSubstr(R"(_checkPortalTicketResolve({"errorCode":0,"nick":"하나","userId":"u2"}))"));
    }
}

// Any page of the web can open such a link, with a ticket for somebody else's account.
TEST_F(PortalLogin, OfAnotherAccountEndsNoSessionUnasked) {
    for (const bool isConnected : {true, false}) {
        SCOPED_TRACE(isConnected);
        CompleteLogin();
        if (!isConnected) servers.LoseConnection();
        OpenPortalLink();
        AcceptTicket("u2", R"(,"loginId":"<b>duri</b>","target":"notes")");
        EXPECT_EQ(TakeCalls(), QStringList());
        EXPECT_EQ(FindQuestion()->textFormat(), Qt::PlainText);
        EXPECT_EQ(FindQuestion()->defaultButton()->text(), "아니오");
        EXPECT_EQ(kelClient.IsSignedIn(), isConnected);
        FindQuestion()->reject();  // what Escape does
        EXPECT_EQ(TakeCalls(), QStringList(R"(_checkPortalTicketResolve({"alreadyLoggedIn":true}))"));
        EXPECT_EQ(GetCurrentUserId(), "u1");
        if (isConnected) continue;
        clock.Advance(3s);
        EXPECT_EQ(servers.GetWaiting("RefreshToken")["refreshToken"], "R-u1");
    }
}

TEST_F(PortalLogin, ThatStartsTheProgramAsksWhoeverStaysSignedIn) {
    const auto startBy = [this](const std::string& userId) {
        credentials.SaveCredentialUserId("hana");
        credentials.SaveRefreshToken("R-1");
        OpenPortalLink();
        AcceptTicket(userId);
    };
    const auto signOut = [this] {
        Ask(R"({"action":"logout"})");
        TakeCalls();
    };
    startBy("u1");  // an earlier version has kept the login: nobody knows whose it is
    AnswerQuestion("아니오");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_checkPortalTicketResolve({"hasTicket":false}))"));
    EXPECT_TRUE(credentials.HasSavedLogin());

    CompleteLogin("u1");
    signOut();
    startBy("u1");
    EXPECT_FALSE(FindQuestion());
    CompleteSignIn();
    EXPECT_TRUE(credentials.HasSavedLogin());

    signOut();
    startBy("u2");
    AnswerQuestion("예");
    EXPECT_FALSE(credentials.HasSavedLogin());
    CompleteSignIn();
    EXPECT_EQ(GetCurrentUserId(), "u2");
}

TEST_F(PortalLogin, WaitsForTheKeyringOnlyWhenItIsForAnotherAccountThanTheLast) {
    CompleteLogin("u1");
    LockedKeyring keyring;
    CredentialStore logins(keyring);
    StartWith(logins);
    for (const char* userId : {"u2", "u1"}) {
        OpenPortalLink();
        AcceptTicket(userId);
        EXPECT_FALSE(FindQuestion());
        EXPECT_EQ(servers.IsWaiting("SyncConfig"), userId == std::string("u1"));
    }
    CompleteSignIn();
    keyring.unlocked.count_down();
    EXPECT_TRUE(WaitUntil([&] { return !logins.IsTurnedAway(); }));
    EXPECT_FALSE(FindQuestion()) << "the first link counts no more";
    bridge.reset();
}

// It may hold the login of whoever was here last.
TEST_F(PortalLogin, AsksAlsoWhenTheUserHasTurnedTheKeyringAway) {
    FakeKeyring keyring;
    keyring.answers = false;
    CredentialStore logins(keyring);
    EXPECT_TRUE(WaitUntil([&] { return logins.IsTurnedAway(); }));
    StartWith(logins);
    OpenPortalLink();
    AcceptTicket("u1");
    EXPECT_FALSE(FindQuestion()) << "nobody has ever been here";
    CompleteSignIn();

    StartWith(logins);
    OpenPortalLink();
    AcceptTicket("u2");
    AnswerQuestion("아니오");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_checkPortalTicketResolve({"hasTicket":false}))"));
    bridge.reset();
}

TEST_F(PortalLogin, AsksForOneAccountAtATimeAndNobodyWhoIsGone) {
    CompleteLogin();
    for (const char* ticket : {"T-1", "T-2"}) {
        OpenPortalLink(ticket);
        AcceptTicket(ticket);
        EXPECT_TRUE(FindQuestion()->text().contains(ticket));
    }
    Ask(R"({"action":"logout"})");
    EXPECT_FALSE(FindQuestion());
    EXPECT_THAT(JoinedCalls(), HasSubstr("_checkPortalTicketReject("));
}

TEST_F(PortalLogin, CostsNobodyAnythingWhenTheTicketIsRefused) {
    const auto refuse = [this](const char* answer, int httpStatus) {
        OpenPortalLink();
        servers.Answer("LoginSso", answer, httpStatus);
        return TakeCalls().value(0);
    };
    CompleteLogin();
    for (const auto& [answer, httpStatus, expected] : std::vector<std::tuple<const char*, int, QString>>{
             {R"({"errorCode":7})", 401, R"({"errorCode":7,"httpStatus":401})"},
             {"", 403, R"({"errorCode":403,"httpStatus":403})"},
             {R"({"accessToken":"A"})", 200, R"({"accessToken":"A","errorCode":-999,"httpStatus":200})"},
             {"", 0, R"({"errorCode":-999,"httpStatus":0})"}}) {
        EXPECT_EQ(refuse(answer, httpStatus), "_checkPortalTicketReject(" + expected + ")");
        EXPECT_TRUE(kelClient.IsSignedIn());
    }

    servers.LoseConnection();
    clock.Advance(3s);
    refuse("", 401);
    servers.Answer("RefreshToken", R"({"accessToken":"A2","refreshToken":"R2"})");
    CompleteSignIn();

    BeginLogin();
    refuse("", 401);
    AcceptPassword();
    CompleteSignIn();
    EXPECT_THAT(JoinedCalls(), HasSubstr("_loginResolve("));
}

TEST_F(PortalLogin, GivesWayToAPasswordAndToASignOut) {
    const QString cancelled =
        R"(_checkPortalTicketReject({"errorCode":-1,"errorMessage":"로그인이 취소되었습니다."}))";
    OpenPortalLink();
    BeginLogin();
    EXPECT_EQ(TakeCalls(), QStringList(cancelled));
    AcceptTicket("u2");
    AcceptPassword();
    CompleteSignIn();
    EXPECT_EQ(GetCurrentUserId(), "u1");
    TakeCalls();

    OpenPortalLink();
    PendingPortalTicket() = "T-2";  // the page hasn't asked for it yet
    Ask(R"({"action":"logout"})");
    EXPECT_EQ(TakeCalls(), QStringList({cancelled, "_logoutResolve({})"}));
    EXPECT_EQ(PendingPortalTicket(), "");
}

TEST_F(PortalLogin, SpendsNoTicketWhileTheStoresHaveNoKey) {
    FakeKeyring locked;
    locked.answers = false;
    const KeyringOnly machine(locked);
    DBMgr::GetInstance().InitPath("somebody");
    OpenPortalLink();
    EXPECT_THAT(JoinedCalls(), StartsWith(R"(_checkPortalTicketReject({"errorCode":-1,)"));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_EQ(PendingPortalTicket(), "T-1");
}

TEST_F(PortalLogin, IsWhereOnlyPanelsLearnOfTheSession) {
    CompleteLogin();
    EXPECT_THAT(CallsAfter(R"({"action":"getClientState"})").value(0).toStdString(),
                HasSubstr("Unhandled action: getClientState"));
    Ask(R"({"action":"openWindow","type":"panel","nav":"notes"})");
    SettleDbJobs();
    ASSERT_EQ(popupPages.size(), 1U);
    FakePageHost& panel = *popupPages[0];
    panel.CompleteNavigation();
    panel.scripts.clear();
    const auto ask = [&] {
        panel.SendMessage(R"({"action":"getClientState"})");
        return TakeCalls(panel);
    };
    EXPECT_EQ(ask(),
              QStringList(R"(_getClientStateResolve({"accessToken":"A-u1","errorCode":0,"needLogin":false,)"
                          R"("nick":"하나","userId":"u1"}))"));
    httpClient.SetAccessToken("");
    EXPECT_EQ(ask(), QStringList(R"(_getClientStateResolve({"errorCode":0,"needLogin":true}))"));
}

TEST_F(QrLogin, KeepsItsTokenInMemoryAndForgetsTheSavedLogin) {
    credentials.SaveCredentialUserId("duri");
    credentials.SaveRefreshToken("R-duri");
    HandInToken(R"(,"loginId":"hana","_callbackId":"7")");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(AllOf(StartsWith("RefreshToken "), HasSubstr("Q-1"))));
    AcceptToken();
    CompleteSignIn();
    EXPECT_EQ(TakeCalls(), QStringList(R"(_7Resolve({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    EXPECT_EQ(GetAccountUserId(), "hana");
    EXPECT_EQ(credentials.LoadCredentialUserId(), "");
    EXPECT_FALSE(credentials.HasSavedRefreshToken());

    // Once more: the session stays as it is.
    HandInToken();
    servers.Answer("RefreshToken", R"({"errorCode":0,"accessToken":"A-3","userId":"u1"})");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_ssoLoginResolve({"errorCode":0,"nick":"하나","userId":"u1"}))"));
    EXPECT_EQ(httpClient.GetAccessToken(), "A-Q");

    servers.LoseConnection();
    clock.Advance(3s);
    EXPECT_EQ(servers.GetWaiting("RefreshToken")["refreshToken"], "Q-1");
}

TEST_F(QrLogin, AnswersTheNewestRequestAloneUnderTheNameItWants) {
    for (const auto& [ids, name] :
         std::vector<std::pair<QString, QString>>{{R"("_loginCallbackId":"a_1","_callbackId":"7")", "a_1"},
                                                  {R"("_loginCallbackId":"a-1","_callbackId":"7")", "7"},
                                                  {R"("_callbackId":"autoLogin")", "ssoLogin"}}) {
        HandInToken();
        EXPECT_EQ(CallsAfter(R"({"action":"ssoLogin","userId":"u1",)" + ids + "}"),
                  QStringList("_" + name + R"(Reject({"errorCode":-1,"errorMessage":"invalid params"}))"));
        AcceptToken();
        EXPECT_EQ(TakeCalls(), QStringList());
        EXPECT_FALSE(servers.IsWaiting("SyncConfig"));
    }
}

TEST_F(QrLogin, SaysWhyTheTokenWasNotAccepted) {
    for (const auto& [answer, httpStatus, code] : std::vector<std::tuple<const char*, int, int>>{
             {"{}", 401, 401},
             {R"({"errorCode":-3})", 503, -3},
             {R"({"errorCode":-4})", 503, 503},
             {"", 429, 429},
             {"", 0, -999},
             {R"({"accessToken":"A","userId":"u1"})", 200, -999},
             {R"({"errorCode":12})", 200, 12},
             {R"({"errorCode":0,"userId":"u1"})", 200, -999},
             {R"({"errorCode":0,"accessToken":"A","userId":"U1"})", 200, -999}}) {
        HandInToken();
        servers.Answer("RefreshToken", answer, httpStatus);
        EXPECT_EQ(TakeCalls(), QStringList(QString(R"(_ssoLoginReject({"errorCode":%1,)"
                                                   R"("errorMessage":"QR token exchange failed"}))")
                                               .arg(code)));
    }
}

TEST_F(QrLogin, GivesWayToAnyOtherSignIn) {
    HandInToken();
    OpenPortalLink();
    AcceptTicket("u2");
    AcceptToken();
    EXPECT_EQ(TakeCalls(),
              QStringList(R"(_ssoLoginReject({"errorCode":-1,"errorMessage":"login in progress"}))"));
    CompleteSignIn();
    EXPECT_EQ(GetCurrentUserId(), "u2");
}
