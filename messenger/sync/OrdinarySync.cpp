#include "messenger/sync/OrdinarySync.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/DbReply.h"
#include "messenger/store/StoreJson.h"
#include "messenger/sync/RepairSyncRegistry.h"
#include "messenger/sync/Replay.h"
#include "platform/WhileAlive.h"

namespace {

constexpr int kRepeats = 3;  // in a run

// Lane.
OrdinarySync::Stored StoreEvents(const OrdinarySync::Box& box, OrdinarySync::Receive receive,
                                 const Json::Value& events, int64_t cursor) {
    Database* store = box.store();
    OrdinarySync::Stored stored;
    const auto storeAll = [&] {
        const int token = store->GetBatchToken();
        stored = box.apply(*store, events, receive);
        if (!stored) return false;
        if (cursor > 0) store->SetSyncVersion(cursor, box.name);
        return store->IsTransactionStillOpen(token);
    };
    if (!store || !store->RunRepeatableTransaction(storeAll)) return {};
    store->CheckpointIfRequested();
    return stored;
}

}  // namespace

Json::Value SyncPage::TakeList(Json::Value& body, const char* member) {
    if (JsonGetMember(body, member).isNull()) return Json::arrayValue;
    if (!body[member].isArray()) code = -1;
    return std::move(body[member]);
}

void OrdinarySync::Run(Done done) {
    if (done) {
        waiting_.push_back(std::move(done));
    } else {
        tellsPages_ = true;
    }
    if (run_) {
        asksOnceMore_ = true;
    } else {
        Begin(Receive::Changes);
    }
}

void OrdinarySync::Repair(Done done) {
    if (GetRepairSyncRegistry().IsRunning(box_.name)) {
        DebugLog(QString("[RepairSync] %1 repair 이미 진행 중 — 중복 요청 거절")
                     .arg(QString::fromStdString(box_.name)));
        return done(false);
    }
    GetRepairSyncRegistry().Begin(box_.name);
    waiting_.push_back(std::move(done));
    tellsPages_ = true;
    Begin(Receive::AllAnew);
}

// Cursor and pages have their order from the lane: what an earlier run still stores there comes before.
void OrdinarySync::Begin(Receive receive) {
    run_ = std::make_unique<UiAnchor>();
    pages_ = repeats_ = 0;
    struct Start {
        int64_t cursor;
        bool isOfRepair;  // also of one that has broken off
    };
    const auto readStart = [store = box_.store, name = box_.name, receive]() -> std::optional<Start> {
        Database* const box = store();
        if (!box) return {};
        if (receive == Receive::AllAnew) {
            BeginReplay(*box);
            if (!box->ResetSyncVersion(name)) return {};
        }
        return Start{box->GetSyncVersion(name), IsReplaying(*box)};
    };
    PostDbJobWithReply(run_->GetTarget(), box_.lane, readStart, [this](const std::optional<Start>& start) {
        if (!start) return End("커서를 읽지 못함");
        receive_ = start->cursor == 0 ? Receive::AllAnew : Receive::Changes;
        isOfRepair_ = start->isOfRepair;
        RequestPage(start->cursor);
    });
}

void OrdinarySync::RequestPage(int64_t cursor) {
    asksOnceMore_ = false;
    const auto onPage = [=, this](const SyncPage& page) { StorePage(cursor, page); };
    const auto onError = [this](int, const QString&) { End("요청 실패"); };
    box_.request(cursor, WhileAlive(run_->GetTarget(), onPage), WhileAlive(run_->GetTarget(), onError));
}

void OrdinarySync::StorePage(int64_t cursor, const SyncPage& page) {
    if (!page.events->empty()) ++changes_;
    const auto store = [box = box_, receive = receive_, events = page.events, behind = page.cursor] {
        return StoreEvents(box, receive, *events, behind);
    };
    PostDbJobWithReply(anchor_.GetTarget(), box_.lane, store,
                       [=, this, run = run_->GetTarget()](const Stored& stored) {
                           if (run.IsAlive()) stored ? GoOn(cursor, page) : End("DB 적용 실패");
                           if (stored && *stored) (*stored)();
                       });
}

void OrdinarySync::TakePush(UiAnchor::Target session, const Json::Value& event, std::function<void()> done) {
    OnChanged();
    const auto store = [box = box_, event] { return StoreEvents(box, Receive::Push, JsonArrayOf(event), 0); };
    PostDbJobWithReply(std::move(session), box_.lane, store, [=, this](const Stored& stored) {
        if (!stored) Run();
        if (stored && *stored) (*stored)();
        done();
    });
}

void OrdinarySync::GoOn(int64_t cursor, const SyncPage& page) {
    const int64_t next = std::max(cursor, page.cursor);
    // What the sync engine stores beside a repair doesn't come by OnChanged(): any page with news may set it
    // back.
    asksOnceMore_ |= isOfRepair_ && !page.events->empty() && next > cursor;
    if (page.hasMore) {
        // The next page would be the same one.
        if (page.events->empty() || next == cursor) return End("서버가 더 있다는데 커서 전진 없음");
        if (++pages_ == box_.maxPages) {
            repetition_.Reset();  // it has got on
            return End("페이지 상한 초과");
        }
    } else if (asksOnceMore_ && repeats_ < kRepeats) {
        ++repeats_;
        receive_ = Receive::Changes;  // all was there: what comes now is news
    } else {
        return End();
    }
    RequestPage(next);
}

void OrdinarySync::End(const char* fault) {
    const bool isRepair = GetRepairSyncRegistry().IsRunning(box_.name);
    DebugLog(QString("[%1] %2 %3")
                 .arg(isRepair ? "RepairSync" : "Sync", QString::fromStdString(box_.name),
                      fault ? QString("페이지 수신 실패 — ") + fault : QString("전 페이지 수신 완료")));
    GetRepairSyncRegistry().End(box_.name);
    run_.reset();
    if (!fault) repetition_.Reset();
    if (fault || asksOnceMore_) {
        repetition_.Schedule();
    } else {
        PostDbJob(box_.lane, [store = box_.store] {
            if (Database* const box = store()) EndReplay(*box);
        });
    }
    for (const Done& done : std::exchange(waiting_, {})) done(!fault);
    if (std::exchange(tellsPages_, false)) box_.onEnd(!fault);
}

void OrdinarySync::OnConnectionLost() {
    tellsPages_ = false;
    if (run_) End("연결 끊김");
    repetition_.Reset();
}

void OrdinarySync::Reset() {
    run_.reset();
    tellsPages_ = false;
    waiting_.clear();
    repetition_.Reset();
    GetRepairSyncRegistry().End(box_.name);
}
