#include "messenger/store/ProjectDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

namespace {

// In the order of the placeholders.
constexpr const char* kTexts[] = {"projectCode",   "projectName", "icon",       "color",
                                  "projectStatus", "ownerUserId", "description"};
constexpr const char* kNumbers[] = {"deadline", "modDate", "createdDate"};

constexpr char kUpsert[] = R"(
    INSERT INTO projects (projectCode, projectName, icon, color, projectStatus, ownerUserId, description,
                          deadline, modDate, createdDate)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (projectCode) DO UPDATE SET
        projectName = excluded.projectName, icon = excluded.icon, color = excluded.color,
        projectStatus = excluded.projectStatus, ownerUserId = excluded.ownerUserId,
        description = excluded.description, deadline = excluded.deadline, modDate = excluded.modDate,
        createdDate = excluded.createdDate)";

// Of a row that says who or what belongs to a project since when.
BindElement BindBelonging(const char* member) {
    return [member](SqlStatement& statement, const Json::Value& row) {
        BindTextOrNull(statement, 1, row, "projectCode");
        BindTextOrNull(statement, 2, row, member);
        statement.Bind(3, JsonNumberOrNull(row, "createdDate"));
        return !JsonTextMember(row, "projectCode").empty() && !JsonTextMember(row, member).empty();
    };
}

// So that the marks of all projects lie beside each other among the store's counters.
constexpr std::string_view kMark = "issuesPending:";

std::string MarkOf(std::string_view projectCode) {
    return std::string(kMark) + std::string(projectCode);
}

std::string QueryMarked(const std::string& condition) {
    return "SELECT substr(key, 15) AS code FROM sync_version "
           "WHERE key > 'issuesPending:' AND key < 'issuesPending;' AND " +
           condition + " ORDER BY key";
}

std::vector<std::string> ReadCodes(SqlStatement query) {
    std::vector<std::string> codes;
    while (query.NextRow()) codes.emplace_back(query.GetText(0));
    return codes;
}

}  // namespace

Json::Value CProjectDB::GetProjectsJson() {
    return RowsToJson("SELECT * FROM projects");
}

Json::Value CProjectDB::GetProjectsOfUserJson(std::string_view userId) {
    return RowsToJson(
        "SELECT p.* FROM projects p INNER JOIN projectMembers m ON p.projectCode=m.projectCode WHERE "
        "m.userId=?",
        userId);
}

Json::Value CProjectDB::GetProjectJson(std::string_view projectCode) {
    return RowsToJson("SELECT * FROM projects WHERE projectCode=?", projectCode);
}

Json::Value CProjectDB::GetProjectMembersJson(std::string_view projectCode) {
    return RowsToJson("SELECT * FROM projectMembers WHERE projectCode=?", projectCode);
}

Json::Value CProjectDB::GetProjectChannelsJson(std::string_view projectCode) {
    return RowsToJson("SELECT * FROM projectChannels WHERE projectCode=?", projectCode);
}

int CProjectDB::UpsertProjectJson(const Json::Value& projects) {
    return UpsertRows(kUpsert, projects, [](SqlStatement& statement, const Json::Value& project) {
        int index = 0;
        for (const char* member : kTexts) BindTextOrNull(statement, ++index, project, member);
        for (const char* member : kNumbers) statement.Bind(++index, JsonNumberOrNull(project, member));
        return !JsonTextMember(project, "projectCode").empty();
    });
}

int CProjectDB::UpsertProjectMember(const Json::Value& members) {
    return UpsertRows(
        "INSERT INTO projectMembers (projectCode, userId, createdDate) VALUES (?, ?, ?) ON CONFLICT "
        "(projectCode, userId) DO UPDATE SET createdDate=excluded.createdDate",
        members, BindBelonging("userId"));
}

int CProjectDB::UpsertProjectChannel(const Json::Value& channels) {
    return UpsertRows(
        "INSERT INTO projectChannels (projectCode, channelCode, createdDate) VALUES (?, ?, ?) ON CONFLICT "
        "(projectCode, channelCode) DO UPDATE SET createdDate=excluded.createdDate",
        channels, BindBelonging("channelCode"));
}

void CProjectDB::DeleteProjectMember(std::string_view projectCode, std::string_view userId) {
    Write("DELETE FROM projectMembers WHERE projectCode=? AND userId=?", projectCode, userId);
}

void CProjectDB::PruneProjectMembers(std::string_view projectCode, const Json::Value& keepUserIds) {
    if (projectCode.empty() || keepUserIds.empty()) return;
    Write("DELETE FROM projectMembers WHERE projectCode=? AND userId NOT IN (SELECT value FROM json_each(?))",
          projectCode, JsonToUtf8(keepUserIds));
}

void CProjectDB::DeleteProjectCascade(std::string_view projectCode) {
    if (projectCode.empty()) return;
    RunAtomically(
        {"DELETE FROM threadComments WHERE threadCode IN (SELECT threadCode FROM issueThreads "
         "WHERE issueCode IN (SELECT issueCode FROM issues WHERE projectCode=?1))",
         "DELETE FROM issueThreads WHERE issueCode IN (SELECT issueCode FROM issues WHERE "
         "projectCode=?1)",
         "DELETE FROM issues WHERE projectCode=?1", "DELETE FROM projectChannels WHERE projectCode=?1",
         "DELETE FROM projectMembers WHERE projectCode=?1", "DELETE FROM projects WHERE projectCode=?1",
         "DELETE FROM sync_version WHERE key='issuesPending:' || ?1"},
        projectCode);
}

void CProjectDB::MarkIssuesPending(std::string_view projectCode) {
    Write("INSERT OR IGNORE INTO sync_version (key, version) VALUES (?, 1)", MarkOf(projectCode));
}

void CProjectDB::ClearIssuesPending(std::string_view projectCode) {
    Write("DELETE FROM sync_version WHERE key=?", MarkOf(projectCode));
}

std::vector<std::string> CProjectDB::ListProjectsJoinedSince(int64_t date, std::string_view userId) {
    SqlStatement query =
        PrepareQuery("SELECT projectCode FROM projectMembers WHERE createdDate > ? AND userId = ?");
    query.BindAll(date, userId);
    return ReadCodes(std::move(query));
}

std::vector<std::string> CProjectDB::ListIssuesPending() {
    return ReadCodes(PrepareQuery(QueryMarked("code IN (SELECT projectCode FROM projects)")));
}

std::vector<std::string> CProjectDB::ListLeftProjectsWithIssues() {
    return ReadCodes(
        Prepare(QueryMarked("EXISTS (SELECT 1 FROM issues WHERE projectCode=code) "
                            "AND NOT EXISTS (SELECT 1 FROM projects WHERE projectCode=code)")));
}
