// What happens to projects and issues.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectDB.h"
#include "platform/UiThread.h"

namespace {

// The event's object of this name with its code, which may lie beside it. Without one: what the server says
// of it isn't known.
struct Subject {
    Json::Value object = Json::objectValue;
    std::string code;

    Subject(const Json::Value& event, const char* name, const char* codeMember) {
        const Json::Value& member = JsonGetMember(event, name);
        if (member.isObject()) object = member;
        code = JsonTextMember(object, codeMember);
        if (code.empty()) code = JsonTextMember(event, codeMember);
        if (IsKnown()) object[codeMember] = code;
    }

    bool IsKnown() const { return !object.empty() && !code.empty(); }
};

Json::Value ListUserIds(const Json::Value& members) {
    Json::Value ids = Json::arrayValue;
    if (!members.isArray()) return ids;
    for (const Json::Value& member : members) {
        const std::string id = JsonTextMember(member, "userId");
        if (!id.empty()) ids.append(id);
    }
    return ids;
}

// Who was added or removed.
std::string UserOf(const Json::Value& event) {
    return JsonTextMember(event, event.isMember("sendUserId") ? "sendUserId" : "userId");
}

}  // namespace

CProjectDB::ProjectApplyOutcome CProjectDB::ApplyProjectEvents(const Json::Value& events,
                                                               std::string_view ownUserId, Members others) {
    ProjectApplyOutcome outcome;
    if (!events.isArray()) return outcome;
    for (const Json::Value& event : events) {
        RunGuarded([&] { ApplyProjectEvent(event, ownUserId, others, outcome); });
    }
    return outcome;
}

void CProjectDB::ApplyProjectEvent(const Json::Value& event, std::string_view ownUserId, Members others,
                                   ProjectApplyOutcome& outcome) {
    const std::string type = JsonTextMember(event, "eventType");
    const Subject project(event, "project", "projectCode");
    const auto deleteProject = [&] {
        DeleteProjectCascade(project.code);
        outcome.issuesChanged = true;
        std::erase(outcome.joinedProjects, project.code);
    };

    if (type == "CREATE_PROJECT" || type == "MOD_PROJECT" || type == "ADD_CHANNEL" ||
        type == "REMOVE_CHANNEL" || type == "ADD_MEMBER") {
        const Json::Value& members = JsonGetMember(event, "members");
        if (project.IsKnown()) UpsertProjectJson(JsonArrayOf(project.object));
        UpsertProjectMember(members);
        if (project.IsKnown() && others == Members::Prune) {
            PruneProjectMembers(project.code, ListUserIds(members));
        }
        if (project.IsKnown() || type != "ADD_MEMBER") UpsertProjectChannel(JsonGetMember(event, "channels"));
    }
    if (project.code.empty()) return;
    if (type == "DELETE_PROJECT") return deleteProject();
    if (type != "ADD_MEMBER" && type != "REMOVE_MEMBER") return;

    const std::string userId = UserOf(event);
    const bool isOwn = !ownUserId.empty() && userId == ownUserId;
    if (type == "REMOVE_MEMBER") {
        isOwn ? deleteProject() : DeleteProjectMember(project.code, userId);
    } else if (isOwn && !std::ranges::count(outcome.joinedProjects, project.code)) {
        outcome.joinedProjects.push_back(project.code);
    }
}

void CProjectDB::ApplyIssueEvents(const Json::Value& events) {
    if (!events.isArray()) return;
    for (const Json::Value& event : events) {
        RunGuarded([&] { ApplyIssueEvent(event); });
    }
}

void CProjectDB::ApplyIssueEvent(const Json::Value& event) {
    const std::string type = JsonTextMember(event, "eventType");
    const Subject issue(event, "issue", "issueCode");
    if ((type == "CREATE_ISSUE" || type == "MOD_ISSUE") && issue.IsKnown()) {
        UpsertIssueJson(JsonArrayOf(issue.object));
    } else if (type == "DELETE_ISSUE") {
        DeleteIssueCascade(issue.code);
    }
}
