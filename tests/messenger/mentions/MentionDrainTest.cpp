// How changes of chats and notes reach the index, and the pages.

#include <QDir>
#include <future>
#include <thread>

#include "tests/messenger/mentions/MentionFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class MentionDrain : public MentionFixture {
protected:
    std::vector<std::string> HeardAfter(std::chrono::milliseconds time) {
        SettleDbJobs();
        clock.Advance(time);
        SettleDbJobs();
        return TakeHeard();
    }
    static std::string UnreadEvent(int count) {
        return R"(event {"event":"mentionChanged","indexingState":"ready","unreadCount":)" +
               std::to_string(count) + "}";
    }
    static size_t CountDirty() { return Chats().ReadDirtyBatch(1000, "qzIndexDirty")->size(); }
};

}  // namespace

TEST_F(MentionDrain, TellsThePagesOnceHowManyMentionsAreLeft) {
    handler.OnLoggedIn();
    EXPECT_THAT(HeardAfter(2s), IsEmpty());
    EXPECT_THAT(HeardAfter(1s), ElementsAre(UnreadEvent(0)));

    MentionMe(10);
    EXPECT_THAT(HeardAfter(400ms), IsEmpty());
    EXPECT_THAT(HeardAfter(100ms), ElementsAre(UnreadEvent(1)));
    AddChat("R1", 20, "no mention");
    EXPECT_THAT(HeardAfter(10s), IsEmpty());
    EXPECT_EQ(CountDirty(), 0);
}

TEST_F(MentionDrain, WaitsForAChangeThatABusyDiskHoldsUp) {
    LogIn();
    HeardAfter(10s);
    std::promise<void> isWritten;
    std::thread writer([&] {
        Chats().RunInTransaction([&] {
            MentionMe(10);
            isWritten.set_value();
            std::this_thread::sleep_for(300ms);
            return true;
        });
    });
    isWritten.get_future().wait();
    EXPECT_THAT(HeardAfter(500ms), ElementsAre(UnreadEvent(1)));
    writer.join();
}

TEST_F(MentionDrain, WaitsForChangesToStopButNotForLong) {
    LogIn();
    HeardAfter(10s);
    for (int time = 1; time <= 7; ++time) {
        MentionMe(time);
        EXPECT_THAT(HeardAfter(400ms), IsEmpty()) << time;
    }
    MentionMe(8);
    EXPECT_THAT(HeardAfter(200ms), ElementsAre(UnreadEvent(8)));
}

TEST_F(MentionDrain, TellsOfMentionsWhileMuchIsIndexed) {
    MentionMe(1);
    Chats().Exec(
        "WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) INSERT INTO chats "
        "(channelCode, chatCode, sendUserId, contents, sendDate, chatType, state) SELECT 'R1', i, 'lee', "
        "'안녕하세요', i, 1, 0 FROM n");
    handler.OnLoggedIn();
    SettleDbJobs();
    clock.Advance(3s);
    while (Assist().ListContainersWithUnreviewed().empty()) QEventLoop().processEvents();
    WaitForPendingDbJobs(10'000);
    QEventLoop().processEvents();
    clock.Advance(1s);
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(),
                ElementsAre(HasSubstr(R"("indexingState":"building","unreadCount":1)"), UnreadEvent(1)));
}

TEST_F(MentionDrain, LosesNothingWhileNeitherStoreCanBeWritten) {
    LogIn();
    MentionMe(10);
    HeardAfter(1s);
    Ask(&CMentionHandler::OnMentionMarkAllReviewed,
        R"({"upTo":{"eventTime":99,"containerId":"","sourceId":""}})");

    // The disk is full: what was there can still be changed.
    const std::string pages = Assist().Query("PRAGMA page_count")->front().front();
    Assist().Exec("PRAGMA max_page_count = " + pages);
    const std::string longText(20'000, 'x');
    MentionMe(20);
    AddChat("R1", 30, "찾을 말 " + longText);
    HeardAfter(10s);
    EXPECT_GT(CountDirty(), 0);
    Assist().Exec("PRAGMA max_page_count = 1000000");
    HeardAfter(10s);  // nobody tries by himself
    EXPECT_GT(CountDirty(), 0);

    Chats().Exec("PRAGMA query_only = ON");
    Ask(&CMentionHandler::OnMentionCount);
    EXPECT_GT(CountDirty(), 0);
    Chats().Exec("PRAGMA query_only = OFF");
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCount)["unreadCount"], 1);
    EXPECT_EQ(CountDirty(), 0);
    const Json::Value found =
        Ask(&CMentionHandler::OnSearchQuery, R"({"requestId":"r","query":"찾을 말","types":["chat"]})");
    EXPECT_EQ(found["items"].size(), 1);
}

TEST_F(MentionDrain, DoesNotWakeItselfWhenItsWorkCannotBeAcknowledged) {
    LogIn();
    HeardAfter(10s);
    Chats().Exec(
        "CREATE TRIGGER full AFTER DELETE ON qzIndexDirty BEGIN SELECT RAISE(ROLLBACK, 'disk full'); END");
    MentionMe(10);
    EXPECT_THAT(HeardAfter(1s), ElementsAre(UnreadEvent(1)));
    Chats().Exec("DROP TRIGGER full");
    HeardAfter(10s);
    EXPECT_EQ(CountDirty(), 1);
    AddChat("R1", 20, "next change");
    HeardAfter(1s);
    EXPECT_EQ(CountDirty(), 0);
}

TEST_F(MentionDrain, BeginsWithTheNextChangeOnceTheIndexCanBeOpened) {
    DBMgr& stores = DBMgr::GetInstance();
    const QString file = stores.GetAccountFolder() + "/assist.db";
    stores.CloseAccountStores();
    ASSERT_TRUE(QFile::remove(file));
    ASSERT_TRUE(QDir().mkpath(file + "/in the way"));
    stores.InitPath("me");
    LogIn();
    ASSERT_EQ(stores.Get<CAssistDB>(), nullptr);

    ASSERT_TRUE(QDir(file).removeRecursively());
    HeardAfter(10s);
    MentionMe(10);
    EXPECT_THAT(HeardAfter(1s), ElementsAre(UnreadEvent(1)));
}

TEST_F(MentionDrain, EndsWithTheSession) {
    MentionMe(10);
    LogIn();
    const Json::Value before = Ask(&CMentionHandler::OnMentionCount);
    handler.OnMentionCount({.callbackId = "2"}, {});
    handler.OnLoggedIn();  // the line was lost and is back
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), IsEmpty());
    const std::string old = R"({"sessionGeneration":)" + JsonToUtf8(before["sessionGeneration"]) + "}";
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCount, old)["code"], "session_changed");
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCount)["unreadCount"], 1);

    handler.OnMentionCount({.callbackId = "3"}, {});
    handler.Reset();
    servers.router.SetUserId({});
    SettleDbJobs();
    MentionMe(20);
    EXPECT_THAT(HeardAfter(10s), IsEmpty());
    EXPECT_EQ(Ask(&CMentionHandler::OnMentionCount)["code"], "auth_required");
}
