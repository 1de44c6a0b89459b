// Stores that were moved aside, and what comes back of them.

#include <gtest/gtest.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <future>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/DbJobs.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

// A store as it was before it was moved aside, and the one that has followed it.
template <typename Store>
class BackupMerge : public testing::Test {
protected:
    QString CloseFormer() {
        former.Close();
        return former.GetLocation().file;
    }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*present, column, from);
    }

    TemporaryStore<Store> former;
    TemporaryStore<Store> present;
};
using ChatMerge = BackupMerge<CChatDB>;
using NoteMerge = BackupMerge<CMessageDB>;
using NotiMerge = BackupMerge<CNotiDB>;

constexpr char kRoom[] = "INSERT INTO channels (channelCode) VALUES ('a')";

// Chats of the room "a", each sent at the time of its number.
void AddChats(CChatDB& store, int count) {
    ASSERT_TRUE(store.Exec(kRoom));
    ASSERT_TRUE(store.Exec("WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
                           std::to_string(count) +
                           ") INSERT INTO chats (channelCode, chatCode, sendUserId, sendDate, contents, "
                           "chatType, state) SELECT 'a', i, 'lee', i, printf('%0200d', i), 1, 0 FROM n"));
}

void DestroyPage(const QString& path, double place) {
    constexpr qint64 kPage = 4096;
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    ASSERT_TRUE(file.seek(static_cast<qint64>(place * static_cast<double>(file.size() / kPage - 1)) * kPage));
    file.write(QByteArray(kPage, 'x'));
}

}  // namespace

TEST_F(ChatMerge, GivesBackAllButTheRowsOfADestroyedPageWhileNobodyWaitsForTheStore) {
    constexpr int kChats = 100'000;
    AddChats(*former, kChats);
    present->Exec(kRoom);
    const QString file = CloseFormer();
    DestroyPage(file, 0.5);

    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    auto merge = std::async(std::launch::async, [&] { return present->MergeBackupFile(file, "kim"); });
    Clock::duration longest{};
    while (merge.wait_for(std::chrono::milliseconds(3)) != std::future_status::ready) {
        const auto begin = Clock::now();
        present->GetChatsJson("a", 50, "kim");
        present->SetUnreadCount("a", 3);
        longest = std::max(longest, Clock::now() - begin);
    }
    EXPECT_LT(longest, (Clock::now() - start) / 20) << "a busy machine stretches both";
    const int lost = kChats - merge.get();
    EXPECT_GT(lost, 0);
    EXPECT_LT(lost, 25) << "more than a page holds";
    EXPECT_FALSE(present->IsDamaged());
    // The gap is a single one.
    EXPECT_EQ(Select("sendDate - before - 1",
                     "(SELECT sendDate, lag(sendDate) OVER (ORDER BY sendDate) AS before FROM chats) WHERE "
                     "sendDate > before + 1"),
              std::to_string(lost) + " ");
}

TEST_F(ChatMerge, LosesNoMoreWhereverThePageIs) {
    constexpr int kChats = 1000;
    AddChats(*former, kChats);
    former.Close();
    const QString file = former.GetLocation().file;
    QFile::copy(file, file + ".whole");
    for (const double place : {0.3, 0.6, 0.9, 1.0}) {
        present->Exec("DELETE FROM channels; DELETE FROM chats;");
        present->Exec(kRoom);
        QFile::remove(file);
        QFile::copy(file + ".whole", file);
        DestroyPage(file, place);
        EXPECT_GT(present->MergeBackupFile(file, "kim"), kChats - 25) << place;
    }
}

TEST_F(ChatMerge, GivesBackWhatLiesBetweenDestroyedPages) {
    constexpr int kChats = 5000;
    constexpr int kPages = 12;
    AddChats(*former, kChats);
    present->Exec(kRoom);
    const QString file = CloseFormer();
    for (int page = 1; page <= kPages; ++page) DestroyPage(file, page / (kPages + 1.0));
    EXPECT_GT(present->MergeBackupFile(file, "kim"), kChats - 25 * kPages);
}

TEST_F(ChatMerge, BringsBackNothingThatTheUserMayNotSee) {
    AddChats(*former, 9);
    former->Exec(
        "UPDATE chats SET chatType = 32769 WHERE chatCode = 7;"
        "INSERT INTO chatEvents (eventId, command, channelCode, chatCode) VALUES (1, 'DEL', 'a', '6');"
        "INSERT INTO chats (channelCode, chatCode, sendDate) VALUES ('left', 'x', 5), ('gone', 'y', 5);");
    present->Exec(kRoom);
    present->Exec(
        "INSERT INTO channels (channelCode) VALUES ('left');"
        "INSERT INTO chats (channelCode, chatCode, sendDate, contents) VALUES ('a', '9', 9, 'newer');"
        "INSERT INTO chatEvents (eventId, command, channelCode, chatCode) VALUES "
        "(2, 'DEL', 'a', '8'), (3, 'DEL', NULL, NULL);");
    PutMember(*present, "a", "kim", 4);
    PutMember(*present, "a", "lee", 8);
    PutMember(*present, "left", "kim", 5, 5);
    RoomChangeSet changes;
    present->ApplyRoomPush("DeleteChatEvent",
                           ParseJsonUtf8(R"({"channelCode":"a","chatCode":"5","eventId":4})"), "kim",
                           changes);
    EXPECT_EQ(present->MergeBackupFile(CloseFormer(), "kim"), 4);
    EXPECT_EQ(Select("chatCode || ':' || COALESCE(state, 0)", "chats"), "4:0 5:-1 6:-1 8:-1 9:0 ");
    EXPECT_EQ(Select("contents", "chats WHERE chatCode = '9'"), "newer ");
}

TEST_F(ChatMerge, BringsBackNothingThatTheUserHasDeletedHereAlone) {
    AddChats(*former, 3);
    AddChats(*present, 3);
    for (const char* chat : {"1", "2"}) present->DeleteChat("a", chat);
    present->MergeBackupFile(CloseFormer(), "kim");
    EXPECT_EQ(Select("chatCode", "chats"), "3 ");
}

// Both files have counted what was deleted without the server's knowledge by themselves.
TEST_F(ChatMerge, TakesOverWhatTheUserHasDeletedBeforeAlsoFromTheServersNewCopy) {
    AddChats(*former, 4);
    AddChats(*present, 4);
    for (const char* chat : {"1", "2"}) former->DeleteChatHere("a", chat);
    present->DeleteChatHere("a", "3");
    const QString file = CloseFormer();
    EXPECT_EQ(present->MergeBackupFile(file, "kim"), 2);
    EXPECT_EQ(Select("chatCode", "chats"), "4 ");
    EXPECT_EQ(present->MergeBackupFile(file, "kim"), 0);
    EXPECT_EQ(present->GetChatsDeletedHere().size(), 3u);
}

TEST_F(ChatMerge, FillsInWhatRoomsLack) {
    for (CChatDB* store : {&*former, &*present}) {
        store->Exec("INSERT INTO channels (channelCode) VALUES ('a'), ('b');");
    }
    former->Exec(R"(UPDATE channels SET pinnedDate = 7, additional = '{"localPins":["x"],"other":1}')");
    for (const char* room : {"a", "b", "gone"}) former->UpsertChannelOffset(room, "kim", 5);
    PutMember(*former, "a", "lee", 1, 2);
    PutMember(*former, "a", "han", 1);
    PutMember(*former, "b", "lee", 1, 2);
    present->Exec(
        R"(UPDATE channels SET pinnedDate = 9, additional = '{"localPins":["y"]}' WHERE channelCode = 'b';
           UPDATE channels SET additional = '{"mine":2}' WHERE channelCode = 'a';)");
    present->UpsertChannelOffset("a", "kim", 4);
    present->UpsertChannelOffset("b", "kim", 6);
    PutMember(*present, "b", "lee", 3);
    EXPECT_EQ(present->MergeBackupFile(CloseFormer(), "kim"), 4);
    EXPECT_EQ(Select("pinnedDate || additional", "channels"),
              R"(7{"mine":2,"localPins":["x"]} 9{"localPins":["y"]} )");
    EXPECT_EQ(Select("channelCode || offsetDate", "channelOffsets"), "a5 b6 ");
    EXPECT_EQ(Select("channelCode || userId || unregistDate", "channelMembers"), "alee2 blee0 ");
}

TEST_F(ChatMerge, BringsBackNoPinsFromBeforeTheUserLeft) {
    former->Exec(
        R"(INSERT INTO channels (channelCode, pinnedDate, additional) VALUES
           ('back', 7, '{"localPins":[{"contents":"text","pinnedDate":7}]}'),
           ('same', 9, '{"localPins":[{"contents":"text","pinnedDate":9}]}');)");
    present->Exec("INSERT INTO channels (channelCode) VALUES ('back'), ('same')");
    for (const char* room : {"back", "same"}) PutMember(*present, room, "kim", 8);
    EXPECT_EQ(present->MergeBackupFile(CloseFormer(), "kim"), 2);
    EXPECT_EQ(Select("channelCode", "channels WHERE pinnedDate > 0 AND additional LIKE '%text%'"), "same ");
}

TEST_F(NoteMerge, LeavesOutDeletedAndRecalledNotes) {
    former->Exec(
        "INSERT INTO messages (messageCode, state) VALUES ('kept', 4), ('deleted', 0), ('recalled', 0), "
        "('known to be recalled', 20);"
        "INSERT INTO attachs (messageCode, fileId) VALUES ('kept', 'f'), ('deleted', 'f');");
    present->Exec(
        "INSERT INTO messageEvents (eventId, command, messageCode) VALUES (1, 'DEL', 'deleted'), "
        "(3, 'READ', 'kept'), (4, 'DEL', NULL);");
    MessagePushEffects effects;
    present->ApplyMessagePush("RetrieveMessageEvent",
                              ParseJsonUtf8(R"({"messageCode":"recalled","eventId":2})"), {}, effects);
    EXPECT_EQ(present->MergeBackupMessages(CloseFormer()), 2);
    EXPECT_EQ(Select("messageCode", "messages") + Select("messageCode", "attachs"), "kept kept ");
}

TEST_F(NoteMerge, LeavesOutWhatTheUserHasDeletedBeforeTheServerTellsOfIt) {
    for (CMessageDB* store : {&*former, &*present}) {
        store->Exec("INSERT INTO messages (messageCode) VALUES ('kept'), ('deleted')");
    }
    present->DeleteMessage("deleted");
    present->MergeBackupMessages(CloseFormer());
    EXPECT_EQ(Select("messageCode", "messages"), "kept ");
}

TEST_F(NotiMerge, LeavesOutDeletedNotifications) {
    former->Exec("INSERT INTO notis (notiCode) VALUES ('kept'), ('deleted')");
    present->Exec(
        "INSERT INTO notiEvents (eventId, command, notiCode) VALUES (1, 'DeleteNotiEvent', 'deleted')");
    const QString file = CloseFormer();
    EXPECT_EQ(present->MergeBackupNotis(file), 1);
    EXPECT_EQ(Select("notiCode", "notis"), "kept ");

    present->Exec("DELETE FROM notis");
    present->PutSyncStream({"noti", "g", 1, "LIVE"}, 1);
    EXPECT_EQ(present->MergeBackupNotis(file), 0) << "the server's list was whole";
}

// ---- The files

namespace {

class BackupFiles : public testing::Test {
protected:
    BackupFiles() {
        UseTestKey();
        QDir(DBMgr::GetCommonFolder()).removeRecursively();
        SetAccountUserId("kim");
        SetCurrentUserId("kim");
        stores.InitPath("kim");
        stores.Get<CChatDB>()->Exec(kRoom);
        folder = stores.GetAccountFolder();
    }
    ~BackupFiles() override {
        SettleDbJobs();
        stores.Shutdown();
        GetAppExitingFlag() = false;
        SetCurrentUserId({});
    }

    // A former chats.db with one chat of these contents.
    void Leave(const QString& name, const std::string& contents) const {
        const QString path = folder + "/" + name;
        CChatDB store({path, folder + "/template.db", "kim"});
        ASSERT_TRUE(store.ExecBound(
            "INSERT INTO chats (channelCode, chatCode, contents) VALUES ('a', 'x', ?)", contents));
    }
    QStringList List(const QString& subfolder) const {
        return QDir(folder + "/" + subfolder).entryList({"*_bak*"}, QDir::Files);
    }
    BakMergeResult Merge(DBMgr::BakRescan rescan = DBMgr::BakRescan::No) {
        return stores.MergeBackups("kim", rescan);
    }

    DBMgr& stores = DBMgr::GetInstance();
    QString folder;
};

}  // namespace

TEST_F(BackupFiles, AreMergedNewestFirstAndPutAway) {
    Leave("chats.db_bak", "oldest");
    Leave("chats.db_bak (2)", "old");
    Leave("chats.db_bak (10)", "newest");
    QFile::copy(folder + "/chats.db_bak", folder + "/org.db_bak");
    QFile other(folder + "/noti.db_bak");
    ASSERT_TRUE(other.open(QIODevice::WriteOnly));
    other.write(QByteArray(9000, 'x'));
    other.close();

    SetCurrentUserId({});
    EXPECT_EQ(Merge().chats, 0) << "signed out since";
    EXPECT_EQ(List("merged"), QStringList());
    SetCurrentUserId("kim");
    EXPECT_EQ(Merge().chats, 1);
    EXPECT_EQ(SelectValues(*stores.Get<CChatDB>(), "contents", "chats"), "newest ");
    EXPECT_EQ(List("."), QStringList());
    EXPECT_EQ(List("corrupt"), QStringList("noti.db_bak"));
    EXPECT_EQ(List("merged").filter(QRegularExpression("(bak|\\))$")).size(), 4);

    Leave("chats.db_bak", "another of that name");
    Merge();
    EXPECT_EQ(List("merged").filter(QRegularExpression("^chats.db_bak\\.\\d+$")).size(), 1);
}

TEST_F(BackupFiles, AreReadAnewOnceWhenAskedFor) {
    EXPECT_TRUE(Merge(DBMgr::BakRescan::Once).isRescanComplete);
    Leave("merged/chats.db_bak", "left out before");
    EXPECT_EQ(Merge().chats, 0);
    const BakMergeResult result = Merge(DBMgr::BakRescan::Once);
    EXPECT_EQ(result.chats, 1);
    EXPECT_TRUE(result.isRescanComplete);
    EXPECT_TRUE(QFile::exists(folder + "/merged/chats.db_bak"));
}

TEST_F(BackupFiles, AreDeletedAMonthAfterTheyWereMerged) {
    Leave("chats.db_bak", "text");
    Merge();
    const int64_t now = QDateTime::currentMSecsSinceEpoch();
    const ManualClock clock(now + 365 * 86'400'000LL);  // somebody has set it wrong
    for (const int days : {0, 29, 31}) {
        SetServerClock(now + days * 86'400'000LL);
        Merge();
        EXPECT_EQ(List("merged").isEmpty(), days > 30) << days;
    }
    ResetServerClock();
}

TEST_F(BackupFiles, WaitForABetterTime) {
    Leave("chats.db_bak", "text");
    BreakWrites(*stores.Get<CChatDB>(), "chats", "INSERT");
    EXPECT_EQ(Merge().chats, 0);
    EXPECT_TRUE(QFile::exists(folder + "/chats.db_bak"));
    MendWrites(*stores.Get<CChatDB>());
    EXPECT_EQ(Merge().chats, 1);
}
