// The smallest store, for the tests of what all stores share.
#pragma once

#include <string>

#include "messenger/store/Database.h"

class NoteStore : public Database {
public:
    explicit NoteStore(const StoreLocation& location) : Database(location, "note") { Open(); }

    bool AddNote(int id) { return ExecBound("INSERT INTO notes (id) VALUES (?)", id) == 1; }
    int CountNotes() { return std::stoi(Query("SELECT count(*) FROM notes").value().at(0).at(0)); }

protected:
    void FillSchema(SchemaStatements& schema) const override {
        schema.push_back("CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT, path TEXT)");
        schema.insert(schema.end(), std::begin(kSyncStreamSchema), std::end(kSyncStreamSchema));
    }
};
