#include "messenger/store/Database.h"

#include <algorithm>

namespace {

// How long a checkpoint may wait for queries to end: the store takes no writes meanwhile.
constexpr int kCheckpointPatienceMs = 30;

Json::Value ReadJsonColumn(const SqlStatement& statement, int column) {
    sqlite3_stmt* handle = statement.GetHandle();
    switch (sqlite3_column_type(handle, column)) {
        case SQLITE_NULL:
            return {};
        case SQLITE_INTEGER:
            return Json::Int64(sqlite3_column_int64(handle, column));
        case SQLITE_FLOAT:
            return sqlite3_column_double(handle, column);
        default:
            const std::string_view text = statement.GetText(column);
            return {text.data(), text.data() + text.size()};
    }
}

}  // namespace

Database::Database(StoreLocation location, std::string defaultSyncKey)
    : location_(std::move(location)), defaultSyncKey_(std::move(defaultSyncKey)) {}

Database::~Database() {
    if (!IsOpen()) return;
    sqlite3_update_hook(connection_.GetHandle(), nullptr, nullptr);  // who listened may be gone
    readers_.Close();
    // The index queues' figures would only be thrown away at the next opening, while the user waits.
    for (const char* sql : {"PRAGMA optimize", "DELETE FROM sqlite_stat1 WHERE tbl LIKE 'qzIndex%'",
                            "PRAGMA wal_checkpoint(TRUNCATE)"}) {
        sqlite3_exec(connection_.GetHandle(), sql, nullptr, nullptr, nullptr);
    }
}

SqlStatement Database::Prepare(std::string_view sql) {
    std::unique_lock lock(storeLock_);
    return {*this, std::move(lock), sql};
}

SqlStatement Database::PrepareQuery(std::string_view sql) {
    if (!IsInTransaction()) {
        if (auto reader = readers_.Take(sql)) return {*this, std::move(reader), sql};
    }
    return Prepare(sql);
}

bool Database::Exec(const std::string& sql) {
    const std::lock_guard lock(storeLock_);
    try {
        connection_.ExecDml(sql);
        return true;
    } catch (const SqliteException& error) {
        lastError_ = error.what();
        NoteResult(error.GetCode());
        return false;
    }
}

int Database::ExecuteAndCount(SqlStatement& statement) {
    return statement.Execute() ? sqlite3_changes(connection_.GetHandle()) : -1;
}

std::optional<QueryRows> Database::ReadRows(SqlStatement& statement) {
    QueryRows rows;
    const int columns = sqlite3_column_count(statement.GetHandle());
    while (statement.NextRow()) {
        std::vector<std::string>& row = rows.emplace_back();
        row.reserve(columns);
        for (int column = 0; column < columns; ++column) row.emplace_back(statement.GetText(column));
    }
    return statement.IsComplete() ? std::optional(std::move(rows)) : std::nullopt;
}

bool Database::AppendJson(SqlStatement& statement, Json::Value& rows) {
    const int columns = sqlite3_column_count(statement.GetHandle());
    while (statement.NextRow()) {
        Json::Value& row = rows.append(Json::objectValue);
        for (int column = 0; column < columns; ++column) {
            row[sqlite3_column_name(statement.GetHandle(), column)] = ReadJsonColumn(statement, column);
        }
    }
    return statement.IsComplete();
}

void Database::NoteError(const SqliteConnection& connection) {
    const std::lock_guard lock(storeLock_);
    lastError_ = IsOpen() ? sqlite3_errmsg(connection.GetHandle()) : "Database not open";
}

std::string Database::GetLastError() const {
    const std::lock_guard lock(storeLock_);
    return lastError_;
}

void Database::SetChangeListener(const std::string& name, ChangeListener listener) {
    const std::lock_guard lock(storeLock_);
    const std::shared_ptr<const ChangeListeners> current = changeListeners_;
    auto changed = std::make_shared<ChangeListeners>(current ? *current : ChangeListeners());
    std::erase_if(*changed, [&](const NamedListener& entry) { return entry.name == name; });
    if (listener) changed->push_back({name, std::move(listener)});

    const bool anyone = !changed->empty();
    changeListeners_ = std::move(changed);
    if (IsOpen()) sqlite3_update_hook(connection_.GetHandle(), anyone ? OnRowChanged : nullptr, this);
}

void Database::RemoveChangeListener(const std::string& name) {
    SetChangeListener(name, {});
}

void Database::OnRowChanged(void* store, int, const char*, const char* table, sqlite3_int64) {
    const std::shared_ptr<const ChangeListeners> listeners = static_cast<Database*>(store)->changeListeners_;
    if (!listeners || !table) return;
    for (const NamedListener& entry : *listeners) {
        try {
            entry.listener(table);
        } catch (...) {
            // The row is written whatever a listener makes of it.
        }
    }
}

int64_t Database::GetSyncVersion(std::string_view key) {
    SqlStatement statement = PrepareQuery("SELECT version FROM sync_version WHERE key=?");
    statement.Bind(1, key.empty() ? defaultSyncKey_ : key);
    return statement.NextRow() ? statement.GetInt64(0) : 0;
}

void Database::SetSyncVersion(int64_t version, std::string_view key) {
    ExecBound(
        "INSERT INTO sync_version (key, version) VALUES (?,?) ON CONFLICT(key) DO UPDATE SET "
        "version=MAX(excluded.version, CAST(sync_version.version AS INTEGER))",
        key.empty() ? defaultSyncKey_ : key, version);
}

bool Database::ResetSyncVersion(std::string_view key) {
    return ExecBound("INSERT OR REPLACE INTO sync_version (key, version) VALUES (?, 0)",
                     key.empty() ? defaultSyncKey_ : key) >= 0;
}

bool Database::CheckpointIfRequested() {
    if (!checkpointRequested_) return false;
    const std::lock_guard lock(storeLock_);
    if (!IsOpen() || IsInTransaction()) return true;
    checkpointRequested_ = false;  // before it runs: what is erased meanwhile asks again
    connection_.SetBusyTimeout(kCheckpointPatienceMs);
    const int result = sqlite3_wal_checkpoint_v2(connection_.GetHandle(), nullptr, SQLITE_CHECKPOINT_TRUNCATE,
                                                 nullptr, nullptr);
    connection_.SetBusyTimeout(SqliteConnection::kBusyTimeoutMs);
    if (result != SQLITE_OK) checkpointRequested_ = true;
    return true;
}

void Database::Settle() {
    readers_.ReleaseMemory();
    const std::lock_guard lock(storeLock_);
    if (!IsOpen() || IsInTransaction()) return;
    sqlite3_wal_checkpoint_v2(connection_.GetHandle(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    sqlite3_db_release_memory(connection_.GetHandle());
}

void Database::LetLogGrow(int pages) {
    sqlite3_wal_autocheckpoint(connection_.GetHandle(), pages);
}
