// How a store's file is opened, made, and brought to its schema's newest version.

#include <QFileInfo>

#include "messenger/common/Digest.h"
#include "messenger/common/Log.h"
#include "messenger/store/Database.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/StoreFiles.h"
#include "platform/Folders.h"

namespace {

// What every store has. The owners are the accounts that opened the file.
constexpr char kBaseTables[] =
    "CREATE TABLE IF NOT EXISTS scheme_version (version INT NOT NULL);"
    "INSERT INTO scheme_version (version) SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM scheme_version);"
    "CREATE TABLE IF NOT EXISTS sync_version (key TEXT NOT NULL, version INT NOT NULL, PRIMARY KEY (key));"
    "CREATE TABLE IF NOT EXISTS myId_list (user_id VARCHAR(64), PRIMARY KEY (user_id));";

// Fails unless all of them are there.
constexpr char kReadVersion[] =
    "SELECT version, (SELECT 1 FROM sync_version), (SELECT 1 FROM myId_list) FROM scheme_version";

// Files are made, and moved aside, by one thread at a time: two stores may even share a template.
std::mutex& GetCreationLock() {
    static std::mutex lock;
    return lock;
}

void ThrowUnless(bool done, const std::string& failure, const QString& path) {
    if (!done) throw SqliteException(SQLITE_CANTOPEN, failure + " " + path.toStdString());
}

// Whether the file is there, and open now. One that no key reads is moved aside.
bool OpenOrMakeRoom(SqliteConnection& connection, const QString& path) {
    if (!QFileInfo::exists(path)) return false;
    if (DbKeyProvider::GetInstance().OpenExisting(connection, path)) return true;
    ThrowUnless(MoveStoreFileAside(path), "can't move aside", path);
    DebugLog(QString("[DbKey] 어떤 비밀번호로도 안 열려 옮겨 보관함 — 새로 만든다: %1").arg(path));
    return false;
}

// -1 when a base table is missing.
int ReadSchemaVersion(SqliteConnection& connection) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(connection.GetHandle(), kReadVersion, -1, &statement, nullptr);
    const int result = statement ? sqlite3_step(statement) : SQLITE_DONE;
    const int version = result == SQLITE_ROW ? sqlite3_column_int(statement, 0) : -1;
    sqlite3_finalize(statement);
    return version;
}

// What an entry says that another way has already done.
bool IsBenignSchemaError(const std::string& error) {
    for (const char* text : {"duplicate column name", "already exists", "no such column", "no such table"}) {
        if (error.find(text) != std::string::npos) return true;
    }
    return false;
}

// Whether the entry itself is at fault, not the disk: it would fail again at every opening.
bool IsLastingError(const SqliteException& error) {
    return error.GetCode() == SQLITE_ERROR || error.GetCode() == SQLITE_CONSTRAINT ||
           error.GetCode() == SQLITE_MISMATCH;
}

void LogSchemaStop(const QString& storeName, size_t index, const SchemaStatements& schema, int version,
                   const SqliteException& error) {
    DebugLog(QString("[DB] 스키마 갱신 멈춤 — %1 #%2/%3 (적용 버전 %4): %5 → %6")
                 .arg(storeName)
                 .arg(index)
                 .arg(schema.size())
                 .arg(version)
                 .arg(QString::fromStdString(schema[index]).left(200), error.what()));
}

// The version reached: all entries, or those before the first that can't be done.
size_t ApplySchema(SqliteConnection& connection, const SchemaStatements& schema, int version,
                   const QString& storeName) {
    for (size_t entry = version; entry < schema.size(); ++entry) {
        try {
            connection.ExecDml(schema[entry]);
        } catch (const SqliteException& error) {
            if (IsBenignSchemaError(error.what())) continue;
            if (!IsLastingError(error)) throw;
            LogSchemaStop(storeName, entry, schema, version, error);
            return entry;
        }
    }
    return schema.size();
}

// In one transaction: a process that ends on the way leaves the file as it was.
void UpgradeSchema(SqliteConnection& connection, const SchemaStatements& schema, const QString& storeName) {
    const int stored = ReadSchemaVersion(connection);
    if (stored >= static_cast<int>(schema.size())) return;
    if (stored < 0) connection.ExecDml("PRAGMA journal_mode = WAL;");  // a property of the file
    connection.ExecDml("BEGIN IMMEDIATE TRANSACTION;");
    try {
        connection.ExecDml(kBaseTables);
        const int version = ReadSchemaVersion(connection);  // another connection may just have upgraded it
        if (version < 0) throw SqliteException(SQLITE_IOERR, "can't read the schema version");
        const size_t reached = ApplySchema(connection, schema, version, storeName);
        if (reached > static_cast<size_t>(version)) {
            connection.ExecDml("UPDATE scheme_version SET version=" + std::to_string(reached));
        }
        connection.ExecDml("COMMIT;");
    } catch (const SqliteException&) {
        sqlite3_exec(connection.GetHandle(), "ROLLBACK;", nullptr, nullptr, nullptr);
        throw;
    }
}

void MakeTemplate(const QString& path, const SchemaStatements& schema) {
    SqliteConnection connection;
    DbKeyProvider::GetInstance().OpenNew(connection, BeginStoreFile(path));
    UpgradeSchema(connection, schema, QFileInfo(path).fileName());
    connection.Close();
    ThrowUnless(PlaceStoreFile(path), "can't make", path);
}

void OpenOrCreate(SqliteConnection& connection, const StoreLocation& location,
                  const SchemaStatements& schema) {
    const auto& [file, templateFile, owner] = location;
    DbKeyProvider& keys = DbKeyProvider::GetInstance();
    if (QFileInfo::exists(file) && keys.OpenExisting(connection, file)) return;

    const std::lock_guard lock(GetCreationLock());
    if (keys.IsKeyWrong(ListStoresBeside({file, templateFile}))) {
        throw SqliteException(SQLITE_AUTH, "the installation's key opens none of the files");
    }
    if (OpenOrMakeRoom(connection, file)) return;  // another thread was quicker

    CreateDirectoryTree(QFileInfo(templateFile).path());
    CreateDirectoryTree(QFileInfo(file).path());
    if (!OpenOrMakeRoom(connection, templateFile)) MakeTemplate(templateFile, schema);
    connection.Close();  // what its log holds is in the file then
    ThrowUnless(CopyStoreFile(templateFile, file), "can't make", file);
    ThrowUnless(keys.OpenExisting(connection, file), "can't read", file);
}

}  // namespace

void Database::Open() {
    SchemaStatements schema;
    FillSchema(schema);
    try {
        OpenOrCreate(connection_, location_, schema);
        UpgradeSchema(connection_, schema, QFileInfo(location_.file).fileName());
    } catch (const SqliteException& error) {
        connection_.Close();
        DebugLog(QString("[DB] 열기 실패 — %1: %2").arg(location_.file, error.what()));
        return;
    }
    sqlite3_commit_hook(connection_.GetHandle(), OnCommit, this);

    const QString owner = Base64OfText(location_.ownerUserId);
    const bool isKnown = Prepare("SELECT 1 FROM myId_list WHERE user_id=?").BindAll(owner).NextRow();
    if (!owner.isEmpty() && !isKnown) ExecBound("INSERT INTO myId_list (user_id) VALUES (?)", owner);
}
