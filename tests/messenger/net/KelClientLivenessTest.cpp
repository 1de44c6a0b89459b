#include "tests/messenger/net/KelSessionFixture.h"

using namespace std::chrono_literals;

namespace {

class KelLiveness : public KelSessionFixture {
protected:
    KelLiveness() { SignIn(); }

    int CountNoops() const { return CountSent(KelCommand::noop); }

    // The heartbeat beats at some time from 45 to 60 seconds on.
    void WaitForNoop() {
        const int before = CountNoops();
        for (int waited = 0; CountNoops() == before && waited < 60'000; ++waited) clock.Advance(1ms);
        ASSERT_EQ(CountNoops(), before + 1);
    }
};

}  // namespace

TEST_F(KelLiveness, IsAskedForOnceAMinuteOrALittleMoreOften) {
    for (int i = 0; i < 20; ++i) {
        clock.Advance(44'999ms);
        ASSERT_EQ(CountNoops(), i);
        WaitForNoop();
        EXPECT_EQ(transport.sent.back().body, "{}");
        transport.Reply(R"({"errorCode":5})");  // any answer will do
    }
    EXPECT_EQ(heard, "");
}

TEST_F(KelLiveness, EndsWhenAHeartbeatGoesUnansweredFor17Seconds) {
    WaitForNoop();
    transport.Deliver(0x0280, 0, "1");  // what was under way says nothing of what will come
    clock.Advance(16'999ms);
    EXPECT_EQ(TakeHeard(), "push 280 1, ");

    clock.Advance(1ms);
    EXPECT_EQ(heard, "down, ");
    EXPECT_FALSE(transport.takesFrames);

    transport.Say(KelTransportState::Disconnected);
    clock.Advance(10min);
    EXPECT_EQ(heard, "down, ") << "an end is told once";
}

TEST_F(KelLiveness, EndsAfter90SecondsOfSilenceWhenNothingCanBeSent) {
    transport.takesFrames = false;  // its queue is full
    for (int i = 0; i < 10; ++i) {
        clock.Advance(44s);
        transport.Deliver(0x0280, 0, "1");
    }
    EXPECT_TRUE(session->IsConnected());
    TakeHeard();

    clock.Advance(89'999ms);
    EXPECT_EQ(heard, "");
    clock.Advance(60s);
    EXPECT_EQ(heard, "down, ");
}

TEST_F(KelLiveness, IsProbedWhenThePersonOrTheNetworkIsBack) {
    struct Step {
        std::string name;
        std::function<void()> happens;
        int noops;
    };
    for (const Step& step : std::vector<Step>{
             {"unlock", [&] { session->OnSessionUnlock(); }, 1},
             {"while a probe is in flight", [&] { session->OnNetworkChange("a → b"); }, 0},
             {"its answer", [&] { transport.Reply("{}"); }, 0},
             {"foreground, soon after", [&] { session->OnForeground(); }, 0},
             {"network change, soon after", [&] { session->OnNetworkChange("a → b"); }, 1},
             {"its answer", [&] { transport.Reply("{}"); }, 0},
             {"44 seconds", [&] { clock.Advance(44s); }, 0},
             {"foreground, 44 seconds after the last one", [&] { session->OnForeground(); }, 0},
             {"resume", [&] { session->OnResume(); }, 1},
             {"its answer", [&] { transport.Reply("{}"); }, 0},
             {"a minute with its heartbeat",
              [&] {
                  WaitForNoop();
                  transport.Reply("{}");
                  clock.Advance(15s);
              },
              1},
             {"foreground, a minute after the last one", [&] { session->OnForeground(); }, 1}}) {
        const int before = CountNoops();
        step.happens();
        EXPECT_EQ(CountNoops() - before, step.noops) << step.name;
    }

    clock.Advance(4'999ms);
    EXPECT_EQ(heard, "");
    clock.Advance(1ms);
    EXPECT_EQ(heard, "down, ") << "a probe has 5 seconds";
}

TEST_F(KelLiveness, IsntProbedBeforeTheUserIsSignedIn) {
    session->Disconnect("");
    session->OnResume();
    StartSignIn("u1");
    session->OnResume();
    transport.Say(KelTransportState::Connected);
    session->OnResume();
    EXPECT_EQ(CountNoops(), 0);

    transport.Reply("{}");
    session->OnResume();
    EXPECT_EQ(CountNoops(), 1);
}

TEST_F(KelLiveness, RestsWhileTheMachineSleepsAndIsProvedByAProbeAfterwards) {
    WaitForNoop();
    session->SendRaw(KelCommand::SetPhoto, {}, {}, HearError("raw"));
    session->SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("typed"));

    session->OnSuspend();
    EXPECT_EQ(TakeHeard(), "raw failed 1223, typed failed 1223, ");
    const int before = CountNoops();
    clock.Advance(8h);
    EXPECT_TRUE(session->IsSignedIn());
    EXPECT_EQ(CountNoops(), before);

    session->OnResume();
    transport.Reply("{}");
    WaitForNoop();
    EXPECT_EQ(heard, "");
}

TEST_F(KelLiveness, BringsNewTokensAndTheSyncCachesCheck) {
    session->SetOnAccessToken([&](const QString& token) { heard += "token " + token.toStdString() + ", "; });
    session->SetNoopHooks([] { return ParseJsonUtf8(R"({"check":1})"); }, Hear("check"));

    session->OnResume();
    EXPECT_EQ(transport.sent.back().body, R"({"syncCache":{"check":1}})");
    transport.Reply(R"({"accessToken":"T3","syncCache":{"a":1}})");
    EXPECT_EQ(TakeHeard(), R"(token T3, check {"a":1}, )");

    for (const std::string reply : {R"({"errorCode":5,"accessToken":"T4","syncCache":{"a":1}})",
                                    R"({"accessToken":"","syncCache":[1]})"}) {
        session->OnResume();
        transport.Reply(reply);
        EXPECT_EQ(heard, "") << reply;
    }
}

TEST_F(KelLiveness, LetsTheSyncCacheAskByANoopOfItsOwn) {
    const auto ask = [&](const std::string& body) {
        session->SendNoopWithBody(ParseJsonUtf8(body), Hear("reply"), [&] { heard += "no reply, "; });
    };
    ask(R"({"begin":1})");
    EXPECT_EQ(transport.sent.back().body, R"({"syncCache":{"begin":1}})");
    transport.Reply(R"({"errorCode":5,"syncCache":{"a":1}})");
    EXPECT_EQ(TakeHeard(), R"(reply {"a":1}, )");

    ask(R"({"begin":1})");
    transport.Reply("{}");
    ask("{}");
    ask("[1]");
    session->Disconnect("");
    ask(R"({"begin":1})");
    EXPECT_EQ(heard, "no reply, no reply, no reply, down, no reply, ");
}
