#include "messenger/store/SqliteConnection.h"

#include <openssl/evp.h>

#include <QFile>
#include <array>
#include <utility>

namespace {

// Far more than a store's own statements; only SQL that is put together differently each time could get
// there.
constexpr size_t kMaxKeptStatements = 256;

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

// What SQLite makes of a passphrase, and of the salt that the file begins with. That takes 20 ms: the store's
// further connections are spared it. The passphrase itself for a file that has no salt yet.
std::string DeriveKey(sqlite3* connection, const std::string& key) {
    constexpr std::string_view kRaw = "raw:";
    constexpr int kRounds = 64'007;
    constexpr int kKeyBytes = 32;
    if (key.starts_with(kRaw)) return key;

    // Not over a file handle of our own: closing that would take SQLite's locks away.
    std::array<unsigned char, 16> salt;
    sqlite3_file* file = nullptr;
    sqlite3_file_control(connection, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    if (!file || !file->pMethods || file->pMethods->xRead(file, salt.data(), salt.size(), 0) != SQLITE_OK) {
        return key;
    }
    std::string derived(kRaw);
    derived.resize(kRaw.size() + kKeyBytes);
    auto* bytes = reinterpret_cast<unsigned char*>(derived.data() + kRaw.size());
    const bool done = PKCS5_PBKDF2_HMAC(key.data(), static_cast<int>(key.size()), salt.data(), salt.size(),
                                        kRounds, EVP_sha256(), kKeyBytes, bytes) == 1;
    return done ? derived : key;
}

}  // namespace

SqliteException::SqliteException(int code, const std::string& message)
    : std::runtime_error(std::string(SqliteErrorCodeName(code & 0xff)) + "[" + std::to_string(code & 0xff) +
                         "]: " + message),
      code_(code & 0xff) {}

void SqliteConnection::OpenWithKey(const QString& path, const std::string& key, File file) {
    Open(QFile::encodeName(path).constData(), key,
         SQLITE_OPEN_READWRITE | (file == File::New ? SQLITE_OPEN_CREATE : 0));
}

void SqliteConnection::OpenToRead(const SqliteConnection& writer) {
    if (!writer.handle_) throw SqliteException(SQLITE_MISUSE, "Database not open");
    Open(sqlite3_db_filename(writer.handle_, "main"), writer.key_,
         SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX);
    ExecDml("PRAGMA cache_size = -2000;");  // KiB, since there are several of them
}

void SqliteConnection::Open(const char* path, const std::string& key, int flags) {
    Close();
    if (key.empty()) throw SqliteException(SQLITE_AUTH, "no key");

    int result = sqlite3_open_v2(path, &handle_, flags, nullptr);
    if (result == SQLITE_OK) {
        key_ = DeriveKey(handle_, key);
        result = sqlite3_key_v2(handle_, "main", key_.data(), static_cast<int>(key_.size()));
    }
    // SQLite falls back to reading where it may not write. A store has to write.
    if (result == SQLITE_OK && (flags & SQLITE_OPEN_READWRITE) && sqlite3_db_readonly(handle_, "main") == 1) {
        result = SQLITE_READONLY;
    }
    if (result != SQLITE_OK) {
        const SqliteException error(result, handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(result));
        Close();
        throw error;
    }
    SetBusyTimeout(kBusyTimeoutMs);
    // Plans don't depend on the values bound: else SQLite compiles a kept statement anew for each of them.
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_ENABLE_QPSG, 1, nullptr);
}

void SqliteConnection::Close() {
    FinalizeStatements();
    sqlite3_close_v2(std::exchange(handle_, nullptr));
}

void SqliteConnection::Attach(const QString& path, const std::string& schema, const std::string& key) {
    if (key.empty()) throw SqliteException(SQLITE_AUTH, "no key");
    const QByteArray file = QFile::encodeName(path);
    sqlite3_stmt* attach = nullptr;
    sqlite3_prepare_v2(handle_, ("ATTACH DATABASE ? AS " + schema + " KEY ?").c_str(), -1, &attach, nullptr);
    sqlite3_bind_text(attach, 1, file.constData(), -1, SQLITE_STATIC);
    sqlite3_bind_text(attach, 2, key.c_str(), -1, SQLITE_STATIC);
    sqlite3_step(attach);
    const int result = sqlite3_finalize(attach);
    if (result != SQLITE_OK) throw SqliteException(result, sqlite3_errmsg(handle_));
}

sqlite3_stmt* SqliteConnection::TakeStatement(std::string_view sql) {
    if (!handle_) return nullptr;
    if (const auto kept = statements_.find(sql); kept != statements_.end()) {
        sqlite3_stmt* statement = kept->second;
        statements_.erase(kept);
        return statement;
    }
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                       &statement, nullptr);
    return statement;
}

void SqliteConnection::GiveBackStatement(sqlite3_stmt* statement) {
    if (statements_.size() >= kMaxKeptStatements) FinalizeStatements();
    // A query inside the reading of the same query: one statement is enough to keep.
    if (!statements_.emplace(sqlite3_sql(statement), statement).second) sqlite3_finalize(statement);
}

void SqliteConnection::FinalizeStatements() {
    for (const auto& [sql, statement] : statements_) sqlite3_finalize(statement);
    statements_.clear();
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
