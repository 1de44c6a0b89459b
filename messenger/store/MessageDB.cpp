#include "messenger/store/MessageDB.h"

CMessageDB::CMessageDB(const StoreLocation& location) : Database(location, "message") {
    Open();
    if (!IsOpen()) return;
    InstallIndexDirty("qzIndexDirty", "messages", {"messageCode"},
                      {"title", "contents", "rtfContents", "state", "messageType", "sendUserId", "sendDate"});

    // Pages ask for the mailbox's figures all the time, and every sync for the notes without contents and for
    // the senders: without these indexes all would read each note with its text.
    Exec("CREATE INDEX IF NOT EXISTS idx_messages_box ON messages(messageType, state)");
    Exec("DROP INDEX IF EXISTS idx_messages_empty");  // earlier versions had no order here
    Exec(
        "CREATE INDEX IF NOT EXISTS idx_messages_without_contents ON messages(sendDate, messageCode) WHERE "
        "contents='' OR contents IS NULL");
    Exec("CREATE INDEX IF NOT EXISTS idx_messages_sender ON messages(sendUserId)");
    IndexDeletions();
}

// The tables were built anew several times: rows pass from one form to the next.
void CMessageDB::FillSchema(SchemaStatements& schema) const {
    static const std::string kFirstMessageColumns =
        " (messageCode TEXT, sendUserId TEXT DEFAULT '', title TEXT DEFAULT '', contents TEXT DEFAULT '', "
        "rtfContents TEXT DEFAULT '', sendDate INTEGER DEFAULT 0, scheduleDate INTEGER DEFAULT 0, "
        "state INTEGER DEFAULT 0, receivers TEXT DEFAULT '', messageType INTEGER DEFAULT 0, "
        "PRIMARY KEY (messageCode));";
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS messages" + kFirstMessageColumns,
            "CREATE TABLE IF NOT EXISTS messageEvents (eventId INTEGER, command TEXT DEFAULT '', messageCode "
            "TEXT DEFAULT '', sendUserId TEXT DEFAULT '', sendDate INTEGER DEFAULT 0, receive INTEGER "
            "DEFAULT 0, PRIMARY KEY (eventId));",
            "CREATE INDEX IF NOT EXISTS idx_messages_sendDate ON messages(sendDate DESC);",
            "CREATE INDEX IF NOT EXISTS idx_messages_type ON messages(messageType);",
            "CREATE TABLE IF NOT EXISTS attachs (messageCode TEXT NOT NULL, filePath TEXT DEFAULT '', "
            "fileName TEXT DEFAULT '', fileLength INTEGER DEFAULT 0, lastModifiedDate INTEGER DEFAULT 0, "
            "originalFileName TEXT DEFAULT '', UNIQUE(messageCode, fileName));",
            "CREATE INDEX IF NOT EXISTS idx_attachs_messageCode ON attachs(messageCode);",

            "CREATE TABLE IF NOT EXISTS messages_new" + kFirstMessageColumns,
            "INSERT OR IGNORE INTO messages_new SELECT messageCode, sendUserId, title, contents, "
            "rtfContents, sendDate, scheduleDate, state, receivers, messageType FROM messages;",
            "DROP TABLE IF EXISTS messages;",
            "ALTER TABLE messages_new RENAME TO messages;",
            "CREATE INDEX IF NOT EXISTS idx_messages_sendDate ON messages(sendDate DESC);",
            "CREATE INDEX IF NOT EXISTS idx_messages_type ON messages(messageType);",

            "ALTER TABLE attachs ADD COLUMN url TEXT DEFAULT '';",
            "ALTER TABLE attachs ADD COLUMN fileId TEXT DEFAULT '';",
            "ALTER TABLE attachs ADD COLUMN localPath TEXT DEFAULT '';",
            "UPDATE attachs SET url = filePath WHERE (url IS NULL OR url = '') AND filePath IS NOT NULL AND "
            "filePath <> '';",
            "ALTER TABLE attachs DROP COLUMN filePath;",

            "CREATE TABLE IF NOT EXISTS attachs_new (messageCode TEXT NOT NULL, fileName TEXT DEFAULT '', "
            "fileLength INTEGER DEFAULT 0, lastModifiedDate INTEGER DEFAULT 0, originalFileName TEXT DEFAULT "
            "'', url TEXT DEFAULT '', fileId TEXT DEFAULT '', localPath TEXT DEFAULT '');",
            "INSERT INTO attachs_new SELECT messageCode, fileName, fileLength, lastModifiedDate, "
            "originalFileName, url, fileId, localPath FROM attachs WHERE (SELECT COUNT(*) FROM attachs_new) "
            "= 0;",
            "DROP TABLE IF EXISTS attachs;",
            "ALTER TABLE attachs_new RENAME TO attachs;",
            "CREATE INDEX IF NOT EXISTS idx_attachs_messageCode ON attachs(messageCode);",

            // Not unique: the rows that repeat a pair go only with the copy after it.
            "CREATE INDEX IF NOT EXISTS idx_attachs_msg_fileid ON attachs(messageCode, fileId) WHERE fileId "
            "<> '';",
            "UPDATE attachs SET fileId = 'legacy_' || rowid WHERE fileId IS NULL OR fileId = '';",
            "CREATE TABLE IF NOT EXISTS attachs_new2 (messageCode TEXT NOT NULL, url TEXT DEFAULT '', fileId "
            "TEXT NOT NULL, fileName TEXT DEFAULT '', fileLength INTEGER DEFAULT 0, lastModifiedDate INTEGER "
            "DEFAULT 0, originalFileName TEXT DEFAULT '', localPath TEXT DEFAULT '', PRIMARY KEY "
            "(messageCode, fileId));",
            "INSERT OR IGNORE INTO attachs_new2 SELECT messageCode, url, fileId, fileName, fileLength, "
            "lastModifiedDate, originalFileName, localPath FROM attachs WHERE (SELECT COUNT(*) FROM "
            "attachs_new2) = 0;",
            "DROP TABLE IF EXISTS attachs;",
            "ALTER TABLE attachs_new2 RENAME TO attachs;",
            "CREATE INDEX IF NOT EXISTS idx_attachs_messageCode ON attachs(messageCode);",

            "ALTER TABLE messages ADD COLUMN scheduleCreatedDate INTEGER DEFAULT 0;",
            kSyncStreamSchema[0],
            kSyncStreamSchema[1],
        });
}
