// The server announces a new front end: its settings are fetched again, unnoticed by pages.

#include "messenger/page/FrontendUrls.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;

namespace {

class SettingsAfterAnAnnouncement : public SignInFixture {
protected:
    void SetUp() override { CompleteLogin(); }

    void Announce(int generation) {
        servers.Push(0x0105, R"({"key":"FE_RELOAD","value":"ver-1-2-3-g)" + std::to_string(generation) +
                                 R"(-0a1b2C3d"})");
    }
    bool AreAskedForWithin(std::chrono::milliseconds time) {
        for (auto left = time; left > 0ms; left -= 1s) {
            clock.Advance(1s);
            if (servers.IsWaiting("noop")) servers.Answer("noop", "{}");  // the line stays up
        }
        return servers.IsWaiting("SyncConfig");
    }
    void Tell(const std::string& version) {
        servers.Answer("SyncConfig",
                       R"({"lastSyncTime":8,"configs":{"FRONTEND_VERSION":")" + version + "\"}}");
    }
};

}  // namespace

TEST_F(SettingsAfterAnAnnouncement, AreFetchedOnceForAllThatWereAnnouncedMeanwhile) {
    Announce(5);
    Announce(6);
    EXPECT_TRUE(AreAskedForWithin(1min));
    EXPECT_EQ(servers.GetWaiting("SyncConfig")["lastSyncTime"], 7);
    Tell("ver-6");
    EXPECT_EQ(GetFrontendVersion(), "ver-6");
    Announce(5);
    Announce(6);
    EXPECT_FALSE(AreAskedForWithin(1min));

    Announce(7);
    EXPECT_TRUE(AreAskedForWithin(1min));
    Announce(8);
    AreAskedForWithin(1min);
    Tell("ver-7");
    EXPECT_TRUE(AreAskedForWithin(5s));
    Tell("ver-8");
    EXPECT_FALSE(AreAskedForWithin(10min));
}

TEST_F(SettingsAfterAnAnnouncement, AreGivenUpAfterThreeRetriesUntilTheNextOne) {
    Announce(5);
    for (const auto patience : {60s, 60s, 60s, 60s}) {
        ASSERT_TRUE(AreAskedForWithin(patience));
        servers.Fail("SyncConfig");
        EXPECT_FALSE(AreAskedForWithin(29s));
    }
    EXPECT_FALSE(AreAskedForWithin(10min));
    Announce(5);
    EXPECT_TRUE(AreAskedForWithin(1min));
}

TEST_F(SettingsAfterAnAnnouncement, AreLeftToTheNextSignInWhenTheSessionHasEnded) {
    Announce(5);
    Ask(R"({"action":"logout"})");
    EXPECT_FALSE(AreAskedForWithin(10min));
}
