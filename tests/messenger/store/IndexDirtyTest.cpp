#include <gtest/gtest.h>

#include "tests/messenger/store/NoteStore.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class IndexDirty : public ::testing::Test {
protected:
    IndexDirty() { EXPECT_TRUE(Install()); }

    bool Install() { return store->InstallIndexDirty("qzIndexDirty", "notes", {"id"}, {"text"}); }

    std::vector<IndexDirtyKey> ReadBatch() { return store->ReadDirtyBatch(1000, "qzIndexDirty").value(); }

    // "1 2": the keys in the order of their last change.
    std::string ReadKeys() {
        std::string keys;
        for (const IndexDirtyKey& key : ReadBatch()) {
            keys += (keys.empty() ? "" : " ") + key.k1 + key.k2;
        }
        return keys;
    }

    void Acknowledge() { EXPECT_TRUE(store->AckDirtyBatch(ReadBatch(), "qzIndexDirty")); }

    TemporaryStore<NoteStore> store;
};

}  // namespace

TEST_F(IndexDirty, HoldsEachChangedRowOnce) {
    store->AddNote(1);
    store->AddNote(2);
    store->Exec("UPDATE notes SET text='a' WHERE id=1");
    EXPECT_EQ(ReadKeys(), "2 1");
    Acknowledge();

    store->Exec("UPDATE notes SET text=text, path='p'");
    EXPECT_EQ(ReadKeys(), "");
    store->Exec("UPDATE notes SET text='b' WHERE text IS NULL; DELETE FROM notes WHERE id=1");
    EXPECT_EQ(ReadKeys(), "2 1");
}

TEST_F(IndexDirty, KeepsWhatChangesWhileABatchIsWorkedOff) {
    for (int id = 1; id <= 401; ++id) store->AddNote(id);
    const std::vector<IndexDirtyKey> batch = ReadBatch();
    EXPECT_EQ(batch.size(), 401u);
    store->Exec("UPDATE notes SET text='again' WHERE id=7");
    store->AckDirtyBatch(batch, "qzIndexDirty");
    EXPECT_EQ(ReadKeys(), "7");
}

TEST_F(IndexDirty, SurvivesNewInstallations) {
    store->AddNote(1);
    const std::string generation = store->ReadIndexGeneration();
    EXPECT_EQ(generation.size(), 16u);

    store.Reopen();
    int writes = 0;
    store->SetChangeListener("test", [&](std::string_view) { ++writes; });
    EXPECT_TRUE(Install());
    EXPECT_EQ(writes, 0);
    EXPECT_EQ(ReadKeys(), "1");

    // The triggers follow the columns.
    EXPECT_TRUE(store->InstallIndexDirty("qzIndexDirty", "notes", {"id", "text"}, {"path"}));
    store->Exec("UPDATE notes SET path='p', text='t'");
    EXPECT_EQ(ReadKeys(), "1 1t");
    EXPECT_EQ(store->ReadIndexGeneration(), generation);
}

TEST_F(IndexDirty, ForgetsThePlannersFiguresOfItsQueue) {
    store->AddNote(1);
    store->Exec("ANALYZE");
    EXPECT_TRUE(Install());
    EXPECT_EQ(store->Query("SELECT DISTINCT tbl FROM sqlite_stat1 WHERE tbl IN ('qzIndexDirty', 'notes')"),
              QueryRows({{"notes"}}));
}

TEST_F(IndexDirty, SaysWhenItCouldNotBeInstalled) {
    EXPECT_FALSE(store->InstallIndexDirty("qzIndexDirty", "notes", {}, {"text"}));
    EXPECT_FALSE(store->InstallIndexDirty("qzIndexDirty", "notes", {"id"}, {}));
    EXPECT_FALSE(store->InstallIndexDirty("other", "no_table", {"id"}, {"text"}));
    EXPECT_EQ(store->ReadIndexGeneration().size(), 16u);
}

TEST_F(IndexDirty, SaysWhenAQueueCanBeNeitherReadNorEmptied) {
    store->AddNote(1);
    const std::vector<IndexDirtyKey> batch = ReadBatch();
    store->Exec("PRAGMA query_only = ON");
    EXPECT_FALSE(store->AckDirtyBatch(batch, "qzIndexDirty"));
    store->Exec("PRAGMA query_only = OFF; DROP TABLE qzIndexDirty");
    EXPECT_FALSE(store->ReadDirtyBatch(1000, "qzIndexDirty"));
}
