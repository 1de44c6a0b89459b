// Files that the disk, or another program, has damaged somewhere.

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <csignal>
#include <random>

#include "messenger/store/StoreFactory.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

constexpr int kRows = 500;

// Each store's largest table, and how it is filled from numbered texts.
struct FilledStore {
    StoreKind kind;
    std::string table;
    std::string columns;
    std::string values;
};
const FilledStore kStores[] = {
    {StoreKind::Chat, "chats", "channelCode, chatCode, sendDate, contents", "i % 9, i, i, text"},
    {StoreKind::Message, "messages", "messageCode, sendDate, contents", "i, i, text"},
    {StoreKind::Noti, "notis", "notiCode, sendDate, notiContents", "i, i, text"},
    {StoreKind::Org, "users", "userId, userInfo", "i, text"},
    {StoreKind::Attachment, "attachment_paths", "key, path, updatedAt", "i, text || i, i"},
    {StoreKind::Setting, "config", "key, value", "i, text"},
    {StoreKind::Project, "issues", "issueCode, description", "i, text"},
};

class DamagedStore : public ::testing::Test {
protected:
    DamagedStore() { UseTestKey(); }

    std::unique_ptr<Database> Open(const FilledStore& store) const {
        const QString name = GetStoreFileName(store.kind);
        return MakeStore(store.kind, {folder.filePath(name), folder.filePath("common/" + name), "kim"});
    }

    void Fill(const FilledStore& store) const {
        const auto opened = Open(store);
        EXPECT_TRUE(
            opened->Exec("WITH n(i, text) AS (SELECT 1, printf('%0300d', 1) UNION ALL SELECT i + 1, "
                         "text FROM n WHERE i < " +
                         std::to_string(kRows) + ") INSERT INTO " + store.table + " (" + store.columns +
                         ") SELECT " + store.values + " FROM n"))
            << opened->GetLastError();
        opened->SetSyncVersion(7, "cursor");
    }

    // Overwrites 64 bytes, `place` between the file's beginning (0) and its end (1).
    void Damage(const FilledStore& store, double place) const {
        QFile file(folder.filePath(GetStoreFileName(store.kind)));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.seek(static_cast<qint64>(place * static_cast<double>(file.size() - 64))));
        file.write(QByteArray(64, 'x'));
    }

    // As a day's work does, by all roads there are.
    static void ReadEverything(Database& store) {
        const auto parts = store.Query(
            "SELECT iif(type = 'index', tbl_name || ' INDEXED BY ' || name, name) FROM sqlite_master "
            "WHERE type IN ('table', 'index')");
        for (const auto& part : parts.value_or(QueryRows())) store.Query("SELECT * FROM " + part[0]);
    }

    static int CountRows(Database& store, const std::string& table) {
        return std::stoi(store.Query("SELECT count(*) FROM " + table).value().at(0).at(0));
    }

    QTemporaryDir folder;
};

}  // namespace

// Other places than always the same: --gtest_shuffle --gtest_repeat=10
TEST_F(DamagedStore, IsMendedByOneRestartWhereverTheDamageIs) {
    const int seed = ::testing::UnitTest::GetInstance()->random_seed();
    std::mt19937 chance(seed);
    for (int round = 0; round < 20; ++round) {
        const FilledStore& store = kStores[round % std::size(kStores)];
        const double place = std::uniform_real_distribution<>(0, 1)(chance);
        SCOPED_TRACE(testing::Message() << store.table << " at " << place << ", seed " << seed);
        Fill(store);
        Damage(store, place);
        ReadEverything(*Open(store));

        const auto mended = Open(store);
        ReadEverything(*mended);
        EXPECT_FALSE(mended->IsDamaged());
        // All is there, or the server is asked for all.
        const bool isNew = mended->GetSyncVersion("cursor") == 0;
        EXPECT_EQ(QFile::exists(folder.filePath(GetStoreFileName(store.kind) + "_bak")), isNew);
        EXPECT_TRUE(isNew || CountRows(*mended, store.table) == kRows);
        EXPECT_TRUE(mended->Exec("DELETE FROM " + store.table));
        QDir(folder.path()).removeRecursively();
        QDir().mkpath(folder.path());
    }
}

TEST_F(DamagedStore, KeepsWhatNoServerHas) {
    for (const FilledStore& store : {kStores[4], kStores[5]}) {
        Fill(store);
        Damage(store, 0.7);
        ReadEverything(*Open(store));

        const auto mended = Open(store);
        EXPECT_GT(CountRows(*mended, store.table), kRows - 20) << store.table;  // all but one page
        EXPECT_EQ(mended->GetSyncVersion("cursor"), 0) << store.table;
    }
}

TEST_F(DamagedStore, MakesRoomWhileAJobStillHasItOpen) {
    const FilledStore& store = kStores[0];
    Fill(store);
    Damage(store, 0.5);
    auto old = Open(store);
    ReadEverything(*old);
    ASSERT_TRUE(old->IsDamaged());

    Fill(store);
    auto successor = Open(store);
    successor->SetSyncVersion(8, "cursor");
    EXPECT_TRUE(old->Exec("DELETE FROM sync_version"));
    old.reset();
    EXPECT_TRUE(QFile::exists(folder.filePath("chats.db-wal")));
    successor->SetSyncVersion(9, "cursor");
    successor.reset();
    successor = Open(store);
    EXPECT_EQ(CountRows(*successor, store.table), kRows);
    EXPECT_EQ(successor->GetSyncVersion("cursor"), 9);
}

TEST_F(DamagedStore, IsRememberedThoughTheDiskIsFull) {
    const FilledStore& store = kStores[0];
    Fill(store);
    Damage(store, 0.5);
    auto damaged = Open(store);
    // As on a full disk, files can be made but hold nothing.
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    rlimit before = {};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full = {0, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    ReadEverything(*damaged);
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);
    ASSERT_TRUE(damaged->IsDamaged());

    damaged.reset();
    EXPECT_EQ(Open(store)->GetSyncVersion("cursor"), 0);
}

TEST_F(DamagedStore, SaysNothingAgainstTheFileThatFollowedIt) {
    const FilledStore& store = kStores[0];
    Fill(store);
    Damage(store, 0.5);
    const auto old = Open(store);
    ReadEverything(*Open(store));
    Open(store)->SetSyncVersion(8, "cursor");

    EXPECT_FALSE(old->Exec("UPDATE chats SET contents = contents || 'x'"));
    EXPECT_TRUE(old->IsDamaged());
    EXPECT_EQ(Open(store)->GetSyncVersion("cursor"), 8);
}
