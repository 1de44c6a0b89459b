#include "messenger/store/DBQueue.h"

#include <unistd.h>

#include <QString>
#include <exception>

#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "platform/Clock.h"

namespace {

constexpr int64_t kSlowMs = 200;

const char* LaneName(DBQueue::Lane lane) {
    static constexpr const char* kNames[] = {"Chat",   "Noti",    "Message", "Org",
                                             "Assist", "Project", "General"};
    return kNames[static_cast<int>(lane)];
}

// Does the job for the account of this generation.
void RunForGeneration(int generation, const DBQueue::Job& job, const QString& name) {
    GetThreadJobGeneration() = generation;
    try {
        job();
    } catch (const std::exception& error) {
        DebugLog(name + "EXCEPTION: " + error.what());
    } catch (...) {
        DebugLog(name + "UNKNOWN EXCEPTION");
    }
    GetThreadJobGeneration() = -1;
}

// The jobs that wait or run.
struct PendingJobs {
    std::mutex lock;
    std::condition_variable haveEnded;
    int ofLanes = 0;
    int all = 0;  // with those on threads of their own
};

PendingJobs& GetPendingJobs() {
    static PendingJobs& jobs = *new PendingJobs;  // never destroyed: detached threads may outlive main()
    return jobs;
}

void CountJobs(int change, DbJobs kind) {
    PendingJobs& jobs = GetPendingJobs();
    const std::lock_guard lock(jobs.lock);
    jobs.all += change;
    if (kind == DbJobs::OfLanes) jobs.ofLanes += change;
    if (jobs.all == 0 || jobs.ofLanes == 0) jobs.haveEnded.notify_all();
}

}  // namespace

DBQueue& DBQueue::GetInstance() {
    static DBQueue queue;
    return queue;
}

void DBQueue::Post(Lane lane, Job job) {
    LaneState& state = lanes_[static_cast<int>(lane)];
    const std::lock_guard lock(state.lock);
    if (stopping_) return;
    if (!state.worker.joinable()) state.worker = std::thread(&DBQueue::WorkerLoop, this, lane);
    // Counted before it reads its generation: whoever ends a generation then knows of all its jobs.
    CountJobs(1, DbJobs::OfLanes);
    state.queue.push_back({GetCurrentJobGeneration(), ++state.jobCounter, TickMs(), std::move(job)});
    state.wakeUp.notify_one();
}

int DBQueue::GetCurrentJobGeneration() const {
    const int own = GetThreadJobGeneration();
    return own >= 0 ? own : GetGeneration();
}

void DBQueue::WorkerLoop(Lane lane) {
    LaneState& state = lanes_[static_cast<int>(lane)];
    while (true) {
        std::unique_lock lock(state.lock);
        state.wakeUp.wait(lock, [&] { return stopping_ || !state.queue.empty(); });
        if (state.queue.empty()) return;
        {
            const DbJob job = std::move(state.queue.front());
            state.queue.pop_front();
            lock.unlock();
            Run(lane, job);
        }
        CountJobs(-1, DbJobs::OfLanes);  // after the job is destroyed: it may hold what uses a store
    }
}

void DBQueue::Run(Lane lane, const DbJob& job) {
    const QString name = QString("[DBQueue] %1 #%2 ").arg(LaneName(lane)).arg(job.number);
    if (job.generation != generation_) return DebugLog(name + "stale 폐기 (계정 전환)");

    const int64_t startedMs = TickMs();
    RunForGeneration(job.generation, job.body, name);

    const int64_t waited = startedMs - job.postedMs;
    const int64_t took = TickMs() - startedMs;
    if (waited < kSlowMs && took < kSlowMs) return;
    DebugLog(name + QString("slow (tid=%1, waited=%2ms, took=%3ms)").arg(gettid()).arg(waited).arg(took));
}

void DBQueue::Shutdown() {
    stopping_ = true;
    for (LaneState& state : lanes_) {
        std::deque<DbJob> dropped;
        {
            const std::lock_guard lock(state.lock);
            dropped.swap(state.queue);
        }
        state.wakeUp.notify_all();
        CountJobs(-static_cast<int>(dropped.size()), DbJobs::OfLanes);
    }
    for (LaneState& state : lanes_) {
        if (state.worker.joinable()) state.worker.join();
    }
}

void PostDbJob(DBQueue::Lane lane, DBQueue::Job job) {
    if (!GetAppExitingFlag()) DBQueue::GetInstance().Post(lane, std::move(job));
}

void StartDetachedJobThread(DBQueue::Job job) {
    if (GetAppExitingFlag()) return;
    CountJobs(1, DbJobs::All);
    std::thread([generation = DBQueue::GetInstance().GetCurrentJobGeneration(),
                 job = std::move(job)]() mutable {
        RunForGeneration(generation, job, "[DBQueue] detached ");
        job = {};
        CountJobs(-1, DbJobs::All);
    }).detach();
}

void WaitForPendingDbJobs(int64_t timeoutMs, DbJobs awaited) {
    PendingJobs& jobs = GetPendingJobs();
    const int& pending = awaited == DbJobs::OfLanes ? jobs.ofLanes : jobs.all;
    const int64_t endMs = TickMs() + timeoutMs;
    std::unique_lock lock(jobs.lock);
    // The clock is looked at now and then: in a test it is the test's.
    while (pending > 0 && TickMs() <= endMs) jobs.haveEnded.wait_for(lock, std::chrono::milliseconds(50));
}

int CountPendingDbJobs() {
    PendingJobs& jobs = GetPendingJobs();
    const std::lock_guard lock(jobs.lock);
    return jobs.all;
}

std::atomic<bool>& GetDbJobsAwaitedFlag() {
    static std::atomic<bool> awaited = false;
    return awaited;
}

int& GetThreadJobGeneration() {
    thread_local int generation = -1;
    return generation;
}
