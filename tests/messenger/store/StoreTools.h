// Short ways to look into a store, and to make it fail.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "messenger/store/Database.h"

// The values of one column, in order, each with a blank after it.
inline std::string SelectValues(Database& store, const std::string& column, const std::string& from) {
    std::string values;
    const QueryRows rows = store.Query("SELECT " + column + " FROM " + from + " ORDER BY 1").value();
    for (const auto& row : rows) values += row[0] + " ";
    return values;
}

// As on a full disk: every such change of the table fails ("INSERT", "UPDATE", "DELETE").
inline void BreakWrites(Database& store, const std::string& table, const std::string& change) {
    ASSERT_TRUE(store.Exec("CREATE TRIGGER broken BEFORE " + change + " ON " + table +
                           " BEGIN SELECT RAISE(ABORT, 'disk full'); END;"));
}
inline void MendWrites(Database& store) {
    store.Exec("DROP TRIGGER broken");
}
