#include "messenger/mentions/MentionHandler.h"

#include <QUuid>
#include <optional>
#include <thread>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbReply.h"

using namespace std::chrono_literals;

namespace {

constexpr char kDirtyListener[] = "mention.dirty";

// Lane. No value without chats or index.
std::optional<CLocalSearchProvider::Stores> FindStores() {
    DBMgr& stores = DBMgr::GetInstance();
    CAssistDB* assist = stores.Get<CAssistDB>();
    CChatDB* chats = stores.Get<CChatDB>();
    if (!assist || !chats) return {};
    return CLocalSearchProvider::Stores{*assist, *chats, stores.Get<CMessageDB>()};
}

}  // namespace

// ---- The session

void CMentionHandler::OnLoggedIn() {
    Reset();
    if (!CreateSession()) DebugLog("[Mention] OnLoggedIn — 세션 생성 불가 (userId/ChatDB 없음)");
}

void CMentionHandler::OnReset() {
    drainTimer_.Stop();
    drainCapTimer_.Stop();
    countTimer_.Stop();
    runningSearches_.clear();
    if (!session_) return;
    session_->isAlive = false;
    DebugLog("[Mention] 세션 폐기 (gen=" + QString::fromStdString(session_->generation) + ")");
    session_.reset();
}

CMentionHandler::Session* CMentionHandler::CreateSession() {
    const std::string userId = GetOwnUserId().toStdString();
    if (session_ && session_->userId == userId) return session_.get();
    if (session_) Reset();
    if (userId.empty()) return nullptr;

    const QString generation = QUuid::createUuid().toString(QUuid::Id128).left(24);
    session_ = std::make_shared<Session>(userId, generation.toStdString());
    InstallDirtyListeners();
    drainCapTimer_.StartOnce(3s);  // for what has changed while nobody listened
    DebugLog("[Mention] 세션 생성 (gen=" + generation + ")");
    return session_.get();
}

bool CMentionHandler::CheckSession(const JsRequestContext& context, const Json::Value& request) {
    const Session* session = CreateSession();
    const Json::Value& generation = JsonGetMember(request, "sessionGeneration");
    if (!session) {
        Reject(context, "auth_required", "QZ에 로그인해 주세요");
    } else if (!generation.isNull() && generation != session->generation) {
        Reject(context, "session_changed", "계정 상태가 바뀌었어요. 다시 시도해 주세요");
    } else {
        return true;
    }
    return false;
}

void CMentionHandler::Reject(const JsRequestContext& context, const std::string& code,
                             const QString& message) {
    DebugLog("[Mention] reject " + QString::fromStdString(code));
    Json::Value error = ErrorAnswer(-1, message);
    error["code"] = code;
    error["message"] = error["errorMessage"];
    error["outcomeUnknown"] = false;
    bridge_->Reject(context, error);
}

void CMentionHandler::ResolveWithSession(const JsRequestContext& context, const Json::Value& request,
                                         Json::Value answer) {
    const Json::Value& requestId = JsonGetMember(request, "requestId");
    if (requestId.isString()) answer["requestId"] = requestId;
    answer["sessionGeneration"] = session_->generation;
    Answer(context, answer);
}

void CMentionHandler::RunWithStores(Work work, Completion complete) {
    PostDbJobWithReply(
        GetSession(), DBQueue::Lane::Assist,
        [session = session_, work = std::move(work)] {
            const std::optional<Stores> stores = session->isAlive ? FindStores() : std::nullopt;
            return stores ? work(*stores, *session) : Json::Value();
        },
        std::move(complete));
}

void CMentionHandler::AskStores(const JsRequestContext& context, Work work, Completion complete) {
    RunWithStores(std::move(work), [this, context, complete = std::move(complete)](Json::Value answer) {
        if (answer.isNull()) return Reject(context, "internal", "요청을 처리하지 못했어요");
        complete(std::move(answer));
    });
}

// ---- Keeping the index in step

// In a job, for it waits while somebody writes. The next session's listeners take the place of these. What
// this lane writes there is the indexer's: acknowledgements that fail would make it run for ever.
void CMentionHandler::InstallDirtyListeners() {
    const auto listenTo = [this, receiver = GetSession(),
                           weakSession = std::weak_ptr(session_)]<typename Store>(Store* store) {
        if (!store) return;
        const auto isChangeNoted = std::make_shared<std::atomic<bool>>(false);
        // On a busy disk the row that we hear of is committed much later: only then it can be indexed.
        const auto onCommitted = [=, this] {
            Store* const changed = DBMgr::GetInstance().Get<Store>();
            if (!changed) return;
            const auto lock = changed->LockStore();
            *isChangeNoted = false;
            PostToUi(receiver, [this] { ScheduleDrain(); });
        };
        store->SetChangeListener(
            kDirtyListener, [=, lane = std::this_thread::get_id()](std::string_view table) {
                const bool isQueue = table == "qzIndexDirty" || table == "qzIndexMemberDirty";
                if (!isQueue || std::this_thread::get_id() == lane) return;
                const std::shared_ptr<Session> session = weakSession.lock();
                if (!session || !session->isAlive || isChangeNoted->exchange(true)) return;
                PostDbJob(Store::kLane, onCommitted);
            });
    };
    PostDbJob(DBQueue::Lane::Assist, [listenTo] {
        // Also while the index can't be opened: the next change tries again.
        DBMgr& stores = DBMgr::GetInstance();
        listenTo(stores.Get<CChatDB>());
        listenTo(stores.Get<CMessageDB>());
    });
}

void CMentionHandler::ScheduleDrain() {
    drainTimer_.StartOnce(500ms);
    if (!drainCapTimer_.IsActive()) drainCapTimer_.StartOnce(3s);
}

void CMentionHandler::RequestDrain() {
    drainTimer_.Stop();
    drainCapTimer_.Stop();
    session_->isRerunWanted = session_->isDraining;
    if (session_->isDraining) return;
    session_->isDraining = true;
    session_->indexer.ForceCheckpointCheck();
    PostDrainStep();
}

void CMentionHandler::PostDrainStep() {
    PostDbJobWithReply(
        GetSession(), DBQueue::Lane::Assist,
        [session = session_] {
            const std::optional<Stores> stores = session->isAlive ? FindStores() : std::nullopt;
            return stores ? session->indexer.Step(stores->chats, stores->notes, stores->assist)
                          : CLocalIndexer::StepResult();
        },
        [this](const CLocalIndexer::StepResult& result) { OnDrainStepDone(result); });
}

void CMentionHandler::OnDrainStepDone(const CLocalIndexer::StepResult& result) {
    // Whoever is mentioned while very much is indexed needn't wait for the end.
    if (result.mentionsChanged && !countTimer_.IsActive()) countTimer_.StartOnce(1s);
    if (result.more) return PostDrainStep();
    session_->isDraining = false;
    if (result.writeFailed) DebugLog("[Mention] 드레인 중단 — 쓰기 실패 (다음 변경 때 재시도)");
    session_->isRerunWanted ? RequestDrain() : PushUnreadCount();
}

void CMentionHandler::PushUnreadCount() {
    countTimer_.Stop();
    RunWithStores(&CMentionHandler::CountUnreviewed, [this](const Json::Value& unreadCount) {
        if (!unreadCount.isNull()) PushMentionChanged(unreadCount);
    });
}

void CMentionHandler::PushMentionChanged(const Json::Value& unreadCount) {
    Json::Value event;
    event["event"] = "mentionChanged";
    event["unreadCount"] = unreadCount;
    event["indexingState"] = session_->indexer.GetIndexingState();
    if (event == session_->lastEvent) return;
    session_->lastEvent = event;
    DebugLog("[Mention] " + JsonToCString(event));
    bridge_->BroadcastEvent(JsonToCString(event));
}
