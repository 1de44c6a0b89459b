// What happens to projects and issues.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectDB.h"

namespace {

// What an event is about: its code, and the object of this name, if there is one. The code may lie beside the
// object.
struct Subject {
    std::string code;
    Json::Value rows = Json::arrayValue;  // the object alone, as the writers take it

    Subject(const Json::Value& event, const char* name, const char* codeMember) {
        const Json::Value& object = JsonGetMember(event, name);
        code = JsonTextMember(object, codeMember);
        if (code.empty()) code = JsonTextMember(event, codeMember);
        if (object.isObject() && !object.empty() && !code.empty()) rows.append(object)[codeMember] = code;
    }

    bool IsKnown() const { return !rows.empty(); }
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
    ApplyEach(events,
              [&](const Json::Value& event) { ApplyProjectEvent(event, ownUserId, others, outcome); });
    return outcome;
}

void CProjectDB::ApplyProjectEvent(const Json::Value& event, std::string_view ownUserId, Members others,
                                   ProjectApplyOutcome& outcome) {
    const std::string type = JsonTextMember(event, "eventType");
    const Subject project(event, "project", "projectCode");
    const auto deleteProject = [&] {
        ForgetProject(project.code);
        outcome.issuesChanged = true;
        std::erase(outcome.joinedProjects, project.code);
    };

    if (type == "CREATE_PROJECT" || type == "MOD_PROJECT" || type == "ADD_CHANNEL" ||
        type == "REMOVE_CHANNEL" || type == "ADD_MEMBER") {
        const Json::Value& members = JsonGetMember(event, "members");
        UpsertProjectJson(project.rows);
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

// Its stream of issues has told them already, should the user come back.
void CProjectDB::ForgetProject(const std::string& projectCode) {
    DeleteProjectCascade(projectCode);
    MarkIssuesPending(projectCode);
}

void CProjectDB::ApplyIssueEvents(const Json::Value& events) {
    ApplyEach(events, [this](const Json::Value& event) { ApplyIssueEvent(event); });
    // The stream of projects may have been ahead.
    for (const std::string& projectCode : ListLeftProjectsWithIssues()) ForgetProject(projectCode);
}

void CProjectDB::ApplyIssueEvent(const Json::Value& event) {
    const std::string type = JsonTextMember(event, "eventType");
    const Subject issue(event, "issue", "issueCode");
    if (type == "CREATE_ISSUE" || type == "MOD_ISSUE") {
        UpsertIssueJson(issue.rows);
        // Its comments have a stream of their own, which may be ahead: the event counts those of its time.
        LinkIssueThread(issue.code, JsonTextMember(JsonGetMember(event, "issue"), "threadCode"));
    } else if (type == "DELETE_ISSUE") {
        DeleteIssueCascade(issue.code);
    }
}
