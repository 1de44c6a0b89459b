// How a store's file is opened, made, and brought to its schema's newest version.

#include <QFile>
#include <QFileInfo>
#include <array>
#include <mutex>
#include <optional>

#include "messenger/common/Digest.h"
#include "messenger/common/Log.h"
#include "messenger/store/Database.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/StoreFiles.h"
#include "messenger/store/StoreJson.h"
#include "messenger/store/StoreRescue.h"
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

// The files of one template are made, and moved aside, by one thread at a time.
std::mutex& GetCreationLock(const QString& templateFile) {
    static std::array<std::mutex, 64> locks;  // two templates may share one
    return locks[qHash(templateFile) % locks.size()];
}

void ThrowUnless(bool done, const std::string& failure, const QString& path) {
    if (!done) throw SqliteException(SQLITE_CANTOPEN, failure + " " + path.toStdString());
}

// Whether the file is there and open now, with nothing known against it.
bool OpenSound(SqliteConnection& connection, const QString& path) {
    return QFileInfo::exists(path) && !HasStoreNote(path, StoreNote::Damage) &&
           DbKeyProvider::GetInstance().OpenExisting(connection, path);
}

void MakeRoom(const QString& path) {
    const bool isDamaged = HasStoreNote(path, StoreNote::Damage);
    ThrowUnless(MoveStoreFileAside(path), "can't move aside", path);
    DebugLog(QString(isDamaged ? "[DB] 손상되어 옮겨 보관함 — 새로 만든다: %1"
                               : "[DbKey] 어떤 비밀번호로도 안 열려 옮겨 보관함 — 새로 만든다: %1")
                 .arg(path));
}

// Whether another file has taken its name since: what is found out now says nothing of that one.
bool HasSuccessor(const SqliteConnection& connection) {
    int hasMoved = 0;
    if (connection.GetHandle())
        sqlite3_file_control(connection.GetHandle(), "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    return hasMoved != 0;
}

// The query's first value, if it gives any.
std::optional<std::string> ReadValue(SqliteConnection& connection, const char* sql) {
    sqlite3_stmt* statement = nullptr;
    int result = sqlite3_prepare_v2(connection.GetHandle(), sql, -1, &statement, nullptr);
    if (result == SQLITE_OK) result = sqlite3_step(statement);
    std::optional<std::string> value;
    const unsigned char* text = result == SQLITE_ROW ? sqlite3_column_text(statement, 0) : nullptr;
    if (text) value = reinterpret_cast<const char*>(text);
    sqlite3_finalize(statement);
    if (IsUnreadableFile(result)) throw SqliteException(result, sqlite3_errstr(result));
    return value;
}

// -1 when a base table is missing.
int ReadSchemaVersion(SqliteConnection& connection) {
    return static_cast<int>(LeadingNumber(ReadValue(connection, kReadVersion).value_or("-1")));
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
    connection.ExecDml("PRAGMA synchronous = OFF;");  // the file is synced as a whole before it gets its name
    UpgradeSchema(connection, schema, QFileInfo(path).fileName());
    connection.Close();
    ThrowUnless(PlaceStoreFile(path), "can't make", path);
}

// Afterwards it is whole, and closed: what its log held is in the file.
void PrepareTemplate(const QString& path, const SchemaStatements& schema) {
    SqliteConnection connection;
    if (OpenSound(connection, path)) {
        if (ReadValue(connection, "PRAGMA quick_check(1)") == "ok") return;
        WriteStoreNote(path, StoreNote::Damage, "quick_check");
        connection.Close();
    }
    if (QFileInfo::exists(path)) MakeRoom(path);
    MakeTemplate(path, schema);
}

void RescueRows(const QString& damagedFile, const QString& newFile, const SchemaStatements& schema) {
    DbKeyProvider& keys = DbKeyProvider::GetInstance();
    SqliteConnection damaged;
    SqliteConnection successor;
    if (!keys.OpenExisting(damaged, damagedFile)) return;  // not one row can be read
    ThrowUnless(keys.OpenExisting(successor, newFile), "can't read", newFile);
    UpgradeSchema(successor, schema, QFileInfo(damagedFile).fileName());
    CopyReadableRows(damaged, successor);
}

void OpenOrCreate(SqliteConnection& connection, const StoreLocation& location, const SchemaStatements& schema,
                  bool isOnlyCopy) {
    const auto& [file, templateFile, owner] = location;
    if (OpenSound(connection, file)) return;

    const std::lock_guard lock(GetCreationLock(templateFile));
    DbKeyProvider& keys = DbKeyProvider::GetInstance();
    if (keys.IsKeyWrong(ListStoresBeside({file, templateFile}))) {
        throw SqliteException(SQLITE_AUTH, "the installation's key opens none of the files");
    }
    if (OpenSound(connection, file)) return;  // another thread was quicker

    CreateDirectoryTree(QFileInfo(templateFile).path());
    CreateDirectoryTree(QFileInfo(file).path());
    PrepareTemplate(templateFile, schema);
    const QString newFile = BeginStoreFile(file);
    ThrowUnless(QFile::copy(templateFile, newFile), "can't make", file);
    if (QFileInfo::exists(file)) {
        if (isOnlyCopy) RescueRows(file, newFile, schema);
        MakeRoom(file);
    }
    ThrowUnless(PlaceStoreFile(file), "can't make", file);
    ThrowUnless(keys.OpenExisting(connection, file), "can't read", file);
}

}  // namespace

void Database::Open() {
    SchemaStatements schema;
    FillSchema(schema);
    try {
        OpenOrCreate(connection_, location_, schema, IsOnlyCopy());
        UpgradeSchema(connection_, schema, QFileInfo(location_.file).fileName());
    } catch (const SqliteException& error) {
        connection_.Close();
        NoteResult(error.GetCode());
        DebugLog(QString("[DB] 열기 실패 — %1: %2").arg(location_.file, error.what()));
        return;
    }
    sqlite3_commit_hook(connection_.GetHandle(), OnCommit, this);

    const QString owner = Base64OfText(location_.ownerUserId);
    const bool isKnown = Prepare("SELECT 1 FROM myId_list WHERE user_id=?").BindAll(owner).NextRow();
    if (!owner.isEmpty() && !isKnown) ExecBound("INSERT INTO myId_list (user_id) VALUES (?)", owner);
}

void Database::NoteResult(int result) {
    if (!IsUnreadableFile(result) || isDamaged_.exchange(true)) return;
    if (HasSuccessor(connection_)) return;
    WriteStoreNote(location_.file, StoreNote::Damage, sqlite3_errstr(result));
    DebugLog(QString("[DB] 손상 발견 — 다음에 열 때 새로 만든다: %1").arg(location_.file));
    if (onDamage_) onDamage_();
}
