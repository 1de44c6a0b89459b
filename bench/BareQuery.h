// A query of one of the account's stores, by a program that knows nothing but SQLite.
#pragma once

#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"

class BareQuery {
public:
    BareQuery(const QString& storeName, const char* sql) {
        DbKeyProvider::GetInstance().OpenExisting(connection_,
                                                  DBMgr::GetInstance().GetAccountFolder() + "/" + storeName);
        sqlite3_prepare_v2(connection_.GetHandle(), sql, -1, &query_, nullptr);
    }
    ~BareQuery() { sqlite3_finalize(query_); }

    // Every column of every row. The number of rows.
    int Read() {
        int rows = 0;
        for (; sqlite3_step(query_) == SQLITE_ROW; ++rows) {
            for (int column = 0; column < sqlite3_column_count(query_); ++column) {
                sqlite3_column_text(query_, column);
            }
        }
        sqlite3_reset(query_);
        return rows;
    }

private:
    SqliteConnection connection_;
    sqlite3_stmt* query_ = nullptr;
};
