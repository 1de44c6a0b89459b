// Access tokens that run out in mid-session: new ones for the program and for its pages.

#include "messenger/common/Json.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Tokens : public SignInFixture {
protected:
    ~Tokens() override { bridge.reset(); }  // answers what still waits

    // A request of a feature, whose answer is 401 for now.
    void NeedNewToken() {
        CHttpRequest request = CHttpRequest::MakePost("/api/thing", {});
        request.replayOn401 = true;
        httpClient.Send(request, [this](const CHttpResponse& answer) { got.push_back(answer.status); });
        servers.Answer("/api/thing", "", 401);
    }
    std::string AskedToken() {
        const std::string token = servers.GetWaiting("RefreshToken")["refreshToken"].asString();
        servers.TakeAsked();
        return token;
    }

    std::vector<int> got;
};

}  // namespace

TEST_F(Tokens, AreReplacedUnnoticedWhereverTheOldOnesLay) {
    for (const bool isKept : {true, false}) {
        SCOPED_TRACE(isKept);
        CompleteLogin();
        credentials.SaveCredentialUserId("duri");
        credentials.SaveRefreshToken(isKept ? "R-u1" : "another account's");
        NeedNewToken();
        EXPECT_EQ(AskedToken(), "R-u1");
        servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A-2","refreshToken":"R-2"})");
        EXPECT_EQ(credentials.LoadRefreshToken(), isKept ? "R-2" : "another account's");
        EXPECT_EQ(httpClient.GetAccessToken(), "A-2");
        servers.Answer("/api/thing", "{}");
        EXPECT_THAT(std::exchange(got, {}), ElementsAre(200));

        NeedNewToken();
        EXPECT_EQ(AskedToken(), "R-2");
        servers.Answer("RefreshToken", R"({"accessToken":"A-3"})");
        servers.Answer("/api/thing", "{}");
        NeedNewToken();
        EXPECT_EQ(AskedToken(), "R-2");
        servers.Fail("RefreshToken");
        EXPECT_EQ(TakeCalls(), QStringList());
        Ask(R"({"action":"logout"})");
        TakeCalls();
        got.clear();
    }
}

TEST_F(Tokens, EndTheSessionOnlyWhenTheServerRefusesThem) {
    struct Case {
        const char* answer;
        int httpStatus;
        bool isRefused;
    };
    for (const auto& [answer, httpStatus, isRefused] :
         std::vector<Case>{{"", 401, true},
                           {"", 403, true},
                           {R"({"errorCode":-1})", 200, true},
                           {R"({"errorCode":-2})", 400, true},
                           {R"({"errorCode":-4})", 200, true},
                           {R"({"userId":"u1"})", 200, true},
                           {R"({"userId":"u2","accessToken":"A-u2"})", 200, true},
                           {R"({"errorCode":-3})", 200, false},
                           {R"({"errorCode":"busy"})", 500, false},
                           {R"({"errorCode":-1})", 503, false},
                           {"", 0, false}}) {
        SCOPED_TRACE(std::string(answer) + std::to_string(httpStatus));
        CompleteLogin();
        NeedNewToken();
        servers.Answer("RefreshToken", answer, httpStatus);
        EXPECT_EQ(kelClient.IsSignedIn(), !isRefused);
        EXPECT_EQ(page.posts.filter("forceLogout").size(), isRefused);
        EXPECT_NE(httpClient.GetAccessToken(), "A-u2");
        servers.TakeAsked();
        clock.Advance(1s);
        EXPECT_EQ(AskedToken(), isRefused ? "" : "R-u1");
        Ask(R"({"action":"logout"})");
        TakeCalls();
    }
}

TEST_F(Tokens, AreAskedForAgainAfterASignOutThatCutARefreshOff) {
    CompleteLogin();
    NeedNewToken();
    Ask(R"({"action":"logout"})");
    CompleteLogin();
    NeedNewToken();
    EXPECT_EQ(AskedToken(), "R-u1");
}

TEST_F(Tokens, OfTheOldSessionDoNotDisturbASignIn) {
    CompleteLogin();
    NeedNewToken();
    BeginLogin();
    servers.Answer("RefreshToken", "", 401);
    clock.Advance(1s);
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    EXPECT_TRUE(kelClient.IsSignedIn());
    EXPECT_EQ(page.posts.filter("forceLogout"), QStringList());
}

TEST_F(Tokens, ReachTheMainPageOfTheSameUserOnly) {
    const auto makeToken = [](const QByteArray& payload) {
        return "head." +
               QString(payload.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals)) +
               ".signature";
    };
    const QString token = makeToken(R"({"sub":"u1","name":"??>>~~"})");
    const QString record = R"({"userId":"u1","accessToken":"old","more":[1]})";
    for (const auto& [stored, newToken, expected] : std::vector<std::tuple<QString, QString, QString>>{
             {record, token, R"({"userId":"u1","accessToken":")" + token + R"(","more":[1]})"},
             {record, makeToken(R"({"sub":"u2"})"), record},
             {record, makeToken(R"({"sub":1})"), record},
             {record, "u1", record},
             {record, "..", record},
             {R"({"userId":"u1"})", token, R"({"userId":"u1"})"},
             {"", token, ""}}) {
        QJSEngine engine;
        engine.globalObject().setProperty("stored", stored);
        engine.evaluate("localStorage = {getItem: () => stored, setItem: (name, value) => stored = value}");
        page.scripts.clear();
        httpClient.Reset();
        httpClient.SetAccessToken(newToken);
        for (const QString& script : page.scripts) engine.evaluate(script);
        EXPECT_EQ(engine.evaluate("stored").toString(), expected) << newToken.toStdString();
    }
}
