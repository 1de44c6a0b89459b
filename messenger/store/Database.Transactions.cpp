// Who may end a transaction: only whoever began it. Until then the store's lock is held, and OnCommit refuses
// every commit but the owner's.

#include "messenger/store/Database.h"

bool Database::BeginTransaction() {
    std::unique_lock lock(storeLock_);
    if (IsInTransaction()) return true;
    if (!Exec("BEGIN IMMEDIATE TRANSACTION;")) return false;
    transactionThread_ = std::this_thread::get_id();
    lock.release();  // until FinishTransaction()
    return true;
}

bool Database::CommitTransaction() {
    const std::lock_guard lock(storeLock_);
    if (!IsInTransaction()) return true;
    if (jobRuns_) {
        RollBack();
        return false;
    }
    mayCommit_ = true;
    const bool committed = !sqlite3_get_autocommit(connection_.GetHandle()) && Exec("END TRANSACTION;");
    mayCommit_ = false;
    FinishTransaction();
    return committed;
}

bool Database::RollbackTransaction() {
    const std::lock_guard lock(storeLock_);
    if (!IsInTransaction()) return true;
    if (jobRuns_) return RollBack();
    return FinishTransaction();
}

// SQLite's transaction may have ended before ours: by an error, or by a job that has no right to end it. Ours
// goes on without it until its owner ends it, and OnCommit refuses what is written meanwhile.
bool Database::RollBack() {
    return sqlite3_get_autocommit(connection_.GetHandle()) || Exec("ROLLBACK TRANSACTION;");
}

bool Database::FinishTransaction() {
    const bool clean = RollBack();
    transactionThread_ = std::thread::id();
    storeLock_.unlock();
    return clean;
}

int Database::OnCommit(void* store) {
    const auto& self = *static_cast<const Database*>(store);
    return self.IsInTransaction() && !self.mayCommit_;
}

bool Database::RunInTransaction(const std::function<bool()>& job) {
    const std::lock_guard lock(storeLock_);
    if (!job || IsInTransaction() || !BeginTransaction()) return false;
    jobRuns_ = true;
    const bool done = RunJob(job);
    jobRuns_ = false;
    if (done) return CommitTransaction();
    RollbackTransaction();
    return false;
}

bool Database::RunRepeatableTransaction(const std::function<bool()>& job) {
    const std::lock_guard lock(storeLock_);
    if (IsInTransaction()) return false;
    Exec("PRAGMA synchronous = NORMAL;");
    const bool done = RunInTransaction(job);
    Exec("PRAGMA synchronous = FULL;");
    return done;
}

bool Database::RunAtomically(const std::function<bool()>& job) {
    const std::lock_guard lock(storeLock_);
    if (!IsInTransaction()) return RunInTransaction(job);
    if (!job || sqlite3_get_autocommit(connection_.GetHandle()) || !Exec("SAVEPOINT part;")) return false;
    if (RunJob(job)) return Exec("RELEASE part;");
    Exec("ROLLBACK TO part; RELEASE part;");
    return false;
}

bool Database::RunJob(const std::function<bool()>& job) {
    try {
        return job();
    } catch (const std::exception& error) {
        lastError_ = error.what();
    } catch (...) {
        lastError_ = "unknown exception";
    }
    return false;
}

bool Database::IsTransactionStillOpen(int token) {
    if (token != batchToken_) return false;
    const std::lock_guard lock(storeLock_);
    return IsOpen() && !sqlite3_get_autocommit(connection_.GetHandle());
}
