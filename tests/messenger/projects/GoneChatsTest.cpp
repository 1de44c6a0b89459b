// Threads keep a copy of the chat that they are about, which must not outlive it.

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/GoneChats.h"
#include "tests/messenger/projects/ProjectFixture.h"
#include "tests/messenger/store/StoreTools.h"

using namespace std::chrono_literals;

class GoneChats : public ProjectFixture {
protected:
    GoneChats() {
        Chats().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode": "r", "channelType": "GROUP"}])"));
        Chats().AddMember("r", "kim", 1);
        Receive("c1", 1);
        OpenThread("c1");
    }

    static CChatDB& Chats() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static void Receive(const std::string& chatCode, int chatType) {
        Chats().UpsertChatsJson(ParseJsonUtf8(R"([{"channelCode": "r", "chatCode": ")" + chatCode +
                                              R"(", "contents": "비밀", "sendDate": 100, "chatType": )" +
                                              std::to_string(chatType) + "}]"),
                                "kim");
    }
    void OpenThread(const std::string& chatCode) {
        projects.HandlePushQueued(
            KelPush::ModThreadEvent,
            ParseJsonUtf8(R"({"eventType": "CREATE_CHAT_THREAD", "channelCode": "r", "chatCode": ")" +
                          chatCode + R"(", "threadCode": "t-)" + chatCode +
                          R"(", "chatContents": "비밀", "chatPreview": "비", "additional": "밀"})"),
            [] {});
        SettleDbJobs();
    }
    static std::string Texts() {
        SettleDbJobs();
        return SelectValues(*DBMgr::GetInstance().Get<CProjectDB>(),
                            "chatCode || '=' || chatContents || chatPreview || additional", "chatThreads");
    }
};

TEST_F(GoneChats, LeaveTheirThreadsByWhateverRoadTheyGo) {
    const std::vector<std::function<void()>> roads = {
        [] { Chats().MarkChatDeleted("r", "c1"); },
        [] { Chats().DeleteChat("r", "c1"); },
        [] { Chats().UpdateChatFromJson("r", "c1", ParseJsonUtf8(R"({"state": -1})")); },
        [] {
            Chats().UpsertChatsJson(
                ParseJsonUtf8(R"([{"channelCode": "r", "chatCode": "c1", "sendDate": 100, "state": -1}])"),
                "kim");
        },
        [] {
            Chats().ApplyChatEvents(
                ParseJsonUtf8(R"([{"eventType": "DEL", "chat": {"channelCode": "r", "chatCode": "c1"}}])"),
                "kim");
        },
        [] {
            RoomChangeSet changes;
            Chats().ApplyRoomSnapshot(
                "r", {.authoritativeFrom = 1, .takenAt = 1000, .items = {}, .reads = {}, .tombstones = {}},
                "kim", changes);
        }};
    for (size_t road = 0; road < roads.size(); ++road) {
        Chats().Exec("DELETE FROM chats");
        SettleDbJobs();
        DBMgr::GetInstance().Get<CProjectDB>()->Exec("DELETE FROM chatThreads");
        Receive("c1", 1);
        OpenThread("c1");
        ASSERT_EQ(Texts(), "c1=비밀비밀 ") << road;
        roads[road]();
        EXPECT_EQ(Texts(), "c1= ") << road;
        EXPECT_FALSE(store().CheckpointIfRequested()) << road;  // it has left the log, too
    }
}

TEST_F(GoneChats, TakeTheirThreadsAlongWhenTheUserLeavesTheRoom) {
    const std::vector<std::function<void()>> roads = {
        [] { Chats().DeleteChannelCascade("r"); }, [] { Chats().UpsertMember("r", "kim", 200); },
        [] {
            Chats().ApplyChannelEvents(ParseJsonUtf8(R"([{"eventType": "REMOVE_MEMBER", "channelCode": "r",
                                   "channelMembers": [{"userId": "kim", "unregistDate": 200}]}])"),
                                       "kim");
        }};
    for (size_t road = 0; road < roads.size(); ++road) {
        Chats().AddMember("r", "kim", 1);
        OpenThread("c1");
        store().UpsertThreadComment(
            ParseJsonUtf8(R"([{"commentId": 1, "threadCode": "t-c1", "contents": "비밀"}])"));
        Chats().RunInTransaction([&] {
            roads[road]();
            Chats().AddMember("r", "kim", 1);  // an old event: he is back since
            return true;
        });
        SettleDbJobs();
        EXPECT_EQ(store().GetThreadCommentsJson("t-c1").size(), 1u) << road;
        roads[road]();
        EXPECT_EQ(Texts(), "") << road;
        EXPECT_EQ(store().GetThreadCommentsJson("t-c1").size(), 0u) << road;
    }
}

TEST_F(GoneChats, LeaveTheThreadsOfARoomThatTheUserIsBackInWhenHeSignsOutMeanwhile) {
    Chats().RunInTransaction([&] {
        Chats().UpsertMember("r", "kim", 50);
        Chats().AddMember("r", "kim", 1);
        SignOut();
        return true;
    });
    EXPECT_EQ(Texts(), "c1=비밀비밀 ");
    Chats().UpsertMember("r", "kim", 50);
    SignIn();
    projects.SyncAll();
    EXPECT_EQ(Texts(), "");
}

TEST_F(GoneChats, LeaveTheirThreadsAlsoWhenTheProgramEndsBetweenTheTwoStores) {
    Chats().RemoveChangeListener("qzGoneChats");
    Chats().MarkChatDeleted("r", "c1");
    ASSERT_EQ(Texts(), "c1=비밀비밀 ");
    DBMgr::GetInstance().CloseAccountStores();
    DBMgr::GetInstance().InitPath("kim");
    Chats();
    EXPECT_EQ(Texts(), "c1= ");
}

TEST_F(GoneChats, TakeTheThreadsAlongOfARoomThatTheUserHasLeftWithAnEarlierVersion) {
    Chats().Exec("UPDATE channelMembers SET unregistDate=5; DELETE FROM sync_version");
    ASSERT_EQ(Texts(), "c1=비밀비밀 ");
    DBMgr::GetInstance().CloseAccountStores();
    DBMgr::GetInstance().InitPath("kim");
    Chats();
    EXPECT_EQ(Texts(), "");
}

TEST_F(GoneChats, LeaveTheirThreadsAlsoWhenNobodyHasStoredThem) {
    for (const char* chatCode : {"c2", "c3"}) OpenThread(chatCode);
    Chats().MarkChatDeleted("r", "c2");
    Chats().UpsertChatsJson(
        ParseJsonUtf8(R"([{"channelCode": "r", "chatCode": "c3", "sendDate": 100, "state": -1}])"), "kim");
    EXPECT_EQ(Texts(), "c1=비밀비밀 c2= c3= ");
}

TEST_F(GoneChats, AndThoseThatDisappearGiveNoTextToAThreadThatComesLater) {
    Receive("c2", 32769);
    Receive("c3", 1);
    Chats().MarkChatDeleted("r", "c3");
    Receive("c4", 1);
    Chats().DeleteChatHere("r", "c4");
    SettleDbJobs();
    for (const char* chatCode : {"c2", "c3", "c4"}) OpenThread(chatCode);
    EXPECT_EQ(Texts(), "c1=비밀비밀 c2= c3= c4= ");
}

TEST_F(GoneChats, AndThoseThatDisappearLeaveAThreadThatCameFirst) {
    OpenThread("c2");
    Receive("c2", 32769);
    EXPECT_EQ(Texts(), "c1=비밀비밀 c2= ");
    const auto isMarked = [&](const char* chatCode) {
        SettleDbJobs();
        return store().GetChatThreadOfChatJson(chatCode)[0]["chatDeleted"] == 1;
    };
    EXPECT_FALSE(isMarked("c2"));
    Chats().PurgeExpiredBurnChats({{"r", "c2"}});
    EXPECT_TRUE(isMarked("c2"));

    Receive("c3", 32769);
    OpenThread("c3");
    Chats().MarkChatDeleted("r", "c3");
    EXPECT_TRUE(isMarked("c3"));
}

TEST_F(GoneChats, LetPagesReadProjectsWhileManyAreDeleted) {
    std::promise<void> read;
    Chats().RunInTransaction([&] {
        Chats().MarkChatDeleted("r", "c1");
        std::this_thread::sleep_for(50ms);
        PostDbJob(CProjectDB::kLane, [&] { read.set_value(); });
        EXPECT_EQ(read.get_future().wait_for(3s), std::future_status::ready);
        return true;
    });
    EXPECT_EQ(Texts(), "c1= ");
}

TEST_F(GoneChats, LetPagesReadProjectsWhileTheThreadsOfManyAreCleared) {
    Chats().Exec(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000) "
        "INSERT INTO qzGoneChats (k1, k2) SELECT 'r', i FROM n");
    std::string left;
    PostDbJob(CProjectDB::kLane, ForgetGoneChats);
    PostDbJob(CProjectDB::kLane, [&] { left = SelectValues(Chats(), "COUNT(*)", "qzGoneChats"); });
    SettleDbJobs();
    EXPECT_NE(left, "0 ");
    EXPECT_EQ(SelectValues(Chats(), "COUNT(*)", "qzGoneChats"), "0 ");
}

TEST_F(GoneChats, LeaveTheirThreadsAtTheNextSignInWhenTheyCouldNotBefore) {
    BreakWrites(store(), "chatThreads", "UPDATE");
    Chats().MarkChatDeleted("r", "c1");
    ASSERT_EQ(Texts(), "c1=비밀비밀 ");
    MendWrites(store());
    projects.SyncAll();
    EXPECT_EQ(Texts(), "c1= ");
}
