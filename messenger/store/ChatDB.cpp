#include "messenger/store/ChatDB.h"

#include "messenger/common/Log.h"
#include "messenger/store/GoneChats.h"

CChatDB::CChatDB(const StoreLocation& location) : Database(location) {
    Open();
    if (!IsOpen()) return;

    InstallIndexDirty("qzIndexDirty", "chats", {"channelCode", "chatCode"},
                      {"contents", "additional", "state", "sendUserId", "sendDate", "chatType"});
    InstallIndexDirty("qzIndexMemberDirty", "channelMembers", {"channelCode"},
                      {"registDate", "unregistDate"});
    IndexBurnDeadlines();
    IndexMentions();
    IndexDeletions();
    Exec("CREATE INDEX IF NOT EXISTS idx_channelMembers_user ON channelMembers(userId)");

    LetLogGrow(8000);
    InstallGoneChats(*this);

    // What is deleted here must not stay readable in the file.
    Exec("PRAGMA secure_delete = ON;");
    const auto purged = PurgeExpiredBurnChats();
    if (purged && !purged->empty()) DebugLog(QString("[Burn] 시작 시 정리 %1건").arg(purged->size()));
}

void CChatDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS channels (channelCode TEXT, channelName TEXT, masterChannelName "
            "TEXT, sendUserId TEXT, channelType TEXT, lastChatDate INTEGER, lastChatContents TEXT, "
            "unreadCount INTEGER, additional TEXT, state INTEGER DEFAULT 0, pinnedDate INTEGER DEFAULT 0, "
            "PRIMARY KEY (channelCode));",

            "CREATE TABLE IF NOT EXISTS channelMembers (channelCode TEXT NOT NULL, userId TEXT NOT NULL, "
            "registDate INTEGER, unregistDate INTEGER, PRIMARY KEY (channelCode, userId));",

            "CREATE TABLE IF NOT EXISTS channelOffsets (channelCode TEXT NOT NULL, userId TEXT NOT NULL, "
            "offsetDate INTEGER, PRIMARY KEY (channelCode, userId));",

            "CREATE TABLE IF NOT EXISTS chats (channelCode TEXT NOT NULL, chatCode TEXT NOT NULL, sendUserId "
            "TEXT, contents TEXT, sendDate INTEGER, additional TEXT, chatType INTEGER, systemCommand TEXT, "
            "chatFont TEXT, state INTEGER, PRIMARY KEY (channelCode, chatCode));",

            "CREATE TABLE IF NOT EXISTS chatEvents (eventId INTEGER, command TEXT, channelCode TEXT, "
            "chatCode TEXT, sendUserId TEXT, sendDate INTEGER, PRIMARY KEY (eventId));",

            "CREATE INDEX IF NOT EXISTS idx_chatEvents_channelCode ON chatEvents(channelCode);",
            "CREATE INDEX IF NOT EXISTS idx_chats_channel_date ON chats(channelCode, sendDate DESC);",
            "ALTER TABLE channels RENAME COLUMN sendUserId TO masterUserId;",
            "ALTER TABLE chats ADD COLUMN localPath TEXT DEFAULT '';",
            "ALTER TABLE channels ADD COLUMN state INTEGER DEFAULT 0;",
            "ALTER TABLE channels ADD COLUMN pinnedDate INTEGER DEFAULT 0;",
            "ALTER TABLE chats ADD COLUMN burnHard INTEGER;",
            "ALTER TABLE chats ADD COLUMN burnRoom INTEGER;",
            "ALTER TABLE chats ADD COLUMN burnExpire INTEGER;",
            "ALTER TABLE chats ADD COLUMN burnSkew INTEGER;",
            "ALTER TABLE chats ADD COLUMN burnRedacted INTEGER DEFAULT 0;",
            kSyncStreamSchema[0],
            kSyncStreamSchema[1],
        });
}
