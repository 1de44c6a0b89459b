#include <gtest/gtest.h>

#include "messenger/store/MessageDB.h"
#include "tests/messenger/store/KillProcess.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

// Attachments were once known by their file names. Since then both tables have been copied several times.
constexpr char kBackToVersion12[] = R"(
    DROP TABLE sync_stream;
    DROP TABLE sync_item_ver;
    ALTER TABLE messages DROP COLUMN scheduleCreatedDate;
    DROP TABLE attachs;
    CREATE TABLE attachs (messageCode TEXT NOT NULL, filePath TEXT DEFAULT '', fileName TEXT DEFAULT '',
                          fileLength INTEGER DEFAULT 0, lastModifiedDate INTEGER DEFAULT 0,
                          originalFileName TEXT DEFAULT '', UNIQUE(messageCode, fileName));
    UPDATE scheme_version SET version = 12;)";

// Then by file ids, which an upgrade that stopped here could leave twice.
constexpr char kBackToVersion22[] = R"(
    DROP TABLE attachs;
    CREATE TABLE attachs (messageCode TEXT NOT NULL, fileName TEXT DEFAULT '', fileLength INTEGER DEFAULT 0,
                          lastModifiedDate INTEGER DEFAULT 0, originalFileName TEXT DEFAULT '',
                          url TEXT DEFAULT '', fileId TEXT DEFAULT '', localPath TEXT DEFAULT '');
    UPDATE scheme_version SET version = 22;)";

constexpr char kFiveHundredNotes[] = R"(
    WITH RECURSIVE note(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM note WHERE n < 500)
    INSERT INTO messages (messageCode, contents) SELECT n, 'text' FROM note;
    INSERT INTO attachs (messageCode, fileName, filePath) SELECT messageCode, 'a.pdf', '/files/a' FROM messages;)";

}  // namespace

TEST(MessageDBSchema, KeepsNotesAndAttachmentsOfOldFiles) {
    TemporaryStore<CMessageDB> store;
    ASSERT_TRUE(store->Exec(kBackToVersion12));
    store->Exec("INSERT INTO messages (messageCode, title, state) VALUES ('n1', '안녕', 5)");
    store->Exec(
        "INSERT INTO attachs (messageCode, fileName, filePath, fileLength) VALUES "
        "('n1', 'a.pdf', '/files/a', 10), ('n1', 'b.pdf', '/files/b', 20), ('n2', 'a.pdf', '', 30)");
    store.Reopen();

    EXPECT_EQ(store->Query("SELECT title, state, scheduleCreatedDate FROM messages"),
              QueryRows({{"안녕", "5", "0"}}));
    EXPECT_EQ(
        store->Query("SELECT messageCode, fileId, url, fileName, fileLength FROM attachs ORDER BY fileId"),
        QueryRows({{"n1", "legacy_1", "/files/a", "a.pdf", "10"},
                   {"n1", "legacy_2", "/files/b", "b.pdf", "20"},
                   {"n2", "legacy_3", "", "a.pdf", "30"}}));
    EXPECT_EQ(DescribeSchema(*store), DescribeSchema(*TemporaryStore<CMessageDB>()));
}

TEST(MessageDBSchema, GetsPastAttachmentsThatWereStoredTwice) {
    TemporaryStore<CMessageDB> store;
    ASSERT_TRUE(store->Exec(kBackToVersion22));
    store->Exec(
        "INSERT INTO attachs (messageCode, fileId, url) VALUES "
        "('n1', 'f1', 'first'), ('n1', 'f1', 'again'), ('n1', 'f2', 'other'), ('n2', 'f1', 'another')");
    store.Reopen();
    EXPECT_EQ(DescribeSchema(*store), DescribeSchema(*TemporaryStore<CMessageDB>()));
    EXPECT_EQ(SelectValues(*store, "url", "attachs"), "another first other ");
}

TEST(MessageDBSchema, LosesNothingWhenKilledDuringTheUpgrade) {
    const std::set<std::string> whole = DescribeSchema(*TemporaryStore<CMessageDB>());
    int killed = 0;
    for (int round = 0; round < 20; ++round) {
        TemporaryStore<CMessageDB> store;
        ASSERT_TRUE(store->Exec(kBackToVersion12) && store->Exec(kFiveHundredNotes));
        store.Close();
        killed += KillWhileWorking([&] { const CMessageDB upgraded(store.GetLocation()); },
                                   std::chrono::microseconds(500 + round * 400));

        store.Reopen();
        ASSERT_EQ(DescribeSchema(*store), whole) << round;
        EXPECT_EQ(SelectValues(*store, "count(*)", "messages WHERE contents='text'"), "500 ") << round;
        EXPECT_EQ(SelectValues(*store, "count(*)", "attachs WHERE url='/files/a'"), "500 ") << round;
        EXPECT_EQ(SelectValues(*store, "integrity_check", "pragma_integrity_check"), "ok ") << round;
    }
    EXPECT_GE(killed, 10);
}

TEST(MessageDBSchema, TellsTheSearchIndexWhichNotesHaveChanged) {
    TemporaryStore<CMessageDB> store;
    const auto expectDirty = [&](const char* change, const char* keys) {
        store->Exec("DELETE FROM qzIndexDirty");
        ASSERT_TRUE(store->Exec(change));
        EXPECT_EQ(SelectValues(*store, "k1", "qzIndexDirty"), keys) << change;
    };
    expectDirty("INSERT INTO messages (messageCode) VALUES ('n1')", "n1 ");
    expectDirty("UPDATE messages SET title='new'", "n1 ");
    expectDirty("UPDATE messages SET receivers='new'", "");
    expectDirty("DELETE FROM messages", "n1 ");
}
