#include "messenger/store/NotiDB.h"

#include <map>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/common/WhiteSpace.h"
#include "messenger/store/StoreJson.h"

namespace {

// In the order of the columns below.
constexpr const char* kTextMembers[] = {"notiCode",  "systemCode",   "systemName", "senderName",
                                        "notiTitle", "notiContents", "linkUrl",    "alertType"};

constexpr char kSelectPage[] =
    "SELECT notiCode, systemCode, systemName, senderName, notiTitle, notiContents, linkUrl, alertType, "
    "sendDate, read FROM notis ORDER BY sendDate DESC LIMIT ? OFFSET ?";

constexpr char kUpsert[] = R"(
    INSERT INTO notis (notiCode, systemCode, systemName, senderName, notiTitle, notiContents, linkUrl, alertType,
                       sendDate, read)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (notiCode) DO UPDATE SET
        systemCode = excluded.systemCode, systemName = excluded.systemName, senderName = excluded.senderName,
        notiTitle = excluded.notiTitle, linkUrl = excluded.linkUrl, alertType = excluded.alertType,
        notiContents = COALESCE(NULLIF(excluded.notiContents, ''), notiContents),
        sendDate = excluded.sendDate, read = excluded.read)";

}  // namespace

CNotiDB::CNotiDB(const StoreLocation& location) : Database(location, "noti") {
    Open();
    if (!IsOpen()) return;
    // The counts would read every notification with its contents.
    Exec("CREATE INDEX IF NOT EXISTS idx_notis_read ON notis(read, systemName)");
    IndexDeletions();
}

void CNotiDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS notis (notiCode TEXT, systemCode TEXT DEFAULT '', systemName TEXT "
            "DEFAULT '', senderName TEXT DEFAULT '', notiTitle TEXT DEFAULT '', notiContents TEXT DEFAULT "
            "'', linkUrl TEXT DEFAULT '', alertType TEXT DEFAULT '', sendDate INTEGER DEFAULT 0, read "
            "INTEGER DEFAULT 0, PRIMARY KEY (notiCode));",
            "CREATE TABLE IF NOT EXISTS notiEvents (eventId INTEGER, command TEXT DEFAULT '', notiCode TEXT "
            "DEFAULT '', sendDate INTEGER DEFAULT 0, PRIMARY KEY (eventId));",
            "CREATE INDEX IF NOT EXISTS idx_notis_sendDate ON notis(sendDate DESC);",
            kSyncStreamSchema[0],
            kSyncStreamSchema[1],
        });
}

Json::Value CNotiDB::GetNotisPage(int limit, int offset) {
    Json::Value notis = Json::arrayValue;
    SqlStatement row = PrepareQuery(kSelectPage);
    row.BindAll(limit, offset);
    while (row.NextRow()) {
        Json::Value& noti = notis.append(Json::objectValue);
        int column = 0;
        for (const char* member : kTextMembers) noti[member] = std::string(row.GetText(column++));
        noti["sendDate"] = Json::Int64(row.GetInt64(column++));
        noti["read"] = row.GetInt(column);
    }
    return notis;
}

Json::Value CNotiDB::GetNotiCounts() {
    struct Count {
        int count = 0;
        int unread = 0;
    };
    Count all;
    std::map<std::string, Count> systems;
    SqlStatement row =
        PrepareQuery("SELECT systemName, read=0, COUNT(*) FROM notis GROUP BY read, systemName");
    while (row.NextRow()) {
        // Names that look the same are the same system.
        const QString name = TrimUnicodeSpace(Utf8StringToCString(std::string(row.GetText(0))));
        for (Count* count : {&all, &systems[CStringToUtf8String(name)]}) {
            count->count += row.GetInt(2);
            if (row.GetInt(1)) count->unread += row.GetInt(2);
        }
    }

    Json::Value counts;
    counts["total"] = row.IsComplete() ? all.count : 0;
    counts["unread"] = row.IsComplete() ? all.unread : 0;
    if (!row.IsComplete()) return counts;
    counts["bySystem"] = Json::objectValue;
    for (const auto& [name, count] : systems) {
        counts["bySystem"][name]["count"] = count.count;
        counts["bySystem"][name]["unread"] = count.unread;
    }
    return counts;
}

int CNotiDB::UpsertNotiJson(const Json::Value& notis) {
    if (!notis.isArray()) return 0;
    SqlStatement upsert = Prepare(kUpsert);
    const int written = WriteRows(upsert, notis, [](SqlStatement& statement, const Json::Value& noti) {
        int index = 0;
        for (const char* member : kTextMembers) BindTextMember(statement, ++index, noti, member);
        statement.Bind(++index, JsonNumberMember(noti, "sendDate"));
        statement.Bind(++index, JsonGetBool(noti, "read") || JsonNumberMember(noti, "read") != 0);
        return !JsonTextMember(noti, "notiCode").empty();
    });
    if (written < 0) NoteWriteFailure();
    return written;
}

bool CNotiDB::MarkNotiRead(std::string_view notiCode) {
    return Write("UPDATE notis SET read=1 WHERE notiCode=?", notiCode) >= 0;
}

bool CNotiDB::MarkAllNotisRead(int64_t lastEventId) {
    if (lastEventId <= 0) return Write("UPDATE notis SET read=1 WHERE read=0") >= 0;
    return Write(R"(
        UPDATE notis SET read=1 WHERE read=0 AND notiCode NOT IN (
            SELECT notiCode FROM notiEvents WHERE eventId > ? AND command='NotificationEvent'))",
                 lastEventId) >= 0;
}

bool CNotiDB::DeleteNoti(std::string_view notiCode) {
    NoteDeletion(notiCode);
    return Write("DELETE FROM notis WHERE notiCode=?", notiCode) >= 0;
}
