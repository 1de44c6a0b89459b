// What a task (Task.h) can wait for. Each awaiter lives in the frame of the task that awaits it: when that is
// destroyed meanwhile, the timer is taken back and the answer dropped. UI thread.
#pragma once

#include <QThreadPool>
#include <chrono>
#include <coroutine>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <utility>

#include "platform/Timer.h"
#include "platform/UiThread.h"

// co_await Delay(30s);
class Delay {
public:
    explicit Delay(std::chrono::milliseconds time) : time_(time) {}

    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> task) {
        task_ = task;
        timer_.StartOnce(time_);
    }
    void await_resume() const {}

private:
    const std::chrono::milliseconds time_;
    std::coroutine_handle<> task_;
    Timer timer_{[this] { task_.resume(); }};
};

// The answer of a function that takes a callback. That is called once, on any thread; the task goes on by a
// posted call. Leave the lambda to a function that returns the awaiter, as Call() in MethodCall.h does: GCC
// 12 builds wrong code for some temporaries in an awaited expression.
template <typename Value>
class Answer {
public:
    using Callback = std::function<void(Value)>;
    explicit Answer(std::function<void(Callback)> ask) : ask_(std::move(ask)) {}
    Answer(const Answer&) = delete;
    Answer& operator=(const Answer&) = delete;

    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> task) {
        ask_([this, task, receiver = anchor_.GetTarget()](Value value) {
            PostToUi(receiver, [this, task, value = std::move(value)] {
                value_ = value;
                task.resume();
            });
        });
    }
    Value await_resume() { return std::move(*value_); }

private:
    const std::function<void(Callback)> ask_;
    std::optional<Value> value_;
    UiAnchor anchor_;
};

// What a function gives that may have to wait for a disk: it runs on a worker.
template <typename Value>
Answer<Value> OnWorker(std::function<Value()> work) {
    return Answer<Value>([work = std::move(work)](auto onAnswer) {
        QThreadPool::globalInstance()->start([work, onAnswer = std::move(onAnswer)] { onAnswer(work()); });
    });
}

// Something that happens once. Many can wait for it, and each of them goes on by a posted call; whoever comes
// later doesn't wait. Copies are the same signal.
class Signal {
    class Wait;
    struct State {
        void Fire();

        bool hasFired = false;
        std::list<Wait*> waits;
        std::list<std::weak_ptr<State>> followers;  // that fire with it
    };

public:
    // One that nobody waits for any more.
    static Signal Fired() {
        Signal signal;
        signal.Fire();
        return signal;
    }

    void Fire() { state_->Fire(); }
    bool HasFired() const { return state_->hasFired; }

    // Happens as soon as one of the two does.
    friend Signal operator||(const Signal& one, const Signal& other);

    Wait operator co_await() const;

    // The same for a limited time. The result tells whether it has happened.
    Wait WaitFor(std::chrono::milliseconds limit) const;

private:
    class Wait {
    public:
        Wait(std::shared_ptr<State> state, std::optional<std::chrono::milliseconds> limit)
            : state_(std::move(state)), limit_(limit) {}
        ~Wait() { state_->waits.remove(this); }
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

        bool await_ready() const { return state_->hasFired; }
        void await_suspend(std::coroutine_handle<> task);
        bool await_resume() const { return state_->hasFired; }

    private:
        friend class Signal;
        const std::shared_ptr<State> state_;
        const std::optional<std::chrono::milliseconds> limit_;
        std::coroutine_handle<> task_;
        Timer timer_{[this] { task_.resume(); }};
        UiAnchor anchor_;
    };

    std::shared_ptr<State> state_ = std::make_shared<State>();
};
