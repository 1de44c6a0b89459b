// Brings back what a moved-aside store file still holds: the rows that the store lacks, for its own always
// win. One object for each file.
//
// It works over a connection of its own, on which the store is "main" and the other file "bak", some
// rows at a time: nobody waits long for the store meanwhile. Rows on damaged pages are left out.
//
// One thread. Every operation throws SqliteException when it can't be done now; what was brought back before
// stays, and doing it again does no harm.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/SqliteConnection.h"

class Database;

// A store's log of events, and which of its rows tell of a deletion.
struct DeletionLog {
    std::string table;
    std::string deletion;    // the command of one
    std::string isDeletion;  // SQL
    std::vector<std::string> keyColumns;

    // When the store opens: a merge looks every row up in the log.
    void CreateIndex(Database& store) const;

    // For a row that is deleted without an event of the server's. The number of such an entry is below 0.
    void Note(Database& store, const std::vector<std::string_view>& key) const;
};

class BackupMerge {
public:
    // IsUnreadableFile() says of the exception whether no key opens the file.
    BackupMerge(Database& store, const QString& file, std::string ownUserId = {});

    bool BackupTableHasColumn(const std::string& table, const std::string& column);

    // ---- The number of rows changed. A condition is SQL about "b", the row in the other file; ?3 is the own
    // user's id.

    // Copies the columns that both files have. One of them may get another value.
    struct Column {
        std::string name, value;
    };
    int MergeBackupTable(const std::string& table, const std::string& condition, const Column& changed = {});

    // For other changes: "<change> FROM <the table's rows> WHERE <condition>".
    int MergeBackupRows(const std::string& table, const std::string& change, const std::string& condition);

    // Takes over which rows the other file knows to be deleted, for the still older files that may have them.
    // Returns the condition that "b" is deleted.
    std::string MergeDeletions(const DeletionLog& log);

private:
    using Rowids = std::span<const int64_t>;

    struct Change;

    int MergeRowids(const Change& change, Rowids rowids);
    int RunFor(const Change& change, Rowids rowids);
    void ExpectUnreadable(const std::string& table, int64_t rowid);

    Database& store_;
    const std::string ownUserId_;
    SqliteConnection connection_;
};
