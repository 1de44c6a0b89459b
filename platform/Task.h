// Work of the UI thread that has to wait in between, written as one function:
//
//     Task<QString> Weather::Ask() {
//         for (int tries = 0; tries < 3; ++tries) {
//             const HttpAnswer answer = co_await Send(pool_, MakeRequest());
//             if (IsSuccess(answer)) co_return ReadText(answer);
//             co_await Delay(1s);
//         }
//         throw NoWeather();
//     }
//
// `co_await` leaves the function until there is an answer, and the event loop goes on meanwhile. Its locals
// stay as they are: they live in the task's frame, not on the stack. `co_return` is its return. A function is
// a task when it says one of the two; Awaiters.h has what else it can wait for.
//
// It begins when another task awaits it, which gets its result or what it throws, or when an object runs it
// (Tasks). Whoever destroys it while it waits ends it there: its locals are destroyed, and nothing of it runs
// any more. No step of a task may bring about its own destruction: post that.
//
// What it takes by reference must outlive it. No lambda may be one: its captures die before it does. GCC 12
// builds wrong code for `x ? co_await a : b`, and none for braces among the arguments of an awaited call:
// give both a line of their own.
#pragma once

#include <coroutine>
#include <exception>
#include <list>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

#include "platform/Awaiters.h"

template <typename Value>
class Task;

// How a task ended: with its result, or with what it threw.
template <typename Value>
struct Outcome {
    std::optional<std::conditional_t<std::is_void_v<Value>, std::monostate, Value>> value{};
    std::exception_ptr error{};

    bool IsKnown() const { return value || error; }

    // The one or the other, once.
    Value Take() {
        if (error) std::rethrow_exception(error);
        if constexpr (!std::is_void_v<Value>) return std::move(*value);
    }
};

// What the compiler asks of a task, by names that it prescribes. Nobody else needs this.
namespace task {

template <typename Value>
struct PromiseBase : Outcome<Value> {
    std::coroutine_handle<> awaiting = std::noop_coroutine();

    struct GoBack {  // to whoever awaits it
        bool await_ready() const noexcept { return false; }
        template <typename Promise>
        std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> task) const noexcept {
            return task.promise().awaiting;
        }
        void await_resume() const noexcept {}
    };

    std::suspend_always initial_suspend() const noexcept { return {}; }
    GoBack final_suspend() const noexcept { return {}; }
    void unhandled_exception() { this->error = std::current_exception(); }
};

template <typename Value>
struct Promise : PromiseBase<Value> {
    Task<Value> get_return_object();
    template <typename Result>
    void return_value(Result&& result) {
        this->value.emplace(std::forward<Result>(result));
    }
};

template <>
struct Promise<void> : PromiseBase<void> {
    Task<void> get_return_object();
    void return_void() { value.emplace(); }
};

}  // namespace task

template <typename Value = void>
class [[nodiscard]] Task {
public:
    using promise_type = task::Promise<Value>;

    Task(Task&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
    ~Task() {
        if (frame_) frame_.destroy();
    }
    Task& operator=(Task&&) = delete;

    // ---- For another task: co_await MakeTask()

    bool await_ready() const { return false; }
    std::coroutine_handle<> await_suspend(std::coroutine_handle<> awaiting) {
        frame_.promise().awaiting = awaiting;
        return frame_;
    }
    Value await_resume() { return frame_.promise().Take(); }

private:
    friend promise_type;
    friend class Tasks;
    explicit Task(std::coroutine_handle<promise_type> frame) : frame_(frame) {}

    std::coroutine_handle<promise_type> frame_;
};

template <typename Value>
Task<Value> task::Promise<Value>::get_return_object() {
    return Task<Value>(std::coroutine_handle<Promise>::from_promise(*this));
}

inline Task<void> task::Promise<void>::get_return_object() {
    return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}

// For who has to wait again after a failure, which no `catch` may do:
//
//     const Outcome<Page> page = co_await Try(Load());
template <typename Value>
Task<Outcome<Value>> Try(Task<Value> task) {
    Outcome<Value> outcome;
    try {
        if constexpr (std::is_void_v<Value>) {
            co_await task;
            outcome.value.emplace();
        } else {
            outcome.value.emplace(co_await task);
        }
    } catch (...) {
        outcome.error = std::current_exception();
    }
    co_return outcome;
}

// One run whose result many want: the first one begins it (Tasks::Share), the others await the same. Copies
// are the same run.
template <typename Value = void>
class Shared {
public:
    Shared() = default;  // of no run

    bool IsRunning() const { return state_ && !state_->hasEnded.HasFired(); }

    // What it gives, or throws. At once when it has ended; there must have been one.
    Task<Value> Get() const { return Wait(state_); }

    // The same for who only wants to come after it, if there is one.
    Signal WaitForEnd() const { return state_ ? state_->hasEnded : Signal::Fired(); }

    bool operator==(const Shared&) const = default;  // the same run

private:
    friend class Tasks;
    struct State {
        Outcome<Value> outcome;
        Signal hasEnded;
    };

    static Task<Value> Wait(std::shared_ptr<const State> state) {
        co_await state->hasEnded;
        Outcome<Value> outcome = state->outcome;
        co_return outcome.Take();
    }

    static Task<void> Run(std::shared_ptr<State> state, Task<Value> task) {
        state->outcome = co_await Try(std::move(task));
        state->hasEnded.Fire();
    }

    std::shared_ptr<State> state_;
};

// The tasks that an object runs: its last member, so that they end before anything that they use.
class Tasks {
public:
    Tasks() = default;
    Tasks(const Tasks&) = delete;
    Tasks& operator=(const Tasks&) = delete;

    // Begins it at once. What it throws is logged and ends here.
    void Run(Task<void> task);

    template <typename Value>
    Shared<Value> Share(Task<Value> task) {
        Shared<Value> shared;
        shared.state_ = std::make_shared<typename Shared<Value>::State>();
        Run(Shared<Value>::Run(shared.state_, std::move(task)));
        return shared;
    }

private:
    Task<void> Guard(Task<void> task);

    std::list<Task<void>> running_;
    UiAnchor anchor_;
};
