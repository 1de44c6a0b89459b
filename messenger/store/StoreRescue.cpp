#include "messenger/store/StoreRescue.h"

#include <memory>
#include <string>
#include <vector>

namespace {

struct Table {
    std::string name;
    std::string columns;
    std::string places;  // a "?" for each column
};

// Those that hold rows of the store's own. A virtual table isn't even looked at: a damaged one would end the
// list.
constexpr char kTables[] =
    "SELECT '\"' || t.name || '\"', group_concat('\"' || c.name || '\"'), group_concat('?') FROM "
    "sqlite_master t, pragma_table_info(t.name) c WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%' AND "
    "t.rootpage > 0 AND t.name NOT IN ('scheme_version', 'sync_version', 'myId_list') GROUP BY t.name";

using Statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;

// Null when it doesn't compile; every step fails then.
Statement Prepare(SqliteConnection& connection, const std::string& sql) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(connection.GetHandle(), sql.c_str(), -1, &statement, nullptr);
    return {statement, sqlite3_finalize};
}

std::vector<Table> ListTables(SqliteConnection& connection) {
    std::vector<Table> tables;
    const Statement rows = Prepare(connection, kTables);
    while (sqlite3_step(rows.get()) == SQLITE_ROW) {
        const auto text = [&](int column) {
            return reinterpret_cast<const char*>(sqlite3_column_text(rows.get(), column));
        };
        tables.push_back({text(0), text(1), text(2)});
    }
    return tables;
}

void CopyRow(sqlite3_stmt* row, sqlite3_stmt* insert) {
    for (int column = 0; column < sqlite3_column_count(row); ++column) {
        sqlite3_bind_value(insert, column + 1, sqlite3_column_value(row, column));
    }
    sqlite3_step(insert);
    const int result = sqlite3_reset(insert);
    if (result != SQLITE_OK) throw SqliteException(result, "can't copy a row");
}

// A damaged page ends the reading, so a table is read from both of its ends.
void CopyTable(SqliteConnection& damaged, SqliteConnection& successor, const Table& table) {
    const Statement insert = Prepare(successor, "INSERT OR IGNORE INTO " + table.name + " (" + table.columns +
                                                    ") VALUES (" + table.places + ")");
    if (!insert) return;  // the schema has no such table any more
    for (const char* order : {" ORDER BY rowid", " ORDER BY rowid DESC"}) {
        const Statement rows = Prepare(damaged, "SELECT " + table.columns + " FROM " + table.name + order);
        int result = SQLITE_OK;
        while ((result = sqlite3_step(rows.get())) == SQLITE_ROW) CopyRow(rows.get(), insert.get());
        if (result == SQLITE_DONE) return;
    }
}

}  // namespace

void CopyReadableRows(SqliteConnection& damaged, SqliteConnection& successor) {
    successor.ExecDml("BEGIN;");
    // Listed before the first is read: after an error, a connection reads nothing as long as any statement
    // runs.
    for (const Table& table : ListTables(damaged)) CopyTable(damaged, successor, table);
    successor.ExecDml("COMMIT;");
}
