// The one way for handlers to work with the account's stores: a job on the store's lane, which keeps the
// order in which jobs were posted. A store that doesn't open is skipped: nothing is written, and an answer is
// empty.
//
//     AskStore<CChatDB>(GetSession(), [code](CChatDB& store) { return store.ChannelExists(code); },
//                       [this](bool exists) { Show(exists); });
//     PostStoreJob<CChatDB>([=](CChatDB& store) { store.SetUnreadCount(code, 0); });
#pragma once

#include <type_traits>
#include <utility>

#include "messenger/store/DBMgr.h"
#include "messenger/store/DbReply.h"

// The answer is what the work returns; the completion gets it on the UI thread, unless the receiver is gone
// or the account has changed. Work without an answer has a completion that takes nothing.
template <typename Store, typename Work, typename Completion>
void AskStore(UiAnchor::Target receiver, Work work, Completion completion) {
    using Answer = std::decay_t<std::invoke_result_t<Work&, Store&>>;
    PostDbJobWithReply(
        std::move(receiver), Store::kLane,
        [work = std::move(work)]() mutable -> Answer {
            Store* store = DBMgr::GetInstance().Get<Store>();
            if (store) return work(*store);
            return Answer();
        },
        std::move(completion));
}

// All that the job writes, or nothing.
template <typename Store, typename Write>
void PostStoreJob(Write write) {
    PostDbJob(Store::kLane, [write = std::move(write)]() mutable {
        Store* store = DBMgr::GetInstance().Get<Store>();
        if (!store) return;
        store->RunInTransaction([&] {
            const int token = store->GetBatchToken();
            write(*store);
            return store->IsTransactionStillOpen(token);
        });
        store->CheckpointIfRequested();
    });
}

// On the lane: all that is written, or nothing. It doesn't wait for the disk, for what the server would send
// again.
template <typename Write>
bool WriteRepeatably(Database& store, Write write) {
    const bool isStored = store.RunRepeatableTransaction([&] {
        const int token = store.GetBatchToken();
        write();
        return store.IsTransactionStillOpen(token);
    });
    store.CheckpointIfRequested();
    return isStored;
}

// Calls when all that has been posted to the store's lane before is done.
template <typename Store>
void AfterStoreJobs(UiAnchor::Target receiver, std::function<void()> call) {
    PostDbJobWithReply(
        std::move(receiver), Store::kLane, [] {}, std::move(call));
}
