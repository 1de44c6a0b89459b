#include <gmock/gmock.h>

#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/net/SubscribeMgr.h"
#include "tests/messenger/page/HandlerFixture.h"

using testing::ElementsAre;

namespace {

class Presence : public HandlerFixture {
protected:
    Presence() {
        Join(handler);
        Join(presence);
        servers.SignIn("me");
        CSubscribeMgr::GetInstance().SetSubscriber(&handler);
    }
    ~Presence() override {
        CSubscribeMgr::GetInstance().SetSubscriber(nullptr);
        CSubscribeMgr::GetInstance().Clear();
    }

    CUserDirectory directory;
    COrgSyncHandler handler{directory, servers.httpClient};
    CPresenceMonitor monitor{servers.router, [](int) {}};
    CPresenceHandler presence{{monitor, handler, directory}};
};

}  // namespace

TEST_F(Presence, SubscribesUsersByOneRequestAndShowsHowTheyAre) {
    EXPECT_TRUE(handler.OnUserEvent(ParseJsonUtf8(R"(["a","b"])")));
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(Subscribe {"targetList":["a","b"],"targetType":"USER",)"
                            R"("topic":["INFO","NICK","ICON_PC","ICON_MOBILE","ICON_UC","PHOTO"]})"));
    servers.Answer("Subscribe", R"({"users":[{"userId":"a","icon":1}]})");
    EXPECT_EQ(bridge.TakeHeard(), QStringList(R"(presence [{"icon":1,"userId":"a"}])"));

    EXPECT_FALSE(handler.OnUserEvent(Json::arrayValue));
}

TEST_F(Presence, SubscribesAgainWhatTheServerHasRefused) {
    const std::string ownNews = R"(Subscribe {"targetList":["me"],"targetType":"USER","topic":["INFO"]})";
    CSubscribeMgr::GetInstance().AddRef("c", Subscribe::Now);
    const std::vector<std::string> refused = servers.TakeAsked();
    for (const int pause : {5, 10}) {
        servers.Answer("Subscribe", R"({"errorCode":5,"users":[{"userId":"c"}]})");
        EXPECT_EQ(bridge.TakeHeard(), QStringList());
        Wait(std::chrono::seconds(pause - 1));
        EXPECT_FALSE(servers.IsWaiting("Subscribe"));
        Wait(std::chrono::seconds(1));
        servers.Answer("Subscribe", "{}");  // the news of the organisation
        EXPECT_THAT(servers.TakeAsked(), testing::IsSupersetOf({ownNews, refused[0]}));
    }
    servers.Answer("Subscribe", "{}");
    Wait(std::chrono::minutes(20));
    EXPECT_FALSE(servers.IsWaiting("Subscribe"));
}

TEST_F(Presence, CountsAsChosenWhenTheServerHasTakenIt) {
    ManualIdleClock user;
    monitor.Start();
    for (const auto& [answer, heard, asked] : std::vector<std::tuple<const char*, QString, size_t>>{
             {R"({"errorCode":5})", R"(_9Reject({"errorCode":5}))", 1},
             {R"({"errorCode":0})", R"(_9Resolve({"errorCode":0}))", 0}}) {
        monitor.OnIconEvent(1);
        user.info.idleTime = std::chrono::hours(1);
        clock.Advance(std::chrono::seconds(1));
        servers.Answer("SetPresence", "{}");  // away
        presence.changeStatus({.callbackId = "9"}, ParseJsonUtf8(R"({"presence":5})"));
        EXPECT_THAT(servers.TakeAsked(), testing::Contains(R"(SetPresence {"presence":5,"userId":"me"})"));
        servers.Answer("SetPresence", answer);
        EXPECT_EQ(bridge.TakeHeard(), QStringList(heard));
        user.info.idleTime = std::chrono::seconds(0);
        clock.Advance(std::chrono::seconds(1));
        EXPECT_EQ(servers.TakeAsked().size(), asked) << "to bring the user back";
        if (servers.IsWaiting("SetPresence")) servers.Answer("SetPresence", "{}");
    }
}
