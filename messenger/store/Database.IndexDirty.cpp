// The search index's queue: triggers write down the key of every row that changes, inside the change's own
// transaction.

#include <algorithm>
#include <array>
#include <span>

#include "messenger/common/Log.h"
#include "messenger/store/Database.h"

namespace {

constexpr size_t kMaxAcknowledged = 400;  // in one statement

struct Triggers {
    std::array<std::string, 3> names;
    std::array<std::string, 3> statements;
};

// The queue holds a key once: its newest change comes last.
std::string QueueKey(const std::string& queue, const std::string& row,
                     const std::vector<std::string>& keyColumns) {
    const std::string k1 = row + "." + keyColumns[0];
    const std::string k2 = keyColumns.size() > 1 ? row + "." + keyColumns[1] : "''";
    return " BEGIN DELETE FROM " + queue + " WHERE k1 = " + k1 + " AND k2 = " + k2 + "; INSERT INTO " +
           queue + " (k1, k2) VALUES (" + k1 + ", " + k2 + "); END";
}

Triggers MakeTriggers(const std::string& queue, const std::string& source,
                      const std::vector<std::string>& keyColumns,
                      const std::vector<std::string>& watchedColumns) {
    std::string changed;
    for (const std::string& column : watchedColumns) {
        changed += (changed.empty() ? "old." : " OR old.") + column + " IS NOT new." + column;
    }
    const std::string name = queue + "_" + source;
    const std::string create = "CREATE TRIGGER " + name;
    const std::string ofNew = QueueKey(queue, "new", keyColumns);
    return {{name + "_ai", name + "_au", name + "_ad"},
            {create + "_ai AFTER INSERT ON " + source + ofNew,
             create + "_au AFTER UPDATE ON " + source + " WHEN " + changed + ofNew,
             create + "_ad AFTER DELETE ON " + source + QueueKey(queue, "old", keyColumns)}};
}

// The planner's figures for a queue are of the moment when it was last full or empty, and mislead it.
void ForgetStatistics(Database& store, const std::string& queue) {
    if (!store.Prepare("SELECT 1 FROM sqlite_stat1 WHERE tbl = ?").BindAll(queue).NextRow()) return;
    if (store.ExecBound("DELETE FROM sqlite_stat1 WHERE tbl = ?", queue) < 0) {
        DebugLog(QString("[IndexDirty] %1 통계 정리 실패").arg(queue.c_str()));
    }
    store.Exec("ANALYZE sqlite_schema");
}

}  // namespace

bool Database::InstallIndexDirty(const std::string& queueTable, const std::string& sourceTable,
                                 const std::vector<std::string>& keyColumns,
                                 const std::vector<std::string>& watchedColumns) {
    if (keyColumns.empty() || keyColumns.size() > 2 || watchedColumns.empty()) return false;
    ForgetStatistics(*this, queueTable);

    // Every opening comes here, and writing the schema anew makes the user wait for the disk.
    const Triggers triggers = MakeTriggers(queueTable, sourceTable, keyColumns, watchedColumns);
    const auto& [insert, update, erase] = triggers.statements;
    const bool isInstalled =
        Prepare(
            "SELECT 1 FROM qzIndexMeta WHERE k = 'generation' AND (SELECT COUNT(*) FROM sqlite_master WHERE "
            "sql IN (?, ?, ?) OR name IN (?, ?)) = 5")
            .BindAll(insert, update, erase, queueTable, queueTable + "_key")
            .NextRow();
    if (isInstalled) return true;

    std::vector<std::string> statements = {
        "CREATE TABLE IF NOT EXISTS " + queueTable +
            "(seq INTEGER PRIMARY KEY AUTOINCREMENT, k1 TEXT NOT NULL, k2 TEXT NOT NULL)",
        "CREATE INDEX IF NOT EXISTS " + queueTable + "_key ON " + queueTable + " (k1, k2)",
        "CREATE TABLE IF NOT EXISTS qzIndexMeta(k TEXT PRIMARY KEY, v TEXT NOT NULL)",
        "INSERT OR IGNORE INTO qzIndexMeta(k, v) VALUES ('generation', lower(hex(randomblob(8))))"};
    for (const std::string& name : triggers.names) statements.push_back("DROP TRIGGER IF EXISTS " + name);
    statements.insert(statements.end(), triggers.statements.begin(), triggers.statements.end());

    bool complete = true;
    const bool committed = RunAtomically([&] {
        for (const std::string& statement : statements) {
            if (Exec(statement)) continue;
            complete = false;
            DebugLog(QString("[IndexDirty] statement 실패: %1").arg(statement.substr(0, 120).c_str()));
        }
        return true;
    });
    const bool done = complete && committed;
    DebugLog(QString("[IndexDirty] install %1 on %2 -> %3")
                 .arg(queueTable.c_str(), sourceTable.c_str(), done ? "OK" : "FAIL"));
    return done;
}

std::string Database::ReadIndexGeneration() {
    const auto rows = Query("SELECT v FROM qzIndexMeta WHERE k = 'generation'");
    return rows && !rows->empty() ? rows->front().front() : "";
}

std::optional<std::vector<IndexDirtyKey>> Database::ReadDirtyBatch(int limit, const std::string& queueTable) {
    std::vector<IndexDirtyKey> batch;
    SqlStatement statement = PrepareQuery("SELECT seq, k1, k2 FROM " + queueTable + " ORDER BY seq LIMIT ?");
    statement.Bind(1, limit);
    while (statement.NextRow()) {
        batch.push_back(
            {statement.GetInt64(0), std::string(statement.GetText(1)), std::string(statement.GetText(2))});
    }
    return statement.IsComplete() ? std::optional(std::move(batch)) : std::nullopt;
}

bool Database::AckDirtyBatch(const std::vector<IndexDirtyKey>& batch, const std::string& queueTable) {
    for (size_t start = 0; start < batch.size(); start += kMaxAcknowledged) {
        const auto part = std::span(batch).subspan(start, std::min(kMaxAcknowledged, batch.size() - start));
        std::string places = "?";
        for (size_t index = 1; index < part.size(); ++index) places += ",?";
        SqlStatement statement = Prepare("DELETE FROM " + queueTable + " WHERE seq IN (" + places + ")");
        for (size_t index = 0; index < part.size(); ++index) {
            statement.Bind(static_cast<int>(index) + 1, part[index].seq);
        }
        if (!statement.Execute()) return false;
    }
    return true;
}
