#include "messenger/store/NotiDB.h"

CNotiDB::CNotiDB(const StoreLocation& location) : Database(location, "noti") {
    Open();
}

void CNotiDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS notis (notiCode TEXT, systemCode TEXT DEFAULT '', systemName TEXT "
            "DEFAULT '', senderName TEXT DEFAULT '', notiTitle TEXT DEFAULT '', notiContents TEXT DEFAULT "
            "'', "
            "linkUrl TEXT DEFAULT '', alertType TEXT DEFAULT '', sendDate INTEGER DEFAULT 0, read INTEGER "
            "DEFAULT 0, PRIMARY KEY (notiCode));",
            "CREATE TABLE IF NOT EXISTS notiEvents (eventId INTEGER, command TEXT DEFAULT '', notiCode TEXT "
            "DEFAULT '', sendDate INTEGER DEFAULT 0, PRIMARY KEY (eventId));",
            "CREATE INDEX IF NOT EXISTS idx_notis_sendDate ON notis(sendDate DESC);",
            kSyncStreamSchema[0],
            kSyncStreamSchema[1],
        });
}
