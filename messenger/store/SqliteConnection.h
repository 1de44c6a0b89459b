// One connection to an encrypted SQLite file. A store owns one for its whole life; what a store does with it
// is in Database.h. No locking here.
#pragma once

#include <sqlite3.h>

#include <QString>
#include <stdexcept>
#include <string>

// What SQLite refused. Its text is "SQLITE_FULL[13]: database or disk is full".
class SqliteException : public std::runtime_error {
public:
    SqliteException(int code, const std::string& message);

    int GetCode() const { return code_; }  // a primary result code

    // The file's content can't be read with this key: it is damaged, or made with another key.
    bool IsUnreadableFile() const { return code_ == SQLITE_CORRUPT || code_ == SQLITE_NOTADB; }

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
    void Close();

    // Runs one or several statements; the number of rows the last one changed. Throws SqliteException.
    int ExecDml(const std::string& sql);

    // Null while closed.
    sqlite3* GetHandle() const { return handle_; }

private:
    sqlite3* handle_ = nullptr;
};
