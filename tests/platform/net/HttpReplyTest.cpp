#include "platform/net/HttpReply.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/Task.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"

namespace {

Task<> Ask(HttpPool& pool, std::string origin, std::string target, std::string& body) {
    HttpRequest request = {.origin = origin, .target = target};
    const HttpAnswer answer = co_await Send(pool, std::move(request));
    body = answer.body;
}

TEST(HttpReply, BringsTheAnswerAndCancelsWhatNobodyAwaitsAnyMore) {
    std::atomic<bool> hasAsked = false, hasLeft = false;
    const LocalServer server([&](LocalServer::Connection& connection) {
        if (connection.ReadRequest().head.starts_with("GET /silent")) {
            hasAsked = true;
            try {
                connection.ReadRequest();
            } catch (...) {
                hasLeft = true;
            }
            return;
        }
        connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello");
    });
    HttpPool pool;
    std::string body, never;
    Tasks tasks;
    tasks.Run(Ask(pool, server.GetOrigin(), "/", body));
    {
        Tasks brief;
        brief.Run(Ask(pool, server.GetOrigin(), "/silent", never));
        EXPECT_TRUE(WaitUntil([&] { return body == "hello" && hasAsked; }));
    }
    EXPECT_TRUE(WaitUntil([&] { return hasLeft.load(); }));
}

}  // namespace
