#include "tests/remote/app/own_device/StandbyFixture.h"

using rc::OwnDevicePhase;
using namespace std::chrono_literals;

namespace {

class StandbyLoopTest : public StandbyFixture {
protected:
    void StartSignedIn() {
        StoreLogin();
        Start();
        ASSERT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    }

    // The next wait is answered by a request to see this PC, and all others are held as usual.
    void Offer(const std::string& nonce) {
        const auto usual = backend_.answers["wait"];
        backend_.answers["wait"] = [this, usual, nonce](const auto&) {
            backend_.answers["wait"] = usual;
            return FakeBackend::Reply{
                .json = {{"hostNonce", nonce}, {"viewer", rcjson::Object{{"name", "내 폰"}}}}, .after = 2s};
        };
        RunFor(32s);
    }
    void TellSession(const char* state, const char* detail = "") {
        runner_.TellState({{"state", state}, {"detail", detail}, {"ownDevice", true}});
        Settle();
    }
};

TEST_F(StandbyLoopTest, RegistersWaitsAndBeginsTheSessionOfWhoeverAsks) {
    StartSignedIn();
    EXPECT_EQ(backend_.CountRequests("register"), 1);
    EXPECT_FALSE(backend_.requests.front().body->contains("resume"));

    Offer("nonce-1");
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Connecting);
    const rcjson::Value session = runner_.WaitForCall("startOwnDevice");
    EXPECT_EQ(session.GetString("hostNonce"), "nonce-1");
    EXPECT_EQ(session.GetString("beBaseUrl"), kServer);
    EXPECT_EQ(session.GetString("viewerLabel"), "내 폰");
    TellSession("starting");
    TellSession("connected");
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Connected);
    EXPECT_EQ(controller_->state.Get().viewerLabel, "내 폰");

    // However long it lasts.
    const int64_t waits = backend_.CountRequests("wait");
    RunFor(1h);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Connected);
    EXPECT_EQ(backend_.CountRequests("wait"), waits);
}

TEST_F(StandbyLoopTest, WaitsAgainAfterEachSessionAndSaysWhyItEnded) {
    StartSignedIn();
    for (int session = 0; session < 10; ++session) {
        Offer("nonce");
        runner_.WaitForCall("startOwnDevice");
        TellSession("starting");
        const int64_t waits = backend_.CountRequests("wait");
        if (session == 5) {
            TellSession("error", "이미 사용한 접속 요청이에요.");
        } else {
            TellSession("connected");
            TellSession("ended", "peerEnded");
        }
        EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
        EXPECT_EQ(GetMessage(),
                  session == 5 ? "이미 사용한 접속 요청이에요." : "상대방이 원격지원을 종료했습니다.");
        RunFor(2s);
        EXPECT_EQ(backend_.CountRequests("wait"), waits + 1);
    }
}

TEST_F(StandbyLoopTest, GivesUpAViewerWhoNeverComes) {
    StartSignedIn();
    runner_.calls.clear();
    Offer("nonce");
    TellSession("waiting");
    RunFor(44s);
    EXPECT_FALSE(runner_.calls.contains("stop"));
    RunFor(2s);
    runner_.WaitForCall("stop");
    TellSession("ended", "localEnded");
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

TEST_F(StandbyLoopTest, TriesLessAndLessOftenWhatFailsAtOnce) {
    struct Case {
        const char* name;
        FakeBackend::Reply reply;
        std::vector<int64_t> pauses;  // in seconds
        const char* message;
    };
    const rcjson::Object offer = {{"hostNonce", "same"}};
    for (const auto& [name, reply, pauses, message] : std::vector<Case>{
             {"Empty", {}, {0, 0, 1, 2, 4, 8, 16, 30, 30}, ""},
             {"Refused by the runner",
              {.json = offer},
              {0, 0, 1, 2, 4},
              "다른 원격 세션이 진행 중이라 연결을 받지 못했어요."},
             {"Unknown login", {.status = 401}, {0, 1, 2, 4}, "서버에 연결할 수 없어요 — 인증 거부(401)"},
             {"Unknown device", {.status = 410}, {0, 1, 2, 4}, "서버에 연결할 수 없어요 — 서버 응답 410"},
             {"Out of order",
              {.status = 500},
              {1, 2, 4, 8, 16, 30, 30},
              "서버에 연결할 수 없어요 — 서버 응답 500"},
             {"Forbidden",
              {.status = 403},
              {60, 60},
              "이 계정은 원격제어 권한이 없어요. 관리자에게 원격 기능을 요청해 주세요."},
             {"Too many", {.status = 429}, {10, 10}, ""},
             {"Out of reach", {.failure = "dns"}, {1, 2}, "서버에 연결할 수 없어요 — 네트워크 오류 (dns)"},
         }) {
        SCOPED_TRACE(name);
        std::vector<int64_t> times;
        backend_.answers["wait"] = [&times, reply = reply](const auto&) {
            times.push_back(UnixMs());
            return reply;
        };
        runner_.answers["startOwnDevice"] = rc::MethodAnswer::Error("BUSY", "");
        StoreLogin();
        Start();
        while (times.size() <= pauses.size()) RunFor(1s);
        for (size_t i = 0; i < pauses.size(); ++i) {
            EXPECT_NEAR(times[i + 1] - times[i], pauses[i] * 1000, 200) << i;
        }
        EXPECT_EQ(GetMessage(), message);
        EXPECT_TRUE(Dispose());
    }
}

// Signed in again by the user after he had removed this PC: one bad moment must not remove it again.
TEST_F(StandbyLoopTest, StillTakesUpARemovedDeviceAfterAFailedRequest) {
    StartSignedIn();
    backend_.answers["wait"] = [](const auto&) {
        return FakeBackend::Reply{.json = {{"unregistered", true}}};
    };
    RunFor(31s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Removed);

    int failures = 2;
    backend_.answers["register"] = [&](const rc::ApiRequest& request) {
        if (failures-- > 0) return FakeBackend::Reply{.status = 503};
        return FakeBackend::Reply{.json = {{"unregistered", !request.body->contains("resume")}}};
    };
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.after = 30s}; };
    controller_->RetryNow();
    RunFor(10s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

TEST_F(StandbyLoopTest, LeavesItToALaterWaitUntilItsUserWantsItBack) {
    StartSignedIn();
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.json = {{"superseded", true}}}; };
    RunFor(31s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Elsewhere);
    const size_t requests = backend_.requests.size();
    RunFor(10min);
    EXPECT_EQ(backend_.requests.size(), requests);

    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.after = 30s}; };
    controller_->ClaimWaiting();
    Settle();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_TRUE(backend_.requests[requests].body->at("resume").AsBool());
}

TEST_F(StandbyLoopTest, RegistersAgainWhenItsNameChangesWhileItWaits) {
    StartSignedIn();
    controller_->Rename("  창가 PC ");
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.after = 30s}; };
    RunFor(31s);
    EXPECT_EQ(backend_.CountRequests("register"), 2);
    EXPECT_EQ(backend_.requests[backend_.requests.size() - 2].body->at("name").AsString(), "창가 PC");
    controller_->Rename("office.example");
    EXPECT_EQ(controller_->profile.Get()->name, "");
}

TEST_F(StandbyLoopTest, StartsTheNewerVersionThatTheBackendWants) {
    StartSignedIn();
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.status = 426}; };
    desktop_.hasNewerVersion = true;
    RunFor(35s);
    EXPECT_EQ(desktop_.newerVersionStarts, 1);
    EXPECT_EQ(GetMessage(), "");
    desktop_.hasNewerVersion = false;
    RunFor(60s);
    EXPECT_EQ(GetMessage(), "서버에 연결할 수 없어요 — 서버 응답 426");
}

// It may refuse only the session.
TEST_F(StandbyLoopTest, StartsTheNewerVersionThatASessionNeeds) {
    StartSignedIn();
    desktop_.hasNewerVersion = true;
    Offer("nonce");
    runner_.WaitForCall("startOwnDevice");
    runner_.TellState({{"state", "error"}, {"ownDevice", true}, {"updateAvailable", true}});
    Settle();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_EQ(desktop_.newerVersionStarts, 1);
}

// Also while the loop finds out whether there is a newer version.
TEST_F(StandbyLoopTest, StaysSignedOutWhenTheBackendHasJustRefusedItsVersion) {
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.status = 426}; };
    for (int turns = 0; turns < 10; ++turns) {
        SCOPED_TRACE(turns);
        StoreLogin();
        controller_.emplace(services_, core_);
        controller_->Start();
        while (backend_.CountRequests("wait") == turns) QCoreApplication::processEvents();
        for (int turn = 0; turn < turns; ++turn) QCoreApplication::sendPostedEvents();
        controller_->SignOut();
        RunFor(1min);
        EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
        EXPECT_TRUE(Dispose());
    }
}

}  // namespace
