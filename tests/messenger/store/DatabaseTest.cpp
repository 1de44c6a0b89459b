#include "messenger/store/Database.h"

#include <gtest/gtest.h>

#include <future>

#include "tests/messenger/store/TemporaryStore.h"

namespace {

class NoteStore : public Database {
public:
    explicit NoteStore(const StoreLocation& location) : Database(location, "note") { Open(); }

    int CountNotes() { return static_cast<int>(Query("SELECT id FROM notes").value().size()); }

protected:
    void FillSchema(SchemaStatements& schema) const override {
        schema.push_back("CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)");
        schema.insert(schema.end(), std::begin(kSyncStreamSchema), std::end(kSyncStreamSchema));
    }
};

class DatabaseTest : public ::testing::Test {
protected:
    bool AddNote(int id) { return store->ExecBound("INSERT INTO notes (id) VALUES (?)", id) == 1; }

    TemporaryStore<NoteStore> store;
};

}  // namespace

TEST_F(DatabaseTest, ReportsChangesAndFailuresByNumber) {
    EXPECT_EQ(store->ExecBound("INSERT INTO notes VALUES (?, ?)", 1, "가"), 1);
    EXPECT_EQ(store->ExecBound("UPDATE notes SET text='' WHERE id=?", 2), 0);
    EXPECT_EQ(store->ExecBound("INSERT INTO notes VALUES (?, ?)", 1, "again"), -1);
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

TEST_F(DatabaseTest, KeepsAllOrNothingOfAJob) {
    EXPECT_TRUE(store->RunInTransaction([&] { return AddNote(1); }));
    EXPECT_FALSE(store->RunInTransaction([&] { return AddNote(2) && false; }));
    EXPECT_FALSE(store->RunInTransaction([&]() -> bool { throw AddNote(3); }));
    EXPECT_EQ(store->CountNotes(), 1);
}
