// The cursors of the server's change streams. They hold no sync logic: each guard stands in its statement, so
// that test and write are one step.

#include "messenger/store/Database.h"

const char* const kSyncStreamSchema[2] = {
    "CREATE TABLE IF NOT EXISTS sync_stream (stream TEXT PRIMARY KEY, gen TEXT NOT NULL, seq INTEGER NOT "
    "NULL, state TEXT NOT NULL, reset_id TEXT NOT NULL DEFAULT '', mrv TEXT NOT NULL DEFAULT '', req_epoch "
    "INTEGER NOT NULL DEFAULT 0, updated_at INTEGER NOT NULL DEFAULT 0);",
    "CREATE TABLE IF NOT EXISTS sync_item_ver (stream TEXT NOT NULL, item TEXT NOT NULL, gen TEXT NOT NULL, "
    "seq INTEGER NOT NULL, PRIMARY KEY (stream, item));"};

namespace {

bool HasType(const SqlStatement& row, int column, int type) {
    return sqlite3_column_type(row.GetHandle(), column) == type;
}

// A row with a column of the wrong kind counts as unreadable, not as absent.
std::optional<SyncStreamRow> ReadRow(const SqlStatement& row) {
    for (const int text : {0, 1, 3, 4, 5}) {
        if (!HasType(row, text, SQLITE_TEXT)) return std::nullopt;
    }
    if (!HasType(row, 2, SQLITE_INTEGER) || !HasType(row, 6, SQLITE_INTEGER)) return std::nullopt;
    const auto text = [&](int column) { return std::string(row.GetText(column)); };
    return SyncStreamRow{text(0), text(1), row.GetInt64(2), text(3), text(4), text(5), row.GetInt64(6)};
}

}  // namespace

bool Database::ReadSyncStream(std::string_view stream, std::optional<SyncStreamRow>& row) {
    row.reset();
    SqlStatement statement =
        Prepare("SELECT stream, gen, seq, state, reset_id, mrv, req_epoch FROM sync_stream WHERE stream = ?");
    statement.Bind(1, stream);
    if (!statement.NextRow()) return statement.IsComplete();
    row = ReadRow(statement);
    return row.has_value();
}

std::optional<std::vector<SyncStreamRow>> Database::ReadSyncStreamsByPrefix(std::string_view prefix) {
    SqlStatement statement = PrepareQuery(
        "SELECT stream, gen, seq, state, reset_id, mrv, req_epoch FROM sync_stream WHERE substr(stream, 1, "
        "?) = ? ORDER BY stream");
    statement.BindAll(prefix.size(), prefix);
    std::vector<SyncStreamRow> rows;
    while (statement.NextRow()) {
        std::optional<SyncStreamRow> row = ReadRow(statement);
        if (!row) return std::nullopt;
        rows.push_back(std::move(*row));
    }
    return statement.IsComplete() ? std::optional(std::move(rows)) : std::nullopt;
}

bool Database::PutSyncStream(const SyncStreamRow& row, int64_t nowMs) {
    return ExecBound(
               "INSERT OR REPLACE INTO sync_stream (stream, gen, seq, state, reset_id, mrv, req_epoch, "
               "updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
               row.stream, row.gen, row.seq, row.state, row.resetId, row.mrv, row.reqEpoch, nowMs) == 1;
}

bool Database::AdvanceSyncStreamSeq(std::string_view stream, std::string_view gen, int64_t oldSeq,
                                    int64_t newSeq, int64_t nowMs) {
    return ExecBound(
               "UPDATE sync_stream SET seq = ?, updated_at = ? WHERE stream = ? AND gen = ? AND seq = ?",
               newSeq, nowMs, stream, gen, oldSeq) == 1;
}

bool Database::CommitSyncStreamReset(std::string_view resetId, const SyncStreamRow& to, int64_t nowMs) {
    return ExecBound(
               "UPDATE sync_stream SET gen = ?, seq = ?, state = ?, mrv = ?, req_epoch = req_epoch + 1, "
               "updated_at = ? WHERE stream = ? AND state = 'RESETTING' AND reset_id = ?",
               to.gen, to.seq, to.state, to.mrv, nowMs, to.stream, resetId) == 1;
}

int Database::SetSyncStreamState(std::string_view stream, std::string_view state, int64_t nowMs) {
    return ExecBound(
        "UPDATE sync_stream SET state = ?, req_epoch = req_epoch + 1, updated_at = ? WHERE stream = ?", state,
        nowMs, stream);
}

int Database::SetSyncStreamStateByPrefix(std::string_view prefix, std::string_view state, int64_t nowMs) {
    return ExecBound(
        "UPDATE sync_stream SET state = ?, req_epoch = req_epoch + 1, updated_at = ? WHERE substr(stream, 1, "
        "?) = ?",
        state, nowMs, prefix.size(), prefix);
}

bool Database::ReadSyncItemVersion(std::string_view stream, std::string_view item, std::string_view gen,
                                   std::optional<int64_t>& seq) {
    seq.reset();
    SqlStatement statement =
        Prepare("SELECT seq FROM sync_item_ver WHERE stream = ? AND item = ? AND gen = ?");
    statement.BindAll(stream, item, gen);
    if (!statement.NextRow()) return statement.IsComplete();
    if (!HasType(statement, 0, SQLITE_INTEGER)) return false;
    seq = statement.GetInt64(0);
    return true;
}

bool Database::PutSyncItemVersion(std::string_view stream, std::string_view item, std::string_view gen,
                                  int64_t seq) {
    return ExecBound(
               "INSERT INTO sync_item_ver (stream, item, gen, seq) VALUES (?, ?, ?, ?) ON CONFLICT(stream, "
               "item) DO UPDATE SET gen = excluded.gen, seq = excluded.seq WHERE sync_item_ver.gen <> "
               "excluded.gen OR excluded.seq > sync_item_ver.seq",
               stream, item, gen, seq) >= 0;
}

bool Database::ClearSyncItemVersions(std::string_view stream) {
    return ExecBound("DELETE FROM sync_item_ver WHERE stream = ?", stream) >= 0;
}
