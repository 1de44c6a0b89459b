// One prepared statement of a store, borrowed for as long as this object lives (Database::Prepare and
// PrepareQuery). For work that repeats it: bind, Execute(), bind, Execute(). Single statements are shorter
// with Database::ExecBound and Database::Query.
#pragma once

#include <sqlite3.h>

#include <QString>
#include <concepts>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "messenger/store/FairLock.h"
#include "messenger/store/SqliteConnection.h"

class Database;

class SqlStatement {
public:
    SqlStatement(SqlStatement&& other) noexcept;
    ~SqlStatement();  // gives it back, reset
    SqlStatement& operator=(const SqlStatement&) = delete;

    // False when the SQL doesn't compile or the store isn't open. Every step then fails; binding does
    // nothing.
    explicit operator bool() const { return statement_ != nullptr; }

    // Placeholders are numbered from 1. Texts are UTF-8 and copied.
    void Bind(int index, std::string_view text);
    void Bind(int index, const char* text) { Bind(index, std::string_view(text)); }
    void Bind(int index, const std::string& text) { Bind(index, std::string_view(text)); }
    void Bind(int index, const QString& text);
    void Bind(int index, std::integral auto number) {
        sqlite3_bind_int64(statement_, index, static_cast<sqlite3_int64>(number));
    }
    void Bind(int index, double number) { sqlite3_bind_double(statement_, index, number); }
    void Bind(int index, std::nullptr_t) { sqlite3_bind_null(statement_, index); }
    template <typename Value>
    void Bind(int index, const std::optional<Value>& value) {  // none = NULL
        value ? Bind(index, *value) : Bind(index, nullptr);
    }

    // Every placeholder, in order.
    template <typename... Values>
    SqlStatement& BindAll(const Values&... values) {
        int index = 0;
        (Bind(++index, values), ...);
        return *this;
    }

    // Without a copy, for the loops that write thousands of rows: the text must stay until the statement has
    // run.
    void BindInPlace(int index, std::string_view text);

    // Runs a statement that writes, and makes it ready to be bound again. True when it ran to its end.
    bool Execute();
    int GetChanges() const { return sqlite3_changes(sqlite3_db_handle(statement_)); }  // rows it has changed
    int64_t GetLastInsertRowid() const { return sqlite3_last_insert_rowid(sqlite3_db_handle(statement_)); }

    // Steps to the next row. False at the end and on a failure; IsComplete() tells which.
    bool NextRow();
    bool IsComplete() const { return result_ == SQLITE_DONE; }

    // Ready to be bound and run again. Clears what was bound.
    void Reset();

    // The current row. A text is valid until the next step; NULL reads as "" and 0.
    std::string_view GetText(int column) const;
    int64_t GetInt64(int column) const { return sqlite3_column_int64(statement_, column); }
    int GetInt(int column) const { return sqlite3_column_int(statement_, column); }
    bool IsNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

    sqlite3_stmt* GetHandle() const { return statement_; }

private:
    friend class Database;
    SqlStatement(Database& store, std::unique_lock<FairLock> lock, std::string_view sql);
    SqlStatement(Database& store, std::unique_ptr<SqliteConnection> reader, std::string_view sql);

    SqliteConnection& GetConnection() const;

    Database& store_;
    std::unique_lock<FairLock> lock_;           // the store's, for what runs over its own connection
    std::unique_ptr<SqliteConnection> reader_;  // for a query that waits for nobody
    sqlite3_stmt* statement_ = nullptr;
    int result_ = SQLITE_OK;
};
