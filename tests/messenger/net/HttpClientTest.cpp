#include "messenger/net/HttpClient.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <stdexcept>

#include "messenger/common/Json.h"
#include "platform/Clock.h"
#include "platform/ManualClock.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::string GetHeader(const HttpRequest& request, const std::string& name) {
    for (const auto& [key, value] : request.headers) {
        if (key == name) return value;
    }
    return "";
}

HttpAnswer Answer(int status, const std::string& body = "{}") {
    return {.status = status, .headers = {}, .body = body, .failure = {}};
}

// A client whose server and token refresh are played by the test. `heard` is what callers learn, in order.
class HttpClient : public testing::Test {
protected:
    HttpClient() {
        client.Open("https://rest.example");
        client.SetTokens("T1", "R1");
        client.SetRefreshRunner([this](CHttpClient::RefreshCallback onDone) {
            ++refreshes;
            endRefresh = std::move(onDone);
        });
        client.SetOnRefreshRefused([this] { heard.push_back("signed out"); });
    }

    void Send(const QString& path, std::chrono::milliseconds patience = 0ms) {
        CHttpRequest request = CHttpRequest::MakePost(path, Json::objectValue);
        request.replayOn401 = true;
        if (patience > 0ms) request.deadline = TickMs() + patience.count();
        client.Send(request, Hear(path));
    }
    HttpCallback Hear(const QString& path) {
        return [this, path](const CHttpResponse& response) {
            heard.push_back(
                path.toStdString() + " " +
                (response.status ? std::to_string(response.status) : response.error.toStdString()));
        };
    }

    // Answers the request that was sent as the n-th.
    void Reply(size_t number, HttpAnswer answer) {
        sent.at(number).answer(std::move(answer));
        QCoreApplication::processEvents();
    }
    void EndRefresh(TokenRefresh outcome) {
        if (outcome == TokenRefresh::Done) client.SetTokens("T2", "R2");
        std::exchange(endRefresh, nullptr)(outcome);
    }
    std::vector<std::string> TakeHeard() { return std::exchange(heard, {}); }

    struct Sent {
        HttpRequest request;
        std::function<void(HttpAnswer)> answer;
    };
    ManualClock clock;
    std::vector<Sent> sent;
    std::vector<std::string> heard;
    int refreshes = 0;
    CHttpClient::RefreshCallback endRefresh;
    CHttpClient client{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        sent.push_back({std::move(request), std::move(onAnswer)});
    }};
};

}  // namespace

TEST_F(HttpClient, SendsEveryPathToItsOwnServer) {
    for (const auto& [path, target] :
         std::vector<std::pair<QString, std::string>>{{"/api/x?y=1", "/api/x?y=1"},
                                                      {"https://elsewhere.example/api/x?y=1", "/api/x?y=1"},
                                                      {"@elsewhere.example/api", "/@elsewhere.example/api"},
                                                      {"", "/"}}) {
        Send(path);
        EXPECT_EQ(sent.back().request.origin, "https://rest.example:443");
        EXPECT_EQ(sent.back().request.target, target);
    }
}

TEST_F(HttpClient, SendsTheBodyThatTheMethodAllowsAndTheCallersHeadersFirst) {
    CHttpRequest request = CHttpRequest::MakePost("/", ParseJsonUtf8(R"({"a":"둘"})"));
    const auto send = [&]() -> const HttpRequest& {
        client.Send(request, {});
        return sent.back().request;
    };
    EXPECT_EQ(send().body, R"({"a":"둘"})");
    EXPECT_EQ(GetHeader(send(), "Content-Type"), "application/json; charset=utf-8");
    EXPECT_EQ(GetHeader(send(), "Authorization"), "Bearer T1");

    request.rawBody = "raw";
    request.headers = {{"authorization", "own"}};
    EXPECT_EQ(send().body, "raw");
    EXPECT_EQ(GetHeader(send(), "authorization"), "own");
    EXPECT_EQ(GetHeader(send(), "Authorization"), "");

    request.method = HttpMethod::Get;
    EXPECT_EQ(send().body, "");
}

TEST_F(HttpClient, SaysWhyThereIsNoWholeAnswer) {
    struct Case {
        HttpAnswer::Failure failure;
        std::string text;
    };
    for (const Case& expected :
         std::vector<Case>{{{.code = 7, .text = "refused"}, "HTTP 요청 실패: 7 (refused)"},
                           {{.code = 18, .text = "", .status = 200, .received = 4, .expected = 10},
                            "응답 본문이 중간에 끊김: Content-Length 10 중 4바이트 수신 (HTTP 200)"},
                           {{.code = 56, .text = "", .status = 200, .received = 4},
                            "응답 본문 수신 실패: 56 (HTTP 200, 4바이트까지 수신)"}}) {
        Send("/a");
        Reply(sent.size() - 1, {.status = 0, .headers = {}, .body = {}, .failure = expected.failure});
        EXPECT_THAT(TakeHeard(), ElementsAre("/a " + expected.text));
    }

    client.Open("");
    Send("/b");
    QCoreApplication::processEvents();
    EXPECT_THAT(heard, ElementsAre("/b HTTP 세션이 초기화되지 않음"));
}

TEST_F(HttpClient, RefreshesTheTokenOnceForAllAndSendsThemAgainInOrder) {
    for (const char* path : {"/a", "/b", "/c", "/late"}) Send(path);
    Reply(1, Answer(401));
    Reply(0, Answer(403));
    Reply(2, Answer(200));
    EXPECT_THAT(TakeHeard(), ElementsAre("/c 200"));
    EXPECT_EQ(refreshes, 1);

    EndRefresh(TokenRefresh::Done);
    Reply(3, Answer(401));  // to the old token
    ASSERT_EQ(sent.size(), 7u);
    for (const auto& [number, target] : std::map<int, std::string>{{4, "/b"}, {5, "/a"}, {6, "/late"}}) {
        EXPECT_EQ(sent[number].request.target, target);
        EXPECT_EQ(GetHeader(sent[number].request, "Authorization"), "Bearer T2");
    }

    Reply(4, Answer(200));
    Reply(5, Answer(401));  // a second time: that is the answer
    EXPECT_THAT(heard, ElementsAre("/b 200", "/a 401"));
    EXPECT_EQ(refreshes, 1);
}

TEST_F(HttpClient, HandsOverRefusalsThatNoNewTokenWouldChange) {
    CHttpRequest request = CHttpRequest::MakePost("/plain", Json::objectValue);
    client.Send(request, Hear("/plain"));
    Reply(0, Answer(401));
    request.replayOn401 = request.only401 = true;
    client.Send(request, Hear("/only401"));
    Reply(1, Answer(403));
    client.SetRefreshRunner(nullptr);
    Send("/nobody refreshes");
    Reply(2, Answer(401));

    EXPECT_THAT(heard, ElementsAre("/plain 401", "/only401 403", "/nobody refreshes 401"));
    EXPECT_EQ(refreshes, 0);
}

TEST_F(HttpClient, SignsOutFirstWhenTheRefreshIsRefused) {
    client.SetRefreshRunner([](const auto& onDone) { onDone(TokenRefresh::Refused); });
    Send("/a");
    Reply(0, Answer(401));
    EXPECT_THAT(heard, ElementsAre("signed out", "/a 401"));
    EXPECT_EQ(sent.size(), 1u);
}

TEST_F(HttpClient, AnswersEverybodyElseWhenOneOfThemThrows) {
    CHttpRequest request = CHttpRequest::MakePost("/first", {});
    request.replayOn401 = true;
    client.Send(request, [](const CHttpResponse&) { throw std::runtime_error("expected by this test"); });
    Send("/second");
    Reply(0, Answer(401));
    Reply(1, Answer(401));
    EndRefresh(TokenRefresh::Refused);
    EXPECT_THAT(heard, ElementsAre("signed out", "/second 401"));
}

TEST_F(HttpClient, TriesAgainASecondAfterARefreshThatFailed) {
    Send("/a");
    Reply(0, Answer(401));
    EndRefresh(TokenRefresh::Failed);
    clock.Advance(999ms);
    EXPECT_EQ(refreshes, 1);
    clock.Advance(1ms);
    EXPECT_EQ(refreshes, 2);
    EndRefresh(TokenRefresh::Done);
    Reply(1, Answer(200));
    EXPECT_THAT(heard, ElementsAre("/a 200"));
}

TEST_F(HttpClient, TellsOthersWhoWaitForTheRefresh) {
    const auto join = [this] {
        client.JoinRefresh([this](bool refreshed) { heard.push_back(refreshed ? "refreshed" : "not"); });
    };
    join();
    join();
    EndRefresh(TokenRefresh::Done);
    join();
    EndRefresh(TokenRefresh::Refused);
    EXPECT_THAT(TakeHeard(), ElementsAre("refreshed", "refreshed", "signed out", "not"));
    EXPECT_EQ(refreshes, 2);

    join();
    client.CancelAll();
    EXPECT_THAT(heard, ElementsAre("not"));
}

TEST_F(HttpClient, SendsNothingMoreForAUserWhoHasSignedOut) {
    Send("/held");
    Send("/under way");
    Reply(0, Answer(401));
    client.Reset();
    EXPECT_THAT(TakeHeard(), ElementsAre("/held 401"));
    EndRefresh(TokenRefresh::Done);
    Reply(1, Answer(200));
    EXPECT_THAT(heard, IsEmpty());
    EXPECT_EQ(sent.size(), 2u);

    // Signing out in the middle of the second sending.
    CHttpRequest request = CHttpRequest::MakePost("/first", Json::objectValue);
    request.replayOn401 = true;
    request.deadline = TickMs() + 100;
    client.Send(request, [this](const CHttpResponse&) { client.Reset(); });
    Send("/second");
    Reply(2, Answer(401));
    Reply(3, Answer(401));
    clock.Advance(100ms);
    EndRefresh(TokenRefresh::Done);
    EXPECT_THAT(heard, ElementsAre("/second 401"));
    EXPECT_EQ(sent.size(), 4u);
}

TEST_F(HttpClient, AnswersWithinASecondAfterTheDeadline) {
    Send("/silent", 1500ms);
    Send("/held", 1500ms);
    Send("/patient");
    Reply(1, Answer(401));
    clock.Advance(1400ms);
    EXPECT_THAT(heard, IsEmpty());
    clock.Advance(1100ms);
    EXPECT_THAT(TakeHeard(), ElementsAre("/silent deadline", "/held 401"));

    Reply(0, Answer(200));
    EndRefresh(TokenRefresh::Done);
    EXPECT_THAT(heard, IsEmpty());
    EXPECT_EQ(sent.size(), 3u);

    CHttpRequest late = CHttpRequest::MakePost("/late", Json::objectValue);
    late.deadline = TickMs();
    EXPECT_EQ(client.Send(late, Hear("/late")), 0u);
    EXPECT_THAT(heard, ElementsAre("/late deadline"));
    EXPECT_EQ(sent.size(), 3u);
}
