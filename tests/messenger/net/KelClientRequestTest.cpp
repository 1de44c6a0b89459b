#include <stdexcept>

#include "tests/messenger/net/KelSessionFixture.h"

namespace {

class KelRequests : public KelSessionFixture {
protected:
    KelRequests() { SignIn(); }
};

}  // namespace

TEST_F(KelRequests, GoWithNumbersOfTheirOwnAndGetTheReplyThatCarriesTheirs) {
    const uint32_t first = session->SendRaw(KelCommand::SetPhoto, "first", Hear("a"), HearError("a"));
    const uint32_t second = session->SendRaw(KelCommand::SetPhoto, Json::objectValue, Hear("b"), {});
    ASSERT_NE(first, second);
    EXPECT_EQ(transport.sent.front().body, "\"first\"");

    transport.Deliver(KelCommand::SetPhoto, second, R"({"errorCode":5})");
    transport.Deliver(KelCommand::SetPhoto, first, "not JSON");
    transport.Deliver(KelCommand::SetPhoto, first, "[1]");  // answered already: like a push

    EXPECT_EQ(heard, R"(b {"errorCode":5}, a null, push 602 [1], )");
}

TEST_F(KelRequests, ThatCantBeSentHaveFailedWhenTheCallReturns) {
    transport.takesFrames = false;

    EXPECT_EQ(session->SendRaw(KelCommand::SetPhoto, {}, Hear("a"), HearError("a")), 0u);
    EXPECT_EQ(session->SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("b")), 0u);
    EXPECT_EQ(TakeHeard(), "a failed 29, b failed 29, ");

    session->Disconnect("");
    EXPECT_EQ(heard, "down, ") << "nothing was left waiting";
}

TEST_F(KelRequests, FailWhenTheLineIsClosedAlreadySoThatTheirCallbacksCantSendIntoIt) {
    for (const auto& [end, name] : std::vector<std::pair<std::function<void()>, std::string>>{
             {[&] { session->Disconnect("USER_LOGOUT"); }, "Disconnect"},
             {[&] { StartSignIn("u2"); }, "HiAsync"},
             {[&] { transport.Say(KelTransportState::Disconnected); }, "loss"}}) {
        SignIn();
        session->SendRaw(KelCommand::SetPhoto, {}, {}, [&](int, const QString&) {
            EXPECT_FALSE(session->IsConnected()) << name;
            EXPECT_EQ(session->SendRaw(KelCommand::SetPhoto, {}, {}, HearError("again")), 0u) << name;
            throw std::runtime_error("expected by this test");  // the others hear of the end all the same
        });
        session->SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("b"));

        end();

        EXPECT_TRUE(heard.starts_with("again failed 29, b failed 1223, ")) << name << ": " << heard;
    }
}

TEST_F(KelRequests, AreForgottenWithoutACallWhenTheSessionIsDestroyed) {
    session->SendRaw(KelCommand::SetPhoto, {}, Hear("a"), HearError("a"));
    session.reset();
    EXPECT_EQ(heard, "");
    EXPECT_FALSE(transport.takesFrames);
}

TEST_F(KelRequests, OfTheSameReadAreHandledOneByOneUntilOneEndsTheSession) {
    int count = 0;
    onPush = [&] {
        if (++count == 1) throw std::runtime_error("expected by this test");
        if (count == 2) session->Disconnect("DUAL_KICK");
    };

    transport.DeliverFrames(MakeWireFrame(0x0280, 0, "1").value() + MakeWireFrame(0x0A10, 0, "2").value() +
                            MakeWireFrame(0x0280, 0, "3").value());

    EXPECT_EQ(heard, "push 280 1, push a10 2, down, ");
}

TEST_F(KelRequests, OfTheTypedKindGiveUpAfterHalfAMinuteOrALittleMore) {
    session->SendRaw(KelCommand::SetPhoto, {}, {}, HearError("raw"));
    session->SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("typed"));

    clock.Advance(std::chrono::milliseconds(29'999));
    EXPECT_EQ(heard, "");
    clock.Advance(std::chrono::seconds(31));
    EXPECT_EQ(heard, "typed failed 1460, ");
}
