// The session and the scheduler together, wired as the bridge and the login handler wire them.

#include "messenger/net/ReconnectScheduler.h"
#include "tests/messenger/net/KelSessionFixture.h"

using namespace std::chrono_literals;

namespace {

class Reconnect : public KelSessionFixture {
protected:
    Reconnect() {
        AutoLogin();
        Answer("{}");
        EXPECT_TRUE(session->IsSignedIn());
    }

    void AutoLogin() {
        if (session->IsSignedIn()) return;
        session->HiAsync("kel.example", 7443, "u1", "T1", [this](bool ok, const CHiResponse&) {
            ok ? scheduler.OnSuccess() : scheduler.OnFailure();
        });
    }

    void OnConnectionState(KelConnection connection) override {
        if (connection == KelConnection::Up) scheduler.OnConnectionUp();
        if (connection == KelConnection::Down) scheduler.Schedule();
    }

    void Answer(const std::string& reply) {
        transport.Say(KelTransportState::Connected);
        transport.Reply(reply);
    }

    CReconnectScheduler scheduler{[this] { AutoLogin(); }};
};

}  // namespace

TEST_F(Reconnect, SignsInAgainAfterWhateverTheServerDoes) {
    for (const auto& [name, fail] : std::vector<std::pair<std::string, std::function<void()>>>{
             {"gone", [&] { transport.Say(KelTransportState::Failed); }},
             {"closed right after TLS",
              [&] {
                  transport.Say(KelTransportState::Connected);
                  transport.Say(KelTransportState::Disconnected);
              }},
             {"no answer to HI",
              [&] {
                  transport.Say(KelTransportState::Connected);
                  clock.Advance(30s);
              }},
             {"HI refused", [&] { Answer(R"({"errorCode":5})"); }}}) {
        transport.Say(KelTransportState::Disconnected);
        for (int attempt = 0; attempt < 3; ++attempt) {
            clock.Advance(60s);
            ASSERT_TRUE(session->IsLoggingIn()) << name << ", attempt " << attempt;
            fail();
            ASSERT_FALSE(session->IsLoggingIn()) << name << ", attempt " << attempt;
        }
        clock.Advance(60s);
        Answer("{}");

        EXPECT_TRUE(session->IsSignedIn()) << name;
        EXPECT_FALSE(scheduler.IsAttempting()) << name;
    }
}

TEST_F(Reconnect, StaysOutAfterAKickOrASignOutWhateverWasUnderWay) {
    transport.Say(KelTransportState::Disconnected);
    clock.Advance(3s);
    ASSERT_TRUE(session->IsLoggingIn());

    scheduler.Disable();
    session->Disconnect("USER_LOGOUT");
    transport.Say(KelTransportState::Connected);
    clock.Advance(10min);

    EXPECT_FALSE(session->IsLoggingIn() || session->IsConnected());
}
