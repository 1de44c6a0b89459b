#include "messenger/store/AttachmentDB.h"

CAttachmentDB::CAttachmentDB(const StoreLocation& location) : Database(location) {
    Open();
}

void CAttachmentDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS attachment_paths (key TEXT PRIMARY KEY, path TEXT NOT NULL, "
            "updatedAt INTEGER NOT NULL, displaced INTEGER NOT NULL DEFAULT 0);",
            "CREATE INDEX IF NOT EXISTS idx_attachment_paths_path ON attachment_paths(path);",
            "ALTER TABLE attachment_paths ADD COLUMN fileSize INTEGER NOT NULL DEFAULT 0;",
        });
}

std::string CAttachmentDB::GetPath(std::string_view key) {
    SqlStatement row = PrepareQuery("SELECT path FROM attachment_paths WHERE key=? AND displaced=0");
    return row.BindAll(key).NextRow() ? std::string(row.GetText(0)) : "";
}

int64_t CAttachmentDB::GetFileSize(std::string_view key) {
    SqlStatement row = PrepareQuery("SELECT fileSize FROM attachment_paths WHERE key=? AND displaced=0");
    return row.BindAll(key).NextRow() ? row.GetInt64(0) : 0;
}

bool CAttachmentDB::PutPath(std::string_view key, std::string_view path, int64_t fileSize,
                            int64_t updatedAt) {
    if (key.empty() || path.empty()) return false;
    return RunAtomically([&] {
        return ExecBound("UPDATE attachment_paths SET displaced=1 WHERE path=? AND key<>?", path, key) >= 0 &&
               ExecBound(
                   "INSERT INTO attachment_paths (key, path, fileSize, updatedAt) VALUES (?,?,?,?) "
                   "ON CONFLICT(key) DO UPDATE SET path=excluded.path, displaced=0, "
                   "fileSize=excluded.fileSize, "
                   "updatedAt=MAX(excluded.updatedAt, attachment_paths.updatedAt + 1)",
                   key, path, fileSize, updatedAt) > 0;
    });
}
