#include "messenger/store/AssistDB.h"

#include "messenger/common/Log.h"

CAssistDB::CAssistDB(const StoreLocation& location) : Database(location) {
    Open();
    if (!IsOpen()) return;
    LetLogGrow(4000);
    CreateSearchFts();
}

void CAssistDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS mention_projections (source_type TEXT NOT NULL, container_id TEXT "
            "NOT NULL, source_id TEXT NOT NULL, sender_id TEXT NOT NULL DEFAULT '', event_time INTEGER NOT "
            "NULL DEFAULT 0, active_mention_version TEXT NOT NULL, PRIMARY KEY (source_type, container_id, "
            "source_id));",
            "CREATE TABLE IF NOT EXISTS mention_reviews (source_type TEXT NOT NULL, container_id TEXT NOT "
            "NULL, source_id TEXT NOT NULL, reviewed_version TEXT NOT NULL, reviewed_at INTEGER NOT NULL, "
            "PRIMARY KEY (source_type, container_id, source_id));",
            "CREATE TABLE IF NOT EXISTS index_checkpoints (source TEXT NOT NULL, generation TEXT NOT NULL "
            "DEFAULT '', backfill_rowid INTEGER NOT NULL DEFAULT 0, state INTEGER NOT NULL DEFAULT 0, "
            "index_version INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL DEFAULT 0, PRIMARY KEY "
            "(source));",
            "CREATE INDEX IF NOT EXISTS idx_mention_projections_time ON mention_projections(event_time DESC, "
            "container_id DESC, source_id DESC);",
            "CREATE TABLE IF NOT EXISTS search_docs (doc_id INTEGER PRIMARY KEY AUTOINCREMENT, source_type "
            "TEXT NOT NULL, container_id TEXT NOT NULL DEFAULT '', source_id TEXT NOT NULL, sender_id TEXT "
            "NOT NULL DEFAULT '', ts INTEGER NOT NULL DEFAULT 0);",
            "CREATE UNIQUE INDEX IF NOT EXISTS idx_search_docs_key ON search_docs(source_type, container_id, "
            "source_id);",
            "CREATE INDEX IF NOT EXISTS idx_search_docs_type_ts ON search_docs(source_type, ts DESC);",
        });
}

// Outside the schema: where it can't be made, everything else of the store works.
void CAssistDB::CreateSearchFts() {
    const bool isThere = Prepare("SELECT 1 FROM sqlite_master WHERE name = 'searchFts'").NextRow();
    // Whatever is indexed already has no texts in a new table: the indexer must begin anew.
    hasFts_ =
        isThere || RunInTransaction([&] {
            return Exec("CREATE VIRTUAL TABLE searchFts USING fts5(title, body, tokenize = 'trigram')") &&
                   Exec("DELETE FROM index_checkpoints");
        });
    DebugLog(QString("[Assist] FTS5 %1")
                 .arg(hasFts_ ? "사용 가능 (searchFts 준비)" : "없음 — 본문 검색 provider unsupported"));
}

bool CAssistDB::WriteBatch(Disk disk, const std::function<void()>& write) {
    const auto job = [&] {
        const int token = GetBatchToken();
        write();
        return IsTransactionStillOpen(token);
    };
    return disk == Disk::Wait ? RunInTransaction(job) : RunRepeatableTransaction(job);
}

bool CAssistDB::GetIndexCheckpoint(std::string_view source, std::optional<IndexCheckpoint>& checkpoint) {
    SqlStatement row = PrepareQuery(
        "SELECT generation, backfill_rowid, state, index_version FROM index_checkpoints WHERE source=?");
    if (!row.BindAll(source).NextRow()) {
        checkpoint.reset();
        return row.IsComplete();
    }
    checkpoint = {std::string(row.GetText(0)), row.GetInt64(1), row.GetInt(2) == 1, row.GetInt(3)};
    return true;
}

bool CAssistDB::ResetIndexCheckpoint(std::string_view source, std::string_view generation, int indexVersion,
                                     int64_t updatedAt) {
    return Write(
               "INSERT INTO index_checkpoints (source, generation, index_version, updated_at) VALUES "
               "(?,?,?,?) ON CONFLICT (source) DO UPDATE SET generation=excluded.generation, "
               "backfill_rowid=0, state=0, index_version=excluded.index_version, "
               "updated_at=excluded.updated_at",
               source, generation, indexVersion, updatedAt) >= 0;
}

bool CAssistDB::UpdateIndexCheckpoint(std::string_view source, int64_t backfillRowid, bool isDone,
                                      int64_t updatedAt) {
    return Write("UPDATE index_checkpoints SET backfill_rowid=?, state=?, updated_at=? WHERE source=?",
                 backfillRowid, isDone ? 1 : 0, updatedAt, source) >= 0;
}
