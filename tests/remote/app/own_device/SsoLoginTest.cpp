#include "remote/app/own_device/SsoLogin.h"

#include <QTcpSocket>
#include <QUrlQuery>

#include "tests/remote/app/own_device/StandbyFixture.h"

using rc::SsoLoginError;
using namespace std::chrono_literals;

namespace {

class SsoLoginTest : public StandbyFixture {
protected:
    // Until the browser has its address.
    void Begin() {
        login_ = std::make_shared<rc::SsoLogin>(
            services_.api, [this](std::string url) { return services_.native.OpenBrowser(std::move(url)); });
        run_ = runs_.Share(login_->Run(server_));
        TakeAddress();
    }

    void TakeAddress() {
        Settle();
        ASSERT_FALSE(desktop_.openedUrls.empty());
        entrance_ = QUrl(QString::fromStdString(desktop_.openedUrls.back()));
        Enter();
    }

    // Where the port sends a browser, with which cookie.
    void Enter() {
        const QString answer = Visit("/");
        const auto getHeader = [&](const QString& name) {
            return answer.section("\r\n" + name + ": ", 1).section("\r\n", 0, 0);
        };
        asked_ = QUrlQuery(QUrl(getHeader("Location")));
        cookie_ = getHeader("Set-Cookie").section(';', 0, 0);
    }

    QString GetAsked(const char* name) const { return asked_.queryItemValue(name, QUrl::FullyDecoded); }

    struct Request {
        QString target;
        QString cookie;
        QString host;
        const char* method = "GET";
    };
    // What a browser gets there, which asks in pieces.
    QString Visit(const Request& request) {
        QTcpSocket socket;
        socket.connectToHost(entrance_.host(), entrance_.port());
        socket.waitForConnected();
        for (const QString& part :
             {QString(request.method) + " ", request.target + " HTTP/1.1\r\n",
              "Host: " + request.host + "\r\ncookie: other=1; " + request.cookie + "\r\n\r\n"}) {
            socket.write(part.toUtf8());
            socket.waitForBytesWritten();
        }
        WaitUntil([&] { return socket.state() == QTcpSocket::UnconnectedState; });
        return socket.readAll();
    }
    QString Visit(const QString& target) { return Visit({target, cookie_, entrance_.authority()}); }

    // What the backend sends the browser to, with this answer.
    QString GetTarget(const QString& answer) const {
        return "/callback?" + answer + "&state=" + GetAsked("state");
    }

    std::string GetFailure() {
        try {
            Await(run_.Get());
            return "none";
        } catch (const rc::SsoLoginException& failure) {
            return GetName(failure.error) + (failure.detail.empty() ? "" : " " + failure.detail);
        }
    }

    bool IsPortOpen() {
        QTcpSocket socket;
        socket.connectToHost(entrance_.host(), entrance_.port());
        return socket.waitForConnected(1000);
    }

    std::shared_ptr<rc::SsoLogin> login_;
    Shared<rc::HostTokens> run_;
    QUrl entrance_;
    QUrlQuery asked_;
    QString cookie_;
    Tasks runs_;
};

TEST_F(SsoLoginTest, LetsInNobodyButTheBrowserThatItHasSent) {
    backend_.answers["token"] = [this](const auto&) {
        FakeBackend::Reply reply = backend_.IssueTokens();
        reply.after = 1s;
        return reply;
    };
    Begin();
    const QString host = entrance_.authority();
    EXPECT_EQ(entrance_.toString(), "http://" + host + "/") << "which every user of the PC can see";
    QTcpSocket spare;
    spare.connectToHost(entrance_.host(), entrance_.port());

    const QString target = GetTarget("code=c%2F1"), cookie = cookie_;
    Enter();  // a link in a chat makes the messenger do so
    const QString otherCookie = cookie_, otherHost = host + ".example";
    for (const auto& [request, status] : std::vector<std::pair<Request, int>>{
             {{"/favicon.ico", cookie, host}, 404},
             {{"/", cookie, otherHost}, 404},
             {{"/callback?code=c", cookie, host}, 400},
             {{target.chopped(1), cookie, host}, 400},
             {{target, "", host}, 400},
             {{target, otherCookie, host}, 400},
             {{target, cookie, otherHost}, 400},
             {{target, cookie, host, "POST"}, 400},
             {{target, otherCookie + "; " + cookie, host}, 200},
             {{target, cookie, host}, 400},
         }) {
        const QString answer = Visit(request);
        EXPECT_TRUE(answer.startsWith(QString("HTTP/1.1 %1 ").arg(status))) << answer.toStdString();
        EXPECT_TRUE(answer.contains(status == 200 ? "<h1>로그인 완료</h1>" : "<h1>잘못된 요청이에요</h1>"));
    }
    EXPECT_EQ(Await(run_.Get()).userId, "kim");
    EXPECT_FALSE(IsPortOpen());

    const rcjson::Object& exchange = *backend_.requests.back().body;
    EXPECT_EQ(exchange.at("code").AsString(), "c/1");
    EXPECT_EQ(exchange.at("redirectUri").AsString(), GetAsked("redirect_uri").toStdString());
    const std::string verifier = exchange.at("codeVerifier").AsString();
    EXPECT_EQ(verifier.size(), 43);
    EXPECT_EQ(rc::Pkce::ChallengeOf(verifier), GetAsked("code_challenge").toStdString());
}

// The example of RFC 7636.
TEST(Pkce, MakesTheChallengeThatServersExpect) {
    EXPECT_EQ(rc::Pkce::ChallengeOf("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
              "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
}

TEST_F(SsoLoginTest, SaysWhyItFails) {
    struct Case {
        QString answer;
        FakeBackend::Reply exchange;
        std::string failure;
    };
    for (const auto& [answer, exchange, failure] : std::vector<Case>{
             {"error=access_denied", {}, "forbidden access_denied"},
             {"error=disabled&code=c", {}, "disabled disabled"},
             {"error=x", {}, "invalidCallback x"},
             {"code=", {}, "invalidCallback"},
             {"code=c", {.status = 403}, "forbidden 403"},
             {"code=c", {.status = 404}, "disabled 404"},
             {"code=c", {.status = 400}, "exchange 400"},
             {"code=c", {.status = 200}, "unavailable 502"},
             {"code=c", {.after = 1h}, "exchange timeout"},
             {"code=c", {.failure = "dns"}, "exchange dns"},
         }) {
        backend_.answers["token"] = [&](const auto&) { return exchange; };
        Begin();
        const bool isError = answer.startsWith("error");
        EXPECT_TRUE(Visit(GetTarget(answer)).contains(isError ? "로그인하지 못했어요" : "로그인 완료"));
        EXPECT_EQ(GetFailure(), failure);
    }

    Begin();
    EXPECT_EQ(GetFailure(), "timeout");
    desktop_.hasBrowser = false;
    Begin();
    EXPECT_EQ(GetFailure(), "browser");
}

TEST_F(SsoLoginTest, EndsAtOnceWhenItIsCancelledAndLeavesNoLogin) {
    Begin();
    login_->Cancel();
    EXPECT_EQ(GetFailure(), "cancelled");
    EXPECT_FALSE(IsPortOpen());

    backend_.answers["token"] = [this](const auto&) {
        FakeBackend::Reply reply = backend_.IssueTokens();
        reply.after = 10s;
        return reply;
    };
    Begin();
    Visit(GetTarget("code=c"));
    WaitUntil([&] { return backend_.CountRequests("token") == 1; });
    login_->Cancel();
    Settle();
    EXPECT_FALSE(run_.IsRunning());
    EXPECT_EQ(GetFailure(), "cancelled");
    EXPECT_EQ(backend_.liveTokens.size(), 1);
    Await(login_->RevokeLateTokens());
    EXPECT_TRUE(backend_.liveTokens.empty());
}

// Whether the user signs out meanwhile, changes his mind, or ends the program.
TEST_F(SsoLoginTest, LeavesNoLoginWhenTheControllerHasNoUseForIt) {
    backend_.answers["token"] = [this](const auto&) {
        FakeBackend::Reply reply = backend_.IssueTokens();
        reply.after = 5s;
        return reply;
    };
    Start();
    int exchanges = 0;
    const auto begin = [&] {
        controller_->SignIn();
        TakeAddress();
        EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SigningIn);
        Visit(GetTarget("code=c"));
        ++exchanges;
        EXPECT_TRUE(WaitUntil([&] { return backend_.CountRequests("token") == exchanges; }));
    };
    const auto expectNoLogin = [this] {
        EXPECT_TRUE(backend_.liveTokens.empty());
        EXPECT_FALSE(desktop_.login);
    };

    begin();
    controller_->CancelSignIn();
    Settle();
    EXPECT_EQ(controller_->state.Get().ssoError, SsoLoginError::Cancelled);
    controller_->SignIn();  // at once
    Settle();
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SigningIn);
    controller_->CancelSignIn();
    RunFor(6s);
    expectNoLogin();

    begin();
    controller_->SignOut();
    Settle();
    EXPECT_EQ(controller_->state.Get(), rc::OwnDeviceState{.phase = rc::OwnDevicePhase::SignedOut});
    RunFor(6s);
    expectNoLogin();

    begin();
    EXPECT_TRUE(Dispose());
    expectNoLogin();

    Start();
    begin();
    controller_.reset();
    RunFor(6s);  // nothing of it runs any more
}

// The browser has done its part by then.
TEST_F(SsoLoginTest, CanBeCancelledWhileTheKeyringAsksForItsPassword) {
    Start();
    controller_->SignIn();
    TakeAddress();
    desktop_.isLocked = desktop_.isUserAway = true;
    Visit(GetTarget("code=c"));
    EXPECT_TRUE(WaitUntil([&] { return backend_.CountRequests("token") == 1; }));
    Settle();
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SigningIn);
    controller_->CancelSignIn();
    EXPECT_EQ(controller_->state.Get().ssoError, SsoLoginError::Cancelled);
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SignedOut);
}

TEST_F(SsoLoginTest, SaysThatThereIsNoServerToSignInAt) {
    rc::OwnDeviceServices services(runner_.channels.ownDevice.GetAppEnd(), "", backend_.GetTransport());
    controller_.emplace(services, core_);
    controller_->Start();
    Settle();
    controller_->SignIn();
    Settle();
    EXPECT_EQ(GetMessage(), "연결할 서버가 정해져 있지 않아요. 관리자에게 알려 주세요.");
    EXPECT_TRUE(desktop_.openedUrls.empty());
    controller_.reset();
}

// Who has just signed out may have to wait for the backend, and clicks again.
TEST_F(SsoLoginTest, OpensTheBrowserOnceHoweverOftenItsUserClicks) {
    backend_.answers["unregister"] = [](const auto&) { return FakeBackend::Reply{.after = 1h}; };
    StoreLogin();
    Start();
    controller_->SignOut();
    controller_->SignIn();
    controller_->SignIn();
    RunFor(16s);
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SigningIn);
    controller_->SignIn();
    controller_->CancelSignIn();
    RunFor(1s);
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::SignedOut);
    EXPECT_EQ(desktop_.openedUrls.size(), 1);
}

}  // namespace
