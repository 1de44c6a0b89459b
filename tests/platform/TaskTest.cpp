#include "platform/Task.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "platform/Clock.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"

using namespace std::chrono_literals;

namespace {

// Notes its own end, as whatever a task holds would.
class Mark {
public:
    Mark(std::string& log, std::string name) : log_(log), name_(std::move(name)) {}
    ~Mark() { log_ += "~" + name_ + " "; }

private:
    std::string& log_;
    const std::string name_;
};

Answer<int> AskThread(int value) {
    return Answer<int>([value](auto onAnswer) { std::thread([=] { onAnswer(value); }).detach(); });
}

Task<int> Add(int one, int other) {
    const int first = co_await AskThread(one);
    co_return first + co_await AskThread(other);
}

Task<int> Fail() {
    co_await Delay(1ms);
    throw std::runtime_error("expected by this test");
}

Task<> Store(std::string& result) {
    const int sum = co_await Add(2, 3);
    result = std::to_string(sum);
    try {
        co_await Fail();
    } catch (const std::exception& error) {
        result += " " + std::string(error.what());
    }
}

TEST(Task, HandsResultsAndFailuresToWhoeverAwaitsIt) {
    std::string result;
    Tasks tasks;
    tasks.Run(Store(result));
    EXPECT_TRUE(WaitUntil([&] { return result == "5 expected by this test"; })) << result;
}

Task<> NoteTimes(std::string& log) {
    const int64_t start = TickMs();
    for (const auto pause : {10ms, 20ms}) {
        co_await Delay(pause);
        log += std::to_string(TickMs() - start) + " ";
    }
}

TEST(Task, WaitsByTheClockThatTestsSet) {
    ManualClock clock;
    std::string log;
    Tasks tasks;
    tasks.Run(NoteTimes(log));
    clock.Advance(9ms);
    EXPECT_EQ(log, "");
    clock.Advance(1h);
    EXPECT_EQ(log, "10 30 ");
}

Task<> AwaitSignal(Signal signal, std::chrono::milliseconds limit, std::string& log, std::string name) {
    const bool hasFired = co_await signal.WaitFor(limit);
    log += name + (hasFired ? "+ " : "- ");
}

TEST(Signal, WakesAllWhoWaitByPostedCallsAndHoldsUpNobodyAfterwards) {
    ManualClock clock;
    Signal signal;
    std::string log;
    Tasks tasks;
    tasks.Run(AwaitSignal(signal, 5ms, log, "impatient"));
    tasks.Run(AwaitSignal(signal, 1min, log, "a"));
    tasks.Run(AwaitSignal(signal, 1min, log, "b"));
    clock.Advance(5ms);
    signal.Fire();
    signal.Fire();
    EXPECT_EQ(log, "impatient- ");
    EXPECT_TRUE(WaitUntil([&] { return log == "impatient- a+ b+ "; })) << log;
    tasks.Run(AwaitSignal(signal, 1min, log, "late"));
    EXPECT_EQ(log, "impatient- a+ b+ late+ ");
}

TEST(Signal, CanBeAwaitedTogetherWithAnother) {
    ManualClock clock;
    std::string log;
    Tasks tasks;
    Signal one, other;
    tasks.Run(AwaitSignal(one || other, 1min, log, "either"));
    other.Fire();
    EXPECT_TRUE(WaitUntil([&] { return log == "either+ "; })) << log;
    EXPECT_TRUE((one || other).HasFired());
    EXPECT_FALSE(one.HasFired());
}

Task<> Append(Shared<int> run, std::string& log) {
    try {
        log += std::to_string(co_await run.Get()) + " ";
    } catch (const std::exception&) {
        log += "failed ";
    }
}

TEST(Shared, GivesOneRunsResultToAllWhoWantIt) {
    std::string log;
    Tasks tasks;
    const Shared<int> sum = tasks.Share(Add(1, 1)), failure = tasks.Share(Fail());
    EXPECT_TRUE(sum.IsRunning());
    for (const Shared<int>& run : {sum, sum, failure, failure}) tasks.Run(Append(run, log));
    EXPECT_TRUE(WaitUntil([&] { return log.size() == std::string("2 2 failed failed ").size(); })) << log;
    EXPECT_FALSE(sum.IsRunning());
    EXPECT_FALSE(Shared<int>().IsRunning());
}

// Waits in every way there is, one within another.
struct Waiter {
    explicit Waiter(std::string& log) : log_(log) {
        first_ = tasks_.Share(Hold("answer", 0));
        for (int way = 1; way < 4; ++way) tasks_.Run(Wrap(way));
    }

    Task<int> Hold(std::string name, int way) {
        const Mark mark(log_, name);
        if (way == 0) co_await AskThread(7);
        if (way == 1) co_await Delay(1ms);
        if (way == 2) co_await signal_;
        if (way == 3) co_await first_.Get();
        log_ += "touched ";
        co_return way;
    }
    Task<> Wrap(int way) {
        const Mark mark(log_, "outer");
        co_await Hold("inner", way);
    }

    std::string& log_;
    Signal signal_;
    Shared<int> first_;
    Tasks tasks_;
};

TEST(Tasks, EndWithTheirOwnerWhereverTheyWait) {
    for (int round = 0; round < 300; ++round) {
        std::string log;
        {
            Waiter waiter(log);
            waiter.signal_.Fire();  // its calls are posted already
        }
        EXPECT_EQ(log, "~answer ~inner ~outer ~inner ~outer ~inner ~outer ");
        if (round % 50 == 0) std::this_thread::sleep_for(3ms);
        QCoreApplication::processEvents();
        EXPECT_EQ(log.find("touched"), std::string::npos);
    }
}

Task<> Keep(std::shared_ptr<int>) {
    co_await Delay(1ms);
}

TEST(Tasks, LetGoOfWhatAnEndedTaskHeld) {
    Tasks tasks;
    auto held = std::make_shared<int>(1);
    const std::weak_ptr<int> seen = held;
    tasks.Run(Keep(std::move(held)));
    EXPECT_FALSE(seen.expired());
    EXPECT_TRUE(WaitUntil([&] { return seen.expired(); }));
}

}  // namespace
