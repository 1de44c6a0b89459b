#include "messenger/common/Json.h"
#include "messenger/sync/SyncCacheV3Tracker.h"
#include "tests/messenger/bridge/SignInFixture.h"

TEST_F(SignInFixture, ChecksItsNotificationsOnEachHeartbeatAsLongAsTheLineStands) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    servers.Answer("HI", R"({"syncCacheV3Domains":["noti"]})");

    Json::Value answer;
    answer["syncCache"] = servers.GetWaiting("noop")["syncCache"];
    EXPECT_EQ(answer["syncCache"]["op"], "begin");
    answer["syncCache"]["epoch"] = "e";
    answer["syncCache"]["issued"] = "0";
    servers.Answer("noop", JsonToUtf8(answer));

    servers.Push(KelPush::NotificationEvent,
                 R"({"notiCode":"n","syncCache":{"epoch":"e","domain":"noti","index":"1"}})");
    SettleDbJobs();
    clock.Advance(std::chrono::minutes(1));
    EXPECT_EQ(servers.GetWaiting("noop")["syncCache"]["op"], "check");
    EXPECT_EQ(servers.GetWaiting("noop")["syncCache"]["domains"][0]["applied"], "1");

    servers.LoseConnection();
    EXPECT_TRUE(GetSyncCacheV3Tracker().BuildCheck().isNull());
}
