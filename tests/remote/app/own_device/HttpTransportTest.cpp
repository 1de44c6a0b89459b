#include <gtest/gtest.h>

#include <atomic>

#include "remote/app/own_device/OwnDeviceApi.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"

using namespace std::chrono_literals;
using Connection = LocalServer::Connection;

namespace {

class HttpTransport : public testing::Test {
protected:
    HttpTransport() { Authority::GetTrusted(); }

    // What comes of a request: "200 {...}", or the failure's name.
    std::string Ask(rc::ApiRequest request) {
        std::string result;
        Tasks tasks;
        tasks.Run(Keep(transport_(std::move(request)), result));
        EXPECT_TRUE(WaitUntil([&] { return !result.empty(); }));
        return result;
    }

    std::string AskOnce(std::function<void(Connection&)> answer) {
        const LocalServer server([&](Connection& connection) {
            connection.ReadRequest();
            answer(connection);
        });
        return Ask({.method = "POST", .origin = server.GetOrigin(), .path = "/", .body = {{}}, .limit = 1s});
    }

private:
    static Task<> Keep(Task<rc::ApiResponse> task, std::string& result) {
        try {
            const rc::ApiResponse response = co_await task;
            result = std::to_string(response.status) + " " + rcjson::Serialize(response.json);
            if (response.retryAfter) result += " after " + std::to_string(response.retryAfter->count());
        } catch (const std::exception& failure) {
            result = failure.what();
        }
    }

    const rc::ApiTransport transport_ = rc::MakeHttpTransport();
};

TEST_F(HttpTransport, SendsATokenAndABodyOnAConnectionOfItsOwn) {
    std::vector<Connection::Request> requests;
    const LocalServer server([&](Connection& connection) {
        while (true) {
            requests.push_back(connection.ReadRequest());
            connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 13\r\n\r\n{\"number\":" +
                             std::to_string(connection.GetNumber()) + " }");
        }
    });
    const rc::ApiRequest request = {.method = "POST",
                                    .origin = server.GetOrigin(),
                                    .path = "/wait",
                                    .accessToken = "a",
                                    .body = {{{"name", "사무실"}}}};
    EXPECT_EQ(Ask(request), "200 {\"number\":0}");
    EXPECT_EQ(Ask(request), "200 {\"number\":1}") << "a kept one may lead nowhere";
    EXPECT_EQ(requests[0].body, "{\"name\":\"사무실\"}");
    EXPECT_NE(requests[0].head.find("\r\nAuthorization: Bearer a\r\n"), std::string::npos);

    rc::ApiRequest broken = request;
    broken.accessToken = "a\r\nX: y";
    EXPECT_EQ(Ask(broken), "other");
    EXPECT_EQ(requests.size(), 2);
}

TEST_F(HttpTransport, TakesNothingButAnObjectForAnAnswer) {
    const std::string elsewhere = "307 Temporary Redirect\r\nLocation: /other";
    for (const auto& [status, body, result] : std::vector<std::array<std::string, 3>>{
             {"200 OK", "<html>", "200 {}"},
             {"200 OK", "[1]", "200 {}"},
             {"204 No Content", "", "204 {}"},
             {"429 Slow\r\nRetry-After: 7", R"({"error":"busy"})", R"(429 {"error":"busy"} after 7)"},
             {"503 Gone\r\nRetry-After: 0", "", "503 {}"},
             {"503 Gone\r\nRetry-After: Fri, 01 Jan 2027 00:00:00 GMT", "", "503 {}"},
             {elsewhere, "", "307 {}"},
             {"200 OK", "{}" + std::string(300'000, ' '), "other"}}) {
        EXPECT_EQ(AskOnce([&](Connection& connection) {
                      connection.Write("HTTP/1.1 " + status + "\r\nContent-Length: " +
                                       std::to_string(body.size()) + "\r\n\r\n" + body);
                  }),
                  result)
            << status;
    }
}

TEST_F(HttpTransport, SaysWhyThereIsNoAnswer) {
    const auto endless = [](Connection& connection) {
        connection.Write("HTTP/1.1 200 OK\r\n\r\n");
        while (true) {
            connection.Write(" ");
            std::this_thread::sleep_for(50ms);
        }
    };
    EXPECT_EQ(AskOnce(endless), "timeout");
    EXPECT_EQ(AskOnce([](Connection& connection) { connection.ReadRequest(); }), "timeout");
    EXPECT_EQ(AskOnce([](Connection&) {}), "closed");
    EXPECT_EQ(AskOnce([](Connection& connection) { connection.Reset(); }), "closed");

    std::string gone;
    {
        const LocalServer server([](Connection&) {});
        gone = server.GetOrigin();
    }
    const LocalServer stranger([](Connection&) {}, Authority().Issue("localhost"));
    for (const auto& [origin, result] : std::vector<std::pair<std::string, std::string>>{
             {"https://nowhere.invalid:443", "dns"}, {gone, "connect"}, {stranger.GetOrigin(), "tls"}}) {
        EXPECT_EQ(Ask({.method = "POST", .origin = origin, .path = "/"}), result) << origin;
    }
}

}  // namespace
