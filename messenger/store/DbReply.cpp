#include "messenger/store/DbReply.h"

#include <QString>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"

namespace {

// What a completion holds may only be released on the UI thread, also when its job is dropped.
using Completion = std::shared_ptr<const std::function<void()>>;

Completion HoldForUi(std::function<void()> completion) {
    const auto release = [](const std::function<void()>* held) {
        PostToUi({}, [owner = Completion(held)] {});
    };
    return {new std::function<void()>(std::move(completion)), release};
}

DBQueue::Job MakeReplyingJob(UiAnchor::Target receiver, std::function<void()> work,
                             std::function<void()> completion) {
    return [receiver = std::move(receiver), work = std::move(work), held = HoldForUi(std::move(completion))] {
        const auto reply = [&] { PostToUi(receiver, MakeDbContinuation([held] { (*held)(); })); };
        try {
            work();
        } catch (...) {
            reply();
            throw;  // the queue logs it
        }
        reply();
    };
}

}  // namespace

void PostDbJobWithReply(UiAnchor::Target receiver, DBQueue::Lane lane, std::function<void()> work,
                        std::function<void()> completion) {
    PostDbJob(lane, MakeReplyingJob(std::move(receiver), std::move(work), std::move(completion)));
}

void RunDetachedWithReply(UiAnchor::Target receiver, std::function<void()> work,
                          std::function<void()> completion) {
    StartDetachedJobThread(MakeReplyingJob(std::move(receiver), std::move(work), std::move(completion)));
}

std::function<void()> MakeDbContinuation(std::function<void()> completion) {
    return [generation = GetThreadJobGeneration(), completion = std::move(completion)] {
        if (GetAppExitingFlag()) return;
        const int current = DBQueue::GetInstance().GetGeneration();
        if (generation < 0 || generation == current) return completion();
        DebugLog(QString("[Flow]   DB 작업 뒤 UI continuation 폐기 — 계정이 바뀌었다 (작업 세대 %1, 현재 %2)")
                     .arg(generation)
                     .arg(current));
    };
}
