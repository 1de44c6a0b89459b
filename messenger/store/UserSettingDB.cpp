#include "messenger/store/UserSettingDB.h"

CUserSettingDB::CUserSettingDB(const StoreLocation& location) : Database(location, "setting") {
    Open();
    // DBMgr reads it only once. Damage shows already here, so that the file is replaced before.
    Prepare("SELECT * FROM config").Execute();
}

void CUserSettingDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE database_version (version CHAR(18));",
            "CREATE TABLE chat_block_user (user_id VARCHAR(64), user_name VARCHAR(128), PRIMARY KEY "
            "(user_id));",
            "CREATE TABLE message_block_user (user_id VARCHAR(64), user_name VARCHAR(128), PRIMARY KEY "
            "(user_id));",
            "CREATE TABLE config (key VARCHAR(32), value VARCHAR(128), PRIMARY KEY (key));",
            "CREATE TABLE custom_nickname (user_id VARCHAR(64), nickname VARCHAR(64), PRIMARY KEY "
            "(user_id));",
            "CREATE TABLE message_header_footer (text TEXT, state INT);",
            "CREATE TABLE my_folder (folder_id VARCHAR(64), folder_order VARCHAR(10), PRIMARY KEY "
            "(folder_id));",
            "CREATE TABLE macro (id VARCHAR(16), parent VARCHAR(16), type INT, text TEXT VARCHAR(64), "
            "PRIMARY KEY (id, parent));",
            "ALTER TABLE config ADD COLUMN category TEXT DEFAULT '';",
            "CREATE TABLE IF NOT EXISTS postitWindows (id INTEGER PRIMARY KEY, x REAL NOT NULL, y REAL NOT "
            "NULL, w REAL NOT NULL, h REAL NOT NULL);",
        });
}

bool CUserSettingDB::SavePostitWindow(const PostitWindow& window) {
    const QRect& bounds = window.bounds;
    return ExecBound(
               "INSERT INTO postitWindows (id, x, y, w, h) VALUES (?,?,?,?,?) ON CONFLICT(id) DO UPDATE SET "
               "x=excluded.x, y=excluded.y, w=excluded.w, h=excluded.h",
               window.id, bounds.x(), bounds.y(), bounds.width(), bounds.height()) >= 0;
}

bool CUserSettingDB::DeletePostitWindow(int64_t id) {
    return ExecBound("DELETE FROM postitWindows WHERE id=?", id) >= 0;
}

std::optional<std::vector<PostitWindow>> CUserSettingDB::LoadPostitWindows() {
    std::vector<PostitWindow> windows;
    SqlStatement row = PrepareQuery("SELECT id, x, y, w, h FROM postitWindows ORDER BY id");
    while (row.NextRow()) {
        windows.push_back({row.GetInt64(0), {row.GetInt(1), row.GetInt(2), row.GetInt(3), row.GetInt(4)}});
    }
    return row.IsComplete() ? std::optional(std::move(windows)) : std::nullopt;
}
