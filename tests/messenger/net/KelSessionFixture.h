// A session on a line that the test holds in its hands, by a clock that stands still. Whatever the session
// tells anybody is written down in one row, so that the order shows.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "messenger/net/KelClient.h"
#include "messenger/net/KelCommands.h"
#include "platform/ManualClock.h"
#include "tests/messenger/net/FakeKelTransport.h"

class KelSessionFixture : public ::testing::Test, protected IKelSessionListener {
protected:
    KelSessionFixture() { session->SetListener(this); }

    void StartSignIn(const std::string& name) {
        session->HiAsync("kel.example", 7443, QString::fromStdString(name), "T1", HearHi(name));
    }
    void SignIn() {
        StartSignIn("u1");
        transport.Say(KelTransportState::Connected);
        transport.Reply("{}");
        ASSERT_TRUE(session->IsSignedIn());
        transport.sent.clear();
        heard.clear();
    }

    KelClient::HiCallback HearHi(const std::string& name) {
        return [this, name](bool ok, const CHiResponse& reply) {
            heard += name + (ok ? " signed in, " : " failed " + std::to_string(reply.code) + ", ");
        };
    }
    JsonCallback Hear(const std::string& name) {
        return [this, name](const Json::Value& body) { heard += name + " " + JsonToUtf8(body) + ", "; };
    }
    ErrorCallback HearError(const std::string& name) {
        return [this, name](int code, const QString&) {
            heard += name + " failed " + std::to_string(code) + ", ";
        };
    }
    std::string TakeHeard() { return std::exchange(heard, {}); }

    int CountSent(int command) const {
        return std::ranges::count(transport.sent, command, &FakeKelTransport::Sent::command);
    }

    ManualClock clock;
    FakeKelTransport transport;
    std::unique_ptr<KelClient> session = std::make_unique<KelClient>(transport);
    std::string heard;
    std::function<void()> onPush;

private:
    void OnPush(int commandCode, const Json::Value& body) override {
        heard += "push " + QString::number(commandCode, 16).toStdString() + " " + JsonToUtf8(body) + ", ";
        if (onPush) onPush();
    }
    void OnConnectionState(KelConnection connection) override {
        heard += connection == KelConnection::Up     ? "up, "
                 : connection == KelConnection::Down ? "down, "
                                                     : "no login, ";
    }
    void OnTransportStatus(KelTransportState) override {}
    void OnTransportError(int) override {}
};
