#include "messenger/store/ProjectDB.h"

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectSql.h"
#include "platform/UiThread.h"

CProjectDB::CProjectDB(const StoreLocation& location) : Database(location, "project") {
    Open();
    if (!IsOpen()) return;
    LetLogGrow(4000);
    // Each comment sets the count of the issues that its thread belongs to.
    Exec("CREATE INDEX IF NOT EXISTS idx_issues_thread ON issues(threadCode)");
    // Each issue that is deleted lets its sub-issues go.
    Exec("CREATE INDEX IF NOT EXISTS idx_issues_parent ON issues(parentIssueCode)");
    // A page of the newest threads is read without sorting all.
    Exec(
        "CREATE INDEX IF NOT EXISTS idx_chatThreads_newest ON chatThreads(createdDate DESC, threadCode "
        "DESC)");
    Exec(
        "CREATE INDEX IF NOT EXISTS idx_issueThreads_newest ON issueThreads(createdDate DESC, threadCode "
        "DESC)");

    // What is deleted here must not stay readable in the file.
    Exec("PRAGMA secure_delete = ON;");
}

void CProjectDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS projects (projectCode TEXT, projectName TEXT DEFAULT '', icon TEXT "
            "DEFAULT '', color TEXT DEFAULT '', projectStatus TEXT DEFAULT 'ACTIVE', ownerUserId TEXT "
            "DEFAULT '', description TEXT DEFAULT '', deadline INTEGER DEFAULT 0, modDate INTEGER DEFAULT 0, "
            "createdDate INTEGER DEFAULT 0, PRIMARY KEY (projectCode));",
            "CREATE TABLE IF NOT EXISTS projectMembers (projectCode TEXT NOT NULL, userId TEXT NOT NULL, "
            "createdDate INTEGER DEFAULT 0, PRIMARY KEY (projectCode, userId));",
            "CREATE TABLE IF NOT EXISTS projectChannels (projectCode TEXT NOT NULL, channelCode TEXT NOT "
            "NULL, createdDate INTEGER DEFAULT 0, PRIMARY KEY (projectCode, channelCode));",
            "CREATE TABLE IF NOT EXISTS issues (issueCode TEXT, projectCode TEXT DEFAULT '', channelCode "
            "TEXT DEFAULT '', title TEXT DEFAULT '', description TEXT DEFAULT '', issueStatus TEXT DEFAULT "
            "'TODO', priority TEXT DEFAULT 'NORMAL', assigneeUserId TEXT DEFAULT '', reporterUserId TEXT "
            "DEFAULT '', labels TEXT DEFAULT '', dueDate INTEGER DEFAULT 0, completedDate INTEGER DEFAULT 0, "
            "modDate INTEGER DEFAULT 0, createdDate INTEGER DEFAULT 0, threadCode TEXT DEFAULT '', "
            "commentCount INTEGER DEFAULT 0, PRIMARY KEY (issueCode));",
            "CREATE TABLE IF NOT EXISTS chatThreads (chatCode TEXT NOT NULL, threadCode TEXT NOT NULL, "
            "channelCode TEXT DEFAULT '', commentCount INTEGER DEFAULT 0, createdDate INTEGER DEFAULT 0, "
            "PRIMARY KEY (chatCode, threadCode));",
            "CREATE TABLE IF NOT EXISTS issueThreads (issueCode TEXT NOT NULL, threadCode TEXT NOT NULL, "
            "createdDate INTEGER DEFAULT 0, PRIMARY KEY (issueCode, threadCode));",
            "CREATE TABLE IF NOT EXISTS threadComments (commentId INTEGER, threadCode TEXT DEFAULT '', "
            "userId TEXT DEFAULT '', contents TEXT DEFAULT '', createdDate INTEGER DEFAULT 0, PRIMARY KEY "
            "(commentId));",
            "CREATE INDEX IF NOT EXISTS idx_issues_project ON issues(projectCode);",
            "CREATE INDEX IF NOT EXISTS idx_issues_assignee ON issues(assigneeUserId);",
            "CREATE INDEX IF NOT EXISTS idx_chatThreads_channel ON chatThreads(channelCode);",
            "CREATE INDEX IF NOT EXISTS idx_threadComments_thread ON threadComments(threadCode);",
            "ALTER TABLE issues ADD COLUMN childCount INTEGER DEFAULT 0;",
            "ALTER TABLE issues ADD COLUMN issueType TEXT DEFAULT '';",
            "ALTER TABLE issues ADD COLUMN parentIssueCode TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN channelName TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN chatContents TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN chatType INTEGER DEFAULT 0;",
            "ALTER TABLE chatThreads ADD COLUMN creatorUserId TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN additional TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN participants TEXT DEFAULT '';",
            "ALTER TABLE issueThreads ADD COLUMN issueTitle TEXT DEFAULT '';",
            "ALTER TABLE issueThreads ADD COLUMN issueStatus TEXT DEFAULT '';",
            "ALTER TABLE issueThreads ADD COLUMN commentCount INTEGER DEFAULT 0;",
            "CREATE TABLE IF NOT EXISTS calEvents (calCode TEXT, userId TEXT DEFAULT '', title TEXT DEFAULT "
            "'', eventDate TEXT DEFAULT '', startTime TEXT DEFAULT '', endTime TEXT DEFAULT '', location "
            "TEXT DEFAULT '', category TEXT DEFAULT '', color TEXT DEFAULT '', alertMinutes INTEGER DEFAULT "
            "0, modDate INTEGER DEFAULT 0, createdDate INTEGER DEFAULT 0, PRIMARY KEY (calCode));",
            "CREATE INDEX IF NOT EXISTS idx_issues_channel ON issues(channelCode);",
            "CREATE INDEX IF NOT EXISTS idx_issues_type_project ON issues(issueType, projectCode);",
            "CREATE INDEX IF NOT EXISTS idx_chatThreads_thread ON chatThreads(threadCode);",
            "CREATE INDEX IF NOT EXISTS idx_issueThreads_thread ON issueThreads(threadCode);",
            "CREATE INDEX IF NOT EXISTS idx_calEvents_user ON calEvents(userId);",
            "CREATE INDEX IF NOT EXISTS idx_calEvents_date ON calEvents(eventDate);",
            "ALTER TABLE issues ADD COLUMN milestoneCalCode TEXT DEFAULT '';",
            "ALTER TABLE issues ADD COLUMN sprintCalCode TEXT DEFAULT '';",
            "CREATE INDEX IF NOT EXISTS idx_issues_milestone_cal ON issues(milestoneCalCode);",
            "CREATE INDEX IF NOT EXISTS idx_issues_sprint_cal ON issues(sprintCalCode);",
            "ALTER TABLE calEvents ADD COLUMN eventType TEXT DEFAULT 'PERSONAL';",
            "ALTER TABLE calEvents ADD COLUMN projectCode TEXT DEFAULT '';",
            "ALTER TABLE calEvents ADD COLUMN endDate TEXT DEFAULT '';",
            "CREATE INDEX IF NOT EXISTS idx_calEvents_project ON calEvents(projectCode);",
            "CREATE INDEX IF NOT EXISTS idx_calEvents_type ON calEvents(eventType);",
            "ALTER TABLE chatThreads ADD COLUMN chatDeleted INTEGER DEFAULT 0;",
            "ALTER TABLE chatThreads ADD COLUMN chatPreview TEXT DEFAULT '';",
            "ALTER TABLE chatThreads ADD COLUMN chatDate INTEGER DEFAULT 0;",
            // The server sends all threads once more, with the new columns.
            "UPDATE sync_version SET version=0 WHERE key='thread';",
            "ALTER TABLE issues ADD COLUMN assigneeUserIds TEXT DEFAULT '';",
            kTakeThreadsSql,
            "UPDATE issues SET commentCount=(SELECT t.commentCount FROM issueThreads t WHERE "
            "t.issueCode=issues.issueCode AND t.threadCode=issues.threadCode) WHERE threadCode IS NOT NULL "
            "AND threadCode<>'' AND EXISTS(SELECT 1 FROM issueThreads t WHERE t.issueCode=issues.issueCode "
            "AND t.threadCode=issues.threadCode AND t.commentCount IS NOT NULL AND t.commentCount IS NOT "
            "issues.commentCount)",
            // ... and all issues.
            "UPDATE sync_version SET version=0 WHERE key='issue';",
        });
}

Json::Value CProjectDB::RowsToJson(SqlStatement& statement) {
    Json::Value rows = Json::arrayValue;
    AppendJson(statement, rows);
    for (Json::Value& row : rows) {
        for (Json::Value& value : row) {
            if (!value.isString() && !value.isIntegral()) value = "";
        }
    }
    return rows;
}

int CProjectDB::UpsertRows(std::string_view sql, const Json::Value& array, const BindElement& bind) {
    if (!array.isArray()) return 0;
    SqlStatement upsert = Prepare(sql);
    const int written = WriteRows(upsert, array, bind);
    if (written < 0) NoteWriteFailure();
    return written;
}

void CProjectDB::ApplyEach(const Json::Value& events, const std::function<void(const Json::Value&)>& apply) {
    if (!events.isArray()) return;
    for (const Json::Value& event : events) {
        RunGuarded([&] { apply(event); });
    }
}

void CProjectDB::ExpandList(Json::Value& rows, const char* member, WithoutList without) {
    for (Json::Value& row : rows) {
        Json::Value list = ParseJsonUtf8(JsonGetString(row, member));
        if (list.isArray()) {
            row[member] = std::move(list);
        } else if (without == WithoutList::Empty) {
            row[member] = Json::arrayValue;
        } else {
            row.removeMember(member);
        }
    }
}

std::optional<std::string> CProjectDB::ListOrNull(const Json::Value& object, const char* member) {
    const Json::Value& list = JsonGetMember(object, member);
    return list.isArray() ? std::optional(JsonToUtf8(list)) : std::nullopt;
}

bool CProjectDB::RunAtomically(std::initializer_list<const char*> statements, std::string_view key) {
    int changed = 0;
    const bool isDone = Database::RunAtomically([&] {
        return std::all_of(statements.begin(), statements.end(), [&](const char* sql) {
            const int rows = ExecBound(sql, key);
            changed += rows;
            return rows >= 0;
        });
    });
    if (!isDone) NoteWriteFailure();
    if (changed > 0) RequestCheckpoint();
    return isDone;
}
