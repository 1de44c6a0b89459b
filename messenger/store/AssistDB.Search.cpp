// The documents that can be found, and their texts in the full-text table.

#include "messenger/store/AssistDB.h"

namespace {

const std::string kNewestFirst = " ORDER BY d.ts DESC, d.doc_id DESC";

// Of the documents `d`. Only what the query asks for: over all matches of a common word, each condition takes
// a millisecond.
std::string FilterClause(const FtsQuery& query) {
    std::string clause = "d.source_type = ?1";
    if (!query.containerId.empty()) clause += " AND d.container_id = ?2";
    if (!query.senderId.empty()) clause += " AND d.sender_id = ?3";
    if (query.fromTime) clause += " AND d.ts >= ?4";
    if (query.toTime) clause += " AND d.ts <= ?5";
    return clause;
}

std::string BehindPlace(const FtsQuery& query) {
    return query.after ? " AND (d.ts, d.doc_id) < (?8, ?9)" : "";
}

// The texts are joined to the few documents found: sorted with them, a common word would take many times as
// long. A CROSS JOIN runs in the order written; SQLite's own order may begin with all documents.
std::string SelectDocs(const std::string& found, const std::string& order) {
    return "SELECT d.doc_id, d.source_type, d.container_id, d.source_id, d.sender_id, d.ts, f.title, f.body "
           "FROM (" +
           found +
           ") hit "
           "CROSS JOIN search_docs d ON d.doc_id = hit.doc_id "
           "CROSS JOIN searchFts f ON f.rowid = d.doc_id" +
           order;
}

std::string SelectNewestMatches(const FtsQuery& query) {
    return SelectDocs(
        "SELECT d.doc_id FROM searchFts CROSS JOIN search_docs d ON d.doc_id = searchFts.rowid WHERE "
        "searchFts MATCH ?7 AND " +
            FilterClause(query) + BehindPlace(query) + kNewestFirst + " LIMIT ?6",
        kNewestFirst);
}

std::string SelectBestMatches(const FtsQuery& query) {
    return SelectDocs(
        "SELECT d.doc_id, bm25(searchFts) AS score FROM searchFts CROSS JOIN search_docs d ON d.doc_id = "
        "searchFts.rowid WHERE searchFts MATCH ?7 AND " +
            FilterClause(query) + " ORDER BY score, d.ts DESC, d.doc_id DESC LIMIT ?6 OFFSET ?8",
        " ORDER BY hit.score, d.ts DESC, d.doc_id DESC");
}

// A short text is in too many places for the full-text table: this reads the texts themselves.
std::string SelectNewestWithNeedle(const FtsQuery& query) {
    const std::string ofRoom = query.containerId.empty() ? "" : " AND container_id = ?2";
    const std::string newest =
        "SELECT doc_id FROM search_docs WHERE source_type = ?1" + ofRoom + " ORDER BY ts DESC LIMIT ?10";
    return SelectDocs(
        "SELECT d.doc_id FROM (" + newest +
            ") newest CROSS JOIN search_docs d ON d.doc_id = newest.doc_id CROSS JOIN searchFts "
            "f ON f.rowid = d.doc_id WHERE " +
            FilterClause(query) + BehindPlace(query) +
            " AND (instr(lower(f.body), ?7) > 0 OR instr(lower(f.title), ?7) > 0)" + kNewestFirst +
            " LIMIT ?6",
        kNewestFirst);
}

std::string SelectStatement(const FtsQuery& query) {
    if (!query.needle.empty()) return SelectNewestWithNeedle(query);
    return query.byRelevance ? SelectBestMatches(query) : SelectNewestMatches(query);
}

SearchDoc ReadDoc(const SqlStatement& row) {
    const auto text = [&](int column) { return std::string(row.GetText(column)); };
    return {row.GetInt64(0), {text(1), text(2), text(3)}, text(4), row.GetInt64(5), text(6), text(7)};
}

}  // namespace

void CAssistDB::WriteSearchDoc(const SearchDoc& doc) {
    if (doc.title.empty() && doc.body.empty()) {
        DeleteSearchFts(DeleteSearchDoc(doc.key));
    } else {
        WriteSearchFts(UpsertSearchDoc(doc.key, doc.senderId, doc.timestamp), doc.title, doc.body);
    }
}

// Without RETURNING: before each such statement, the full-text table writes out what it has collected.
int64_t CAssistDB::UpsertSearchDoc(const SearchDocKey& key, std::string_view senderId, int64_t timestamp) {
    SqlStatement insert = Prepare(
        "INSERT OR IGNORE INTO search_docs (source_type, container_id, source_id, sender_id, ts) VALUES "
        "(?,?,?,?,?)");
    if (!insert.BindAll(key.sourceType, key.containerId, key.sourceId, senderId, timestamp).Execute()) {
        NoteWriteFailure();
        return -1;
    }
    if (insert.GetChanges() == 1) return insert.GetLastInsertRowid();
    const int64_t docId = FindSearchDoc(key);
    const int changed =
        Write("UPDATE search_docs SET sender_id=?, ts=? WHERE doc_id=?", senderId, timestamp, docId);
    return changed == 1 ? docId : -1;
}

int64_t CAssistDB::FindSearchDoc(const SearchDocKey& key) {
    SqlStatement row =
        Prepare("SELECT doc_id FROM search_docs WHERE source_type=? AND container_id=? AND source_id=?");
    if (row.BindAll(key.sourceType, key.containerId, key.sourceId).NextRow()) return row.GetInt64(0);
    if (!row.IsComplete()) NoteWriteFailure();
    return -1;
}

int64_t CAssistDB::DeleteSearchDoc(const SearchDocKey& key) {
    const int64_t docId = FindSearchDoc(key);
    if (docId >= 0) Write("DELETE FROM search_docs WHERE doc_id=?", docId);
    return docId;
}

int CAssistDB::DeleteSearchDocsOfTypes(const std::vector<std::string>& sourceTypes, int limit) {
    // In the order of an index, so that both statements meet the same ones.
    const std::string ofThese =
        " IN (SELECT doc_id FROM search_docs WHERE source_type=? ORDER BY source_type, ts DESC, doc_id LIMIT "
        "?)";
    int deleted = 0;
    for (const std::string& type : sourceTypes) {
        if (hasFts_ && Write("DELETE FROM searchFts WHERE rowid" + ofThese, type, limit) < 0) return -1;
        const int ofType = Write("DELETE FROM search_docs WHERE doc_id" + ofThese, type, limit);
        if (ofType < 0) return -1;
        deleted += ofType;
    }
    return deleted;
}

bool CAssistDB::WriteSearchFts(int64_t docId, std::string_view title, std::string_view body) {
    if (!hasFts_ || docId < 0) return false;
    const auto stored = Query("SELECT title, body FROM searchFts WHERE rowid=?", docId);
    if (stored && !stored->empty()) {
        if (stored->front()[0] == title && stored->front()[1] == body) return false;
        DeleteSearchFts(docId);
    }
    return Write("INSERT INTO searchFts (rowid, title, body) VALUES (?,?,?)", docId, title, body) > 0;
}

void CAssistDB::DeleteSearchFts(int64_t docId) {
    if (hasFts_ && docId >= 0) Write("DELETE FROM searchFts WHERE rowid=?", docId);
}

std::vector<SearchDoc> CAssistDB::QuerySearchFts(const FtsQuery& query) {
    if (!hasFts_) return {};
    const bool scans = !query.needle.empty();
    // Not over a reader of its own: that would have to read anew whatever the indexer writes.
    SqlStatement row = Prepare(SelectStatement(query));
    row.BindAll(query.sourceType, query.containerId, query.senderId, query.fromTime, query.toTime,
                query.limit, scans ? query.needle : query.matchText);
    if (query.byRelevance && !scans) {
        row.Bind(8, query.offset);
    } else if (query.after) {
        row.Bind(8, query.after->timestamp);
        row.Bind(9, query.after->docId);
    }
    if (scans) row.Bind(10, query.window);

    std::vector<SearchDoc> docs;
    while (row.NextRow()) docs.push_back(ReadDoc(row));
    return docs;
}
