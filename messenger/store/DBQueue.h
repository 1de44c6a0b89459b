// The threads for slow work on the local stores, so that none of it runs on the UI thread: seven lanes, each
// running its jobs one at a time in the order they were posted, side by side with the other lanes.
//
// Jobs belong to the account that was signed in when they were posted. When another one signs in, those that
// still wait are dropped; one that runs goes on, and DBMgr gives it its own account's stores to the end.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

class DBQueue {
public:
    enum class Lane { Chat, Noti, Message, Org, Assist, Project, General };
    using Job = std::function<void()>;

    static DBQueue& GetInstance();

    DBQueue() = default;
    ~DBQueue() { Shutdown(); }
    DBQueue(const DBQueue&) = delete;
    DBQueue& operator=(const DBQueue&) = delete;

    // Any thread. A job posted by a job belongs to the same account as that one. PostDbJob() is the way in
    // for everybody.
    void Post(Lane lane, Job job);

    // Drops the waiting jobs and returns when the running ones have ended. For good: no job runs afterwards.
    void Shutdown();

    // Counts the accounts that have been signed in.
    int GetGeneration() const { return generation_; }

    // The one that the calling thread works for: its job's, or else the current one.
    int GetCurrentJobGeneration() const;

    // Called by DBMgr alone, when it retires an account's stores. Gives the generation that has ended.
    int AdvanceGeneration() { return generation_++; }

private:
    struct DbJob {
        int generation;
        int number;
        int64_t postedMs;
        Job body;
    };

    struct LaneState {
        std::mutex lock;
        std::condition_variable wakeUp;
        std::deque<DbJob> queue;
        std::thread worker;  // from the lane's first job on
        int jobCounter = 0;
    };

    void WorkerLoop(Lane lane);
    void Run(Lane lane, const DbJob& job);

    std::array<LaneState, 7> lanes_;
    std::atomic<int> generation_ = 0;
    std::atomic<bool> stopping_ = false;
};

// Runs the job on the lane's thread. Dropped when the application is ending or the account has changed before
// its turn.
void PostDbJob(DBQueue::Lane lane, DBQueue::Job job);

// The same on a new thread, for work so long that it would hold up a lane.
void StartDetachedJobThread(DBQueue::Job job);

// Returns when no job waits or runs any more, or when the time is over. Those on threads of their own may go
// on for minutes.
enum class DbJobs { All, OfLanes };
void WaitForPendingDbJobs(int64_t timeoutMs, DbJobs awaited = DbJobs::All);
int CountPendingDbJobs();

// Set while the UI thread waits for the end of all jobs: a long one that can be done again later gives up.
std::atomic<bool>& GetDbJobsAwaitedFlag();

// The generation that the calling thread's job belongs to. Work on other threads takes it along.
int& GetThreadJobGeneration();  // -1 outside a job
