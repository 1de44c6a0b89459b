#include "remote/runner/host/RemoteHostCore.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"
#include "tests/remote/runner/host/TestViewer.h"

using testing::ElementsAre;
using Connection = LocalServer::Connection;

namespace rc {
namespace {

constexpr char kWaiting[] = "waiting 상담원 연결을 기다리는 중";  // until the user is asked

// A backend that answers each question with a session, or says nothing.
class RemoteHostCoreTest : public testing::Test {
protected:
    RemoteHostCoreTest() {
        Authority::GetTrusted();
        core_.SetStateCallback([this](const StateReport& report) {
            reports_.push_back(report.detail ? report.state + " " + *report.detail : report.state);
            last_ = report;
        });
    }

    void Answer(Connection& connection) {
        connection.ReadRequest();
        if (isSilent_) connection.ReadRequest();  // until the program closes the line
        connection.Write("HTTP/1.1 " + status_ + "\r\nContent-Length: " + std::to_string(answer_.size()) +
                         "\r\n\r\n" + answer_);
    }

    bool WaitForReport(const std::string& report) {
        return WaitUntil([&] { return !reports_.empty() && reports_.back() == report; });
    }

    VirtualScreen screen_{{320, 240}};
    FakeClipboard clipboard_;
    TestViewer viewer_;
    std::atomic<bool> isSilent_ = false;
    std::string status_ = "200 OK";
    std::string answer_ = R"({"errorCode":0,"sessionToken":"t","session":{"sessionId":"s","role":"host",
        "participantId":"p"},"relay":{"tcp":{"host":"localhost","port":1,"tls":true}}})";
    LocalServer backend_{[this](Connection& connection) { Answer(connection); }};
    std::vector<std::string> reports_;
    StateReport last_;
    RemoteHostCore core_{{.makeChannel = viewer_.GetFactory(), .clipboard = clipboard_}};
};

TEST_F(RemoteHostCoreTest, StopsAtOnceWhileTheBackendSaysNothing) {
    isSilent_ = true;
    core_.StartGuest(backend_.GetOrigin(), "12-34 56", true);
    ASSERT_TRUE(WaitForReport("starting"));
    EXPECT_FALSE(core_.IsFree());
    core_.Stop();
    EXPECT_THAT(reports_, ElementsAre("starting", "ended localEnded"));
    EXPECT_TRUE(core_.IsFree());
}

TEST_F(RemoteHostCoreTest, BeginsWhenTheSessionBeforeIsOver) {
    core_.StartGuestIssue(backend_.GetOrigin());
    ASSERT_TRUE(WaitForReport(kWaiting));
    core_.StartGuestIssue(backend_.GetOrigin());
    ASSERT_TRUE(WaitUntil([&] { return reports_.size() == 5; }));
    EXPECT_THAT(reports_, ElementsAre("starting", kWaiting, "ended localEnded", "starting", kWaiting));

    core_.Start(backend_.GetOrigin(), false);
    ASSERT_TRUE(WaitForReport("error nonce 미보유 — 메신저에서 원격제어를 다시 시작하세요"));
    EXPECT_EQ(reports_[5], "ended localEnded");
}

TEST_F(RemoteHostCoreTest, AsksAGuestUnlessTheBackendTakesATypedNumberForHisYes) {
    const std::string session = answer_.substr(0, answer_.size() - 1);
    for (const auto& [guest, isTyped, isAsked] : std::vector<std::tuple<std::string, bool, bool>>{
             {R"(,"guest":{"approvalRequired":false})", true, false},
             {R"(,"guest":{"approvalRequired":false})", false, true},
             {R"(,"guest":{"approvalRequired":0})", true, true},
             {"", true, true}}) {
        answer_ = session + guest + "}";
        core_.StartGuest(backend_.GetOrigin(), "123456", isTyped);
        EXPECT_TRUE(WaitForReport(isAsked ? kWaiting : "waiting")) << guest << isTyped;
    }
}

TEST_F(RemoteHostCoreTest, ForgetsAChoiceWithItsSession) {
    core_.SetPendingNonce("n");
    core_.Start(backend_.GetOrigin(), true);
    EXPECT_TRUE(core_.SelectShareSource({"display", 0}, {{"display", 0}}));
    viewer_.Join();
    ASSERT_TRUE(WaitForReport("connected"));
    viewer_.Send(RC_END_SESSION, rcjson::Object{{"reason", "x"}});
    ASSERT_TRUE(WaitForReport("ended peerEnded"));

    core_.SetPendingNonce("n");
    core_.Start(backend_.GetOrigin(), true);
    ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_SESSION_POLICY).size() == 2; }));
    viewer_.Join();
    EXPECT_FALSE(WaitUntil([&] { return reports_.back() == "connected"; }, std::chrono::milliseconds(300)));
}

TEST_F(RemoteHostCoreTest, LetsNobodyChooseAtAnOwnDevice) {
    core_.StartOwnDevice(backend_.GetOrigin(), "n");
    EXPECT_FALSE(core_.SelectShareSource({"display", 0}, {{"display", 0}}));
}

// Whoever stands by follows only what is said of his own session.
TEST_F(RemoteHostCoreTest, TellsWhoseSessionEndsBeforeItCouldBegin) {
    core_.StartGuestIssue(backend_.GetOrigin());
    ASSERT_TRUE(WaitForReport(kWaiting));
    core_.StartOwnDevice(backend_.GetOrigin(), "n");
    core_.Stop();
    EXPECT_EQ(reports_.back(), "ended localEnded");
    EXPECT_TRUE(last_.ownDevice);
}

TEST_F(RemoteHostCoreTest, OffersANewerVersionOnlyFromTheBackendsOwnHost) {
    status_ = "426 Upgrade Required";
    for (const auto& [address, isAccepted] :
         std::vector<std::pair<std::string, bool>>{{backend_.GetOrigin() + "/MorvaneTalk-Setup.run", true},
                                                   {"https://elsewhere/x", false},
                                                   {"", false}}) {
        answer_ = R"({"latestVersion":"9","downloadUrl":")" + address + "\"}";
        core_.StartGuestIssue(backend_.GetOrigin());
        ASSERT_TRUE(WaitForReport("error 새 버전이 나왔어요. 새 버전을 받아 설치한 뒤 다시 실행해 주세요."));
        ASSERT_TRUE(last_.update);
        EXPECT_EQ(last_.update->address, isAccepted ? address : "");
        reports_.clear();
    }
}

}  // namespace
}  // namespace rc
