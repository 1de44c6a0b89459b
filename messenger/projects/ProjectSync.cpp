#include "messenger/projects/ProjectSync.h"

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "messenger/projects/ProjectRequests.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr int kPage = 200;

// The answers of a server that has nothing further, though it says so.
bool IsLastPage(const SyncPage& page, int64_t cursor) {
    return page.events->empty() || page.cursor <= cursor;
}

}  // namespace

OrdinarySync::Box CProjectSync::MakeBox(Stream stream) {
    return {.name = stream.cursorName,
            .lane = CProjectDB::kLane,
            .store = [] { return DBMgr::GetInstance().Get<CProjectDB>(); },
            .request = [=, this](int64_t cursor, ResponseCallback<SyncPage> onPage,
                                 ErrorCallback onError) { RequestEvents(stream, cursor, onPage, onError); },
            .apply =
                [apply = stream.apply](Database& store, const Json::Value& events,
                                       OrdinarySync::Receive receive) {
                    return apply(static_cast<CProjectDB&>(store), events, receive);
                },
            .onEnd =
                [=, this](bool isComplete) {
                    if (isComplete) RaiseReady(stream.readyEvent);
                }};
}

OrdinarySync::Box CProjectSync::MakeProjectBox() {
    const auto apply = [this](CProjectDB& store, const Json::Value& events,
                              OrdinarySync::Receive) -> OrdinarySync::Stored {
        const QString ownUserId = GetCurrentUserId();
        const auto outcome =
            store.ApplyProjectEvents(events, CStringToUtf8String(ownUserId), CProjectDB::Members::Prune);
        return [=, this] {
            if (outcome.issuesChanged) RaiseReady("issueReady");
        };
    };
    return MakeBox({"project", "projectEventOffset", KelCommand::SyncProject, "projectReady", apply});
}

OrdinarySync::Box CProjectSync::MakeIssueBox() {
    const auto apply = [](CProjectDB& store, const Json::Value& events, OrdinarySync::Receive) {
        store.ApplyIssueEvents(events);
        return OrdinarySync::Stored(std::in_place);
    };
    return MakeBox({"issue", "issueEventOffset", KelCommand::SyncIssue, "issueReady", apply});
}

void CProjectSync::RequestEvents(const Stream& stream, int64_t cursor, ResponseCallback<SyncPage> onPage,
                                 ErrorCallback onError) {
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    body[stream.offsetMember] = Json::Int64(cursor);
    body["reset"] = cursor == 0;
    body["limit"] = kPage;
    CHttpRequest request = CHttpRequest::MakePost(router_->GetEndpointPath(stream.command), body);
    request.replayOn401 = request.only401 = true;
    httpClient_.Send<CProjectEventsResponse>(
        std::move(request),
        [cursor, onPage = std::move(onPage)](CProjectEventsResponse page) {
            if (IsLastPage(page, cursor)) page.hasMore = false;
            onPage(std::move(page));
        },
        std::move(onError));
}

void CProjectSync::RaiseReady(const char* eventName) const {
    if (readyCallback_) readyCallback_(eventName);
}

void CProjectSync::SyncAll() {
    projects_.Run();
    issues_.Run();
}

void CProjectSync::OnReset() {
    projects_.Reset();
    issues_.Reset();
}

bool CProjectSync::HandlePushQueued(int commandCode, const Json::Value& push, std::function<void()> done) {
    if (commandCode != KelPush::ModIssueEvent) return false;
    issues_.OnChanged();
    AskStore<CProjectDB>(
        GetSession(),
        [push](CProjectDB& store) {
            return store.RunRepeatableTransaction([&] {
                Json::Value events = Json::arrayValue;
                events.append(push);
                store.ApplyIssueEvents(events);
                return true;
            });
        },
        [done = std::move(done)](bool) { done(); });
    return true;
}
