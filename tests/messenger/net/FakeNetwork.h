// The network in a test's hands: a session's requests of both roads wait in one row, by the names of their
// commands, until the test answers them as the organisation's servers would.
//
//     EXPECT_EQ(servers.TakeAsked(), ElementsAre(StartsWith("Subscribe"), StartsWith("SyncOrg"), ...));
//     servers.Answer("SyncOrg", R"({"depts":[...]})");
#pragma once

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <algorithm>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelCommands.h"
#include "tests/messenger/net/FakeKelTransport.h"

class FakeNetwork {
public:
    // For a sign-in that the code under test has begun: HI waits for its answer then.
    void Connect() { transport.Say(KelTransportState::Connected); }
    void LoseConnection() { transport.Say(KelTransportState::Disconnected); }

    // What has been asked since the last time, as "SyncOrg {...}" with the body.
    std::vector<std::string> TakeAsked() {
        CollectFrames();
        return std::exchange(asked_, {});
    }

    // The oldest request of this name that waits, or a null value.
    Json::Value GetWaiting(const std::string& name) {
        const Request* request = Find(name);
        return request ? request->body : Json::Value();
    }
    bool IsWaiting(const std::string& name) { return Find(name); }

    // Answers it. What the answer sets off has happened when this returns, jobs on the stores excepted.
    void Answer(const std::string& name, const std::string& json, int httpStatus = 200) {
        Request* request = Find(name);
        if (!request) FAIL() << "nobody waits for " << name;
        const auto answer = std::move(request->answer);
        waiting_.erase(waiting_.begin() + (request - waiting_.data()));
        answer(json, httpStatus);
        QCoreApplication::processEvents();
    }
    // The answers to all that was ever asked arrive, for a client that may have given it up.
    void AnswerAllLate() {
        CollectFrames();
        for (const Request& request : std::exchange(waiting_, {})) request.answer("{}", 200);
        QCoreApplication::processEvents();
    }
    // A REST request gets no answer: the network has failed.
    void Fail(const std::string& name) { Answer(name, "", 0); }

    void Push(uint16_t code, const std::string& json) { transport.Deliver(code, 0, json); }

    FakeKelTransport transport;
    HttpRequest lastHttp;  // the newest REST request, as it was sent
    const CHttpClient::Sender sendHttp = [this](const HttpRequest& request,
                                                std::function<void(HttpAnswer)> onAnswer) {
        TakeRestRequest(request, std::move(onAnswer));
    };

private:
    struct Request {
        std::string name;
        Json::Value body;
        std::function<void(const std::string& json, int httpStatus)> answer;
    };

    static std::string GetCommandName(uint16_t command) {
#define KEL_COMMAND(code, name, path) \
    if (command == (code)) return #name;
#define KEL_UNLISTED(code, name, path) KEL_COMMAND(code, name, path)
#include "messenger/net/KelCommands.def"
        return std::to_string(command);
    }

    // That of the command behind the path, or the path itself.
    static std::string GetRestName(const std::string& target) {
        const std::string requestPath = target.substr(0, target.find('?'));
#define KEL_COMMAND(code, name, path) \
    if (requestPath == (path)) return #name;
#define KEL_UNLISTED(code, name, path) KEL_COMMAND(code, name, path)
#include "messenger/net/KelCommands.def"
        return target;
    }

    void Add(Request request) {
        asked_.push_back(request.name + " " + JsonToUtf8(request.body));
        waiting_.push_back(std::move(request));
    }

    void TakeRestRequest(const HttpRequest& request, std::function<void(HttpAnswer)> onAnswer) {
        CollectFrames();
        lastHttp = request;
        Add({GetRestName(request.target), ParseJsonUtf8(request.body),
             [onAnswer = std::move(onAnswer)](const std::string& json, int httpStatus) {
                 HttpAnswer answer;
                 answer.status = httpStatus;
                 answer.body = json;
                 if (httpStatus == 0) answer.failure.text = "no route";
                 onAnswer(std::move(answer));
             }});
    }

    void CollectFrames() {
        for (FakeKelTransport::Sent& frame : std::exchange(transport.sent, {})) {
            Add({GetCommandName(frame.command), ParseJsonUtf8(frame.body),
                 [this, command = frame.command, id = frame.invokeId](const std::string& json, int) {
                     transport.Deliver(command, id, json);
                 }});
        }
    }

    Request* Find(const std::string& name) {
        CollectFrames();
        const auto found = std::ranges::find(waiting_, name, &Request::name);
        return found == waiting_.end() ? nullptr : &*found;
    }

    std::vector<Request> waiting_;
    std::vector<std::string> asked_;
};
