#include "platform/Awaiters.h"

void Signal::Fire() {
    if (std::exchange(state_->hasFired, true)) return;
    for (Wait* wait : state_->waits) {
        PostToUi(wait->anchor_.GetTarget(), [wait] { wait->task_.resume(); });
    }
}

Signal::Wait Signal::operator co_await() const {
    return {state_, std::nullopt};
}

Signal::Wait Signal::WaitFor(std::chrono::milliseconds limit) const {
    return {state_, limit};
}

void Signal::Wait::await_suspend(std::coroutine_handle<> task) {
    task_ = task;
    state_->waits.push_back(this);
    if (limit_) timer_.StartOnce(*limit_);
}
