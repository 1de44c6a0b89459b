#include "messenger/store/DBQueue.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QThread>
#include <future>
#include <stdexcept>

#include "messenger/store/DbReply.h"
#include "tests/WaitUntil.h"

using Lane = DBQueue::Lane;

namespace {

class DBQueueTest : public testing::Test {
protected:
    // What the lane has done when everything posted so far has run or been dropped.
    std::string Finish() {
        WaitForPendingDbJobs(20'000);
        return done_;
    }

    DBQueue::Job Note(char name) {
        return [this, name] { done_ += name; };
    }

    std::string done_;
    DBQueue queue_;
};

}  // namespace

TEST_F(DBQueueTest, RunsALanesJobsInOrderAndAnotherLaneBesideIt) {
    std::promise<void> otherLaneRan;
    queue_.Post(Lane::Chat, [&] { otherLaneRan.get_future().wait(); });
    queue_.Post(Lane::Chat, Note('a'));
    queue_.Post(Lane::Chat, [] { throw std::runtime_error("expected by this test"); });
    queue_.Post(Lane::Chat, [] { throw 1; });
    queue_.Post(Lane::Chat, Note('b'));
    queue_.Post(Lane::Org, [&] { otherLaneRan.set_value(); });
    EXPECT_EQ(Finish(), "ab");
}

TEST_F(DBQueueTest, DropsWhatAnEndedGenerationHasLeft) {
    std::promise<void> running, hasEnded;
    queue_.Post(Lane::Chat, [&] {
        running.set_value();
        hasEnded.get_future().wait();
        EXPECT_EQ(queue_.GetCurrentJobGeneration(), 0);
        queue_.Post(Lane::Org, Note('x'));
    });
    const auto owned = std::make_shared<int>();
    queue_.Post(Lane::Chat, [this, owned] { done_ += 'x'; });
    running.get_future().wait();

    EXPECT_EQ(queue_.AdvanceGeneration(), 0);
    queue_.Post(Lane::Chat, Note('a'));
    hasEnded.set_value();
    EXPECT_EQ(Finish(), "a");
    EXPECT_EQ(owned.use_count(), 1);
}

TEST_F(DBQueueTest, ShutdownWaitsForTheRunningJobAlone) {
    std::promise<void> running, mayEnd;
    queue_.Post(Lane::Chat, [&] {
        running.set_value();
        mayEnd.get_future().wait();
        done_ += 'a';
    });
    queue_.Post(Lane::Chat, Note('x'));
    running.get_future().wait();
    const auto shutdown = std::async(std::launch::async, [&] { queue_.Shutdown(); });
    while (CountPendingDbJobs() > 1) std::this_thread::yield();
    mayEnd.set_value();
    shutdown.wait();

    queue_.Post(Lane::Chat, Note('x'));
    EXPECT_EQ(done_, "a");
    EXPECT_EQ(CountPendingDbJobs(), 0);
}

TEST(PostDbJobWithReply, ReleasesWhatACompletionHoldsOnTheUiThreadAlone) {
    const UiAnchor receiver;
    std::atomic<int> released = 0;
    const auto post = [&] {
        const std::shared_ptr<int> held(new int, [&](const int* number) {
            delete number;
            EXPECT_TRUE(QThread::currentThread() == qApp->thread());
            ++released;
        });
        PostDbJobWithReply(
            receiver.GetTarget(), Lane::Chat, [] {}, [held] {});
    };
    std::promise<void> hasEnded;
    PostDbJob(Lane::Chat, [&] { hasEnded.get_future().wait(); });
    post();
    DBQueue::GetInstance().AdvanceGeneration();  // the job is dropped
    hasEnded.set_value();
    post();
    EXPECT_TRUE(WaitUntil([&] { return released == 2; }));
}

TEST(PostDbJobWithReply, BringsTheResultUnlessReceiverOrAccountHaveGone) {
    const UiAnchor living;
    auto dying = std::make_unique<UiAnchor>();
    std::string heard;

    PostDbJobWithReply(
        living.GetTarget(), Lane::Chat, [] { return std::string("result"); },
        [&](const std::string& result) { heard += result; });
    PostDbJobWithReply(
        living.GetTarget(), Lane::Chat, []() -> int { throw std::runtime_error("expected by this test"); },
        [&](int result) { heard += std::to_string(result); });
    PostDbJobWithReply(
        dying->GetTarget(), Lane::Chat, [] {}, [&] { heard += "never"; });
    dying.reset();
    EXPECT_TRUE(WaitUntil([&] { return heard == "result0"; })) << heard;

    PostDbJobWithReply(
        living.GetTarget(), Lane::Chat, [] {}, [&] { heard += "never"; });
    WaitForPendingDbJobs(20'000);
    DBQueue::GetInstance().AdvanceGeneration();
    PostDbJobWithReply(
        living.GetTarget(), Lane::Chat, [] {}, [&] { heard += "!"; });
    EXPECT_TRUE(WaitUntil([&] { return heard == "result0!"; })) << heard;
}

TEST(RunDetachedWithReply, WorksBesideTheLanesForTheAccountThatIsSignedIn) {
    const UiAnchor receiver;
    std::string heard;
    std::promise<void> laneMayEnd;
    PostDbJob(Lane::Chat, [&] { laneMayEnd.get_future().wait(); });
    RunDetachedWithReply(
        receiver.GetTarget(), [] { throw std::runtime_error("expected by this test"); },
        [&] { heard += "done"; });
    EXPECT_TRUE(WaitUntil([&] { return heard == "done"; }));
    laneMayEnd.set_value();

    std::promise<void> accountHasChanged;
    RunDetachedWithReply(
        receiver.GetTarget(), [&] { accountHasChanged.get_future().wait(); }, [&] { heard += "never"; });
    EXPECT_GT(CountPendingDbJobs(), 0) << "the account's stores would be closed";
    DBQueue::GetInstance().AdvanceGeneration();
    accountHasChanged.set_value();
    WaitForPendingDbJobs(20'000);
    QCoreApplication::processEvents();
    EXPECT_EQ(heard, "done");
}
