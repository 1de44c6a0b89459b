#include "messenger/store/Database.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <future>

#include "tests/messenger/store/NoteStore.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class DatabaseTest : public ::testing::Test {
protected:
    TemporaryStore<NoteStore> store;
};

using Queries = DatabaseTest;
using Transactions = DatabaseTest;

template <typename Work>
auto OnAnotherThread(Work work) {
    return std::async(std::launch::async, work).get();
}

}  // namespace

TEST_F(DatabaseTest, ReportsChangesAndFailuresByNumber) {
    EXPECT_EQ(store->ExecBound("INSERT INTO notes (id, text) VALUES (?, ?)", 1, "가"), 1);
    EXPECT_EQ(store->ExecBound("UPDATE notes SET text='' WHERE id=?", 2), 0);
    EXPECT_EQ(store->ExecBound("INSERT INTO notes (id) VALUES (?)", 1), -1);
    EXPECT_EQ(store->GetLastError(), "UNIQUE constraint failed: notes.id");
    EXPECT_EQ(store->ExecBound("no SQL"), -1);
    EXPECT_FALSE(store->Query("SELECT nothing FROM notes"));
}

TEST_F(DatabaseTest, GivesRowsAsTextsOrAsJson) {
    const char sql[] = "SELECT 1 AS a, 2.5 AS b, ? AS c, NULL AS d";
    EXPECT_EQ(store->Query(sql, QString("가'나")), QueryRows({{"1", "2.5", "가'나", ""}}));

    const Json::Value row = store->QueryJson(sql, "text")[0];
    EXPECT_TRUE(row["a"].isInt64());
    EXPECT_EQ(row["b"], 2.5);
    EXPECT_EQ(row["c"], "text");
    EXPECT_TRUE(row["d"].isNull());
    EXPECT_EQ(store->TryQueryJson("SELECT id FROM notes"), Json::Value(Json::arrayValue));
    EXPECT_FALSE(store->TryQueryJson("SELECT id FROM nowhere"));
}

TEST_F(DatabaseTest, KeepsAStatementForItsNextUseWithoutItsValues) {
    const char sql[] = "SELECT ?, id FROM notes";
    store->AddNote(1);
    store->AddNote(2);
    sqlite3_stmt* handle = nullptr;
    {
        SqlStatement reading = store->Prepare(sql);
        reading.Bind(1, "value");
        ASSERT_TRUE(reading.NextRow());
        EXPECT_EQ(store->Query(sql, "other").value().size(), 2u);  // the same query inside its own reading
        EXPECT_TRUE(reading.NextRow());
        EXPECT_EQ(reading.GetText(0), "value");
        handle = reading.GetHandle();
    }
    store->Query("SELECT 1");
    SqlStatement again = store->Prepare(sql);
    EXPECT_TRUE(again.NextRow());
    EXPECT_TRUE(again.IsNull(0));
    EXPECT_NE(handle, nullptr);
}

TEST_F(DatabaseTest, CompilesAKeptStatementOnceWhateverItsValues) {
    store->Exec("CREATE INDEX later ON notes (text) WHERE id > 5");
    SqlStatement query = store->Prepare("SELECT text FROM notes WHERE id > ?");
    for (int id = 0; id < 3; ++id) EXPECT_TRUE(query.BindAll(id).Execute());
    EXPECT_EQ(sqlite3_stmt_status(query.GetHandle(), SQLITE_STMTSTATUS_REPREPARE, 0), 0);
}

TEST_F(DatabaseTest, TellsListenersOfEveryChangedTable) {
    std::string told;
    store->SetChangeListener("first", [&](std::string_view) { told += "replaced "; });
    store->SetChangeListener("first", [&](std::string_view table) {
        told += table;
        throw 1;
    });
    store->SetChangeListener("second", [&](std::string_view) { told += "! "; });
    EXPECT_TRUE(store->AddNote(1));
    store->SetSyncVersion(1);
    store->RemoveChangeListener("first");
    store->RemoveChangeListener("second");
    store->AddNote(2);
    EXPECT_EQ(told, "notes! sync_version! ");
}

TEST_F(DatabaseTest, CountsVersionsUpwardsUntilTheyAreReset) {
    store->SetSyncVersion(7);
    store->SetSyncVersion(5);
    EXPECT_EQ(store->GetSyncVersion(), 7);
    EXPECT_EQ(store->GetSyncVersion("note"), 7);  // the store's own key
    EXPECT_EQ(store->GetSyncVersion("other"), 0);
    EXPECT_TRUE(store->ResetSyncVersion());
    EXPECT_EQ(store->GetSyncVersion(), 0);
}

TEST_F(DatabaseTest, EmptiesItsLogOnceWhenThatIsRequested) {
    EXPECT_FALSE(store->CheckpointIfRequested());
    store->AddNote(1);
    store->RunInTransaction([&] {
        store->RequestCheckpoint();
        return store->CheckpointIfRequested();  // has to wait
    });
    const QFileInfo log(store->GetLocation().file + "-wal");
    EXPECT_GT(log.size(), 0);
    EXPECT_TRUE(store->CheckpointIfRequested());
    EXPECT_EQ(QFileInfo(log.filePath()).size(), 0);
    EXPECT_FALSE(store->CheckpointIfRequested());
}

TEST_F(DatabaseTest, KeepsItsLogWhileAQueryReadsIt) {
    store->AddNote(1);
    store->RequestCheckpoint();
    {
        SqlStatement reading = store->PrepareQuery("SELECT id FROM notes");
        ASSERT_TRUE(reading.NextRow());
        QElapsedTimer timer;
        timer.start();
        EXPECT_TRUE(store->CheckpointIfRequested());
        EXPECT_LT(timer.elapsed(), 10'000);
    }
    const QString log = store->GetLocation().file + "-wal";
    EXPECT_GT(QFileInfo(log).size(), 0);
    EXPECT_TRUE(store->CheckpointIfRequested());
    EXPECT_EQ(QFileInfo(log).size(), 0);
    EXPECT_FALSE(store->CheckpointIfRequested());
}

TEST_F(DatabaseTest, TellsNobodyOfWhatItChangesWhileItCloses) {
    store->Exec("ANALYZE; INSERT INTO sqlite_stat1 VALUES ('qzIndexDirty', 'key', '1')");
    int told = 0;
    store->SetChangeListener("gone by then", [&](std::string_view) { ++told; });
    store.Close();
    EXPECT_EQ(told, 0);
}

TEST_F(Queries, SeeWhatIsCommittedWhileAnotherThreadIsInsideAWrite) {
    store->AddNote(1);
    int seen = 0;
    store->SetChangeListener("test", [&](std::string_view) {
        seen = OnAnotherThread([&] { return store->IsInTransaction() ? -1 : store->CountNotes(); });
    });
    EXPECT_TRUE(store->RunInTransaction([&] {
        store->AddNote(2);
        EXPECT_EQ(store->CountNotes(), 2);
        return true;
    }));
    EXPECT_EQ(seen, 1);
    EXPECT_EQ(OnAnotherThread([&] { return store->CountNotes(); }), 2);
}

TEST_F(Queries, SeeTheNewestDataHoweverManyAreBeingRead) {
    std::vector<SqlStatement> reading;
    for (int id = 1; id <= 10; ++id) {
        EXPECT_TRUE(store->AddNote(id));
        EXPECT_EQ(store->CountNotes(), id);
        reading.push_back(store->PrepareQuery("SELECT id FROM notes"));
        EXPECT_TRUE(reading.back().NextRow());
    }
    reading.clear();
    const QString log = store->GetLocation().file + "-wal";
    EXPECT_TRUE(QFileInfo::exists(log));
    store.Close();
    EXPECT_FALSE(QFileInfo::exists(log));
}

TEST_F(Transactions, KeepAllOrNothingOfAJob) {
    EXPECT_TRUE(store->RunInTransaction([&] { return store->AddNote(1); }));
    EXPECT_FALSE(store->RunInTransaction([&] { return store->AddNote(2) && false; }));
    EXPECT_FALSE(store->RunInTransaction([&]() -> bool { throw store->AddNote(3); }));
    EXPECT_FALSE(store->RunInTransaction({}));
    EXPECT_EQ(store->CountNotes(), 1);
}

TEST_F(Transactions, WaitForTheDiskUnlessTheyCanBeRepeated) {
    const auto readMode = [&] {
        SqlStatement mode = store->Prepare("PRAGMA synchronous");
        return mode.NextRow() ? mode.GetInt(0) : -1;
    };
    int mode = -1;
    EXPECT_TRUE(store->RunRepeatableTransaction([&] {
        mode = readMode();
        return store->AddNote(1);
    }));
    EXPECT_EQ(mode, 1);
    EXPECT_FALSE(store->RunRepeatableTransaction([&] { return store->AddNote(2) && false; }));
    EXPECT_EQ(store->CountNotes(), 1);
    EXPECT_EQ(readMode(), 2);
}

TEST_F(Transactions, JoinAnOpenOneOrRefuse) {
    ASSERT_TRUE(store->BeginTransaction());
    EXPECT_TRUE(store->BeginTransaction());
    EXPECT_FALSE(store->RunInTransaction([&] { return store->AddNote(1); }));
    EXPECT_TRUE(store->RunAtomically([&] { return store->AddNote(2); }));
    EXPECT_FALSE(store->RunAtomically([&] { return store->AddNote(3) && false; }));
    EXPECT_TRUE(store->CommitTransaction());
    EXPECT_TRUE(store->CommitTransaction());  // there is none left
    EXPECT_EQ(store->Query("SELECT id FROM notes"), QueryRows({{"2"}}));
    EXPECT_FALSE(store->IsInTransaction());
}

TEST_F(Transactions, LetOtherThreadsReadButNotWrite) {
    ASSERT_TRUE(store->BeginTransaction());
    std::future<bool> write = std::async(std::launch::async, [&] { return store->AddNote(2); });
    std::future<bool> read =
        std::async(std::launch::async, [&] { return store->Query("SELECT 1").has_value(); });
    EXPECT_TRUE(read.get());
    EXPECT_EQ(write.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    EXPECT_TRUE(store->CommitTransaction());
    EXPECT_TRUE(write.get());
}

TEST_F(Transactions, OfOneThreadLetOthersInBetween) {
    for (int id = 0; id < 20; ++id) {
        std::atomic<bool> comes = false;
        std::future<bool> other;
        EXPECT_TRUE(store->RunInTransaction([&] {
            other = std::async(std::launch::async, [&] {
                comes = true;
                return store->AddNote(id);
            });
            while (!comes) std::this_thread::yield();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));  // it waits for the store now
            return true;
        }));
        EXPECT_TRUE(store->RunInTransaction([&] { return store->CountNotes() == id + 1; }));
    }
}

// What SQLite does by itself on a full disk or an I/O error is done here by a conflict that rolls back.
TEST_F(Transactions, WriteNothingMoreOnceSqliteHasRolledBack) {
    const auto loseTheTransaction = [&] {
        store->AddNote(1);
        return store->ExecBound("INSERT OR ROLLBACK INTO notes (id) VALUES (1)") < 0;
    };
    const auto advance = [&] {  // as a job does that didn't notice
        store->SetSyncVersion(9);
        store->AddNote(2);
        store->Exec("BEGIN; INSERT INTO notes (id) VALUES (3); COMMIT");
        return store->RunAtomically([&] { return store->AddNote(4); });
    };
    ASSERT_TRUE(store->BeginTransaction());
    EXPECT_TRUE(loseTheTransaction());
    EXPECT_FALSE(advance());
    EXPECT_FALSE(store->IsTransactionStillOpen(store->GetBatchToken()));
    EXPECT_FALSE(store->CommitTransaction());
    EXPECT_FALSE(store->RunInTransaction([&] { return loseTheTransaction() && (advance(), true); }));

    EXPECT_EQ(store->CountNotes(), 0);
    EXPECT_EQ(store->GetSyncVersion(), 0);
    EXPECT_TRUE(store->AddNote(5));
}

TEST_F(Transactions, FailWhenTheirJobEndsThem) {
    for (const auto& end : std::vector<std::function<bool()>>{[&] { return store->CommitTransaction(); },
                                                              [&] { return store->RollbackTransaction(); },
                                                              [&] { return store->Exec("COMMIT"); }}) {
        EXPECT_FALSE(store->RunInTransaction([&] {
            store->AddNote(1);
            end();
            store->AddNote(2);
            return true;
        }));
        EXPECT_EQ(store->CountNotes(), 0);
        EXPECT_FALSE(store->IsInTransaction());
    }
}

TEST_F(Transactions, LeaveNothingOpenWhenTheirCommitFails) {
    store->Exec(
        "PRAGMA foreign_keys=ON; CREATE TABLE answers (note REFERENCES notes DEFERRABLE INITIALLY DEFERRED)");
    EXPECT_FALSE(store->RunInTransaction([&] { return store->Exec("INSERT INTO answers VALUES (1)"); }));
    EXPECT_TRUE(store->RunInTransaction([&] { return store->AddNote(1); }));
    store.Reopen();
    EXPECT_EQ(store->CountNotes(), 1);
}

TEST_F(Transactions, WaitForRoomInAFullStore) {
    const auto fill = [&] {
        const std::string text(3000, 'x');
        for (int id = 0; id < 100; ++id)
            store->ExecBound("INSERT INTO notes (id, text) VALUES (?, ?)", id, text);
        store->SetSyncVersion(100);
        return true;
    };
    const int token = store->GetBatchToken();
    store->Exec("PRAGMA max_page_count=40");
    store->RunInTransaction([&] { return fill() && store->CountNotes() == 100; });
    EXPECT_EQ(store->CountNotes(), 0);
    EXPECT_EQ(store->GetSyncVersion(), 0);
    store->Exec("PRAGMA max_page_count=1000000");
    EXPECT_TRUE(store->RunInTransaction(fill));
    EXPECT_EQ(store->CountNotes(), 100);
    EXPECT_EQ(store->GetBatchToken(), token);
}

TEST_F(Transactions, AreGivenUpAfterACountedFailure) {
    const int token = store->GetBatchToken();
    EXPECT_FALSE(store->IsTransactionStillOpen(token));
    store->RunInTransaction([&] {
        EXPECT_TRUE(store->IsTransactionStillOpen(token));
        store->NoteWriteFailure();
        EXPECT_FALSE(store->IsTransactionStillOpen(token));
        return false;
    });
}
