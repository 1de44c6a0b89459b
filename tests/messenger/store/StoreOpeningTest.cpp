#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <csignal>
#include <latch>
#include <thread>

#include "messenger/store/Database.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/StoreFiles.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/store/KillProcess.h"
#include "tests/platform/FakeKeyring.h"

namespace {

using Trouble = DbKeyProvider::Trouble;

const SchemaStatements kFirstSchema = {"CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)"};

// The notes move into another table, as stores have done it: run twice, the copy would be of an empty table.
const SchemaStatements kNewSchema = {
    kFirstSchema[0],
    "CREATE TABLE notes_new (id INTEGER PRIMARY KEY, text TEXT, state INT DEFAULT 0)",
    "INSERT INTO notes_new (id, text) SELECT id, text FROM notes",
    "DROP TABLE notes",
    "ALTER TABLE notes_new RENAME TO notes",
    "ALTER TABLE notes ADD COLUMN state INT",  // is there already
    "CREATE INDEX notes_state ON notes (state)"};

class NoteStore : public Database {
public:
    NoteStore(const StoreLocation& location, SchemaStatements schema)
        : Database(location), schema_(std::move(schema)) {
        Open();
    }

    bool AddNote(const std::string& text) {
        return ExecBound("INSERT INTO notes (text) VALUES (?)", text) == 1;
    }
    QueryRows GetNotes() { return Query("SELECT text FROM notes ORDER BY id").value_or(QueryRows()); }
    int GetSchemaVersion() {
        return std::stoi(Query("SELECT version FROM scheme_version").value().at(0).at(0));
    }
    bool IsWhole() { return Query("PRAGMA integrity_check") == QueryRows({{"ok"}}); }

protected:
    void FillSchema(SchemaStatements& schema) const override { schema = schema_; }

private:
    const SchemaStatements schema_;
};

class ResourceLimit {
public:
    ResourceLimit(__rlimit_resource resource, rlim_t limit) : resource_(resource) {
        getrlimit(resource, &before_);
        const rlimit now = {limit, before_.rlim_max};
        setrlimit(resource, &now);
    }
    ~ResourceLimit() { setrlimit(resource_, &before_); }

private:
    const __rlimit_resource resource_;
    rlimit before_ = {};
};

// Folders like those of an installation: the common one with the templates, and an account's.
class StoreOpening : public ::testing::Test {
protected:
    StoreOpening() { UseKey("raw:" + QString("11").repeated(32)); }

    void UseKey(const QString& installationKey) {
        DbKeyProvider::GetInstance().SetSources(installationKey, keyring);
        WaitForKeyring();
    }
    static void WaitForKeyring() {  // on a busy machine longer than the stores do
        bool hasAnswered = false;
        DbKeyProvider::GetInstance().WhenAnswered([&] { hasAnswered = true; });
        EXPECT_TRUE(WaitUntil([&] { return hasAnswered; }));
    }
    static Trouble GetTrouble() { return DbKeyProvider::GetInstance().GetTrouble(); }

    StoreLocation At(const QString& name, const QString& owner = "kim") const {
        return {folder.filePath("account/" + name), folder.filePath("common/" + name), owner};
    }
    std::unique_ptr<NoteStore> Open(const QString& name = "notes.db",
                                    const SchemaStatements& schema = kFirstSchema) const {
        return std::make_unique<NoteStore>(At(name), schema);
    }
    QueryRows ReadNotes() const { return Open()->GetNotes(); }
    QStringList ListFiles(const QString& name) const {  // without the notes whose key opened them
        return QDir(folder.filePath(name)).entryList(QDir::Files).filter(QRegularExpression("(?<!-key)$"));
    }

    static void Damage(const QString& path, int at = 500) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        ASSERT_TRUE(file.seek(at));
        file.write("not what was written here");
    }

    QTemporaryDir folder;
    FakeKeyring keyring;
};

}  // namespace

TEST_F(StoreOpening, KeepsRowsAndOwnersFromOneOpeningToTheNext) {
    Open()->AddNote("가");
    NoteStore other(At("notes.db", "lee"), kFirstSchema);
    EXPECT_EQ(other.GetNotes(), QueryRows({{"가"}}));
    EXPECT_EQ(other.Query("SELECT user_id FROM myId_list ORDER BY 1"), QueryRows({{"a2lt"}, {"bGVl"}}));
    EXPECT_EQ(other.Query("PRAGMA journal_mode"), QueryRows({{"wal"}}));
    SqlStatement synchronous = other.Prepare("PRAGMA synchronous");
    EXPECT_TRUE(synchronous.NextRow());
    EXPECT_EQ(synchronous.GetInt(0), 2);
}

TEST_F(StoreOpening, LeavesNothingReadableOnTheDisk) {
    const auto store = Open();
    store->AddNote("a secret");
    for (const char* name : {"notes.db", "notes.db-wal"}) {
        QFile file(folder.filePath(QString("account/") + name));
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        const QByteArray content = file.readAll();
        EXPECT_GT(content.size(), 4000);
        for (const char* text : {"SQLite format", "CREATE TABLE", "a secret"})
            EXPECT_FALSE(content.contains(text));
    }
}

TEST_F(StoreOpening, MovesADamagedFileAside) {
    for (const char* aside : {"notes.db_bak", "notes.db_bak (1)"}) {
        Open()->AddNote("old");
        Damage(folder.filePath("account/notes.db"));
        const auto store = Open();
        EXPECT_EQ(store->GetNotes(), QueryRows());
        EXPECT_TRUE(store->AddNote("new"));
        EXPECT_TRUE(ListFiles("account").contains(aside));
    }
}

TEST_F(StoreOpening, MovesTheLogAsideWithItsFile) {
    for (const char* name : {"a.db", "a.db-wal", "a.db-shm", "a.db_bak-wal"}) {
        ASSERT_TRUE(QFile(folder.filePath(name)).open(QIODevice::WriteOnly));
    }
    EXPECT_TRUE(MoveStoreFileAside(folder.filePath("a.db")));
    EXPECT_EQ(ListFiles(""),
              QStringList({"a.db_bak (1)", "a.db_bak (1)-shm", "a.db_bak (1)-wal", "a.db_bak-wal"}));
}

TEST_F(StoreOpening, MovesADamagedFileAsideThoughTheKeyringIsSilent) {
    Open()->AddNote("old");
    Damage(folder.filePath("account/notes.db"));
    keyring.answers = false;
    UseKey("raw:" + QString("11").repeated(32));
    EXPECT_TRUE(Open()->AddNote("new"));
    EXPECT_EQ(keyring.reads, 0);
}

TEST_F(StoreOpening, MakesADamagedTemplateAnew) {
    Open("other.db");
    const int size = static_cast<int>(QFile(folder.filePath("common/other.db")).size());
    for (int at = 0; at < size - 100; at += 1500) {
        Damage(folder.filePath("common/other.db"), at);
        QFile::remove(folder.filePath("account/other.db"));
        const auto store = Open("other.db");
        EXPECT_TRUE(store->AddNote("new")) << at;
        EXPECT_TRUE(store->IsWhole()) << at;
    }
}

TEST_F(StoreOpening, LeavesAHealthyFileWhenItCanNotBeOpenedNow) {
    Open()->AddNote("old");
    const QStringList files = ListFiles("account");

    {
        const ResourceLimit files(RLIMIT_NOFILE, 0);
        EXPECT_FALSE(Open()->IsOpen());
    }
    EXPECT_EQ(ListFiles("account"), files);
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));
}

TEST_F(StoreOpening, DoesNotReplayTheLogOfAFileThatIsGone) {
    KillWhileWorking(
        [&] {
            const auto store = Open();
            store->AddNote("old");
            raise(SIGKILL);
        },
        std::chrono::seconds(10));
    ASSERT_TRUE(QFile::exists(folder.filePath("account/notes.db-wal")));
    QFile::remove(folder.filePath("account/notes.db"));
    const auto store = Open();
    EXPECT_EQ(store->GetNotes(), QueryRows());
    EXPECT_TRUE(store->IsWhole());
}

TEST_F(StoreOpening, RunsOnlyTheNewEntriesOfASchema) {
    Open()->AddNote("old");
    const auto store = Open("notes.db", kNewSchema);
    EXPECT_EQ(store->GetSchemaVersion(), 7);
    EXPECT_EQ(store->GetNotes(), QueryRows({{"old"}}));
    EXPECT_EQ(Open("notes.db", kNewSchema)->GetNotes(), QueryRows({{"old"}}));
}

TEST_F(StoreOpening, UpgradesOnlyWhenThereIsRoomForIt) {
    const std::string text(1000, 'x');
    Open()->ExecBound(
        "INSERT INTO notes (text) WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500) "
        "SELECT ? FROM n",
        text);
    {
        // The log of the upgrade would be as long as the notes. A limit of this process stands for the
        // disk's.
        signal(SIGXFSZ, SIG_IGN);
        const ResourceLimit room(RLIMIT_FSIZE, 100'000);
        EXPECT_FALSE(Open("notes.db", kNewSchema)->IsOpen());
    }
    const auto store = Open("notes.db", kNewSchema);
    EXPECT_EQ(store->GetNotes().size(), 500u);
    EXPECT_EQ(store->GetSchemaVersion(), 7);
}

TEST_F(StoreOpening, StopsAtAnEntryThatCanNotBeDone) {
    SchemaStatements schema = {kFirstSchema[0], "CREATE TABLE second (id)", "CREATE NONSENSE",
                               "CREATE TABLE third (id)"};
    const auto stopped = Open("notes.db", schema);
    EXPECT_EQ(stopped->GetSchemaVersion(), 2);
    EXPECT_TRUE(stopped->AddNote("usable"));
    schema[2] = "";
    EXPECT_EQ(Open("notes.db", schema)->GetSchemaVersion(), 4);
}

TEST_F(StoreOpening, TakesAFileWithoutAVersionAsOneAtItsBeginning) {
    Open()->Exec("DELETE FROM scheme_version; DROP TABLE sync_version");
    const auto store = Open();
    EXPECT_EQ(store->GetSchemaVersion(), 1);
    store->SetSyncVersion(5, "key");
    EXPECT_EQ(store->GetSyncVersion("key"), 5);
}

TEST_F(StoreOpening, ByManyThreadsAtOnceGivesThemOneFile) {
    constexpr int kThreads = 6;
    for (int round = 0; round < 5; ++round) {
        const QString name = QString("%1.db").arg(round);
        std::latch start(kThreads);
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < kThreads; ++thread) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                EXPECT_TRUE(Open(name, kNewSchema)->AddNote("one"));
            });
        }
        threads.clear();
        EXPECT_EQ(Open(name, kNewSchema)->GetNotes().size(), kThreads);
    }
}

TEST_F(StoreOpening, SurvivesAKillAtAnyMoment) {
    Open();  // the template
    int killed = 0;
    for (int round = 0; round < 40; ++round) {
        const QString name = QString("%1.db").arg(round);
        const bool upgrades = round % 2;
        if (upgrades) Open(name)->AddNote("old");
        killed += KillWhileWorking([&] { Open(name, kNewSchema)->AddNote("new"); },
                                   std::chrono::microseconds(300 + round * 150));

        const auto store = Open(name, kNewSchema);
        ASSERT_TRUE(store->IsOpen()) << round;
        EXPECT_TRUE(store->IsWhole()) << round;
        EXPECT_EQ(store->GetSchemaVersion(), 7) << round;
        if (upgrades) {
            EXPECT_EQ(store->GetNotes().at(0).at(0), "old") << round;
        }
    }
    EXPECT_GE(killed, 20);
}

TEST_F(StoreOpening, OpensFilesOfTheOldPassphrase) {
    QDir(folder.path()).mkpath("account");
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(At("notes.db").file.toUtf8().constData(), &file), SQLITE_OK);
    const char sql[] =
        "PRAGMA key='an old passphrase'; CREATE TABLE scheme_version (version INT); "
        "INSERT INTO scheme_version VALUES (1); CREATE TABLE notes (id INTEGER PRIMARY KEY, text); "
        "INSERT INTO notes VALUES (1, 'old')";
    ASSERT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(file);

    UseKey("an old passphrase");
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));
}

TEST_F(StoreOpening, TouchesNothingWithoutTheRightInstallationKey) {
    Open()->AddNote("old");
    for (const auto& [key, trouble] : std::vector<std::pair<QString, Trouble>>{
             {"raw:" + QString("22").repeated(32), Trouble::WrongKey}, {"", Trouble::MissingKey}}) {
        UseKey(key);
        EXPECT_FALSE(Open()->IsOpen());
        EXPECT_FALSE(Open("other.db")->IsOpen());
        EXPECT_EQ(GetTrouble(), trouble);
        EXPECT_EQ(ListFiles("account"), QStringList("notes.db"));
    }

    UseKey("raw:" + QString("11").repeated(32));
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));
    EXPECT_EQ(GetTrouble(), Trouble::None);
}

TEST_F(StoreOpening, TakesAnEmptyFileForNoProofThatTheKeyIsRight) {
    Open()->AddNote("old");
    Open("empty.db");
    ASSERT_TRUE(QFile::resize(folder.filePath("account/empty.db"), 0));
    UseKey("raw:" + QString("22").repeated(32));
    EXPECT_FALSE(Open("empty.db")->IsOpen());
    EXPECT_FALSE(Open()->IsOpen());
    EXPECT_EQ(GetTrouble(), Trouble::WrongKey);

    UseKey("raw:" + QString("11").repeated(32));
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));
    EXPECT_TRUE(Open("empty.db")->AddNote("new"));
}

TEST_F(StoreOpening, DoesNotBlameTheKeyForAFullDisk) {
    Open();
    Open("other.db");
    Damage(folder.filePath("account/notes.db"));
    UseKey("raw:" + QString("11").repeated(32));
    {
        const auto handler = signal(SIGXFSZ, SIG_IGN);
        const ResourceLimit full(RLIMIT_FSIZE, 0);
        EXPECT_FALSE(Open()->IsOpen());
        signal(SIGXFSZ, handler);
    }
    EXPECT_EQ(GetTrouble(), Trouble::None);
    EXPECT_TRUE(Open()->AddNote("new"));
}

TEST_F(StoreOpening, GoesOnSayingThatTheKeyIsMissingWhenTheKeyringOpensOtherFiles) {
    UseKey("");
    Open("keyring.db");
    UseKey("raw:" + QString("11").repeated(32));
    Open("installation.db");

    UseKey("");
    EXPECT_FALSE(Open("installation.db")->IsOpen());
    EXPECT_TRUE(Open("keyring.db")->IsOpen());
    EXPECT_EQ(GetTrouble(), Trouble::MissingKey);
}

TEST_F(StoreOpening, MakesAKeyInTheKeyringWhenTheInstallationHasNone) {
    UseKey("");
    Open()->AddNote("old");
    ASSERT_EQ(keyring.items.size(), 1u);
    EXPECT_EQ(keyring.items.begin()->second.secret.size(), 68u);

    UseKey("");
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));
    // An installation key that comes later is for new files.
    UseKey("raw:" + QString("11").repeated(32));
    EXPECT_EQ(ReadNotes(), QueryRows({{"old"}}));

    // With a lost key nobody reads the old files any more.
    keyring.items.clear();
    UseKey("");
    EXPECT_EQ(ReadNotes(), QueryRows());
    EXPECT_TRUE(QFile::exists(folder.filePath("account/notes.db_bak")));
    EXPECT_TRUE(QFile::exists(folder.filePath("common/notes.db_bak")));
}

TEST_F(StoreOpening, LeavesFilesWhoseKeyASilentKeyringHolds) {
    UseKey("");
    Open()->AddNote("old");
    // The organisation sets a key for files that come from now on.
    const QString installationKey = "raw:" + QString("11").repeated(32);
    UseKey(installationKey);
    EXPECT_TRUE(Open("new.db")->AddNote("new"));

    keyring.answers = false;
    UseKey(installationKey);
    EXPECT_TRUE(Open("new.db")->IsOpen());
    EXPECT_FALSE(Open()->IsOpen());
    EXPECT_EQ(GetTrouble(), Trouble::NoKey);
    EXPECT_EQ(ListFiles("account"), QStringList({"new.db", "notes.db"}));
}

TEST_F(StoreOpening, TryingAnotherKeyKeepsTheLogOfAKilledProcess) {
    for (const std::string journal : {"WAL", "DELETE"}) {
        UseKey("");
        const QString name = QString::fromStdString(journal + ".db");
        Open(name)->Exec("PRAGMA journal_mode=" + journal);
        KillWhileWorking(
            [&] {
                const auto store = Open(name);
                store->AddNote("kept");
                store->BeginTransaction();
                store->Exec("PRAGMA cache_size=1; PRAGMA cache_spill=1; UPDATE notes SET text='lost'");
                for (int note = 0; note < 5000; ++note) store->AddNote("lost");
                raise(SIGKILL);
            },
            std::chrono::seconds(20));
        ASSERT_TRUE(
            QFile::exists(folder.filePath("account/" + name + (journal == "WAL" ? "-wal" : "-journal"))));

        UseKey("raw:" + QString("11").repeated(32));
        const auto store = Open(name);
        EXPECT_EQ(store->GetNotes(), QueryRows({{"kept"}})) << journal;
        EXPECT_TRUE(store->IsWhole()) << journal;
    }
}

TEST_F(StoreOpening, MakesNoFileWithoutAKey) {
    const ManualClock clock;
    keyring.answers = false;
    UseKey("");
    EXPECT_FALSE(Open()->IsOpen());
    const auto closed = Open();
    EXPECT_EQ(keyring.reads, 1);  // each time, its user may have been asked
    EXPECT_FALSE(closed->AddNote("nowhere"));
    EXPECT_FALSE(closed->Query("SELECT 1"));
    EXPECT_FALSE(closed->RunAtomically([] { return true; }));
    EXPECT_EQ(GetTrouble(), Trouble::NoKey);
    EXPECT_EQ(ListFiles("account") + ListFiles("common"), QStringList());
}

TEST_F(StoreOpening, AsksASilentKeyringAgainAfterAWhile) {
    ManualClock clock;
    keyring.answers = false;
    UseKey("");
    keyring.answers = true;
    clock.Advance(std::chrono::seconds(10));
    Open();
    WaitForKeyring();
    EXPECT_TRUE(Open()->IsOpen());
}
