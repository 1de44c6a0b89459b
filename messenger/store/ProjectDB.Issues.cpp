#include "messenger/store/ProjectDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/ProjectSql.h"
#include "messenger/store/StoreJson.h"

namespace {

// In the order of the placeholders.
constexpr const char* kTexts[] = {"issueCode",       "projectCode",      "channelCode",  "title",
                                  "description",     "issueStatus",      "priority",     "assigneeUserId",
                                  "reporterUserId",  "labels",           "threadCode",   "issueType",
                                  "parentIssueCode", "milestoneCalCode", "sprintCalCode"};
constexpr const char* kNumbers[] = {"dueDate", "completedDate", "modDate", "createdDate", "commentCount"};

// A list of assignees that nobody sent stays as long as the main one does.
constexpr char kUpsert[] = R"(
    INSERT INTO issues (issueCode, projectCode, channelCode, title, description, issueStatus, priority,
                        assigneeUserId, reporterUserId, labels, threadCode, issueType, parentIssueCode,
                        milestoneCalCode, sprintCalCode, dueDate, completedDate, modDate, createdDate,
                        commentCount, childCount, assigneeUserIds)
    VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, ?16, ?17, ?18, ?19,
            COALESCE(?20, 0), ?21, COALESCE(?22, ''))
    ON CONFLICT (issueCode) DO UPDATE SET
        projectCode = ?2, channelCode = ?3, title = ?4, issueStatus = ?6, priority = ?7, assigneeUserId = ?8,
        reporterUserId = ?9, issueType = ?12, parentIssueCode = ?13, milestoneCalCode = ?14,
        sprintCalCode = ?15, dueDate = ?16, completedDate = ?17, modDate = ?18, createdDate = ?19,
        childCount = ?21, description = COALESCE(?5, description), labels = COALESCE(?10, labels),
        threadCode = COALESCE(?11, threadCode), commentCount = COALESCE(?20, commentCount),
        assigneeUserIds = CASE WHEN ?22 IS NOT NULL THEN ?22
                               WHEN COALESCE(?8, '') = COALESCE(assigneeUserId, '') THEN assigneeUserIds
                               ELSE '' END)";

constexpr char kOfStoredProjects[] =
    "SELECT i.* FROM issues i INNER JOIN projects p ON i.projectCode=p.projectCode";

// The members that IssueRows() would give, with a comma behind each.
void AppendIssue(std::string& json, const SqlStatement& issue) {
    sqlite3_stmt* const row = issue.GetHandle();
    for (int column = 0; column < sqlite3_column_count(row); ++column) {
        const std::string_view name = sqlite3_column_name(row, column);
        const int type = sqlite3_column_type(row, column);
        const bool isNumber = type == SQLITE_INTEGER;
        const std::string_view value = isNumber || type == SQLITE_TEXT ? issue.GetText(column) : "";
        const bool isList = name == "assigneeUserIds";
        if (isList && !(value.starts_with('[') && ParseJsonStrict(value).isArray())) continue;

        AppendJsonString(json, name);
        json += ':';
        isNumber || isList ? void(json += value) : AppendJsonString(json, value);
        json += ',';
    }
}

}  // namespace

Json::Value CProjectDB::IssueRows(Json::Value rows) {
    ExpandList(rows, "assigneeUserIds", WithoutList::Nothing);
    return rows;
}

std::string CProjectDB::GetIssuesJson() {
    SqlStatement issue = PrepareQuery(kOfStoredProjects);
    std::string issues = "[";
    while (issue.NextRow()) {
        issues += issues.size() == 1 ? "{" : ",{";
        AppendIssue(issues, issue);
        issues.back() = '}';
    }
    return issues + "]";
}

Json::Value CProjectDB::GetProjectIssuesJson(std::string_view projectCode) {
    return IssueRows(RowsToJson("SELECT * FROM issues WHERE projectCode=?", projectCode));
}

Json::Value CProjectDB::GetAssignedIssuesJson(std::string_view userId) {
    static const std::string sql =
        std::string(kOfStoredProjects) +
        " WHERE i.assigneeUserId=?1 OR EXISTS(SELECT 1 FROM json_each(NULLIF(i.assigneeUserIds,'')) WHERE "
        "json_each.value=?1)";
    return IssueRows(RowsToJson(sql, userId));
}

Json::Value CProjectDB::GetSubIssuesJson(std::string_view parentIssueCode) {
    return IssueRows(RowsToJson("SELECT * FROM issues WHERE parentIssueCode=?", parentIssueCode));
}

Json::Value CProjectDB::GetIssueJson(std::string_view issueCode) {
    return IssueRows(RowsToJson("SELECT * FROM issues WHERE issueCode=?", issueCode));
}

std::string CProjectDB::GetIssueTitle(std::string_view issueCode) {
    SqlStatement row = PrepareQuery("SELECT title FROM issues WHERE issueCode=?");
    return row.BindAll(issueCode).NextRow() ? std::string(row.GetText(0)) : "";
}

int CProjectDB::CountProjectIssues(std::string_view projectCode) {
    SqlStatement row = PrepareQuery("SELECT COUNT(*) FROM issues WHERE projectCode=?");
    return row.BindAll(projectCode).NextRow() ? row.GetInt(0) : 0;
}

int CProjectDB::UpsertIssueJson(const Json::Value& issues) {
    static const std::string takeThread = std::string(kTakeThreadsSql) + " AND issueCode=?";
    const int written = UpsertRows(kUpsert, issues, [](SqlStatement& statement, const Json::Value& issue) {
        int index = 0;
        for (const char* member : kTexts) BindTextOrNull(statement, ++index, issue, member);
        for (const char* member : kNumbers) statement.Bind(++index, JsonNumberOrNull(issue, member));
        statement.Bind(++index, JsonNumberMember(issue, "childCount"));
        statement.Bind(++index, ListOrNull(issue, "assigneeUserIds"));
        return !JsonTextMember(issue, "issueCode").empty();
    });
    if (written != 0) {
        for (const Json::Value& issue : issues) Write(takeThread, JsonTextMember(issue, "issueCode"));
    }
    return written;
}

void CProjectDB::DeleteIssueCascade(std::string_view issueCode) {
    if (issueCode.empty()) return;
    RunAtomically({"DELETE FROM threadComments WHERE threadCode IN (SELECT threadCode FROM issueThreads "
                   "WHERE issueCode=?1)",
                   "DELETE FROM issueThreads WHERE issueCode=?1",
                   "UPDATE issues SET parentIssueCode=NULL WHERE parentIssueCode=?1",
                   "DELETE FROM issues WHERE issueCode=?1"},
                  issueCode);
}
