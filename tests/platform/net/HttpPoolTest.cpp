#include "platform/net/HttpPool.h"

#include <curl/curl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <mutex>

#include "tests/local_server/LocalServer.h"

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using Connection = LocalServer::Connection;

namespace {

std::string MakeAnswer(const std::string& body, const std::string& statusAndHeaders = "200 OK") {
    return "HTTP/1.1 " + statusAndHeaders + "\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
}

// Answers each request with the same text, until the client closes.
std::function<void(Connection&)> AnswerAll(std::string answer) {
    return [answer = std::move(answer)](Connection& connection) {
        while (true) {
            connection.ReadRequest();
            connection.Write(answer);
        }
    };
}

class HttpPoolTest : public testing::Test {
protected:
    HttpPoolTest() { Authority::GetTrusted(); }

    HttpAnswer Call(HttpRequest request) {
        std::promise<HttpAnswer> answer;
        pool_.Send(std::move(request), [&](HttpAnswer given) { answer.set_value(std::move(given)); });
        return answer.get_future().get();
    }

    HttpPool pool_;
};

}  // namespace

TEST_F(HttpPoolTest, SendsTheRequestAsGivenAndBringsTheWholeAnswer) {
    Connection::Request received;
    const LocalServer server([&](Connection& connection) {
        received = connection.ReadRequest();
        connection.Write(MakeAnswer("{\"a\":1}", "401 Unauthorized\r\nX-Reason: expired"));
    });
    const std::string body = "{\"b\":\"둘\"}" + std::string(2'000'000, ' ');

    const HttpAnswer answer = Call({.method = "PATCH",
                                    .origin = server.GetOrigin(),
                                    .target = "/api/x?y=z",
                                    .headers = {{"Content-Type", "application/json"}, {"X-Empty", ""}},
                                    .body = body});

    EXPECT_EQ(answer.status, 401) << answer.failure.text;
    EXPECT_EQ(answer.GetHeader("x-reason"), "expired");
    EXPECT_EQ(answer.body, "{\"a\":1}");
    EXPECT_TRUE(received.body == body);
    EXPECT_THAT(received.head, testing::StartsWith("PATCH /api/x?y=z HTTP/1.1\r\n"));
    EXPECT_THAT(received.head, HasSubstr("\r\nContent-Type: application/json\r\n"));
    EXPECT_THAT(received.head, HasSubstr("\r\nX-Empty:\r\n"));
    EXPECT_THAT(received.head, Not(HasSubstr("Expect")));
}

TEST_F(HttpPoolTest, UsesItsConnectionsAgainUntilToldToForgetThem) {
    const LocalServer server([&](Connection& connection) {
        while (true) {
            connection.ReadRequest();
            connection.Write(MakeAnswer(std::to_string(connection.GetNumber())));
        }
    });
    const auto callAgain = [&] { return Call({.method = "POST", .origin = server.GetOrigin()}).body; };

    EXPECT_EQ(callAgain() + callAgain() + callAgain(), "000");
    pool_.ForgetConnections();
    EXPECT_EQ(callAgain(), "1");
    std::this_thread::sleep_for(2100ms);
    EXPECT_NE(callAgain(), "0");
}

TEST_F(HttpPoolTest, TakesANewConnectionWhenTheServerHasClosedTheKeptOne) {
    for (const bool saysGoodbye : {false, true}) {
        const LocalServer server([&](Connection& connection) {
            connection.ReadRequest();
            connection.Write(MakeAnswer(std::to_string(connection.GetNumber())));
            if (saysGoodbye) connection.SayGoodbye();
        });
        const HttpRequest request{.method = "POST", .origin = server.GetOrigin(), .body = "a chat"};
        ASSERT_EQ(Call(request).body, "0");
        std::this_thread::sleep_for(50ms);

        const HttpAnswer answer = Call(request);

        EXPECT_EQ(answer.body, "1") << saysGoodbye << answer.failure.text;
    }
}

TEST_F(HttpPoolTest, NeverSendsARequestTwiceWhenAKeptConnectionClosesWithoutAnAnswer) {
    for (const auto& [method, body] : std::vector<std::pair<std::string, std::string>>{
             {"POST", "a chat"}, {"POST", ""}, {"DELETE", ""}, {"PUT", "a file"}}) {
        std::atomic<int> requests = 0;
        const LocalServer server([&](Connection& connection) {
            connection.ReadRequest();
            ++requests;
            connection.Write(MakeAnswer("first"));
            connection.ReadRequest();
            ++requests;
        });
        const HttpRequest request{.method = method, .origin = server.GetOrigin(), .body = body};
        ASSERT_EQ(Call(request).body, "first");

        const HttpAnswer answer = Call(request);

        EXPECT_EQ(answer.status, 0);
        EXPECT_EQ(answer.failure.text, "The server closed the connection without an answer");
        EXPECT_EQ(requests, 2) << method;
    }
}

TEST_F(HttpPoolTest, ReportsAnAnswerThatIsCutShortAsAFailure) {
    const LocalServer server([](Connection& connection) {
        connection.ReadRequest();
        connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nfour");
        connection.SayGoodbye();
    });

    const HttpAnswer answer = Call({.origin = server.GetOrigin()});

    EXPECT_EQ(answer.status, 0);
    EXPECT_EQ(answer.body, "");
    EXPECT_EQ(answer.failure.status, 200);
    EXPECT_EQ(answer.failure.received, 4);
    EXPECT_EQ(answer.failure.expected, 10);
}

TEST_F(HttpPoolTest, KeepsTheAuthorizationFromTheServerItIsRedirectedTo) {
    std::string head;
    const LocalServer other([&](Connection& connection) {
        head = connection.ReadRequest().head;
        connection.Write(MakeAnswer("other"));
    });
    const LocalServer server(
        AnswerAll(MakeAnswer("", "302 Found\r\nLocation: " + other.GetOrigin() + "/there")));
    HttpRequest request{.method = "POST",
                        .origin = server.GetOrigin(),
                        .headers = {{"Authorization", "Bearer secret"}, {"X-Other", "kept"}},
                        .body = "x"};

    EXPECT_EQ(Call(request).body, "other");
    EXPECT_THAT(head, HasSubstr("GET /there "));
    EXPECT_THAT(head, HasSubstr("X-Other: kept"));
    EXPECT_THAT(head, Not(HasSubstr("secret")));

    request.redirects = HttpRequest::Redirects::HandOver;
    const HttpAnswer answer = Call(request);
    EXPECT_EQ(answer.status, 302);
    EXPECT_EQ(answer.GetHeader("Location"), other.GetOrigin() + "/there");
}

TEST_F(HttpPoolTest, RefusesARedirectFromHttpsToHttp) {
    const LocalServer server(AnswerAll(MakeAnswer("", "302 Found\r\nLocation: http://localhost:1/")));

    const HttpAnswer answer = Call({.origin = server.GetOrigin()});

    EXPECT_EQ(answer.status, 0);
    EXPECT_EQ(answer.failure.code, CURLE_UNSUPPORTED_PROTOCOL);
}

TEST_F(HttpPoolTest, RefusesACertificateThatDoesNotVouchForTheServer) {
    for (const auto& certificate :
         {Authority::GetTrusted().Issue("other.example"), Authority().Issue("localhost")}) {
        std::atomic<bool> isAsked = false;
        const LocalServer server(
            [&](Connection& connection) {
                connection.ReadRecord();
                isAsked = true;
            },
            certificate);

        const HttpAnswer answer = Call({.origin = server.GetOrigin()});

        EXPECT_EQ(answer.status, 0);
        EXPECT_NE(answer.failure.text, "");
        EXPECT_FALSE(isAsked);
    }
}

TEST_F(HttpPoolTest, SendsNothingWhenAHeaderWouldAddAnother) {
    const LocalServer server(AnswerAll(MakeAnswer("")));

    const HttpAnswer answer =
        Call({.origin = server.GetOrigin(), .headers = {{"X-Name", "a\r\nX-Role: admin"}}});

    EXPECT_EQ(answer.failure.text, "A header holds a line break");
}

TEST_F(HttpPoolTest, StreamsBodiesInBothDirections) {
    const LocalServer server([](Connection& connection) {
        const std::string body = connection.ReadRequest().body;
        connection.Write(MakeAnswer(body, "206 Partial Content"));
    });
    const std::string sent(1'000'000, 's');
    size_t sentSize = 0;
    std::string received;

    const HttpAnswer answer = Call({.method = "POST",
                                    .origin = server.GetOrigin(),
                                    .readBody =
                                        [&](char* buffer, size_t size) {
                                            const size_t copied = sent.copy(buffer, size, sentSize);
                                            sentSize += copied;
                                            return copied;
                                        },
                                    .readBodySize = static_cast<int64_t>(sent.size()),
                                    .writeBody =
                                        [&](const HttpAnswer& begun, std::string_view bytes) {
                                            EXPECT_EQ(begun.status, 206);
                                            received += bytes;
                                            return true;
                                        }});

    EXPECT_EQ(answer.status, 206) << answer.failure.text;
    EXPECT_TRUE(received == sent);
}

// It may close at once: whoever is still sending then hears of the broken line alone.
TEST_F(HttpPoolTest, HearsWhyAServerRefusesALargeBodyWhenItAsksFirst) {
    const LocalServer server([](Connection& connection) {
        connection.ReadUntil("\r\n\r\n");
        connection.Write(MakeAnswer("", "413 Payload Too Large"));
    });

    const HttpAnswer answer = Call({.method = "POST",
                                    .origin = server.GetOrigin(),
                                    .headers = {{"Expect", "100-continue"}},
                                    .body = std::string(20'000'000, ' ')});

    EXPECT_EQ(answer.status, 413) << answer.failure.text;
}

// Some old proxies refuse the question itself. libcurl would repeat it, and be refused again.
TEST_F(HttpPoolTest, AsksOnlyOnceWhetherAServerTakesTheBody) {
    std::atomic<int> questions = 0;
    const LocalServer server([&](Connection& connection) {
        while (true) {
            connection.ReadUntil("\r\n\r\n");
            ++questions;
            connection.Write(MakeAnswer("", "417 Expectation Failed"));
        }
    });

    const HttpAnswer answer = Call({.method = "POST",
                                    .origin = server.GetOrigin(),
                                    .headers = {{"Expect", "100-continue"}},
                                    .body = "body"});

    EXPECT_EQ(answer.failure.status, 417) << answer.status << answer.failure.text;
    EXPECT_EQ(questions, 1);
}

TEST_F(HttpPoolTest, GivesUpAfterItsLimitsAndNeverCallsACancelledRequest) {
    const LocalServer silent([](Connection& connection) { connection.Read(1'000'000); });
    HttpRequest request{.origin = silent.GetOrigin()};
    request.limits.whole = 100ms;
    EXPECT_EQ(Call(request).failure.code, CURLE_OPERATION_TIMEDOUT);
    request.limits = {.silence = 1s};
    EXPECT_EQ(Call(request).failure.code, CURLE_OPERATION_TIMEDOUT);

    request.limits.whole = 100ms;
    std::atomic<int> called = 0;
    const HttpPool::Id cancelled = pool_.Send(request, [&](const HttpAnswer&) { called += 1; });
    pool_.Cancel(cancelled);
    pool_.Send(request, [&](const HttpAnswer&) { called += 10; });
    pool_.CancelAll();
    pool_.Send(request, [&](const HttpAnswer&) { called += 100; });
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(called, 100);
}

TEST(HttpPool, EndsWithoutWaitingForALookUpOrAServer) {
    const LocalServer silent([](Connection& connection) { connection.Read(1'000'000); });
    auto pool = std::make_unique<HttpPool>();
    for (const std::string& origin : {silent.GetOrigin(), std::string("https://server.slow")}) {
        pool->Send({.origin = origin}, [](const HttpAnswer&) { ADD_FAILURE() << "called"; });
    }
    std::this_thread::sleep_for(100ms);

    const auto start = std::chrono::steady_clock::now();
    pool.reset();

    EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
}
