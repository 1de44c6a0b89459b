#include <gtest/gtest.h>

#include "tests/messenger/store/NoteStore.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class SyncStreams : public ::testing::Test {
protected:
    SyncStreamRow Read(const std::string& stream) {
        std::optional<SyncStreamRow> row;
        EXPECT_TRUE(store->ReadSyncStream(stream, row));
        return row.value_or(SyncStreamRow());
    }

    std::optional<int64_t> ReadItem(const std::string& gen) {
        std::optional<int64_t> seq;
        EXPECT_TRUE(store->ReadSyncItemVersion("msg", "item", gen, seq));
        return seq;
    }

    TemporaryStore<NoteStore> store;
};

}  // namespace

TEST_F(SyncStreams, AdvanceOnlyFromWhereTheyStand) {
    EXPECT_FALSE(store->AdvanceSyncStreamSeq("msg", "g", 0, 1, 0));
    EXPECT_TRUE(store->PutSyncStream({"msg", "g", 5, "LIVE", "", "v", 2}, 1));
    EXPECT_FALSE(store->AdvanceSyncStreamSeq("msg", "g", 4, 6, 1));
    EXPECT_FALSE(store->AdvanceSyncStreamSeq("msg", "other", 5, 6, 1));
    EXPECT_TRUE(store->AdvanceSyncStreamSeq("msg", "g", 5, 6, 1));
    const SyncStreamRow row = Read("msg");
    EXPECT_EQ(std::tie(row.gen, row.seq, row.state, row.mrv, row.reqEpoch),
              std::make_tuple("g", 6, "LIVE", "v", 2));
}

TEST_F(SyncStreams, FinishOnlyTheRefetchThatIsRunning) {
    const SyncStreamRow finished = {"msg", "g", 9, "CATCHING_UP", "", "v2"};
    store->PutSyncStream({"msg", "", 0, "RESETTING", "second"}, 1);
    EXPECT_FALSE(store->CommitSyncStreamReset("first", finished, 1));
    EXPECT_TRUE(store->CommitSyncStreamReset("second", finished, 1));
    EXPECT_EQ(Read("msg").seq, 9);
    EXPECT_EQ(Read("msg").reqEpoch, 1);
    EXPECT_FALSE(store->CommitSyncStreamReset("second", finished, 1));
}

TEST_F(SyncStreams, ChangeTheirStateTogether) {
    EXPECT_EQ(store->SetSyncStreamStateByPrefix("room/", "DISABLED", 1), 0);
    for (const char* stream : {"room/b", "room/a", "uch"}) store->PutSyncStream({stream, "g", 1, "LIVE"}, 1);
    EXPECT_EQ(store->SetSyncStreamStateByPrefix("room/", "DISABLED", 1), 2);
    EXPECT_EQ(store->SetSyncStreamState("none", "LIVE", 1), 0);

    const auto rooms = store->ReadSyncStreamsByPrefix("room/");
    ASSERT_TRUE(rooms);
    ASSERT_EQ(rooms->size(), 2u);
    EXPECT_EQ(rooms->front().stream, "room/a");
    EXPECT_EQ(rooms->front().state, "DISABLED");
    EXPECT_EQ(Read("uch").state, "LIVE");
}

TEST_F(SyncStreams, TellAMissingRowFromAnUnreadableOne) {
    std::optional<SyncStreamRow> row;
    EXPECT_TRUE(store->ReadSyncStream("msg", row));
    EXPECT_FALSE(row);
    store->Exec("INSERT INTO sync_stream (stream, gen, seq, state) VALUES ('msg', 'g', 'no number', 'LIVE')");
    EXPECT_FALSE(store->ReadSyncStream("msg", row));
    EXPECT_FALSE(store->ReadSyncStreamsByPrefix(""));
    store->Exec("DROP TABLE sync_stream");
    EXPECT_FALSE(store->ReadSyncStream("other", row));
}

TEST_F(SyncStreams, RememberTheNewestChangeOfAnItem) {
    EXPECT_EQ(ReadItem("g"), std::nullopt);
    for (const auto& [gen, seq, kept] :
         std::vector<std::tuple<const char*, int, int>>{{"g", 5, 5}, {"g", 4, 5}, {"g", 6, 6}, {"h", 1, 1}}) {
        EXPECT_TRUE(store->PutSyncItemVersion("msg", "item", gen, seq));
        EXPECT_EQ(ReadItem(gen), kept);
    }
    EXPECT_EQ(ReadItem("g"), std::nullopt);
    EXPECT_TRUE(store->ClearSyncItemVersions("msg"));
    EXPECT_EQ(ReadItem("h"), std::nullopt);
}
