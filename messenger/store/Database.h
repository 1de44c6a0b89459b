// The base of every local store: one encrypted SQLite file with a versioned schema.
//
// A store class is built from a StoreLocation, hands it to this constructor and calls Open() in its own.
// DBMgr makes the stores and keeps them; tests build one from two paths
// (tests/messenger/store/TemporaryStore.h).
//
// Any thread may use a store. Writes take its lock, and a transaction keeps the lock from its beginning to
// its end. Queries never wait: they see what is committed, and inside a transaction also what it has written
// so far. Operations report by their result and throw nothing.
#pragma once

#include <json/value.h>

#include <QString>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/DBQueue.h"
#include "messenger/store/FairLock.h"
#include "messenger/store/SqlStatement.h"
#include "messenger/store/SqliteConnection.h"
#include "messenger/store/StoreReaders.h"

// The stores of an account. Each class says which one it is, and on which of the queue's lanes its jobs run.
enum class StoreKind { Assist, Chat, Message, Noti, Attachment, Setting, Org, Project };
inline constexpr int kStoreKinds = 8;

struct StoreLocation {
    QString file;
    QString templateFile;  // a store without rows that new files are copied from; made when it is missing
    QString ownerUserId;  // the account, recorded in the file; "common" for the store that all accounts share
};

// A store's schema: entry n brings a file from version n to n + 1. Lists only ever grow at the end.
using SchemaStatements = std::vector<std::string>;

// Rows of texts in UTF-8, NULL as "".
using QueryRows = std::vector<std::vector<std::string>>;

// How far the store has come in one stream of server changes.
struct SyncStreamRow {
    std::string stream;
    std::string gen;
    int64_t seq = 0;
    std::string state;
    std::string resetId = {};
    std::string mrv = {};
    int64_t reqEpoch = 0;
};

// One changed row that the search index hasn't taken in yet.
struct IndexDirtyKey {
    int64_t seq = 0;
    std::string k1;
    std::string k2;
};

class Database {
public:
    virtual ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    // False when the file could neither be opened nor made. It was left as it is: ask again later with a new
    // object.
    bool IsOpen() const { return connection_.GetHandle() != nullptr; }
    const StoreLocation& GetLocation() const { return location_; }

    // True from the first statement on that met a damaged place. The store goes on as far as it can, and at
    // its next opening the file makes room for a new one, whose counters let the server send everything
    // again.
    bool IsDamaged() const { return isDamaged_; }

    // Called once, on the thread that noticed it. To be set before other threads have the store.
    void SetOnDamage(std::function<void()> onDamage) { onDamage_ = std::move(onDamage); }

    // ---- One statement. `values` fill its placeholders in order: texts (UTF-8 or QString), integers,
    // nullptr, or an optional of these. Received values are always bound, never written into the SQL.

    // Several statements without placeholders.
    bool Exec(const std::string& sql);

    // The number of rows changed, -1 on a failure.
    template <typename... Values>
    int ExecBound(std::string_view sql, const Values&... values) {
        SqlStatement statement = Prepare(sql);
        statement.BindAll(values...);
        return ExecuteAndCount(statement);
    }

    // No value when the query fails.
    template <typename... Values>
    std::optional<QueryRows> Query(std::string_view sql, const Values&... values) {
        return ReadRows(PrepareQuery(sql).BindAll(values...));
    }

    // An array with an object for each row, keyed by column name. QueryJson gives the rows before a failure.
    template <typename... Values>
    std::optional<Json::Value> TryQueryJson(std::string_view sql, const Values&... values) {
        Json::Value rows = Json::arrayValue;
        SqlStatement statement = PrepareQuery(sql);
        return AppendJson(statement.BindAll(values...), rows) ? std::optional(std::move(rows)) : std::nullopt;
    }
    template <typename... Values>
    Json::Value QueryJson(std::string_view sql, const Values&... values) {
        Json::Value rows = Json::arrayValue;
        SqlStatement statement = PrepareQuery(sql);
        AppendJson(statement.BindAll(values...), rows);
        return rows;
    }

    // ---- Statements that are run many times, or read column by column.

    // Holds the store's lock while the statement lives. For writes, and for reads that a write depends on.
    // Constructors of stores read with it, too: their queries would only open further connections.
    SqlStatement Prepare(std::string_view sql);
    // For all other reads.
    SqlStatement PrepareQuery(std::string_view sql);

    // What the last failed write said.
    std::string GetLastError() const;

    // ---- Transactions. When the disk is full or the file can't be written, SQLite may end a transaction by
    // itself: every further write in it then fails, and so does its commit.

    // All that the job writes, or nothing: when it returns false, throws, or ends the transaction itself.
    // Refuses to run inside another transaction of this thread.
    bool RunInTransaction(const std::function<bool()>& job);

    // The same without waiting for the disk, three times as fast for small jobs. A machine that loses its
    // power may lose the last of them, as a whole and in order: for what the server would then send again.
    bool RunRepeatableTransaction(const std::function<bool()>& job);

    // As RunInTransaction, but inside an open transaction the job becomes a part of it that can fail on its
    // own.
    bool RunAtomically(const std::function<bool()>& job);

    // Begin takes the store's lock and Commit or Rollback gives it back, so one of them must follow on every
    // path: prefer RunInTransaction. A Begin inside an open transaction joins it, and the first Commit ends
    // it.
    bool BeginTransaction();
    bool CommitTransaction();
    bool RollbackTransaction();

    // Whether this thread has a transaction open. Doesn't wait.
    bool IsInTransaction() const { return transactionThread_ == std::this_thread::get_id(); }

    // For what must not change between several statements without being a transaction.
    [[nodiscard]] std::unique_lock<FairLock> LockStore() { return std::unique_lock(storeLock_); }

    // ---- Batches. A writer that can't report its failure counts it; whoever applies a batch reads the token
    // before and gives the batch up when it has changed.

    int GetBatchToken() const { return batchToken_; }
    void NoteWriteFailure() { ++batchToken_; }
    bool IsTransactionStillOpen(int token);

    // ---- Who wants to know of changes. Called on the writing thread for every changed row, inside its
    // statement.

    using ChangeListener = std::function<void(std::string_view table)>;
    // Replaces the one of that name.
    void SetChangeListener(const std::string& name, ChangeListener listener);
    void RemoveChangeListener(const std::string& name);

    // ---- Named counters; an empty key is the store's own.

    int64_t GetSyncVersion(std::string_view key = {});
    void SetSyncVersion(int64_t version, std::string_view key = {});  // never goes down
    bool ResetSyncVersion(std::string_view key = {});

    // ---- Cursors of the server's change streams, in the stores that have kSyncStreamSchema. `nowMs` is the
    // server's time. Where a row may be missing, false means that the store couldn't be read.

    bool ReadSyncStream(std::string_view stream, std::optional<SyncStreamRow>& row);
    std::optional<std::vector<SyncStreamRow>> ReadSyncStreamsByPrefix(std::string_view prefix);
    bool PutSyncStream(const SyncStreamRow& row, int64_t nowMs);
    // Only from exactly this generation and sequence number.
    bool AdvanceSyncStreamSeq(std::string_view stream, std::string_view gen, int64_t oldSeq, int64_t newSeq,
                              int64_t nowMs);
    // Only while the re-fetch of this id is running. `to` gives the new gen, seq, state and mrv.
    bool CommitSyncStreamReset(std::string_view resetId, const SyncStreamRow& to, int64_t nowMs);
    // The number of streams changed, -1 on a failure.
    int SetSyncStreamState(std::string_view stream, std::string_view state, int64_t nowMs);
    int SetSyncStreamStateByPrefix(std::string_view prefix, std::string_view state, int64_t nowMs);

    // The newest change applied to one item of a stream.
    bool ReadSyncItemVersion(std::string_view stream, std::string_view item, std::string_view gen,
                             std::optional<int64_t>& seq);
    bool PutSyncItemVersion(std::string_view stream, std::string_view item, std::string_view gen,
                            int64_t seq);
    bool ClearSyncItemVersions(std::string_view stream);

    // ---- The search index's queue of changed rows, filled by triggers.

    // Names come from our own code: they become part of the SQL. One or two key columns.
    bool InstallIndexDirty(const std::string& queueTable, const std::string& sourceTable,
                           const std::vector<std::string>& keyColumns,
                           const std::vector<std::string>& watchedColumns);
    // 16 hexadecimal digits that change only with the file; empty when there are none.
    std::string ReadIndexGeneration();
    // Oldest change first. No value when they couldn't be read.
    std::optional<std::vector<IndexDirtyKey>> ReadDirtyBatch(int limit, const std::string& queueTable);
    // Takes these changes out, and no later ones of the same rows. False: some of them come again.
    bool AckDirtyBatch(const std::vector<IndexDirtyKey>& batch, const std::string& queueTable);

    // ---- Erased texts must also leave the write-ahead log. Whoever erases requests it; whoever ends a batch
    // runs it. It can't be done while a query reads the log: the request then stays for the next batch.

    void RequestCheckpoint() { checkpointRequested_ = true; }
    bool CheckpointIfRequested();  // false when nobody had requested one

    // ---- After much has been read and written, a synchronisation say: takes the log into the file, as far
    // as no query reads it, and gives the memory back that SQLite holds only to be fast.

    void Settle();

protected:
    explicit Database(StoreLocation location, std::string defaultSyncKey = {});

    // Called once, by the constructor of the store class: the schema comes from it.
    void Open();

    // For a store whose batches touch many pages: SQLite copies the log into the file when it has grown to
    // this many, and otherwise at every such commit. Settle() does it between times.
    void LetLogGrow(int pages);

    // Appends the store's schema.
    virtual void FillSchema(SchemaStatements& schema) const = 0;

    // Whether no server has these rows. Of a damaged file, those that can be read are kept then.
    virtual bool IsOnlyCopy() const { return false; }

    // An object for each row, as TryQueryJson() gives them. False on a failure.
    static bool AppendJson(SqlStatement& statement, Json::Value& rows);

    // One write of a batch. Counts its failure; the number of rows changed, or -1.
    template <typename... Values>
    int Write(std::string_view sql, const Values&... values) {
        const int changed = ExecBound(sql, values...);
        if (changed < 0) NoteWriteFailure();
        return changed;
    }

private:
    friend class SqlStatement;
    friend class BackupMerge;

    void NoteError(const SqliteConnection& connection);
    void NoteResult(int result);  // of any statement: it may say that the file is damaged

    int ExecuteAndCount(SqlStatement& statement);
    static std::optional<QueryRows> ReadRows(SqlStatement& statement);

    bool RunJob(const std::function<bool()>& job);
    bool RollBack();
    bool FinishTransaction();
    static int OnCommit(void* store);
    static void OnRowChanged(void* store, int operation, const char* database, const char* table,
                             sqlite3_int64 row);

    const StoreLocation location_;
    const std::string defaultSyncKey_;
    SqliteConnection connection_;  // only under the store's lock
    StoreReaders readers_{connection_};
    mutable FairLock storeLock_;
    std::atomic<std::thread::id> transactionThread_;  // none without a transaction

    // Under the store's lock:
    std::string lastError_;
    bool jobRuns_ = false;    // RunInTransaction alone may end the transaction
    bool mayCommit_ = false;  // this commit is our own

    std::atomic<bool> isDamaged_ = false;
    std::function<void()> onDamage_;
    std::atomic<int> batchToken_ = 0;
    std::atomic<bool> checkpointRequested_ = false;

    struct NamedListener {
        std::string name;
        ChangeListener listener;
    };
    using ChangeListeners = std::vector<NamedListener>;
    std::atomic<std::shared_ptr<const ChangeListeners>> changeListeners_;
};

// The tables of the sync streams: the last two entries of each schema that has them.
extern const char* const kSyncStreamSchema[2];
