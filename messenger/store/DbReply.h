// How a job on the stores hands its result back to the UI thread.
#pragma once

#include <concepts>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "messenger/store/DBQueue.h"
#include "platform/UiThread.h"

// Runs the work on the lane, then the completion on the UI thread, also when the work has thrown. The
// completion is dropped when its receiver is gone, the application is ending or the account has changed.
void PostDbJobWithReply(UiAnchor::Target receiver, DBQueue::Lane lane, std::function<void()> work,
                        std::function<void()> completion);

// The same on a new thread, for work so long that it would hold up a lane.
void RunDetachedWithReply(UiAnchor::Target receiver, std::function<void()> work,
                          std::function<void()> completion);

// Both also with a completion that takes what the work returns (a default value when it has thrown):
//
//     PostDbJobWithReply(anchor_.GetTarget(), DBQueue::Lane::Chat, [] { return ReadRooms(); },
//                        [this](const Json::Value& rooms) { Show(rooms); });
template <typename Completion, typename Work>
concept TakesResultOf = std::invocable<Completion&, std::invoke_result_t<Work&>>;

// The two as the forms above take them.
template <typename Work, TakesResultOf<Work> Completion>
std::pair<std::function<void()>, std::function<void()>> ShareResult(Work work, Completion completion) {
    const auto result = std::make_shared<std::decay_t<std::invoke_result_t<Work&>>>();
    return {[result, work = std::move(work)]() mutable { *result = work(); },
            [result, completion = std::move(completion)]() mutable { completion(std::move(*result)); }};
}

template <typename Work, TakesResultOf<Work> Completion>
void PostDbJobWithReply(UiAnchor::Target receiver, DBQueue::Lane lane, Work work, Completion completion) {
    auto [job, reply] = ShareResult(std::move(work), std::move(completion));
    PostDbJobWithReply(std::move(receiver), lane, std::move(job), std::move(reply));
}

template <typename Work, TakesResultOf<Work> Completion>
void RunDetachedWithReply(UiAnchor::Target receiver, Work work, Completion completion) {
    auto [job, reply] = ShareResult(std::move(work), std::move(completion));
    RunDetachedWithReply(std::move(receiver), std::move(job), std::move(reply));
}

// For other threads that work on the stores: the completion in a form that does nothing when it is called
// after the account has changed or the application begins to end. A thread without a generation makes one for
// any account.
std::function<void()> MakeDbContinuation(std::function<void()> completion);
