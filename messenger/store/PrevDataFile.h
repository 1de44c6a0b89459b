// One user's data file of an earlier program, on its way into that user's chats.db and message.db.
//
// The file is named "<user id>.sql" and has one record a line: its kind, then its fields, with tabs between
// them. What stands behind the last line break isn't a record yet.
//
// Used by one job after the other, so that nobody waits long for the stores. Whoever imports a file twice
// loses nothing: rows that are there stay as they are.
#pragma once

#include <QFile>
#include <QString>
#include <memory>
#include <string>
#include <vector>

#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"

class PrevDataFile {
public:
    explicit PrevDataFile(const QString& path);

    // Stores the next records, with one commit for each store. False when there are no more, and when they
    // couldn't be stored.
    bool ImportNext();

private:
    using Fields = std::vector<std::string>;

    Fields ReadRecord();
    // The account may be signed in: then through the store that it has open, where all who write take turns.
    template <typename Store>
    bool StoreRecords(std::unique_ptr<Store>& own, const std::vector<Fields>& records);

    QFile file_;
    const QString userId_;
    int skipped_ = 0;
    std::unique_ptr<CChatDB> chats_;
    std::unique_ptr<CMessageDB> notes_;
};
