#include "messenger/store/SqliteConnection.h"

#include <QFile>
#include <algorithm>
#include <utility>

namespace {

constexpr int kBusyTimeoutMs = 60'000;

const char* SqliteErrorCodeName(int code) {
    static constexpr const char* kNames[] = {
        "SQLITE_OK",       "SQLITE_ERROR",   "SQLITE_INTERNAL", "SQLITE_PERM",     "SQLITE_ABORT",
        "SQLITE_BUSY",     "SQLITE_LOCKED",  "SQLITE_NOMEM",    "SQLITE_READONLY", "SQLITE_INTERRUPT",
        "SQLITE_IOERR",    "SQLITE_CORRUPT", "SQLITE_NOTFOUND", "SQLITE_FULL",     "SQLITE_CANTOPEN",
        "SQLITE_PROTOCOL", "SQLITE_EMPTY",   "SQLITE_SCHEMA",   "SQLITE_TOOBIG",   "SQLITE_CONSTRAINT",
        "SQLITE_MISMATCH", "SQLITE_MISUSE",  "SQLITE_NOLFS",    "SQLITE_AUTH",     "SQLITE_FORMAT",
        "SQLITE_RANGE"};
    return code >= 0 && code < static_cast<int>(std::size(kNames)) ? kNames[code] : "UNKNOWN_ERROR";
}

}  // namespace

SqliteException::SqliteException(int code, const std::string& message)
    : std::runtime_error(std::string(SqliteErrorCodeName(code & 0xff)) + "[" + std::to_string(code & 0xff) +
                         "]: " + message),
      code_(code & 0xff) {}

void SqliteConnection::OpenWithKey(const QString& path, const std::string& key, File file) {
    Close();
    if (key.empty()) throw SqliteException(SQLITE_AUTH, "no key");

    const int flags = SQLITE_OPEN_READWRITE | (file == File::New ? SQLITE_OPEN_CREATE : 0);
    int result = sqlite3_open_v2(QFile::encodeName(path).constData(), &handle_, flags, nullptr);
    if (result == SQLITE_OK) {
        result = sqlite3_key_v2(handle_, "main", key.data(), static_cast<int>(key.size()));
    }
    // SQLite falls back to reading where it may not write. A store has to write.
    if (result == SQLITE_OK && sqlite3_db_readonly(handle_, "main") == 1) result = SQLITE_READONLY;
    if (result != SQLITE_OK) {
        const SqliteException error(result, handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(result));
        Close();
        throw error;
    }
    sqlite3_busy_timeout(handle_, kBusyTimeoutMs);
    // Plans don't depend on the values bound: else SQLite compiles a kept statement anew for each of them.
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_ENABLE_QPSG, 1, nullptr);
}

void SqliteConnection::Close() {
    sqlite3_close_v2(std::exchange(handle_, nullptr));
}

int SqliteConnection::ExecDml(const std::string& sql) {
    if (!handle_) throw SqliteException(SQLITE_MISUSE, "Database not open");
    char* message = nullptr;
    const int result = sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, &message);
    if (result != SQLITE_OK) {
        const SqliteException error(result, message ? message : sqlite3_errstr(result));
        sqlite3_free(message);
        throw error;
    }
    return sqlite3_changes(handle_);
}
