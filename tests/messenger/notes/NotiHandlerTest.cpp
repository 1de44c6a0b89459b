#include "messenger/notes/NotiHandler.h"

#include <gmock/gmock.h>

#include "messenger/net/KelCommands.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Notifications : public HandlerFixture {
protected:
    Notifications() {
        Join(notifications);
        notifications.SetReadyCallback([this] { bridge.heard += "ready"; });
        OpenStores("me");
        servers.SignIn("me");
    }

    // A request of a page, whose callback id is 1.
    using Command = void (CNotiHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request = "{}") {
        (notifications.*command)({.callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    void Push(int code, const std::string& notiCode) {
        EXPECT_TRUE(notifications.OnPush(code, ParseJsonUtf8(R"({"notiCode":")" + notiCode + "\"}")));
    }

    // Their codes, each with its mark.
    static std::string Stored() {
        return SelectValues(*DBMgr::GetInstance().Get<CNotiDB>(), "notiCode || read", "notis");
    }

    CSyncSeqEngine engine{servers.router};
    CNotiHandler notifications{engine};
};

}  // namespace

TEST_F(Notifications, ComeFromTheServerWhenAPageAsksForItsBox) {
    Ask(&CNotiHandler::syncNoti);
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("SyncNoti")),
              R"({"notiEventOffset":0,"reset":true,"userId":"me"})");
    Answer("SyncNoti", R"({"hasMore":true,"lastEventId":3000000000,"notiList":[{"notiCode":"a"}],"events":[
        {"eventId":3000000007,"command":"NotificationEvent","noti":{"notiCode":"b","read":true}}]})");
    EXPECT_EQ(servers.GetWaiting("SyncNoti")["notiEventOffset"], Json::Int64(3000000007));
    Answer("SyncNoti", R"({"lastSyncTime":5})");
    EXPECT_EQ(Stored(), "a0 b1 ");
    const Json::Value box = TakeAnswer();
    EXPECT_EQ(box["errorCode"], 0);
    EXPECT_EQ(box["notis"].size(), 2);
    EXPECT_EQ(box["counts"]["unread"], 1);
}

TEST_F(Notifications, AreShownAsStoredWhenTheServerRefusesAndComeLater) {
    Push(KelPush::NotificationEvent, "a");
    Ask(&CNotiHandler::syncNoti);
    Answer("SyncNoti", R"({"errorCode":5})");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("notiCode":"a")")));
    Wait(std::chrono::seconds(5));
    Answer("SyncNoti", R"({"notiList":[{"notiCode":"b"}]})");
    EXPECT_THAT(TakeHeard(), ElementsAre("ready"));
    EXPECT_EQ(Stored(), "a0 b0 ");
}

// Against a server that never comes to an end.
TEST_F(Notifications, AreAskedForInFiftyPagesAtATime) {
    notifications.StartNotiSync();
    SettleDbJobs();
    int pages = 0;
    for (; servers.IsWaiting("SyncNoti"); ++pages) {
        Answer("SyncNoti", R"({"hasMore":true,"events":[{"eventId":)" + std::to_string(pages + 1) + "}]}");
    }
    EXPECT_EQ(pages, 50);
    EXPECT_THAT(TakeHeard(), ElementsAre("ready"));
    for (; pages < 150; ++pages) {
        if (pages % 50 == 0) Wait(std::chrono::seconds(5));
        Answer("SyncNoti", R"({"hasMore":true,"events":[{"eventId":)" + std::to_string(pages + 1) + "}]}");
    }
}

TEST_F(Notifications, AreShownAlsoWhileNewOnesKeepComing) {
    Ask(&CNotiHandler::syncNoti);
    int requests = 0;
    for (; servers.IsWaiting("SyncNoti") && requests < 10; ++requests) {
        Push(KelPush::NotificationEvent, std::to_string(requests));
        Answer("SyncNoti", "{}");
    }
    EXPECT_EQ(requests, 4);
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("notiCode":"3")")));
    Wait(std::chrono::seconds(5));
    Answer("SyncNoti", "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre("ready"));
}

TEST_F(Notifications, ArePagedThrough) {
    for (int number = 100; number < 310; ++number) Push(KelPush::NotificationEvent, std::to_string(number));
    for (const auto& [request, size] :
         std::vector<std::pair<std::string, unsigned>>{{"{}", 50},
                                                       {R"({"limit":0,"offset":-5})", 50},
                                                       {R"({"limit":"7"})", 50},
                                                       {R"({"limit":500})", 200},
                                                       {R"({"limit":20,"offset":200})", 10}}) {
        Ask(&CNotiHandler::loadMoreNotis, request);
        EXPECT_EQ(TakeAnswer()["notis"].size(), size) << request;
    }
    Ask(&CNotiHandler::getNotiCounts);
    EXPECT_EQ(TakeAnswer()["counts"]["total"], 210);
}

TEST_F(Notifications, ChangeOnceTheServerAgrees) {
    for (const char* code : {"a", "b", "c", "d"}) Push(KelPush::NotificationEvent, code);
    Ask(&CNotiHandler::readNoti, R"({"notiCode":"a"})");
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("ReadNoti")),
              R"({"deviceType":"PC","notiCode":["a"],"readUserId":"me"})");
    EXPECT_EQ(Stored(), "a0 b0 c0 d0 ");
    Answer("ReadNoti", "{}");
    EXPECT_EQ(Stored(), "a1 b0 c0 d0 ");
    Ask(&CNotiHandler::deleteNoti, R"({"notiCode":["b","c"],"receive":true})");
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("DeleteNoti")),
              R"({"deleteUserId":"me","deviceType":"PC","notiCode":["b","c"],"receive":true})");
    Answer("DeleteNoti", "{}");
    EXPECT_EQ(Stored(), "a1 d0 ");
    TakeHeard();

    Ask(&CNotiHandler::deleteNoti, R"({"notiCode":"d"})");
    Answer("DeleteNoti", R"({"errorCode":5,"errorMessage":"no"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":5,"errorMessage":"no"}))"));
    Ask(&CNotiHandler::readAllNotis);
    Answer("ReadAllNoti", R"({"dateTime":7,"eventId":"8"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"dateTime":7,"errorCode":0,"eventId":0}))"));
    EXPECT_EQ(Stored(), "a1 d1 ");

    Ask(&CNotiHandler::readAllNotis);
    notifications.OnPush(KelPush::NotificationEvent, ParseJsonUtf8(R"({"notiCode":"e","eventId":9})"));
    Answer("ReadAllNoti", R"({"eventId":8})");
    EXPECT_EQ(Stored(), "a1 d1 e0 ") << "it came after that";
}

TEST_F(Notifications, AreNotBroughtBackByAPageFromBeforeTheirDeletion) {
    notifications.StartNotiSync();
    SettleDbJobs();
    Push(KelPush::DeleteNotiEvent, "a");
    Answer("SyncNoti", R"({"lastEventId":1,"notiList":[{"notiCode":"a"}]})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Answer("SyncNoti", R"({"events":[{"eventId":2,"eventType":"DEL","notiCode":"a"}]})");
    EXPECT_EQ(Stored(), "");
}

TEST_F(Notifications, ThatAreLateBelongToALineThatIsLost) {
    Ask(&CNotiHandler::syncNoti);
    notifications.OnConnectionLost();
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("notis":[])")));
    notifications.StartNotiSync();
    SettleDbJobs();
    Answer("SyncNoti", R"({"lastEventId":9,"notiList":[{"notiCode":"old"}]})");
    EXPECT_EQ(servers.GetWaiting("SyncNoti")["notiEventOffset"], 0);
    Answer("SyncNoti", R"({"lastEventId":9,"notiList":[{"notiCode":"new"}]})");
    EXPECT_EQ(Stored(), "new0 ");
}
