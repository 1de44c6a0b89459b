#include "remote/app/own_device/OwnDeviceController.h"

#include <QDir>

#include "tests/remote/app/own_device/StandbyFixture.h"

using rc::OwnDevicePhase;
using namespace std::chrono_literals;

namespace {

class OwnDeviceControllerTest : public StandbyFixture {
protected:
    // From its start this PC is busy for 5 seconds: the login is renewed, the PC registered, asked for, shown
    // and left, and each of that takes half a second. It is stopped after so many turns of the event loop and
    // tenths of a second.
    void StartBusyLife(int turns, int tenths) {
        for (const std::string name : {"refresh", "register"}) {
            backend_.answers[name] = [usual = usual_.at(name)](const auto& request) {
                FakeBackend::Reply reply = usual(request);
                reply.after = 500ms;
                return reply;
            };
        }
        backend_.answers["wait"] = [](const auto&) {
            return FakeBackend::Reply{.json = {{"hostNonce", "nonce"}}, .after = 500ms};
        };
        controller_.emplace(services_, core_);
        controller_->Start();
        for (int turn = 0; turn < turns; ++turn) {
            QThreadPool::globalInstance()->waitForDone();
            QCoreApplication::processEvents();
        }
        for (int tenth = 0; tenth < tenths; ++tenth) {
            RunFor(100ms);
            const bool isConnected = GetPhase() == OwnDevicePhase::Connected;
            if (GetPhase() == OwnDevicePhase::Connecting || isConnected)
                TellSession(isConnected ? "ended" : "connected");
        }
    }

    void TellSession(const char* state) { runner_.TellState({{"state", state}, {"ownDevice", true}}); }

    // Moments of a busy life, the first ones close together: much happens at the start.
    struct Moment {
        int turns = 0, tenths = 0;
    };
    static std::vector<Moment> GetMoments() {
        std::vector<Moment> moments;
        for (int turn = 0; turn < 20; ++turn) moments.push_back({.turns = turn});
        for (int tenth = 1; tenth < 50; ++tenth) moments.push_back({.tenths = tenth});
        return moments;
    }

    const std::map<std::string, FakeBackend::Script> usual_ = backend_.answers;
};

TEST_F(OwnDeviceControllerTest, AsksForALoginWhenThereIsNone) {
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    EXPECT_EQ(controller_->GetDeviceName(), "office.example");
    EXPECT_EQ(controller_->GetServerOrigin(), kServer);
}

TEST_F(OwnDeviceControllerTest, SignsOutForGoodAtAnyMoment) {
    for (const Moment& moment : GetMoments()) {
        SCOPED_TRACE(testing::Message() << moment.turns << " turns, " << moment.tenths << " tenths");
        StoreLogin(1s);
        StartBusyLife(moment.turns, moment.tenths);
        const bool hasSession = controller_->state.Get().HasSession();
        runner_.calls.clear();
        controller_->SignOut();
        EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
        RunFor(5s);
        EXPECT_EQ(runner_.calls.contains("stop"), hasSession);
        EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
        EXPECT_FALSE(desktop_.login);
        EXPECT_TRUE(backend_.liveTokens.empty());
        EXPECT_FALSE(backend_.isRegistered);
        const size_t requests = backend_.requests.size();
        RunFor(1min);
        EXPECT_EQ(backend_.requests.size(), requests);
        EXPECT_TRUE(Dispose());
    }
}

TEST_F(OwnDeviceControllerTest, IsStillSignedInAfterItsEndAtAnyMoment) {
    StoreLogin(1s);
    for (const Moment& moment : GetMoments()) {
        SCOPED_TRACE(testing::Message() << moment.turns << " turns, " << moment.tenths << " tenths");
        StartBusyLife(moment.turns, moment.tenths);
        EXPECT_TRUE(Dispose());
        ASSERT_TRUE(desktop_.login);
        EXPECT_EQ(backend_.liveTokens, std::set{rc::HostTokens::Decode(*desktop_.login)->refreshToken});
    }
}

// Whether its user refuses to open it, or is away and the program ends.
TEST_F(OwnDeviceControllerTest, SignsOutForGoodThoughTheKeyringIsLocked) {
    StoreLogin();
    Start();
    desktop_.isLocked = true;
    desktop_.opensWhenAsked = false;
    controller_->SignOut();
    RunFor(1min);
    EXPECT_TRUE(backend_.liveTokens.empty());
    EXPECT_EQ(desktop_.passwordQuestions, 1);
    desktop_.isLocked = false;
    RunFor(31s);
    EXPECT_FALSE(desktop_.login);
    EXPECT_TRUE(Dispose());

    StoreLogin();
    Start();
    desktop_.isLocked = desktop_.isUserAway = true;
    controller_->SignOut();
    Dispose();
    EXPECT_TRUE(backend_.liveTokens.empty());
}

// After hours without a request, as in a long session.
TEST_F(OwnDeviceControllerTest, SignsOutWithALoginThatStillCounts) {
    StoreLogin();
    Start();
    clock_.SetUnixMs(UnixMs() + 2 * 3'600'000);
    controller_->SignOut();
    RunFor(1s);
    const auto removal = std::ranges::find(backend_.requests, "DELETE", &rc::ApiRequest::method);
    ASSERT_NE(removal, backend_.requests.end());
    EXPECT_EQ(removal->accessToken, "access-2");
    EXPECT_TRUE(backend_.liveTokens.empty());
}

TEST_F(OwnDeviceControllerTest, EndsInTimeThoughTheBackendIsSilent) {
    for (auto& [name, answer] : backend_.answers) {
        answer = [](const auto&) { return FakeBackend::Reply{.after = 24h}; };
    }
    for (const bool signsOut : {false, true}) {
        StoreLogin(1s);
        Start();
        if (signsOut) controller_->SignOut();
        EXPECT_TRUE(Dispose());
        EXPECT_EQ(desktop_.login.has_value(), !signsOut);
    }
}

// Its user leaves the screen and comes back, twice, while the login is still being renewed.
TEST_F(OwnDeviceControllerTest, FollowsOthersThatStillFinishTheirWork) {
    StoreLogin(1s);
    rc::OwnDeviceController first(services_, core_), second(services_, core_);
    backend_.answers["refresh"] = [this](const auto& request) {
        FakeBackend::Reply reply = usual_.at("refresh")(request);
        reply.after = 5s;
        return reply;
    };
    for (rc::OwnDeviceController* left : {&first, &second}) {
        left->Start();
        RunFor(1s);
        left->Dispose([] {});
    }
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Loading);
    RunFor(9s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

// Wherever it waits, nothing of it may run afterwards.
TEST_F(OwnDeviceControllerTest, CanBeDestroyedAtAnyMoment) {
    for (const Moment& moment : GetMoments()) {
        StoreLogin(1s);
        StartBusyLife(moment.turns, moment.tenths);
        controller_.reset();
    }
    Settle();
}

TEST_F(OwnDeviceControllerTest, LeavesStandingByToTheWindowThatDoesSoAndTakesOverFromIt) {
    StoreLogin();
    rc::OwnDeviceStore otherProcess(services_.native);
    std::unique_ptr<rc::WaitLock> lock = Await(otherProcess.AcquireWaitLock());
    ReplaceFile(rc::OwnDeviceStore::GetDefaultFolder() + "/own_device.lock.pid", "4242\n");
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Elsewhere);
    RunFor(2min);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Elsewhere);
    EXPECT_TRUE(backend_.requests.empty());
    EXPECT_TRUE(desktop_.login);
    EXPECT_EQ(desktop_.activatedPids, std::vector<int64_t>{4242}) << "once, and not again by itself";

    lock.reset();
    RunFor(30s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

TEST_F(OwnDeviceControllerTest, TakesOverThisPcUnderTheNameThatTheOtherWindowHasGivenIt) {
    StoreLogin();
    rc::OwnDeviceStore otherProcess(services_.native);
    std::unique_ptr<rc::WaitLock> lock = Await(otherProcess.AcquireWaitLock());
    Start();
    rc::OwnDeviceProfile renamed = Await(otherProcess.LoadProfile());
    renamed.name = "창가 자리";
    Await(otherProcess.SaveProfile(renamed));
    lock.reset();
    RunFor(30s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_EQ(controller_->GetDeviceName(), renamed.name);
}

// By that the next start knows what it is for, should the keyring be locked.
TEST_F(OwnDeviceControllerTest, NotesTheServerOfItsLoginAlsoWhenTheProfileWasLost) {
    StoreLogin();
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_EQ(Await(services_.store.LoadProfile()).server, kServer);
}

// The disk may be full for a while. At its next start this PC would be a second one on its user's list.
TEST_F(OwnDeviceControllerTest, SavesWhichDeviceItIsAsSoonAsItCan) {
    const QString path = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device.json";
    ASSERT_TRUE(QDir().mkpath(path));
    Start();
    controller_->RedeemPairCode("ABCD1234", [](bool) {});
    RunFor(1min);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    ASSERT_TRUE(QDir().rmdir(path));
    RunFor(1min);
    EXPECT_EQ(Await(services_.store.LoadProfile()), controller_->profile.Get());
}

TEST_F(OwnDeviceControllerTest, TriesAgainWhenTheLockFileCannotBeUsed) {
    StoreLogin();
    const QString path = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device.lock";
    ASSERT_TRUE(QDir().mkpath(path));
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Error);
    EXPECT_NE(GetMessage().find(path.toStdString()), std::string::npos);
    ASSERT_TRUE(QDir().rmdir(path));
    controller_->RetryNow();
    Settle();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

// As after an automatic login, which opens no keyring.
TEST_F(OwnDeviceControllerTest, StandsByAsSoonAsSomebodyOpensTheKeyring) {
    StoreLogin();
    desktop_.isLocked = true;
    desktop_.opensWhenAsked = false;
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    EXPECT_EQ(desktop_.passwordQuestions, 1);
    RunFor(1h);
    EXPECT_EQ(desktop_.passwordQuestions, 1);
    EXPECT_TRUE(desktop_.login);
    desktop_.isLocked = false;
    RunFor(31s);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
}

TEST_F(OwnDeviceControllerTest, EndsAtOnceWhileTheKeyringWaitsForItsUser) {
    StoreLogin();
    desktop_.isLocked = desktop_.isUserAway = true;
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Loading);
    bool isDrained = false;
    controller_->Dispose([&] { isDrained = true; });
    Settle();
    EXPECT_TRUE(isDrained);
}

// He has just refused it, and isn't asked a second time.
TEST_F(OwnDeviceControllerTest, AsksOnceForTheKeyringWhenItsUserSignsIn) {
    Start();
    StoreLogin();
    desktop_.isLocked = true;
    desktop_.opensWhenAsked = false;
    controller_->RedeemPairCode("ABCD1234", [](bool) {});
    RunFor(1min);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_EQ(desktop_.passwordQuestions, 1);
}

TEST_F(OwnDeviceControllerTest, TellsWhileTheKeyringDoesNotTakeTheLogin) {
    StoreLogin(61s);  // each wait is followed by a renewal
    desktop_.takesLogins = false;
    Start();
    RunFor(1min);
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_NE(GetMessage().find("금고에 저장하지 못했어요"), std::string::npos);
    EXPECT_FALSE(desktop_.login);  // that one would be refused
    desktop_.takesLogins = true;
    RunFor(31s);
    EXPECT_EQ(GetMessage(), "");
    EXPECT_TRUE(desktop_.login);
}

TEST_F(OwnDeviceControllerTest, IsWithinReachThoughTheKeyringIsSilent) {
    StoreLogin(61s);
    Start();
    desktop_.isSilent = true;
    RunFor(1min);
    const int64_t waits = backend_.CountRequests("wait");
    RunFor(5min);
    EXPECT_EQ(backend_.CountRequests("wait"), waits + 10);
}

TEST_F(OwnDeviceControllerTest, StaysSignedInThoughTheClockIsAMonthAhead) {
    StoreLogin();
    clock_.SetUnixMs(UnixMs() + std::chrono::milliseconds(31 * 24h).count());
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::Waiting);
    EXPECT_TRUE(desktop_.login);
}

TEST_F(OwnDeviceControllerTest, TakesNoLoginOfAServerThatNobodyVouchesFor) {
    StoreLogin(1h, "https://foreign.example:443");
    Start();
    EXPECT_EQ(
        GetMessage(),
        "로그인했던 서버(https://foreign.example:443)를 이 PC 가 더 이상 신뢰하지 않아요. 연결을 멈췄어요 — "
        "다시 로그인해 주세요.");
    EXPECT_FALSE(desktop_.login);
    EXPECT_TRUE(backend_.requests.empty());
}

TEST_F(OwnDeviceControllerTest, EndsTheLoginThatTheBackendWillNotRenew) {
    StoreLogin(1s);
    backend_.liveTokens.clear();
    Start();
    EXPECT_EQ(GetPhase(), OwnDevicePhase::SignedOut);
    EXPECT_EQ(GetMessage(), "로그인이 만료됐어요. 다시 로그인해 주세요.");
    EXPECT_FALSE(desktop_.login);
}

}  // namespace
