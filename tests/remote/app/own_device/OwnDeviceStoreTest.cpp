#include "remote/app/own_device/OwnDeviceStore.h"

#include "tests/remote/app/own_device/StandbyFixture.h"

namespace {

using OwnDeviceStoreTest = StandbyFixture;

TEST_F(OwnDeviceStoreTest, KeepsTheLoginInTheKeyringAndTellsALockedOneFromAnEmptyOne) {
    EXPECT_FALSE(Await(services_.store.LoadTokens(rc::MayAsk::No)).isStored);
    const rc::HostTokens tokens = {.server = kServer,
                                   .accessToken = "a",
                                   .refreshToken = "r",
                                   .accessExpiresAtMs = 1'800'000'000'001,
                                   .refreshExpiresAtMs = 1'900'000'000'002,
                                   .userId = "kim"};
    EXPECT_TRUE(Await(services_.store.SaveTokens(tokens, rc::MayAsk::No)));
    desktop_.isLocked = true;
    EXPECT_TRUE(Await(services_.store.LoadTokens(rc::MayAsk::No)).isRefused);
    EXPECT_EQ(Await(services_.store.LoadTokens(rc::MayAsk::Yes)).tokens, tokens);
}

TEST_F(OwnDeviceStoreTest, LetsOneAtATimeStandByAndWaitsForWhoeverIsOnHisWayOut) {
    std::unique_ptr<rc::WaitLock> first = Await(services_.store.AcquireWaitLock());
    ASSERT_TRUE(first);
    EXPECT_FALSE(Await(services_.store.AcquireWaitLock()));

    rc::OwnDeviceStore otherProcess(services_.native);
    EXPECT_FALSE(Await(otherProcess.AcquireWaitLock()));
    EXPECT_EQ(Await(otherProcess.GetWaitLockOwnerPid()), getpid());

    first->AnnounceEnd();
    Timer end([&] { first.reset(); });
    end.StartOnce(std::chrono::seconds(2));
    EXPECT_TRUE(Await(services_.store.AcquireWaitLock()));
    EXPECT_FALSE(first);
}

}  // namespace
