// Short ways to look into a store, and to make it fail.
#pragma once

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "messenger/store/Database.h"

// The values of one column, in order, each with a blank after it.
inline std::string SelectValues(Database& store, const std::string& column, const std::string& from) {
    std::string values;
    const QueryRows rows = store.Query("SELECT " + column + " FROM " + from + " ORDER BY 1").value();
    for (const auto& row : rows) values += row[0] + " ";
    return values;
}

// What the schema consists of, whatever the order in which it came. Without SQLite's own statistics.
inline std::set<std::string> DescribeSchema(Database& store) {
    std::set<std::string> schema = {"version " + SelectValues(store, "version", "scheme_version")};
    const QueryRows objects =
        *store.Query("SELECT type, name, tbl_name FROM sqlite_master WHERE name NOT LIKE 'sqlite_stat%'");
    const QueryRows columns = *store.Query(
        "SELECT t.name, c.name, c.type, c.dflt_value, c.pk FROM sqlite_master t, pragma_table_info(t.name) c "
        "WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_stat%'");
    for (const auto& row : objects) schema.insert(row[0] + " " + row[1] + " on " + row[2]);
    for (const auto& row : columns)
        schema.insert(row[0] + "." + row[1] + " " + row[2] + " " + row[3] + " " + row[4]);
    return schema;
}

// Of a chat store. Whoever is still in the room has no time of leaving.
inline void PutMember(Database& store, const std::string& room, const std::string& user, int64_t registDate,
                      int64_t unregistDate = 0) {
    store.ExecBound(
        "INSERT OR REPLACE INTO channelMembers (channelCode, userId, registDate, unregistDate) VALUES (?, ?, "
        "?, ?)",
        room, user, registDate, unregistDate);
}

// As on a full disk: every such change of the table fails ("INSERT", "UPDATE", "DELETE").
inline void BreakWrites(Database& store, const std::string& table, const std::string& change) {
    ASSERT_TRUE(store.Exec("CREATE TRIGGER broken BEFORE " + change + " ON " + table +
                           " BEGIN SELECT RAISE(ABORT, 'disk full'); END;"));
}
inline void MendWrites(Database& store) {
    store.Exec("DROP TRIGGER broken");
}
