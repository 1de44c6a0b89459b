#include "messenger/store/BackupMerge.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/DBQueue.h"
#include "messenger/store/Database.h"
#include "messenger/store/DbKeyProvider.h"
#include "platform/Clock.h"

namespace {

// Rows to a statement: fewer where they take longer, for others who write wait meanwhile.
constexpr size_t kMaxSlice = 1000;
constexpr size_t kMinSlice = 50;
constexpr int64_t kPatienceMs = 30;

using Statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;

std::string JoinNames(const std::vector<std::string>& names) {
    std::string list;
    for (const std::string& name : names) list += (list.empty() ? "" : ", ") + name;
    return list;
}

[[noreturn]] void Throw(int result, const SqliteConnection& connection) {
    throw SqliteException(result, sqlite3_errmsg(connection.GetHandle()));
}

Statement Prepare(const SqliteConnection& connection, const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    const int result = sqlite3_prepare_v2(connection.GetHandle(), sql.c_str(), -1, &statement, nullptr);
    if (result != SQLITE_OK) Throw(result, connection);
    return {statement, sqlite3_finalize};
}

// The names of the columns that both files have, as the store orders them.
std::vector<std::string> GetSharedColumns(const SqliteConnection& connection, const std::string& table) {
    const Statement row = Prepare(connection, "SELECT name FROM pragma_table_info('" + table +
                                                  "', 'main') WHERE name COLLATE NOCASE IN "
                                                  "(SELECT name FROM pragma_table_info('" +
                                                  table + "', 'bak'))");
    std::vector<std::string> columns;
    while (sqlite3_step(row.get()) == SQLITE_ROW) {
        columns.emplace_back(reinterpret_cast<const char*>(sqlite3_column_text(row.get(), 0)));
    }
    return columns;
}

// The rows of a table that may be damaged.
class RowidList {
public:
    RowidList(const SqliteConnection& connection, const std::string& table)
        : connection_(connection), select_("SELECT rowid FROM bak." + table) {
        // Indexes know them, too: a damaged page of the table hides no row on another one.
        if (!Read("")) ReadAroundDamage();
        std::sort(rowids_.begin(), rowids_.end());
        rowids_.erase(std::unique(rowids_.begin(), rowids_.end()), rowids_.end());
    }

    std::span<const int64_t> Get() const { return rowids_; }

private:
    // False when a damaged page has ended the reading.
    bool Read(const std::string& rows) {
        const Statement row = Prepare(connection_, select_ + rows);
        int result = SQLITE_OK;
        while ((result = sqlite3_step(row.get())) == SQLITE_ROW) {
            rowids_.push_back(sqlite3_column_int64(row.get(), 0));
        }
        if (result != SQLITE_DONE && !IsUnreadableFile(result)) Throw(result, connection_);
        return result == SQLITE_DONE;
    }

    // Over each damaged page in leaps that grow, and then back to it.
    void ReadAroundDamage() {
        bool isEnd = false;
        int64_t place = 0;
        for (int64_t leap = 1; !isEnd && leap < std::numeric_limits<int64_t>::max() - place; leap *= 2) {
            const size_t known = rowids_.size();
            const std::string landing = std::to_string(place);
            isEnd = Read(" NOT INDEXED WHERE rowid >= " + landing + " ORDER BY rowid");
            if (rowids_.size() > known) {
                place = rowids_.back();
                leap = 1;
            }
            if (isEnd || leap == 1) Read(" NOT INDEXED WHERE rowid < " + landing + " ORDER BY rowid DESC");
            place += leap;
        }
    }

    const SqliteConnection& connection_;
    const std::string select_;
    std::vector<int64_t> rowids_;
};

}  // namespace

void DeletionLog::CreateIndex(Database& store) const {
    store.Exec("CREATE INDEX IF NOT EXISTS idx_" + table + "_deletions ON " + table + "(" +
               JoinNames(keyColumns) + ") WHERE " + isDeletion);
}

void DeletionLog::Note(Database& store, const std::vector<std::string_view>& key) const {
    std::string places;
    std::string isLogged = isDeletion;
    for (size_t i = 0; i < key.size(); ++i) {
        const std::string place = "?" + std::to_string(i + 1);
        places += ", " + place;
        isLogged += " AND " + keyColumns[i] + " = " + place;
    }
    SqlStatement insert = store.Prepare(
        "INSERT INTO " + table + " (eventId, command, " + JoinNames(keyColumns) +
        ") SELECT (SELECT MIN(COALESCE(MIN(eventId), 0), 0) - 1 FROM " + table + "), '" + deletion + "'" +
        places + " WHERE NOT EXISTS (SELECT 1 FROM " + table + " WHERE " + isLogged + ")");
    for (size_t i = 0; i < key.size(); ++i) insert.Bind(static_cast<int>(i + 1), key[i]);
    if (!insert.Execute()) store.NoteWriteFailure();
}

BackupMerge::BackupMerge(Database& store, const QString& file, std::string ownUserId)
    : store_(store), ownUserId_(std::move(ownUserId)) {
    DbKeyProvider& keys = DbKeyProvider::GetInstance();
    if (!keys.OpenExisting(connection_, store.GetLocation().file)) {
        throw SqliteException(SQLITE_CANTOPEN, "can't open the store");
    }
    if (!keys.AttachExisting(connection_, file, "bak"))
        throw SqliteException(SQLITE_NOTADB, "no key opens it");
    // Whoever's commit finds the log long copies it into the file, and holds the store's lock meanwhile.
    sqlite3_wal_autocheckpoint(connection_.GetHandle(), 0);
    sqlite3_update_hook(connection_.GetHandle(), Database::OnRowChanged, &store);
}

bool BackupMerge::BackupTableHasColumn(const std::string& table, const std::string& column) {
    const std::vector<std::string> columns = GetSharedColumns(connection_, table);
    return std::find(columns.begin(), columns.end(), column) != columns.end();
}

int BackupMerge::MergeBackupTable(const std::string& table, const std::string& condition,
                                  const Column& changed) {
    const std::vector<std::string> columns = GetSharedColumns(connection_, table);
    if (columns.empty()) {
        DebugLog("[BakMerge] " + QString::fromStdString(table) + ": 백업에 테이블 없음 — skip");
        return 0;
    }
    std::vector<std::string> values;
    for (const std::string& column : columns) {
        values.push_back(column == changed.name ? changed.value : "b." + column);
    }
    return MergeBackupRows(
        table,
        "INSERT OR IGNORE INTO main." + table + " (" + JoinNames(columns) + ") SELECT " + JoinNames(values),
        condition);
}

// By row id alone: with an index, each slice would read the whole table. A range reads on to the row behind
// it, which may be on a damaged page.
struct BackupMerge::Change {
    const std::string& table;
    Statement forRange;
    Statement forOne;
};

int BackupMerge::MergeBackupRows(const std::string& table, const std::string& change,
                                 const std::string& condition) {
    const auto prepare = [&](const std::string& rowids) {
        Statement statement =
            Prepare(connection_, change + " FROM bak." + table + " b NOT INDEXED WHERE b.rowid " + rowids +
                                     " AND " + condition);
        sqlite3_bind_text(statement.get(), 3, ownUserId_.c_str(), -1, SQLITE_STATIC);  // not all have it
        return statement;
    };
    const Change prepared{table, prepare("BETWEEN ?1 AND ?2"), prepare("= ?1")};

    const RowidList rowids(connection_, table);
    int merged = 0;
    size_t sliceRows = kMaxSlice;
    for (Rowids rest = rowids.Get(); !rest.empty();) {
        const Rowids slice = rest.first(std::min(sliceRows, rest.size()));
        const int64_t startedMs = TickMs();
        merged += MergeRowids(prepared, slice);
        const bool isSlow = TickMs() - startedMs > kPatienceMs;
        sliceRows = isSlow ? std::max(sliceRows / 2, kMinSlice) : std::min(sliceRows * 2, kMaxSlice);
        rest = rest.subspan(slice.size());
        // Without the store's lock.
        sqlite3_wal_checkpoint_v2(connection_.GetHandle(), "main", SQLITE_CHECKPOINT_PASSIVE, nullptr,
                                  nullptr);
    }
    return merged;
}

std::string BackupMerge::MergeDeletions(const DeletionLog& log) {
    std::string isLogged = "EXISTS (SELECT 1 FROM main." + log.table + " WHERE " + log.isDeletion;
    for (const std::string& column : log.keyColumns) isLogged += " AND " + column + " = b." + column;
    // Each file has counted down from 0 by itself.
    const std::string isNoted = "(b.eventId < 0 AND " + isLogged + " AND eventId < 0))";
    const std::string lowest = "(SELECT MIN(COALESCE(MIN(eventId), 0), 0) FROM main." + log.table + ")";
    MergeBackupTable(log.table, log.isDeletion + " AND NOT " + isNoted,
                     {"eventId", "b.eventId + iif(b.eventId < 0, " + lowest + ", 0)"});
    return isLogged + ")";
}

// When one of them can't be read, all others.
int BackupMerge::MergeRowids(const Change& change, Rowids rowids) {
    const int result = RunFor(change, rowids);
    if (result == SQLITE_OK) return sqlite3_changes(connection_.GetHandle());
    if (!IsUnreadableFile(result)) Throw(result, connection_);
    if (rowids.size() == 1) {
        ExpectUnreadable(change.table, rowids.front());
        return 0;
    }
    const size_t half = rowids.size() / 2;
    return MergeRowids(change, rowids.first(half)) + MergeRowids(change, rowids.subspan(half));
}

int BackupMerge::RunFor(const Change& change, Rowids rowids) {
    if (GetDbJobsAwaitedFlag() || GetAppExitingFlag()) {
        throw SqliteException(SQLITE_INTERRUPT, "somebody waits for the end of all jobs");
    }
    // Others who write wait their turn here. SQLite's own lock knows no turns.
    const auto lock = store_.LockStore();
    sqlite3_stmt* statement = (rowids.size() == 1 ? change.forOne : change.forRange).get();
    sqlite3_bind_int64(statement, 1, rowids.front());
    sqlite3_bind_int64(statement, 2, rowids.back());
    sqlite3_step(statement);
    return sqlite3_reset(statement);
}

// Or else it is the store itself that is damaged, and the row mustn't be given up.
void BackupMerge::ExpectUnreadable(const std::string& table, int64_t rowid) {
    const Statement row =
        Prepare(connection_, "SELECT * FROM bak." + table + " WHERE rowid = " + std::to_string(rowid));
    if (IsUnreadableFile(sqlite3_step(row.get()))) return;
    store_.NoteResult(SQLITE_CORRUPT);
    throw SqliteException(SQLITE_ABORT, "the store is damaged");
}
