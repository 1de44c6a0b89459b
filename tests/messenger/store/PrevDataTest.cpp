// Data files of an earlier program.

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "messenger/common/ProcessState.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageDB.h"
#include "tests/messenger/store/DbJobs.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class PrevData : public testing::Test {
protected:
    PrevData() {
        UseTestKey();
        QDir(DBMgr::GetCommonFolder()).removeRecursively();
        stores.OpenCommonStore();
        QDir().mkpath(DBMgr::GetCommonFolder() + "/prevData");
    }
    ~PrevData() override {
        SettleDbJobs();
        stores.Shutdown();
        GetAppExitingFlag() = false;
    }

    static void Leave(const QString& userId, const QByteArray& records) {
        QFile file(DBMgr::GetCommonFolder() + "/prevData/" + userId + ".sql");
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(records);
    }
    void SignIn(const QString& userId) {
        SetAccountUserId(userId);
        stores.InitPath(userId);
    }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*stores.Get<CChatDB>(), column, from);
    }

    DBMgr& stores = DBMgr::GetInstance();
};

}  // namespace

TEST_F(PrevData, ArrivesForSomebodyWhoHasNeverSignedIn) {
    Leave("kim",
          "channels\t2\tkim,lee\ta\tname{\\n}2\tmaster\t3\t5\tDM\tlast\n"
          "chat\tshort\ta\tlee\t5\n"
          "chat\tc1\ta\tlee\t5\t0\t1\t{}\tone{\\t}two\tthree\r\n"
          "\n\xEF\xBB\xBF"
          "chat\tc2\ta\tlee\t5\t0\t1\t{}\tunder a strange mark\n"
          "noti\tx\n"
          "message\t[]\tn1\tlee\t-\ttitle\t7\t0\t2\t4\tplain{RTF}formatted\n"
          "chat\tc3\ta\tlee\t5\t0\t1\t{}\twithout its end");
    for (int time = 0; time < 2; ++time) {
        stores.ImportPrevData();
        SettleDbJobs();
    }
    SignIn("kim");
    EXPECT_EQ(Select("channelName || unreadCount || channelType || state", "channels"), "name\n23DM2 ");
    EXPECT_EQ(Select("userId", "channelMembers"), "kim lee ");
    EXPECT_EQ(Select("chatCode || contents", "chats"), "c1one\ttwo\tthree\r\n ");
    EXPECT_EQ(SelectValues(*stores.Get<CMessageDB>(), "messageCode || contents || rtfContents || state",
                           "messages"),
              "n1plainformatted\n4 ");
}

TEST_F(PrevData, CountsNoChatsAsUnreadThatTheEarlierProgramHasShown) {
    Leave("kim",
          "channels\t0\tkim,lee\tread\t\t\t0\t5\tGROUP\t\n"
          "channels\t0\tkim,lee\tnew\t\t\t1\t5\tGROUP\t\n"
          "chat\tc1\tread\tlee\t5\t0\t1\t{}\ttext\n"
          "chat\tc2\tnew\tlee\t5\t0\t1\t{}\ttext\n");
    SignIn("kim");
    stores.ImportPrevData();
    SettleDbJobs();
    EXPECT_EQ(stores.Get<CChatDB>()->CountUnread("read", "kim"), 0);
    EXPECT_EQ(stores.Get<CChatDB>()->CountUnread("new", "kim"), 1);
}

TEST_F(PrevData, BringsBackNoChatsOfARoomThatItsUserHasLeft) {
    Leave("kim",
          "channels\t0\tkim,lee\ta\t\t\t0\t5\tGROUP\t\n"
          "chat\tc1\ta\tlee\t5\t0\t1\t{}\ttext\n");
    SignIn("kim");
    for (const char* chats : {"1 ", "0 "}) {
        stores.ImportPrevData();
        SettleDbJobs();
        EXPECT_EQ(Select("count(*)", "chats"), chats);
        stores.Get<CChatDB>()->UpsertMember("a", "kim", 10);
    }
}

TEST_F(PrevData, ArrivesWholeWhenTheProgramEndsInTheMiddle) {
    constexpr int kChats = 2000;
    QByteArray records;
    for (int i = 0; i < kChats; ++i)
        records += "chat\t" + QByteArray::number(i) + "\ta\tlee\t5\t0\t1\t{}\ttext\n";
    Leave("kim", records);
    stores.ImportPrevData();
    stores.Shutdown();
    SettleDbJobs();

    GetAppExitingFlag() = false;
    stores.OpenCommonStore();
    stores.ResumePrevDataImport();
    SettleDbJobs();
    SignIn("kim");
    EXPECT_EQ(Select("count(*)", "chats"), std::to_string(kChats) + " ");

    stores.Get<CChatDB>()->Exec("DELETE FROM chats");
    stores.ResumePrevDataImport();
    SettleDbJobs();
    EXPECT_EQ(Select("count(*)", "chats"), "0 ") << "it had ended";
}

TEST_F(PrevData, ArrivesWholeWhileItsUserSignsInAndWorks) {
    constexpr int kChats = 100'000;
    QByteArray records;
    for (int i = 0; i < kChats; ++i) {
        records += "chat\t" + QByteArray::number(i) + "\ta\tlee\t" + QByteArray::number(i) +
                   "\t0\t1\t{}\tthe text of a chat\n";
    }
    Leave("kim", records);
    stores.ImportPrevData();

    using Clock = std::chrono::steady_clock;
    Clock::duration longest{};
    QEventLoop events;
    const auto start = Clock::now();
    for (int round = 0; CountPendingDbJobs() > 0 || events.processEvents(); ++round) {
        events.processEvents();
        if (round == 20) SignIn("kim");
        CChatDB* store = round > 20 ? stores.Get<CChatDB>() : nullptr;
        if (!store) continue;
        const auto begin = Clock::now();
        store->GetChatsJson("a", 50, "kim");
        store->SetUnreadCount("a", 3);
        longest = std::max(longest, Clock::now() - begin);
    }
    EXPECT_LT(longest, (Clock::now() - start) / 5) << "it waited for the import";
    EXPECT_EQ(Select("count(*)", "chats"), std::to_string(kChats) + " ");
}
