#include "messenger/common/Json.h"
#include "tests/messenger/bridge/BridgeFixture.h"

TEST_F(BridgeTest, SignsOutWhenTheServerRefusesTheLoginAndTellsThePagesWhy) {
    Bridge();
    kelClient.HiAsync("kel.example", 1, "u1", "access", {});
    servers.Connect();
    servers.Answer("HI", "{}");
    credentials.SaveRefreshToken("token");
    page.posts.clear();

    Bridge().ForceLogout("refresh 거부");
    EXPECT_FALSE(kelClient.IsConnected());
    EXPECT_FALSE(credentials.HasSavedRefreshToken());
    EXPECT_EQ(window.asked, QStringList("login layout"));
    EXPECT_EQ(page.posts.filter("event\":"),
              QStringList({R"({"event":"forceLogout","message":"Token expired","reason":"TOKEN_EXPIRED"})",
                           R"({"event":"kelDisconnected"})"}));
    EXPECT_EQ(TakeCalls(), QStringList("_logoutResolve({})"));
}

TEST_F(BridgeTest, CompletesASignOutThatFindsNoLineUnderItsOwnNameOnly) {
    extensions.AddCommand("other",
                          [&](const JsRequestContext&, const Json::Value&) { Bridge().ForceLogout(""); });
    EXPECT_EQ(CallsAfter(R"({"action":"other","_callbackId":"7"})"), QStringList("_logoutResolve({})"));
}

TEST_F(BridgeTest, ShowsALineThatCameUpForNothingAsDown) {
    Bridge();
    kelClient.HiAsync("kel.example", 1, "u1", "access", {});
    servers.Connect();
    servers.Answer("HI", R"({"errorCode":5})");
    EXPECT_EQ(page.posts.filter("kel"),
              QStringList({R"({"event":"kelConnected"})", R"({"event":"kelDisconnected"})"}));
    EXPECT_EQ(TakeCalls(), QStringList());
}

TEST_F(BridgeTest, ShowsPresenceWithoutWhatIsNobodysAndTheReaderAsOnline) {
    session.GetRouter().SetUserId("me");
    Bridge().EmitPresenceUpdate(ParseJsonUtf8(
        R"([{"userId":"me","icon":0,"nick":"n","secret":1},{"userId":"you","icon":0},{"icon":1},5])"));
    EXPECT_EQ(
        page.posts,
        QStringList(R"({"command":"presenceUpdate","data":{"users":[{"icon":1,"nick":"n","userId":"me"},)"
                    R"({"icon":0,"userId":"you"}]},"event":"kelPush"})"));
}
