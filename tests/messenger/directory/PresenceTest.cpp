#include <gmock/gmock.h>

#include "messenger/directory/OrgSyncHandler.h"
#include "tests/messenger/page/HandlerFixture.h"

using testing::ElementsAre;

namespace {

class Presence : public HandlerFixture {
protected:
    Presence() {
        Join(handler);
        servers.SignIn("me");
    }

    CUserDirectory directory;
    COrgSyncHandler handler{directory, servers.httpClient};
};

}  // namespace

TEST_F(Presence, SubscribesUsersByOneRequestAndShowsHowTheyAre) {
    EXPECT_TRUE(handler.OnUserEvent(ParseJsonUtf8(R"(["a","b"])")));
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(Subscribe {"targetList":["a","b"],"targetType":"USER",)"
                            R"("topic":["INFO","NICK","ICON_PC","ICON_MOBILE","ICON_UC","PHOTO"]})"));
    servers.Answer("Subscribe", R"({"users":[{"userId":"a","icon":1}]})");
    EXPECT_EQ(bridge.TakeHeard(), QStringList(R"(presence [{"icon":1,"userId":"a"}])"));

    handler.OnUserEvent(ParseJsonUtf8(R"(["c"])"));
    servers.Answer("Subscribe", R"({"errorCode":5,"users":[{"userId":"c"}]})");
    EXPECT_EQ(bridge.TakeHeard(), QStringList());
    EXPECT_FALSE(handler.OnUserEvent(Json::arrayValue));
}
