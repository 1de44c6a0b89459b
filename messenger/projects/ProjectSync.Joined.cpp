// The stream of issues tells a new member of a project only what happens from then on. Those that are there
// already are fetched for one project after the other. The store has marked these projects when the user
// joined them, and a mark stays until the issues are stored.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/projects/ProjectRequests.h"
#include "messenger/projects/ProjectSync.h"
#include "messenger/store/StoreJobs.h"

namespace {

// So many answers in a row may be outdated before the server has a rest: somebody may import issues for
// hours.
constexpr int kPatience = 3;

}  // namespace

void CProjectSync::FetchJoinedIssues() {
    AskStore<CProjectDB>(
        GetSession(), [](CProjectDB& store) { return store.ListIssuesPending(); },
        [this](const std::vector<std::string>& projects) {
            const bool isUnderWay = !joined_.empty();
            for (const std::string& projectCode : projects) {
                if (!std::ranges::count(joined_, projectCode)) joined_.push_back(projectCode);
            }
            if (!isUnderWay) FetchNextProject();
        });
}

void CProjectSync::FetchNextProject() {
    if (joined_.empty()) return;
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    body["projectCode"] = joined_.front();
    changesBefore_ = CountChanges();
    Post(KelCommand::GetIssues, body, [this](const Reply& reply) {
        const Json::Value& issues = JsonGetMember(reply->body, "issues");
        if (!IsSuccess(*reply) || !(issues.isArray() || issues.isNull())) return EndProject(false);
        if (CountChanges() == changesBefore_) return StoreJoinedIssues(reply);
        // What was deleted meanwhile would come back with this answer.
        ++outdatedAnswers_ < kPatience ? FetchNextProject() : EndProject(false);
    });
}

void CProjectSync::StoreJoinedIssues(const Reply& reply) {
    issues_.OnChanged();
    const auto store = [reply, projectCode = joined_.front()](CProjectDB& store) {
        const bool isMember = !store.GetProjectJson(projectCode).empty();
        return isMember && WriteRepeatably(store, [&] {
                   store.UpsertIssueJson(JsonGetMember(reply->body, "issues"));
                   store.ClearIssuesPending(projectCode);
               });
    };
    AskStore<CProjectDB>(GetSession(), store, [this](bool isStored) { EndProject(isStored); });
}

void CProjectSync::EndProject(bool isStored) {
    isStored ? RaiseReady("issue") : joinedRepetition_.Schedule();
    joined_.pop_front();
    outdatedAnswers_ = 0;
    if (joined_.empty() && !joinedRepetition_.IsWaiting()) joinedRepetition_.Reset();  // all is well again
    FetchNextProject();
}
