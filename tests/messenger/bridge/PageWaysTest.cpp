// The pages' own ways to the servers: any Kel command by its name, any REST request, and what the view of the
// telephone system has for itself.

#include "messenger/common/Json.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class PageWays : public SignInFixture {
protected:
    PageWays() { CompleteLogin(); }

    FakePageHost& OpenRoom(const QString& channelCode) {
        return OpenPopup(R"("type":"chat","channelCode":")" + channelCode + '"');
    }

    void AskHttp(const QString& members) {
        page.SendMessage(R"({"action":"httpRequest","requestTag":"t",)" + members + "}");
        QCoreApplication::processEvents();
    }

    // The events "httpResponse" that the main page has got, without what all of them have.
    QStringList TakeAnswers() {
        QStringList answers = std::exchange(page.posts, {}).filter("httpResponse");
        return answers.replaceInStrings(R"("event":"httpResponse",)", "")
            .replaceInStrings(R"("requestTag":"t",)", "");
    }

    std::string SentHeader(const std::string& name) const {
        for (const auto& [key, value] : servers.lastHttp.headers) {
            if (key == name) return value;
        }
        return "";
    }
};

}  // namespace

TEST_F(PageWays, LeadToTheConfiguredServerInTheSessionsName) {
    struct Case {
        QString request;
        std::string sent;
        std::string token;
    };
    for (const auto& [request, sent, token] : std::vector<Case>{
             {R"("url":"/api/x?y=1")", "GET /api/x?y=1 ", "Bearer A-u1"},
             {R"("url":"/api/x","method":"brew","body":[1])", "GET /api/x ", "Bearer A-u1"},
             {R"("url":"/api/x","method":"put","body":[1])", "PUT /api/x [1]", "Bearer A-u1"},
             {R"("url":"https://other.example/api/x","method":"POST","body":{})", "POST /api/x {}",
              "Bearer A-u1"},
             {R"("url":"//other.example/x")", "GET //other.example/x ", "Bearer A-u1"},
             {R"("url":"/api/x?y#z")", "GET /api/x?y ", "Bearer A-u1"},
             {R"("url":"/api/x","headers":{"Authorization":"own","X-A":"a"})", "GET /api/x ", "own"},
             {R"("url":"/api/x","method":"patch","deadlineMs":9,"headers":{"authorization":"own"})",
              "PATCH /api/x ", "Bearer A-u1"},
             {R"("url":"/api/uc/x?y","method":"get")", "GET /api/uc/x?y ", "Bearer A-u1"},
             {R"("url":"/API/UC/x","method":"delete","uc":true)", "DELETE /API/UC/x ", "Bearer A-u1"}}) {
        AskHttp(request);
        const HttpRequest& http = servers.lastHttp;
        EXPECT_EQ(http.method + " " + http.target + " " + http.body, sent) << request.toStdString();
        EXPECT_EQ(http.origin, "https://rest.example:443");
        EXPECT_EQ(SentHeader("Authorization"), token);
    }
}

TEST_F(PageWays, LeaveToTheProgramWhatTheConnectionNeeds) {
    AskHttp(
        R"("url":"/api/x","method":"POST","body":{},"headers":{"content-length":"9","HOST":"other.example",)"
        R"("Accept-Encoding":"gzip","X-A":"a"})");
    EXPECT_EQ(SentHeader("X-A"), "a");
    for (const char* name : {"content-length", "HOST", "Accept-Encoding"}) EXPECT_EQ(SentHeader(name), "");
}

TEST_F(PageWays, TellThePageHowTheRequestFared) {
    struct Case {
        int status;
        const char* body;
        QString general;
        QString uc;
    };
    for (const auto& [status, body, general, uc] :
         std::vector<Case>{{200, R"({"a":1})", R"({"data":{"a":1},"statusCode":200})",
                            R"({"data":{"a":1},"statusCode":200})"},
                           {204, "", R"({"data":null,"statusCode":204})", R"({"statusCode":204})"},
                           {404, R"({"errorCode":7})", R"({"error":{"errorCode":7},"statusCode":404})",
                            R"({"data":{"errorCode":7},"statusCode":404})"},
                           {200, R"({"errorCode":3})", R"({"error":{"errorCode":3},"statusCode":200})",
                            R"({"data":{"errorCode":3},"statusCode":200})"},
                           {200, "OK", R"({"data":null,"statusCode":200})", R"({"statusCode":200})"},
                           {200, "\n<html>", R"({"error":"서버 응답이 JSON 객체가 아님","statusCode":200})",
                            R"({"error":"UC response unavailable","statusCode":200})"},
                           {502, "<html>", R"({"error":null,"statusCode":502})", R"({"statusCode":502})"},
                           {0, "", R"-({"error":"HTTP 요청 실패: 0 (no route)","statusCode":0})-",
                            R"({"error":"UC response unavailable","statusCode":0})"}}) {
        AskHttp(R"("url":"/api/x")");
        servers.Answer("/api/x", body, status);
        AskHttp(R"("url":"/api/uc/x","method":"GET")");
        servers.Answer("/api/uc/x", body, status);
        EXPECT_EQ(TakeAnswers(), QStringList({general, uc}));
    }
}

TEST_F(PageWays, AnswerOnlyTheWindowThatAsked) {
    FakePageHost& first = OpenRoom("r1");
    FakePageHost& second = OpenRoom("r2");
    for (const char* url : {"/api/x", "/api/uc/x"}) {
        const QString request =
            QString(R"({"action":"httpRequest","requestTag":"t","method":"GET","url":"%1"})").arg(url);
        first.SendMessage(request);
        servers.Answer(url, "[]");
        EXPECT_EQ(std::exchange(first.posts, {}),
                  QStringList(R"({"data":[],"event":"httpResponse","requestTag":"t","statusCode":200})"));
        second.SendMessage(request);
    }
    popups.FindWindow(PopupWindowType::Chat, "r2")->DestroyWindow();
    servers.AnswerAllLate();
    EXPECT_EQ(first.posts + page.posts.filter("httpResponse") + TakeCalls().filter("httpRequest"),
              QStringList());
}

TEST_F(PageWays, KeepTheDeadlineOfThePage) {
    struct Case {
        QString limits;
        std::chrono::milliseconds answered;
    };
    const int64_t start = UnixMs();
    const auto until = [&](int64_t unixMs) { return QString(R"("deadlineAt":%1)").arg(unixMs); };
    for (const auto& [limits, answered] :
         std::vector<Case>{{R"("deadlineMs":5000,)" + until(start + 2000), 2s},
                           {R"("deadlineMs":5000)", 5s},
                           {R"("deadlineMs":3000,)" + until(start), 0s},
                           {R"("deadlineMs":3000,"deadlineAt":-1e300)", 0s},
                           {R"("deadlineMs":1e300,"deadlineAt":1e300)", 24h}}) {
        SCOPED_TRACE(limits.toStdString());
        AskHttp(R"("url":"/api/x",)" + limits);
        EXPECT_EQ(servers.IsWaiting("/api/x"), answered > 0s);
        if (answered > 0s) {
            clock.Advance(answered - 1ms);
            EXPECT_EQ(TakeAnswers(), QStringList());
            clock.Advance(1s);
        }
        EXPECT_EQ(TakeAnswers(), QStringList(R"({"error":"deadline","statusCode":0})"));
        servers.AnswerAllLate();
        EXPECT_EQ(TakeAnswers(), QStringList());
    }
}

TEST_F(PageWays, GetANewTokenForAPageThatLeavesTokensToTheProgram) {
    AskHttp(R"("url":"/api/x","deadlineMs":5000)");
    servers.Answer("/api/x", "", 401);
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A-2"})");
    servers.Answer("/api/x", "[]");
    EXPECT_EQ(TakeAnswers(), QStringList(R"({"data":[],"statusCode":200})"));
    EXPECT_EQ(SentHeader("Authorization"), "Bearer A-2");

    for (const char* request : {R"("url":"/api/x")", R"("url":"/api/auth/x","deadlineMs":5000)",
                                R"("url":"/api/uc/x","method":"GET","deadlineMs":5000)"}) {
        AskHttp(request);
        servers.Answer(servers.lastHttp.target, "", 401);
        EXPECT_EQ(TakeAnswers().size(), 1) << request;
    }
}

TEST_F(PageWays, RefuseWhatIsNotForTheTelephoneView) {
    const auto refusalOf = [&](const QString& request) {
        AskHttp(request);
        EXPECT_THAT(servers.TakeAsked(), IsEmpty()) << request.toStdString();
        const Json::Value answer = ParseJsonText(TakeAnswers().value(0));
        EXPECT_EQ(answer["notSent"], true) << request.toStdString();
        return QString::number(answer["statusCode"].asInt()) + " " + JsonGetCString(answer, "error");
    };
    for (const char* url : {"/api/uc/", "/api/uc/?x", "/api/uc/a/../b", "/api/uc/./b", "/api/uc/%2E%2e/x",
                            "/api/ucx", "/api/other", "https://rest.example/api/uc/x", ""}) {
        EXPECT_EQ(refusalOf(QString(R"("uc":true,"method":"brew","url":"%1")").arg(url)),
                  "400 UC URL outside selected server");
    }
    httpClient.Open("");
    EXPECT_EQ(refusalOf(R"("url":"/api/uc/x","method":"brew")"), "405 UC method not allowed");
    EXPECT_EQ(refusalOf(R"("url":"/api/uc/x")"), "405 UC method not allowed");
    EXPECT_EQ(refusalOf(R"("url":"/api/uc/x","method":"DELETE")"), "405 UC transport capability required");
    EXPECT_EQ(refusalOf(R"("url":"/api/uc/x","method":"DELETE","uc":true)"), "503 UC transport unavailable");
}

TEST_F(PageWays, GiveNothingOfASessionToWhoeverIsSignedOut) {
    const auto expectNothing = [&] {
        EXPECT_EQ(httpClient.GetAccessToken(), "");
        servers.TakeAsked();
        page.posts.clear();
        for (const char* url : {"/api/x", "/api/auth/../x", "https://rest.example/api/x?/api/auth/x"}) {
            AskHttp(QString(R"("deadlineMs":5000,"url":"%1")").arg(url));
            EXPECT_EQ(TakeAnswers(), QStringList(R"({"error":"not connected","statusCode":0})")) << url;
        }
        AskHttp(R"("url":"/api/uc/x","method":"GET")");
        EXPECT_EQ(TakeAnswers(),
                  QStringList(R"({"error":"UC transport unavailable","notSent":true,"statusCode":503})"));
        TakeCalls();
        for (const char* path : {"/comm/getissues", "/comm/getthread", "/comm/syncchat", "/x"}) {
            Ask(QString(R"({"action":"apiPost","path":"%1"})").arg(path).toUtf8());
            SettleDbJobs();
            EXPECT_EQ(TakeCalls(),
                      QStringList(R"(_apiPostReject({"errorCode":-1,"errorMessage":"not connected"}))"));
        }
        Ask(R"({"action":"kelSend","commandName":"SyncChat"})");
        EXPECT_THAT(servers.TakeAsked(), IsEmpty());
        servers.Push(KelPush::UcEvent, "{}");
        EXPECT_EQ(page.posts, QStringList());

        for (const char* url : {"/api/auth/x", "https://rest.example/api/auth/x"}) {
            AskHttp(QString(R"("url":"%1")").arg(url));
            servers.Answer("/api/auth/x", "[]");
            EXPECT_EQ(TakeAnswers().size(), 1) << url;
        }
    };
    AskHttp(R"("url":"/api/late")");
    AskHttp(R"("url":"/api/uc/late","method":"GET")");
    Ask(R"({"action":"kelSend","commandName":"SyncChat","requestId":"r1"})");
    Ask(R"({"action":"logout"})");
    servers.AnswerAllLate();
    const QString refusal = R"({"error":"session changed","statusCode":0})";
    EXPECT_EQ(TakeAnswers(), QStringList({refusal, refusal}));
    EXPECT_EQ(page.scripts.filter("_kelSend").size(), 1);
    EXPECT_EQ(page.scripts.filter(R"-(("r1",{"errorCode":-1,"errorMessage":"session changed"}))-").size(), 1);
    expectNothing();

    // An automatic sign-in has had its tokens already when it failed.
    credentials.SaveCredentialUserId("u1");
    credentials.SaveRefreshToken("R-u1");
    Ask(R"({"action":"autoLogin"})");
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A-2"})");
    servers.Fail("SyncConfig");
    expectNothing();
}

TEST_F(PageWays, PostByPathWhateverKnowsThePath) {
    const QString failed = R"-(_%1Reject({"errorCode":%2,"errorMessage":"요청 실패"}))-";
    struct Case {
        QString path;
        const char* asked;
        int status;
        const char* reply;
        QString answer;
    };
    for (const auto& [path, asked, status, reply, answer] : std::vector<Case>{
             {"/nick/getallnick/", "getAllNick", 200, R"({"errorCode":5})", R"(_7Resolve({"errorCode":5}))"},
             {"/API/nick/getallnick", "getAllNick", 200, "{}", "_7Resolve({})"},
             {"/api/nick/getallnick", "getAllNick", 404, "", failed.arg(7).arg(404)},
             {"/api/nick/getallnick", "getAllNick", 0, "", failed.arg(7).arg(-999)},
             {"/api/comm/getthread", "GetThread", 200, R"({"a":1})", R"(_7Resolve({"a":1}))"},
             {"/users/find", "/api/users/find", 200, R"({"a":1})", R"(_7Resolve({"a":1}))"},
             {"users/find", "/api/users/find", 500, R"({"a":1})", R"(_7Resolve({"a":1,"errorCode":500}))"},
             {"/api/x", "/api/x", 500, R"({"errorCode":3})", R"(_7Resolve({"errorCode":3}))"},
             {"/api/x", "/api/x", 503, "<html>", failed.arg(7).arg(503)},
             {"/api/x", "/api/x", 200, "<html>", failed.arg(7).arg(-999)},
             {"/api/x", "/api/x", 0, "", failed.arg(7).arg(-999)}}) {
        Ask((R"({"action":"apiPost","_callbackId":7,"body":[1],"path":")" + path + "\"}").toUtf8());
        SettleDbJobs();
        EXPECT_EQ(servers.lastHttp.method + servers.lastHttp.body, "POST{}");
        servers.Answer(asked, reply, status);
        EXPECT_EQ(TakeCalls(), QStringList(answer)) << path.toStdString();
    }
    Ask(R"({"action":"apiPost","path":"/api/x"})");
    servers.Answer("/api/x", "", 401);
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A-2"})");
    servers.Answer("/api/x", "{}");
    EXPECT_EQ(TakeCalls(), QStringList("_apiPostResolve({})"));
}

TEST_F(PageWays, SendAnyKelCommandByItsName) {
    const auto kelSend = [&](const QString& members) {
        page.SendMessage(R"({"action":"kelSend",)" + members + "}");
        return servers.TakeAsked();
    };
    EXPECT_THAT(kelSend(R"("commandName":"getallnick","requestId":"r1","body":{"a":1})"),
                ElementsAre(R"(getAllNick {"a":1})"));
    EXPECT_THAT(kelSend(R"("commandName":"noop","requestId":"it's\\\"","body":[1])"), ElementsAre("noop {}"));
    EXPECT_THAT(kelSend(R"("commandName":"brew","requestId":"r3")"), IsEmpty());
    EXPECT_THAT(kelSend(R"("commandName":7,"requestId":"r4")"), IsEmpty());

    QJSEngine engine;
    engine.evaluate(
        "said = []; window = {_kelSendCallback: (id, value) => said.push([id, value]),"
        "                     _kelSendError: (id, value) => said.push([id, value])}");
    page.scripts.clear();
    servers.Answer("getAllNick", R"({"nicks":[]})");
    servers.LoseConnection();
    for (const QString& script : page.scripts) engine.evaluate(script);
    EXPECT_EQ(engine.evaluate("JSON.stringify(said)").toString(),
              R"-([["r1",{"nicks":[]}],["it's\\\"",{"errorCode":1223,"errorMessage":"서버 연결 끊김"}]])-");
}

TEST_F(PageWays, GiveDisappearingMessagesOnlyToPagesThatKnowThem) {
    FakePageHost& knowing = OpenRoom("r1");
    FakePageHost& other = OpenRoom("r2");
    const WindowId id = popups.FindWindow(PopupWindowType::Chat, "r1")->GetId();
    WindowCapsRegistry::Instance().SetWindowBurnCaps(id, "doc", WindowCapsRegistry::BurnCaps::Yes);
    const char* chat = R"({"chats":[{"chatType":32770,"contents":"secret"}]})";
    for (FakePageHost* window : {&knowing, &other}) {
        window->SendMessage(R"({"action":"kelSend","commandName":"SyncChat"})");
        servers.Answer("SyncChat", chat);
        window->SendMessage(R"({"action":"httpRequest","url":"/api/x"})");
        servers.Answer("/api/x", chat);
    }
    EXPECT_EQ((knowing.scripts + knowing.posts).filter("secret").size(), 3);
    EXPECT_EQ((other.scripts + other.posts + page.scripts + page.posts).filter("secret").size(), 0);
}

TEST_F(PageWays, BringTheTelephoneViewItsPushesUpToALimit) {
    const auto eventsOf = [&](int code, const std::string& json) {
        page.posts.clear();
        servers.Push(code, json);
        return page.posts;
    };
    const QString event = R"({"command":"%1","data":%2,"event":"kelPush"})";
    for (const auto& [code, body, command] : std::vector<std::tuple<int, QString, QString>>{
             {KelPush::UcEvent, R"({"command":"Ring"})", "Ring"},
             {KelPush::UcEvent, R"({"command":7})", "UcEvent"},
             {KelPush::UcEvent, "[1]", "UcEvent"},
             {KelPush::UcPhone, R"({"command":"Ring"})", "UcPhone"}}) {
        EXPECT_EQ(eventsOf(code, body.toStdString()), QStringList(event.arg(command, body)));
    }
    // Counted in bytes of its compact text: each of these letters has three.
    const auto bodyOf = [](size_t bytes) {
        const QString letters((bytes - 8) / 3, QChar(u'가'));
        return R"({ "a" : ")" + letters.toStdString() + std::string((bytes - 8) % 3, 'x') + "\" }";
    };
    EXPECT_EQ(eventsOf(KelPush::UcEvent, bodyOf(256 * 1024)).size(), 1);
    EXPECT_EQ(eventsOf(KelPush::UcEvent, bodyOf(256 * 1024 + 1)).size(), 0);
}

TEST_F(PageWays, TellTheTelephoneViewWhetherThereIsASession) {
    const auto ready = [&] {
        page.posts.clear();
        Ask(R"({"action":"ucViewReady","_callbackId":5})");
        return TakeCalls() + page.posts;
    };
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://rest.example//");
    const QString notice = R"({"clearViews":true,"reason":"%1","schemaVersion":1,"source":"native"})";
    const QString event = R"({"command":"UcSyncRequired","data":)" + notice + R"(,"event":"kelPush"})";
    EXPECT_EQ(ready(),
              QStringList({R"(_5Resolve({"errorCode":0,"ucSyncRequired":)" + notice.arg("viewAttached") +
                               R"(,"ucTransport":{"apiBase":"https://rest.example/api",)"
                               R"("userId":"u1","version":1}}))",
                           event.arg("viewAttached")}));
    Ask(R"({"action":"logout"})");
    TakeCalls();
    EXPECT_EQ(ready(), QStringList({R"(_5Resolve({"errorCode":0,"ucSyncRequired":)" +
                                        notice.arg("sessionUnavailable") + "})",
                                    event.arg("sessionUnavailable")}));
    Ask(R"({"action":"getNativeCallCapabilities"})");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_getNativeCallCapabilitiesResolve({"errorCode":0,)"
                                       R"("protocolVersion":1,"supported":false}))"));
}
