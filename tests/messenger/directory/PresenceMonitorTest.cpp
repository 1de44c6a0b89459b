#include "messenger/directory/PresenceMonitor.h"

#include <gmock/gmock.h>

#include "messenger/common/Config.h"
#include "platform/ManualClock.h"
#include "tests/messenger/net/FakeServers.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr char kGoesAway[] = R"(SetPresence {"presence":2,"userId":"me"})";
constexpr char kComesBack[] = R"(SetPresence {"presence":1,"userId":"me"})";

class PresenceMonitor : public testing::Test {
protected:
    PresenceMonitor() {
        ProvideConfig({[this](const QString& key) { return key == "away" ? awaySetting : QString(); }, {}});
        servers.SignIn("me");
        monitor.Start();
    }
    ~PresenceMonitor() override { ProvideConfig({}); }

    // What the server is asked at the next tick, with the user idle for so long.
    std::vector<std::string> AskedWhenIdle(std::optional<std::chrono::milliseconds> idleTime) {
        user.info.idleTime = idleTime;
        clock.Advance(1s);
        return servers.TakeAsked();
    }
    std::vector<std::string> AskedAfterLock(bool isLocked) {
        user.info.isLocked = isLocked;
        monitor.OnSessionLockChange();
        return servers.TakeAsked();
    }
    void Accept() { servers.Answer("SetPresence", "{}"); }

    QString awaySetting;
    ManualClock clock;
    ManualIdleClock user;
    FakeServers servers;
    std::vector<int> tray;
    CPresenceMonitor monitor{servers.router, [this](int icon) { tray.push_back(icon); }};
};

}  // namespace

TEST_F(PresenceMonitor, SaysAwayWhenNobodyIsThereAndOnlineAtTheNextInput) {
    EXPECT_THAT(AskedWhenIdle(599'999ms), IsEmpty());
    EXPECT_THAT(AskedWhenIdle(10min), ElementsAre(kGoesAway));
    EXPECT_THAT(AskedWhenIdle(10min + 1s), IsEmpty()) << "it is on its way";
    Accept();
    EXPECT_THAT(AskedWhenIdle(10min + 2s), IsEmpty());
    EXPECT_THAT(AskedWhenIdle(200ms), ElementsAre(kComesBack));
    servers.Answer("SetPresence", R"({"errorCode":5})");
    clock.Advance(5s);
    EXPECT_THAT(AskedWhenIdle(1200ms), ElementsAre(kComesBack)) << "the server hasn't taken it yet";
    Accept();
    EXPECT_THAT(AskedWhenIdle(100ms), IsEmpty());
    EXPECT_THAT(tray, ElementsAre(1, 2, 1));
}

TEST_F(PresenceMonitor, SaysAwayAsSoonAsTheScreenIsLockedAndOnlineAtTheFirstInputAfterThat) {
    EXPECT_THAT(AskedAfterLock(true), ElementsAre(kGoesAway));
    Accept();
    AskedWhenIdle(5s);
    EXPECT_THAT(AskedWhenIdle(100ms), IsEmpty()) << "it is still locked";
    user.info.idleTime = 50ms;
    EXPECT_THAT(AskedAfterLock(false), IsEmpty());
    EXPECT_THAT(AskedWhenIdle(1050ms), IsEmpty()) << "that was the password";
    monitor.OnSuspend();
    EXPECT_THAT(AskedWhenIdle(20ms), IsEmpty());
    monitor.OnResume();
    EXPECT_THAT(AskedWhenIdle(10ms), ElementsAre(kComesBack));
}

TEST_F(PresenceMonitor, TakesTheUnlockForTheReturnWhereNobodyHearsInput) {
    EXPECT_THAT(AskedWhenIdle(std::nullopt), IsEmpty());
    EXPECT_THAT(AskedAfterLock(true), ElementsAre(kGoesAway));
    Accept();
    EXPECT_THAT(AskedWhenIdle(std::nullopt), IsEmpty());
    AskedAfterLock(false);
    EXPECT_THAT(AskedWhenIdle(std::nullopt), ElementsAre(kComesBack));
}

TEST_F(PresenceMonitor, LeavesAloneWhatTheUserHasChosen) {
    for (const int chosen : {2, 5}) {
        monitor.OnManualStatus(chosen);
        EXPECT_THAT(AskedAfterLock(true), IsEmpty());
        EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
        AskedAfterLock(false);
        EXPECT_THAT(AskedWhenIdle(0ms), IsEmpty());
    }
    monitor.OnManualStatus(1);
    awaySetting = R"({"enabled":false})";
    EXPECT_THAT(AskedAfterLock(true), IsEmpty());
    EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
}

TEST_F(PresenceMonitor, GoesBackToWhatItKnewWhenTheServerRefusesAChoice) {
    AskedAfterLock(true);
    Accept();
    AskedAfterLock(false);
    monitor.OnManualStatus(1);
    monitor.OnManualStatus(3);
    monitor.OnManualStatusRefused();
    monitor.OnManualStatusRefused();
    AskedWhenIdle(1s);
    EXPECT_THAT(AskedWhenIdle(0ms), ElementsAre(kComesBack));
    Accept();

    monitor.OnManualStatus(2);
    monitor.OnIconEvent(5);  // chosen on the phone meanwhile
    monitor.OnManualStatusRefused();
    EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
}

TEST_F(PresenceMonitor, SendsAChoiceAgainThatItsOwnRequestMayHaveOvertaken) {
    AskedAfterLock(true);
    monitor.OnManualStatus(3);
    Accept();
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(SetPresence {"presence":3,"userId":"me"})"));
    Accept();
    EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
    EXPECT_THAT(tray, ElementsAre(1, 3));
}

TEST_F(PresenceMonitor, WaitsForTheLine) {
    servers.LoseConnection();
    EXPECT_THAT(AskedAfterLock(true), IsEmpty());
    EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
    servers.SignIn("me");
    EXPECT_THAT(AskedWhenIdle(1h), ElementsAre(kGoesAway));
    Accept();
    AskedAfterLock(false);
    servers.LoseConnection();
    EXPECT_THAT(AskedWhenIdle(0ms), IsEmpty());
    servers.SignIn("me");
    EXPECT_THAT(AskedWhenIdle(1s), ElementsAre(kComesBack)) << "nobody has to move the mouse once more";
}

TEST_F(PresenceMonitor, EndsAnAwayThatTheServerTookWithoutSayingSo) {
    AskedAfterLock(true);
    servers.Fail("SetPresence");  // the lid was closed
    monitor.OnPresenceSnapshot(2);
    AskedAfterLock(false);
    AskedWhenIdle(1min);
    EXPECT_THAT(AskedWhenIdle(0ms), ElementsAre(kComesBack));
}

TEST_F(PresenceMonitor, FollowsWhatTheServerSaysOfTheUser) {
    AskedWhenIdle(10min);
    Accept();
    monitor.OnIconEvent(0);  // of an earlier line
    EXPECT_THAT(AskedWhenIdle(11min), IsEmpty());
    monitor.OnIconEvent(1);  // chosen on the phone
    EXPECT_THAT(AskedWhenIdle(12min), ElementsAre(kGoesAway));
    Accept();
    monitor.OnIconEvent(5);
    EXPECT_THAT(AskedWhenIdle(0ms), IsEmpty());
    EXPECT_THAT(tray, ElementsAre(1, 2, 0, 1, 2, 5));
}

TEST_F(PresenceMonitor, LeavesTheTrayOfflineWhenAnAnswerComesAfterTheEndOfTheLine) {
    AskedAfterLock(true);
    servers.LoseConnection();
    monitor.OnConnectionLost();
    Accept();
    EXPECT_EQ(tray.back(), 0);
}

TEST_F(PresenceMonitor, ForgetsAllAtTheSignOut) {
    AskedAfterLock(true);
    monitor.Stop();
    servers.AnswerAllLate();
    EXPECT_THAT(AskedWhenIdle(1h), IsEmpty());
    EXPECT_THAT(tray, ElementsAre(1, 0));
}

TEST_F(PresenceMonitor, AsksAServerThatRefusesLessAndLessOften) {
    int asked = 0;
    for (int second = 0; second < 3600; ++second) {
        AskedWhenIdle(1h);
        for (; servers.IsWaiting("SetPresence"); ++asked) servers.Answer("SetPresence", R"({"errorCode":5})");
        while (servers.IsWaiting("noop")) servers.Answer("noop", "{}");
    }
    EXPECT_LT(asked, 15);
    EXPECT_THAT(AskedAfterLock(true), ElementsAre(kGoesAway)) << "a lock doesn't wait";
}
