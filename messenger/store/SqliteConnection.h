// One connection to an encrypted SQLite file, with the statements that were compiled on it. A store writes
// over one for its whole life, and reads over others; what it does with them is in Database.h. No locking
// here.
#pragma once

#include <sqlite3.h>

#include <QString>
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>

// Whether the result says that the file's content can't be read with this key: it is damaged, or made with
// another key.
inline bool IsUnreadableFile(int result) {
    return (result & 0xff) == SQLITE_CORRUPT || (result & 0xff) == SQLITE_NOTADB;
}

// What SQLite refused. Its text is "SQLITE_FULL[13]: database or disk is full".
class SqliteException : public std::runtime_error {
public:
    SqliteException(int code, const std::string& message);

    int GetCode() const { return code_; }  // a primary result code

private:
    int code_;
};

class SqliteConnection {
public:
    enum class File { Existing, New };

    SqliteConnection() = default;
    ~SqliteConnection() { Close(); }
    SqliteConnection(const SqliteConnection&) = delete;
    SqliteConnection& operator=(const SqliteConnection&) = delete;

    // Throws SqliteException, and is closed again then. A wrong key shows only at the first statement. An
    // empty key is refused: it would give an unencrypted file.
    void OpenWithKey(const QString& path, const std::string& key, File file = File::Existing);
    // A further connection to a file that is open. It reads what is committed, whatever is being written, and
    // serves one thread at a time.
    void OpenToRead(const SqliteConnection& writer);
    void Close();

    // A further file under a name of its own. As with OpenWithKey, a wrong key may show only later.
    void Attach(const QString& path, const std::string& schema, const std::string& key);

    // Runs one or several statements; the number of rows the last one changed. Throws SqliteException.
    int ExecDml(const std::string& sql);

    // Compiled when it is first taken, and kept when it is given back. Null when it doesn't compile, and
    // while closed.
    sqlite3_stmt* TakeStatement(std::string_view sql);
    void GiveBackStatement(sqlite3_stmt* statement);
    bool HasStatement(std::string_view sql) const { return statements_.contains(sql); }

    void SetBusyTimeout(int milliseconds) { sqlite3_busy_timeout(handle_, milliseconds); }
    static constexpr int kBusyTimeoutMs = 60'000;

    // Null while closed.
    sqlite3* GetHandle() const { return handle_; }

private:
    void Open(const char* path, const std::string& key, int flags);
    void FinalizeStatements();

    sqlite3* handle_ = nullptr;
    std::string key_;  // as SQLite takes it without deriving another from it
    std::unordered_map<std::string_view, sqlite3_stmt*> statements_;  // by their SQL, those not in use
};
