#include "remote/app/own_device/OwnDeviceStore.h"

#include <QFile>
#include <QProcess>

#include "tests/remote/app/own_device/StandbyFixture.h"

namespace {

using OwnDeviceStoreTest = StandbyFixture;

TEST_F(OwnDeviceStoreTest, KeepsTheLoginInTheKeyringAndTellsALockedOneFromAnEmptyOne) {
    EXPECT_FALSE(Await(services_.store.LoadTokens(rc::MayAsk::No)).isRefused);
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

TEST_F(OwnDeviceStoreTest, KeepsTheProfileAndBeginsAnewWithADamagedOne) {
    const rc::OwnDeviceProfile first = Await(services_.store.LoadProfile());
    EXPECT_TRUE(rc::OwnDeviceProfile::IsValidDeviceId(first.deviceId));
    EXPECT_EQ(Await(services_.store.LoadProfile()), first);
    const rc::OwnDeviceProfile named = {
        .deviceId = first.deviceId, .name = "사무실", .server = kServer, .autoStart = true};
    EXPECT_TRUE(Await(services_.store.SaveProfile(named)));
    EXPECT_EQ(Await(services_.store.LoadProfile()), named);

    const QString path = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device.json";
    const std::string id = R"("deviceId":"01234567-89ab-4def-8123-456789abcdef")";
    ReplaceFile(path, R"({"version":7,"name":"  ","autoStart":"true","server":"http://a",)" + id + "}");
    EXPECT_EQ(Await(services_.store.LoadProfile()),
              rc::OwnDeviceProfile{.deviceId = "01234567-89ab-4def-8123-456789abcdef"});
    for (const char* damaged : {"", "{", R"({"deviceId":"01234567-89AB-4DEF-8123-456789ABCDEF"})",
                                R"({"deviceId":"01234567-89ab-1def-8123-456789abcdef"})"}) {
        ReplaceFile(path, damaged);
        const rc::OwnDeviceProfile fresh = Await(services_.store.LoadProfile());
        EXPECT_TRUE(rc::OwnDeviceProfile::IsValidDeviceId(fresh.deviceId)) << damaged;
        EXPECT_EQ(Await(services_.store.LoadProfile()), fresh) << damaged;
    }
}

TEST_F(OwnDeviceStoreTest, TakesACodeFromItsFileOnceAndNeverAnythingElse) {
    const QString path = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device_pair.json";
    EXPECT_EQ(Await(services_.store.TakePairRequest()), std::nullopt);
    const std::string fits = R"({"code":"abcd-1234"})" + std::string(4076, ' ');
    for (const auto& [content, code] : std::vector<std::pair<std::string, std::string>>{
             {R"({"code":"abcd-1234","be":"https://remote.example"})", "ABCD1234"},
             {fits, "ABCD1234"},
             {fits + ' ', ""},
             {"<html>", ""}}) {
        ASSERT_EQ(ReplaceFile(path, content), 0);
        EXPECT_TRUE(services_.store.HasPairRequest());
        const std::optional<rc::PairRequest> request = Await(services_.store.TakePairRequest());
        ASSERT_TRUE(request);
        EXPECT_EQ(request->code, code);
        EXPECT_EQ(Await(services_.store.TakePairRequest()), std::nullopt);
        EXPECT_EQ(Await(services_.store.SweepPairClaims()), 0) << "it is gone already";
    }
}

TEST_F(OwnDeviceStoreTest, SweepsWhatDeadProcessesHaveTakenAndNothingElse) {
    const QString claim = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device_pair.json.claim.";
    for (int number = 0; number < 40; ++number) ReplaceFile(claim + "7." + QString::number(number), "{}");
    const QStringList others = {claim + "7.1.bak", claim + "12345678901.1"};
    for (const QString& other : others) ReplaceFile(other, "{}");
    for (const int count : {32, 8, 0}) EXPECT_EQ(Await(services_.store.SweepPairClaims()), count);
    for (const QString& other : others) EXPECT_TRUE(QFile::exists(other)) << other.toStdString();
}

TEST_F(OwnDeviceStoreTest, LetsOneAtATimeStandByAndWaitsForWhoeverIsOnHisWayOut) {
    std::unique_ptr<rc::WaitLock> first = Await(services_.store.AcquireWaitLock());
    ASSERT_TRUE(first);

    rc::OwnDeviceStore otherProcess(services_.native);
    EXPECT_FALSE(Await(otherProcess.AcquireWaitLock()));
    EXPECT_EQ(Await(otherProcess.GetWaitLockOwnerPid()), getpid());

    Timer end([&] { first.reset(); });
    end.StartOnce(std::chrono::seconds(2));
    EXPECT_TRUE(Await(services_.store.AcquireWaitLock()));
    EXPECT_FALSE(first);
}

TEST_F(OwnDeviceStoreTest, KeepsTheRightFromProgramsThatItStarts) {
    std::unique_ptr<rc::WaitLock> lock = Await(services_.store.AcquireWaitLock());
    QProcess started;
    started.start("sleep", {"30"});
    ASSERT_TRUE(started.waitForStarted());
    lock.reset();
    EXPECT_TRUE(Await(rc::OwnDeviceStore(services_.native).AcquireWaitLock()));
    started.kill();
    started.waitForFinished();
}

TEST_F(OwnDeviceStoreTest, TellsAnUnusableLockFileFromOneThatAnotherHolds) {
    const QString file = rc::OwnDeviceStore::GetDefaultFolder() + "/own_device.lock";
    CreateDirectoryTree(file);
    EXPECT_THROW(Await(services_.store.AcquireWaitLock()), rc::WaitLockUnavailable);
    RemoveTree(file);
    EXPECT_TRUE(Await(services_.store.AcquireWaitLock()));
    for (const auto& [text, pid] :
         std::vector<std::pair<std::string, int64_t>>{{"12\n", 12}, {"0", 0}, {"-3", 0}, {"x", 0}}) {
        ReplaceFile(file + ".pid", text);
        EXPECT_EQ(Await(services_.store.GetWaitLockOwnerPid()), pid) << text;
    }
}

}  // namespace
