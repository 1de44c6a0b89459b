#include "messenger/store/SqlStatement.h"

#include <utility>

#include "messenger/common/Text.h"
#include "messenger/store/Database.h"

SqlStatement::SqlStatement(Database& store, std::unique_lock<FairLock> lock, std::string_view sql)
    : store_(store), lock_(std::move(lock)), statement_(GetConnection().TakeStatement(sql)) {}

SqlStatement::SqlStatement(Database& store, std::unique_ptr<SqliteConnection> reader, std::string_view sql)
    : store_(store), reader_(std::move(reader)), statement_(GetConnection().TakeStatement(sql)) {}

SqlStatement::SqlStatement(SqlStatement&& other) noexcept
    : store_(other.store_),
      lock_(std::move(other.lock_)),
      reader_(std::move(other.reader_)),
      statement_(std::exchange(other.statement_, nullptr)),
      result_(other.result_) {}

SqlStatement::~SqlStatement() {
    Reset();
    if (statement_) GetConnection().GiveBackStatement(statement_);
    if (reader_) store_.readers_.GiveBack(std::move(reader_));
}

SqliteConnection& SqlStatement::GetConnection() const {
    return reader_ ? *reader_ : store_.connection_;
}

void SqlStatement::Bind(int index, std::string_view text) {
    sqlite3_bind_text(statement_, index, text.data() ? text.data() : "", static_cast<int>(text.size()),
                      SQLITE_TRANSIENT);
}

void SqlStatement::Bind(int index, const QString& text) {
    Bind(index, CStringToUtf8String(text));
}

void SqlStatement::BindInPlace(int index, std::string_view text) {
    sqlite3_bind_text(statement_, index, text.data() ? text.data() : "", static_cast<int>(text.size()),
                      SQLITE_STATIC);
}

bool SqlStatement::Execute() {
    while (NextRow()) {
    }
    const bool complete = IsComplete();
    if (!complete) store_.NoteError(GetConnection());
    Reset();
    return complete;
}

bool SqlStatement::NextRow() {
    result_ = statement_ ? sqlite3_step(statement_) : SQLITE_ERROR;
    store_.NoteResult(statement_ ? result_ : sqlite3_errcode(GetConnection().GetHandle()));
    return result_ == SQLITE_ROW;
}

void SqlStatement::Reset() {
    if (!statement_) return;
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
}

std::string_view SqlStatement::GetText(int column) const {
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return text ? std::string_view(text, sqlite3_column_bytes(statement_, column)) : std::string_view();
}
