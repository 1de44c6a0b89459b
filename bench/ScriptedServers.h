// The organisation's servers inside the process, for features whose own work is to be measured: the session
// stands, and a function answers each REST request at once, on a thread of its own like the network's.
#pragma once

#include <QCoreApplication>
#include <QTimer>
#include <asio/post.hpp>
#include <asio/thread_pool.hpp>
#include <functional>
#include <string>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/RequestRouter.h"
#include "platform/Clock.h"
#include "tests/messenger/net/FakeKelTransport.h"

// Answers every frame with the time, so that the session stays alive.
class ScriptedTransport : public FakeKelTransport {
public:
    bool SendFrame(uint16_t command, uint32_t invokeId, std::string) override {
        QTimer::singleShot(0, &receiver_, [=, this] { Deliver(command, invokeId, MakeAnswer()); });
        return true;
    }

private:
    static std::string MakeAnswer() { return R"({"nowTime":)" + std::to_string(UnixMs()) + "}"; }

    QObject receiver_;
};

class ScriptedServers {
public:
    using Respond = std::function<std::string(const std::string& path, const Json::Value& request)>;

    explicit ScriptedServers(Respond respond) : respond_(std::move(respond)) {
        httpClient.Open("https://rest.example");
        router.SetDefaultMode(RequestRoad::Rest);
    }
    ~ScriptedServers() { network_.join(); }

    void SignIn(const QString& userId) {
        SetCurrentUserId(userId);
        SetAccountUserId(userId);
        router.SetUserId(userId);
        kelClient_.HiAsync("kel.example", 7443, userId, "access", {});
        transport_.Say(KelTransportState::Connected);
        QCoreApplication::processEvents();
    }

private:
    void Answer(HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        asio::post(network_, [this, request = std::move(request), onAnswer = std::move(onAnswer)] {
            HttpAnswer answer;
            answer.status = 200;
            answer.body = respond_(request.target, ParseJsonUtf8(request.body));
            onAnswer(std::move(answer));
        });
    }

    Respond respond_;
    asio::thread_pool network_{1};
    ScriptedTransport transport_;
    KelClient kelClient_{transport_};

public:
    CHttpClient httpClient{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        Answer(std::move(request), std::move(onAnswer));
    }};
    CRequestRouter router{kelClient_, httpClient};
};
