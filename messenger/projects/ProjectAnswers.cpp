#include "messenger/projects/ProjectAnswers.h"

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/Answers.h"
#include "messenger/store/StoreJson.h"

namespace {

std::string UserIdOf(const Json::Value& body, const std::string& ownUserId) {
    const std::string userId = JsonTextMember(body, "userId");
    return userId.empty() ? ownUserId : userId;
}

Json::Value ProjectDetailJson(CProjectDB& store, Json::Value project) {
    const std::string code = JsonTextMember(project, "projectCode");
    project["members"] = store.GetProjectMembersJson(code);
    project["channels"] = store.GetProjectChannelsJson(code);
    project["issueCount"] = store.CountProjectIssues(code);
    return project;
}

std::optional<Json::Value> AnswerUnlessEmpty(const char* member, Json::Value rows) {
    if (rows.empty()) return {};
    return AnswerWith(member, std::move(rows));
}

std::optional<Json::Value> ReadProjects(CProjectDB& store, const std::string& userId) {
    Json::Value projects = userId.empty() ? store.GetProjectsJson() : store.GetProjectsOfUserJson(userId);
    for (Json::Value& project : projects) project = ProjectDetailJson(store, std::move(project));
    return AnswerUnlessEmpty("projects", std::move(projects));
}

std::optional<Json::Value> ReadProject(CProjectDB& store, const std::string& projectCode) {
    const Json::Value rows = store.GetProjectJson(projectCode);
    if (rows.empty()) return {};
    return AnswerWith("project", ProjectDetailJson(store, rows[0]));
}

std::optional<Json::Value> ReadIssues(CProjectDB& store, const Json::Value& body) {
    const std::string parentIssueCode = JsonTextMember(body, "parentIssueCode");
    if (!parentIssueCode.empty()) {
        return AnswerUnlessEmpty("issues", store.GetSubIssuesJson(parentIssueCode));
    }
    const std::string projectCode = JsonTextMember(body, "projectCode");
    if (projectCode.empty()) return {};
    return AnswerWith("issues", store.GetProjectIssuesJson(projectCode));
}

// Some may be missing.
std::optional<Json::Value> ReadThreadComments(CProjectDB& store, const std::string& threadCode) {
    const int count = store.GetThreadCommentCount(threadCode);
    if (count < 0) return {};
    Json::Value comments = store.GetThreadCommentsJson(threadCode);
    if (static_cast<int>(comments.size()) != count) return {};
    Json::Value answer = AnswerWith("comments", std::move(comments));
    answer["commentCount"] = count;
    return answer;
}

std::optional<Json::Value> ReadDates(CProjectDB& store, const std::string& userId, const std::string& date) {
    return AnswerUnlessEmpty(
        "events", date.empty() ? store.GetCalEventsOfUser(userId) : store.GetCalEventsOfDay(userId, date));
}

std::optional<Json::Value> ReadMonth(CProjectDB& store, const std::string& userId, int year, int month) {
    if (year < 1 || month < 1 || month > 12) return {};
    return AnswerUnlessEmpty("events", store.GetCalEventsOfMonth(userId, year, month));
}

// A newer change may have come while the answer was on its way. The stream, which is asked next, brings both.
bool IsOutdated(const Json::Value& storedRows, const Json::Value& object) {
    const int64_t modDate = JsonNumberMember(object, "modDate");
    return modDate > 0 && !storedRows.empty() && JsonNumberMember(storedRows[0], "modDate") > modDate;
}

void StoreProject(CProjectDB& store, const Json::Value& project) {
    const Json::Value stored = store.GetProjectJson(JsonTextMember(project, "projectCode"));
    if (!IsOutdated(stored, project)) store.UpsertProjectJson(JsonArrayOf(project));
}

void StoreIssue(CProjectDB& store, const Json::Value& issue) {
    const Json::Value stored = store.GetIssueJson(JsonTextMember(issue, "issueCode"));
    if (!IsOutdated(stored, issue)) store.UpsertIssueJson(JsonArrayOf(issue));
}

// `members` are those that are left.
void RemoveMember(CProjectDB& store, const Json::Value& body, const Json::Value& members,
                  const std::string& ownUserId) {
    const std::string projectCode = JsonTextMember(body, "projectCode");
    const std::string userId = JsonTextMember(body, "userId");
    if (projectCode.empty() || userId.empty() || !members.isArray()) return;
    const auto isRemoved = [&](const Json::Value& member) {
        return JsonTextMember(member, "userId") == userId;
    };
    if (std::ranges::any_of(members, isRemoved)) return;
    userId == ownUserId ? store.DeleteProjectCascade(projectCode)
                        : store.DeleteProjectMember(projectCode, userId);
}

void StoreComment(CProjectDB& store, const Json::Value& body, const Json::Value& result,
                  const std::string& ownUserId) {
    const std::string threadCode = JsonTextMember(body, "threadCode");
    if (threadCode.empty()) return;
    const int64_t commentId = JsonGetInt64(result, "commentId");
    const int64_t date = JsonGetInt64(result, "dateTime");
    if (commentId > 0 && date > 0) {
        Json::Value comment;
        comment["commentId"] = Json::Int64(commentId);
        comment["threadCode"] = threadCode;
        comment["userId"] = ownUserId;
        comment["contents"] = JsonGetMember(body, "contents");
        comment["createdDate"] = Json::Int64(date);
        store.UpsertThreadComment(JsonArrayOf(comment));
    }
    store.AddThreadParticipant(threadCode, ownUserId);
}

std::optional<Json::Value> ReadAnswer(CProjectDB& store, uint16_t command, const Json::Value& body,
                                      const std::string& ownUserId) {
    const std::string userId = UserIdOf(body, ownUserId);
    switch (command) {
        case KelCommand::GetProjects:
            return ReadProjects(store, userId);
        case KelCommand::GetProject:
            return ReadProject(store, JsonTextMember(body, "projectCode"));
        case KelCommand::GetIssues:
            return ReadIssues(store, body);
        case KelCommand::GetMyIssues:
            return AnswerWith("issues", store.GetAssignedIssuesJson(userId));
        case KelCommand::GetChatThreads:
            return AnswerWith("threads", store.GetChannelThreadsJson(JsonTextMember(body, "channelCode")));
        case KelCommand::GetThreadComments:
            return ReadThreadComments(store, JsonTextMember(body, "threadCode"));
        case KelCommand::GetCalEvents:
            return ReadDates(store, userId, JsonTextMember(body, "eventDate"));
        case KelCommand::GetCalEventsByMonth:
            return ReadMonth(store, userId, JsonGetInt(body, "year"), JsonGetInt(body, "month"));
        default:
            return {};
    }
}

}  // namespace

Json::Value AnswerWith(const char* member, Json::Value rows) {
    Json::Value answer = SuccessAnswer();
    answer[member] = std::move(rows);
    return answer;
}

std::string AnswerWithAllIssues(CProjectDB& store) {
    return R"({"errorCode":0,"issues":)" + store.GetIssuesJson() + "}";
}

std::optional<std::string> AnswerLocally(CProjectDB& store, uint16_t command, const Json::Value& body,
                                         const std::string& ownUserId) {
    if (command == KelCommand::GetAllIssues) return AnswerWithAllIssues(store);
    const auto answer = ReadAnswer(store, command, body, ownUserId);
    return answer ? std::optional(JsonToUtf8(*answer)) : std::nullopt;
}

void ApplyApiResult(CProjectDB& store, uint16_t command, const Json::Value& body, const Json::Value& result,
                    const std::string& ownUserId) {
    if (JsonGetInt(result, "errorCode", -1) != 0) return;
    const Json::Value& issue = JsonGetMember(result, "issue");
    switch (command) {
        case KelCommand::CreateProject:
            return StoreProject(store, JsonGetMember(result, "project"));
        case KelCommand::DeleteProject:
            return store.DeleteProjectCascade(JsonTextMember(body, "projectCode"));
        case KelCommand::RemoveProjectMember:
            return RemoveMember(store, body, JsonGetMember(result, "members"), ownUserId);
        case KelCommand::CreateIssue:
            return StoreIssue(store, issue);
        case KelCommand::UpdateIssue:
            if (!store.GetIssueJson(JsonTextMember(body, "issueCode")).empty()) StoreIssue(store, issue);
            return;
        case KelCommand::DeleteIssue:
            return store.DeleteIssueCascade(JsonTextMember(body, "issueCode"));
        case KelCommand::AddThreadComment:
            return StoreComment(store, body, result, ownUserId);
        case KelCommand::DeleteThreadComment:
            store.DeleteCommentAndDecrement(JsonNumberMember(body, "commentId"));
            return;
        case KelCommand::CreateCalEvent:
        case KelCommand::UpdateCalEvent:
            store.UpsertCalEventJson(
                JsonArrayOf(JsonGetMember(result, result.isMember("event") ? "event" : "calEvent")));
            return;
        case KelCommand::DeleteCalEvent:
            return store.DeleteCalEvent(JsonTextMember(body, "calCode"));
    }
}
