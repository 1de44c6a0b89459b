#include "messenger/projects/ProjectSync.h"

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/ServerClock.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/PageHttp.h"
#include "messenger/projects/ProjectRequests.h"
#include "messenger/store/GoneChats.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kPage = 200;

// Counts in the store whether the stream of issues had begun when that of projects hadn't: the server may
// have refused the one and not the other.
constexpr char kIssuesAhead[] = "issuesAhead";

// When the stream of issues began, for the first time: what happened before that in a project that the user
// has joined since, it doesn't bring.
constexpr char kIssuesBegun[] = "issuesBegun";

// The answers of a server that has nothing further, though it says so.
bool IsLastPage(const SyncPage& page, int64_t cursor) {
    return page.events->empty() || page.cursor <= cursor;
}

template <void (CProjectDB::*apply)(const Json::Value& events)>
OrdinarySync::Stored ApplyWith(CProjectDB& store, const Json::Value& events, OrdinarySync::Receive) {
    (store.*apply)(events);
    return OrdinarySync::Stored(std::in_place);
}

}  // namespace

CProjectSync::CProjectSync(CHttpClient& httpClient)
    : httpClient_(httpClient),
      projects_(MakeBox("project", KelCommand::SyncProject,
                        [this](CProjectDB& store, const Json::Value& events, OrdinarySync::Receive receive) {
                            return ApplyProjects(store, events, receive);
                        })),
      issues_(MakeBox("issue", KelCommand::SyncIssue, ApplyWith<&CProjectDB::ApplyIssueEvents>)),
      threads_(MakeThreadBox()),
      calendar_(MakeBox("cal", KelCommand::SyncCalendar, ApplyWith<&CProjectDB::ApplyCalendarEvents>)) {}

OrdinarySync::Box CProjectSync::MakeBox(const std::string& name, uint16_t command, Apply apply) {
    return {.name = name,
            .lane = CProjectDB::kLane,
            .store = [] { return DBMgr::GetInstance().Get<CProjectDB>(); },
            .request =
                [=, this](int64_t cursor, ResponseCallback<SyncPage> onPage, ErrorCallback onError) {
                    RequestEvents(name, command, cursor, std::move(onPage), std::move(onError));
                },
            .apply =
                [apply = std::move(apply)](Database& store, const Json::Value& events,
                                           OrdinarySync::Receive receive) {
                    return apply(static_cast<CProjectDB&>(store), events, receive);
                },
            .onEnd =
                [=, this](bool isComplete) {
                    if (isComplete) RaiseReady(name);
                }};
}

OrdinarySync::Box CProjectSync::MakeThreadBox() {
    const auto apply = [](CProjectDB& store, const Json::Value& events, OrdinarySync::Receive) {
        store.ApplyThreadEvents(CompleteThreadEvents(events));
        return OrdinarySync::Stored(std::in_place);
    };
    OrdinarySync::Box box = MakeBox("thread", KelCommand::SyncThread, apply);
    box.onEnd = [raiseReady = box.onEnd](bool isComplete) {
        CProjectDB* const store = DBMgr::GetInstance().Get<CProjectDB>();
        if (isComplete && store) store->SetThreadsSynced();
        raiseReady(isComplete);
    };
    return box;
}

// In a first synchronisation the user joins all his projects, and the stream of issues brings theirs, unless
// it is ahead, or had begun before.
OrdinarySync::Stored CProjectSync::ApplyProjects(CProjectDB& store, const Json::Value& events,
                                                 OrdinarySync::Receive receive) {
    const std::string ownUserId = GetCurrentUserId().toStdString();
    if (ownUserId.empty()) return {};  // has signed out, and gets them again the next time

    const bool isPush = receive == OrdinarySync::Receive::Push;
    const auto outcome = store.ApplyProjectEvents(
        events, ownUserId, isPush ? CProjectDB::Members::Keep : CProjectDB::Members::Prune);
    const bool isBehind = receive != OrdinarySync::Receive::AllAnew || store.GetSyncVersion(kIssuesAhead) > 0;
    const std::vector<std::string> incomplete =
        isBehind ? outcome.joinedProjects
                 : store.ListProjectsJoinedSince(store.GetSyncVersion(kIssuesBegun), ownUserId);
    for (const std::string& projectCode : incomplete) store.MarkIssuesPending(projectCode);
    const bool hasJoined = !outcome.joinedProjects.empty() || !incomplete.empty();
    return [this, issuesChanged = outcome.issuesChanged, hasJoined] {
        if (GetOwnUserId().isEmpty()) return;
        if (issuesChanged) RaiseReady("issue");
        if (hasJoined) FetchJoinedIssues();
    };
}

void CProjectSync::RequestEvents(const std::string& name, uint16_t command, int64_t cursor,
                                 ResponseCallback<SyncPage> onPage, ErrorCallback onError) {
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    body[name + "EventOffset"] = Json::Int64(cursor);
    body["reset"] = cursor == 0;
    body["limit"] = kPage;
    httpClient_.Send<CProjectEventsResponse>(
        MakeRequest(command, body),
        [=, this, onPage = std::move(onPage)](CProjectEventsResponse page) {
            if (IsLastPage(page, cursor)) page.hasMore = false;
            onPage(std::move(page));
        },
        std::move(onError));
}

CHttpRequest CProjectSync::MakeRequest(uint16_t command, const Json::Value& body) const {
    CHttpRequest request = CHttpRequest::MakePost(router_->GetEndpointPath(command), body);
    AllowTokenRefresh(request);
    return request;
}

void CProjectSync::RaiseReady(const std::string& name) const {
    if (readyCallback_) readyCallback_(QString::fromStdString(name + "Ready"));
}

void CProjectSync::SyncAll() {
    PostStoreJob<CProjectDB>([now = ServerNowMs()](CProjectDB& store) {
        if (store.GetSyncVersion("project") > 0) return;
        if (store.GetSyncVersion("issue") > 0) store.SetSyncVersion(1, kIssuesAhead);
        store.SetSyncVersion(now, kIssuesBegun);
    });
    PostDbJob(CProjectDB::kLane, ForgetGoneChats);
    for (OrdinarySync* stream : {&projects_, &issues_, &threads_, &calendar_}) stream->Run();
    FetchJoinedIssues();
}

void CProjectSync::OnReset() {
    for (OrdinarySync* stream : {&projects_, &issues_, &threads_, &calendar_}) stream->Reset();
    joined_.clear();
    outdatedAnswers_ = 0;
    joinedRepetition_.Reset();
}

OrdinarySync* CProjectSync::FindPushedStream(int commandCode) {
    switch (commandCode) {
        case KelPush::ModProjectEvent:
            return &projects_;
        case KelPush::ModIssueEvent:
            return &issues_;
        case KelPush::ModThreadEvent:
            return &threads_;
        case KelPush::ModCalEvent:
            return &calendar_;
        default:
            return nullptr;
    }
}

bool CProjectSync::HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done) {
    OrdinarySync* const stream = FindPushedStream(commandCode);
    if (!stream) return false;
    stream->TakePush(GetSession(), push, std::move(done));
    return true;
}
