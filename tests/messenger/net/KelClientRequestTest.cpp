#include <gtest/gtest.h>

#include <stdexcept>

#include "messenger/net/KelClient.h"
#include "messenger/net/KelCommands.h"
#include "platform/ManualClock.h"
#include "tests/messenger/net/FakeKelTransport.h"

namespace {

struct PushLog : IKelSessionListener {
    void OnPush(int commandCode, const Json::Value& body) override {
        heard += QString::number(commandCode, 16).toStdString() + JsonToUtf8(body) + " ";
        if (onPush) onPush();
    }
    void OnConnectionState(KelConnection) override {}
    void OnTransportStatus(KelTransportState) override {}
    void OnTransportError(int) override {}

    std::string heard;
    std::function<void()> onPush;
};

class KelRequests : public ::testing::Test {
protected:
    KelRequests() {
        session.SetListener(&pushes);
        session.HiAsync("localhost", 1, "u1", "T1", {});
        transport.Say(KelTransportState::Connected);
        transport.Reply("{}");
        transport.sent.clear();
    }

    JsonCallback Hear(const std::string& name) {
        return [this, name](const Json::Value& body) { heard += name + JsonToUtf8(body) + " "; };
    }
    ErrorCallback HearError(const std::string& name) {
        return [this, name](int code, const QString&) { heard += name + "!" + std::to_string(code) + " "; };
    }

    ManualClock clock;
    FakeKelTransport transport;
    PushLog pushes;
    KelClient session{transport};
    std::string heard;
};

}  // namespace

TEST_F(KelRequests, GoWithNumbersOfTheirOwnAndGetTheReplyThatCarriesTheirs) {
    const uint32_t first = session.SendRaw(KelCommand::SetPhoto, "first", Hear("a"), HearError("a"));
    const uint32_t second = session.SendRaw(KelCommand::SetPhoto, Json::objectValue, Hear("b"), {});
    ASSERT_NE(first, second);
    EXPECT_EQ(transport.sent.front().body, "\"first\"");

    transport.Deliver(KelCommand::SetPhoto, second, R"({"errorCode":5})");
    transport.Deliver(KelCommand::SetPhoto, first, "not JSON");
    transport.Deliver(KelCommand::SetPhoto, first, "[1]");  // answered already: like a push

    EXPECT_EQ(heard, R"(b{"errorCode":5} anull )");
    EXPECT_EQ(pushes.heard, "602[1] ");
}

TEST_F(KelRequests, ThatCantBeSentHaveFailedWhenTheCallReturns) {
    transport.takesFrames = false;

    EXPECT_EQ(session.SendRaw(KelCommand::SetPhoto, {}, Hear("a"), HearError("a")), 0u);
    EXPECT_EQ(session.SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("b")), 0u);
    EXPECT_EQ(heard, "a!29 b!29 ");

    session.Disconnect("");
    EXPECT_EQ(heard, "a!29 b!29 ") << "nothing was left waiting";
}

TEST_F(KelRequests, FailWithTheSessionButNotThoseThatTheirCallbacksSend) {
    session.SendRaw(KelCommand::SetPhoto, {}, {}, [&](int, const QString&) {
        heard += "a ";
        EXPECT_FALSE(session.IsConnected());
        EXPECT_EQ(session.SendRaw(KelCommand::SetPhoto, {}, {}, HearError("again")), 0u);
    });
    session.SendRequest<CTimeResponse>(KelCommand::timeRequest, {}, {}, HearError("b"));

    session.Disconnect("USER_LOGOUT");

    EXPECT_EQ(heard, "a again!29 b!1223 ");
}

TEST_F(KelRequests, OfTheSameReadAreHandledOneByOneUntilOneEndsTheSession) {
    int count = 0;
    pushes.onPush = [&] {
        if (++count == 1) throw std::runtime_error("expected by this test");
        if (count == 2) session.Disconnect("DUAL_KICK");
    };

    transport.DeliverFrames(MakeKelFrame(0x0280, 0, "1").value() + MakeKelFrame(0x0A10, 0, "2").value() +
                            MakeKelFrame(0x0280, 0, "3").value());

    EXPECT_EQ(pushes.heard, "2801 a102 ");
}
