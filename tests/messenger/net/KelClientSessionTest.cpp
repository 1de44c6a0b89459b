#include "messenger/common/ServerClock.h"
#include "tests/messenger/net/KelSessionFixture.h"

using namespace std::chrono_literals;

namespace {

class KelSession : public KelSessionFixture {
protected:
    ~KelSession() override { ResetServerClock(); }
};

}  // namespace

TEST_F(KelSession, SaysHiOnTheNewLineAndLearnsTheTokenAndTheServersTime) {
    session->SetHandshakeSetting([] { return " True\n"; });
    session->SetHiOfferProvider([] { return ParseJsonUtf8(R"({"v":1})"); });
    session->SetOnAccessToken([&](const QString& token) { heard += "token " + token.toStdString() + ", "; });

    StartSignIn("u1");
    EXPECT_TRUE(session->IsLoggingIn() && !session->IsConnected());
    EXPECT_EQ(std::tie(transport.params.host, transport.params.port), std::tuple("kel.example", 7443));
    EXPECT_TRUE(transport.params.sendHello && transport.params.expectWelcome);

    transport.Say(KelTransportState::Connected);
    EXPECT_TRUE(session->IsLoggingIn() && session->IsConnected() && !session->IsSignedIn());
    const Json::Value hi = ParseJsonUtf8(transport.sent.back().body);
    EXPECT_EQ(hi["userId"], "u1");
    EXPECT_EQ(hi["accessToken"], "T1");
    EXPECT_EQ(hi["syncSeq"]["v"], 1);

    transport.Reply(R"({"errorCode":0,"accessToken":"T2"})");
    EXPECT_TRUE(!session->IsLoggingIn() && session->IsConnected() && session->IsSignedIn());
    EXPECT_EQ(heard, "up, token T2, u1 signed in, ");

    EXPECT_EQ(transport.sent.back().command, KelCommand::timeRequest);
    transport.Reply(R"({"nowTime":1700000000000})");
    EXPECT_EQ(ServerNowMs(), 1'700'000'000'000);
}

TEST_F(KelSession, LeavesNoLineBehindWhenTheSignInFails) {
    struct Case {
        std::string name;
        std::function<void()> fail;
        std::string expected;
    };
    for (const Case& way : std::vector<Case>{
             {"HI is refused", [&] { transport.Reply(R"({"errorCode":-2})"); }, "no login, a failed -2, "},
             {"HI isn't answered", [&] { clock.Advance(30s); }, "no login, a failed 1460, "},
             {"the machine goes to sleep", [&] { session->OnSuspend(); }, "no login, a failed 1223, "},
             {"the line is lost", [&] { transport.Say(KelTransportState::Disconnected); },
              "a failed 1223, no login, "}}) {
        session->HiAsync("kel.example", 7443, "a", "T1", [&](bool ok, const CHiResponse& reply) {
            EXPECT_FALSE(session->IsConnected() || session->IsLoggingIn() || session->IsSignedIn())
                << way.name;
            EXPECT_FALSE(transport.takesFrames) << way.name;
            HearHi("a")(ok, reply);
        });
        transport.Say(KelTransportState::Connected);
        ASSERT_EQ(TakeHeard(), "up, ");

        way.fail();

        EXPECT_EQ(TakeHeard(), way.expected) << way.name;
    }

    StartSignIn("a");
    transport.Say(KelTransportState::Failed);
    EXPECT_EQ(TakeHeard(), "a failed -1, ") << "a line that never stood";
    EXPECT_FALSE(session->IsLoggingIn());
}

TEST_F(KelSession, StaysOutWhenTheUserSignsOutDuringTheConnect) {
    StartSignIn("a");
    session->Disconnect("USER_LOGOUT");
    EXPECT_EQ(TakeHeard(), "down, a failed 1223, ");

    transport.Say(KelTransportState::Connected);  // it was under way already

    EXPECT_EQ(heard, "");
    EXPECT_FALSE(session->IsConnected());
    EXPECT_TRUE(transport.sent.empty());
}

TEST_F(KelSession, BelongsToTheNewerOfTwoSignIns) {
    StartSignIn("old");
    const ConnectAttempt old = transport.attempt;
    StartSignIn("new");
    EXPECT_EQ(TakeHeard(), "old failed 1223, ");

    for (const auto state :
         {KelTransportState::Connected, KelTransportState::Disconnected, KelTransportState::Failed}) {
        transport.GetListener()->OnTransportState(old, state);
    }
    EXPECT_TRUE(transport.sent.empty());
    EXPECT_EQ(heard, "");

    transport.Say(KelTransportState::Connected);
    EXPECT_EQ(ParseJsonUtf8(transport.sent.back().body)["userId"], "new");
    StartSignIn("newest");
    EXPECT_EQ(TakeHeard(), "up, new failed 1223, no login, ");

    transport.Say(KelTransportState::Connected);
    transport.Reply("{}");
    EXPECT_EQ(heard, "up, newest signed in, ");
}

TEST_F(KelSession, CanBeStartedAnewByACallbackOfTheOneThatFails) {
    StartSignIn("old");
    transport.Say(KelTransportState::Connected);
    const uint32_t hi = transport.sent.back().invokeId;
    session->SendRaw(KelCommand::SetPhoto, {}, {}, [&](int, const QString&) { StartSignIn("new"); });

    transport.Deliver(KelCommand::HI, hi, R"({"errorCode":5})");
    EXPECT_EQ(TakeHeard(), "up, no login, old failed 5, ");
    EXPECT_TRUE(session->IsLoggingIn());

    transport.Say(KelTransportState::Connected);
    transport.Reply("{}");
    EXPECT_EQ(heard, "up, new signed in, ");
}

TEST_F(KelSession, HearsWhatTheServerSaidRightBeforeItClosed) {
    SignIn();
    transport.takesFrames = false;  // the network thread knows of the end; the UI thread learns it in turn

    transport.Deliver(0x0A10, 0, R"({"newDeviceType":"pc"})");
    transport.Say(KelTransportState::Disconnected);

    EXPECT_EQ(heard, R"(push a10 {"newDeviceType":"pc"}, down, )");
}
