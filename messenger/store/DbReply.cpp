#include "messenger/store/DbReply.h"

#include <QString>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"

void PostDbJobWithReply(UiAnchor::Target receiver, DBQueue::Lane lane, std::function<void()> work,
                        std::function<void()> completion) {
    PostDbJob(lane, [receiver = std::move(receiver), work = std::move(work),
                     completion = std::move(completion)]() mutable {
        // Moved on, not copied: what the completion holds may only be released on the UI thread.
        const auto reply = [&] { PostToUi(receiver, MakeDbContinuation(std::move(completion))); };
        try {
            work();
        } catch (...) {
            reply();
            throw;  // the queue logs it
        }
        reply();
    });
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
