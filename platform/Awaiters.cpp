#include "platform/Awaiters.h"

void Signal::State::Fire() {
    if (std::exchange(hasFired, true)) return;
    for (Wait* wait : waits) {
        PostToUi(wait->anchor_.GetTarget(), [wait] { wait->task_.resume(); });
    }
    for (const std::weak_ptr<State>& follower : followers) {
        if (const std::shared_ptr<State> state = follower.lock()) state->Fire();
    }
}

Signal operator||(const Signal& one, const Signal& other) {
    Signal either;
    for (const Signal* signal : {&one, &other}) {
        signal->state_->followers.push_back(either.state_);
        if (signal->HasFired()) either.Fire();
    }
    return either;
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
