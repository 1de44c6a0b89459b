#include "messenger/store/OrgDB.h"

#include <map>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/StoreJson.h"

namespace {

constexpr char kGuardKind[] = "orgFullResyncGuardKind";
constexpr char kGuardStreak[] = "orgFullResyncGuardStreak";
constexpr char kGuardRatioStreak[] = "orgFullResyncRatioStreak";
constexpr char kGuardKeySet[] = "orgFullResyncGuardKeySet";
constexpr char kBaselineUsers[] = "orgFullResyncBaselineUsers";
constexpr char kBaselineDepts[] = "orgFullResyncBaselineDepts";

bool HasElements(const Json::Value& array) {
    return array.isArray() && !array.empty();
}

// A text is bound without a copy, a whole number as its digits. False when that is empty.
bool BindScalar(SqlStatement& statement, int index, const Json::Value& value) {
    const char* begin = nullptr;
    const char* end = nullptr;
    if (value.isString() && value.getString(&begin, &end)) {
        statement.BindInPlace(index, std::string_view(begin, end - begin));
        return begin != end;
    }
    const std::string text = JsonScalarToString(value);
    statement.Bind(index, text);
    return !text.empty();
}

// The first member is the element's id: false without one.
bool BindMembers(SqlStatement& statement, const Json::Value& element,
                 std::initializer_list<const char*> members) {
    bool hasId = false;
    int index = 0;
    for (const char* member : members) {
        const bool hasText = BindScalar(statement, ++index, JsonGetMember(element, member));
        if (index == 1) hasId = hasText;
    }
    return hasId;
}

// An object with the texts of the row's first columns.
Json::Value ReadMembers(const SqlStatement& row, std::initializer_list<const char*> members) {
    Json::Value object;
    int column = 0;
    for (const char* member : members) {
        const std::string_view text = row.GetText(column++);
        object[member] = Json::Value(text.data(), text.data() + text.size());
    }
    return object;
}

// Null unless the text holds an object.
Json::Value ParseProfile(std::string_view text) {
    Json::Value profile = ParseJsonUtf8(text);
    return profile.isObject() ? profile : Json::Value();
}

// Servers name the kinds of buddies by number or by letter.
int64_t BuddyTypeOf(const Json::Value& value) {
    if (value.isIntegral()) return JsonValueToNumber(value);
    const std::string text = value.isString() ? value.asString() : "";
    switch (text.empty() ? '\0' : text.front()) {
        case 'G':
            return 1;
        case 'C':
            return 2;
        case 'D':
            return 3;
        case 'T':
            return 4;
        case 'L':
            return 5;
        default:
            return LeadingNumber(text);
    }
}

}  // namespace

OrgDB::OrgDB(const StoreLocation& location) : Database(location) {
    Open();
    hasInfoVer_ = HasUserInfoVerColumn();
}

void OrgDB::FillSchema(SchemaStatements& schema) const {
    schema.insert(
        schema.end(),
        {
            "CREATE TABLE IF NOT EXISTS depts (deptId TEXT, parentDept TEXT, deptName TEXT, deptOrder TEXT, "
            "deptStatus TEXT, PRIMARY KEY (deptId));",
            "CREATE TABLE IF NOT EXISTS users (userId TEXT, deptId TEXT, loginId TEXT, userInfo TEXT, "
            "userOrder TEXT, PRIMARY KEY (userId));",
            "CREATE TABLE IF NOT EXISTS buddies (buddyId TEXT, buddyParent TEXT, buddyName TEXT, buddyType "
            "INTEGER, buddyOrder TEXT, PRIMARY KEY (buddyId, buddyParent));",
            "INSERT OR IGNORE INTO sync_version (key, version) VALUES ('org', 0);",
            "INSERT OR IGNORE INTO sync_version (key, version) VALUES ('buddy', 0);",
            "ALTER TABLE depts ADD COLUMN companyCode TEXT DEFAULT '';",
            // Whoever has an older file fetches the organisation again, with the codes.
            "UPDATE sync_version SET version = 0 WHERE key = 'org';",
            "UPDATE sync_version SET version = 0 WHERE key = 'orgEvent';",
            "ALTER TABLE users ADD COLUMN infoVer INTEGER;",
        });
}

bool OrgDB::HasUserInfoVerColumn() {
    SqlStatement column = Prepare("SELECT 1 FROM pragma_table_info('users') WHERE name='infoVer'");
    if (column.NextRow() || !column.IsComplete()) return true;
    const QueryRows version = Query("SELECT version FROM scheme_version").value_or(QueryRows());
    DebugLog(QString("[OrgDB] users.infoVer 칸 없음 — 사용자 읽기·쓰기를 그 칸 없이 한다 (스키마 버전 %1)")
                 .arg(version.empty() ? "?" : QString::fromStdString(version[0][0])));
    return false;
}

Json::Value OrgDB::LoadDepts() {
    Json::Value depts = Json::arrayValue;
    SqlStatement row =
        PrepareQuery("SELECT deptId, parentDept, deptName, deptOrder, deptStatus, companyCode FROM depts");
    while (row.NextRow()) {
        depts.append(
            ReadMembers(row, {"deptId", "parentDept", "deptName", "deptOrder", "deptStatus", "companyCode"}));
    }
    return depts;
}

int OrgDB::UpsertDepts(const Json::Value& depts) {
    if (!HasElements(depts)) return -1;
    SqlStatement upsert = Prepare(
        "INSERT INTO depts (deptId, parentDept, deptName, deptOrder, deptStatus, companyCode) VALUES "
        "(?,?,?,?,?,?) ON CONFLICT(deptId) DO UPDATE SET parentDept=excluded.parentDept, "
        "deptName=excluded.deptName, deptOrder=excluded.deptOrder, deptStatus=excluded.deptStatus, "
        "companyCode=COALESCE(NULLIF(excluded.companyCode,''), companyCode)");
    return WriteRows(upsert, depts, [](SqlStatement& statement, const Json::Value& dept) {
        return BindMembers(statement, dept,
                           {"deptId", "parentDept", "deptName", "deptOrder", "deptStatus", "companyCode"});
    });
}

int OrgDB::DeleteDepts(const Json::Value& deptIds) {
    return DeleteIds("DELETE FROM depts WHERE deptId=?", deptIds);
}

Json::Value OrgDB::LoadUsers() {
    Json::Value users = Json::arrayValue;
    SqlStatement row =
        PrepareQuery(hasInfoVer_ ? "SELECT userId, deptId, userOrder, userInfo, infoVer FROM users"
                                 : "SELECT userId, deptId, userOrder, userInfo, NULL FROM users");
    if (!row) LogPrepareFailure(row, "사용자 읽기 준비 실패");
    while (row.NextRow()) {
        Json::Value& user = users.append(ReadMembers(row, {"userId", "deptId", "userOrder"}));
        if (Json::Value profile = ParseProfile(row.GetText(3)); !profile.isNull()) {
            user["userInfo"] = std::move(profile);
        }
        if (const int64_t infoVer = row.GetInt64(4); infoVer > 0) user["infoVer"] = Json::Int64(infoVer);
    }
    return users;
}

int OrgDB::UpsertUsers(const Json::Value& users) {
    if (!HasElements(users)) return -1;
    SqlStatement upsert = Prepare(
        hasInfoVer_ ? "INSERT INTO users (userId, deptId, userOrder, loginId, userInfo, infoVer) VALUES "
                      "(?,?,?,?,?,?) ON CONFLICT(userId) DO UPDATE SET deptId=excluded.deptId, "
                      "loginId=excluded.loginId, userInfo=excluded.userInfo, userOrder=excluded.userOrder, "
                      "infoVer=excluded.infoVer"
                    : "INSERT INTO users (userId, deptId, userOrder, loginId, userInfo) VALUES (?,?,?,?,?) "
                      "ON CONFLICT(userId) DO UPDATE SET deptId=excluded.deptId, loginId=excluded.loginId, "
                      "userInfo=excluded.userInfo, userOrder=excluded.userOrder");
    if (!upsert) {
        LogPrepareFailure(upsert, QString("사용자 쓰기 준비 실패 (%1건)").arg(users.size()));
        return -1;
    }
    std::string profileText;
    return WriteRows(upsert, users, [&](SqlStatement& statement, const Json::Value& user) {
        const Json::Value& profile = JsonGetMember(user, "userInfo");
        profileText = profile.isObject() ? JsonToUtf8(profile) : "";
        BindScalar(statement, 4, JsonGetMember(profile, "loginId"));
        statement.BindInPlace(5, profileText);
        if (hasInfoVer_) {
            const int64_t infoVer = JsonGetInt64(user, "infoVer");
            statement.Bind(6, infoVer > 0 ? std::optional(infoVer) : std::nullopt);
        }
        return BindMembers(statement, user, {"userId", "deptId", "userOrder"});
    });
}

int OrgDB::DeleteUsers(const Json::Value& userIds) {
    return DeleteIds("DELETE FROM users WHERE userId=?", userIds);
}

std::string OrgDB::GetUserInfo(std::string_view userId) {
    return JsonGetString(FindUserInfo(userId, {}), "userName");
}

Json::Value OrgDB::FindUserInfo(std::string_view userId, std::string_view loginId) {
    for (const auto& [sql, id] : {std::pair("SELECT userInfo FROM users WHERE userId=?", userId),
                                  std::pair("SELECT userInfo FROM users WHERE loginId=? LIMIT 1", loginId)}) {
        if (id.empty()) continue;
        SqlStatement row = PrepareQuery(sql);
        row.Bind(1, id);
        if (row.NextRow()) return ParseProfile(row.GetText(0));
    }
    return {};
}

int OrgDB::DeleteIds(std::string_view sql, const Json::Value& ids) {
    if (!HasElements(ids)) return 0;
    SqlStatement remove = Prepare(sql);
    return WriteRows(remove, ids, [](SqlStatement& statement, const Json::Value& id) {
        return BindScalar(statement, 1, id);
    });
}

void OrgDB::LogPrepareFailure(SqlStatement& statement, const QString& what) {
    statement.Execute();  // fails, and the store keeps the reason
    DebugLog("[OrgDB] " + what + ": " + QString::fromStdString(GetLastError()));
}

Json::Value OrgDB::LoadBuddies() {
    Json::Value buddies = Json::arrayValue;
    SqlStatement row = PrepareQuery(
        "SELECT b.buddyId, b.buddyParent, b.buddyName, b.buddyOrder, b.buddyType, u.userInfo FROM buddies b "
        "LEFT JOIN users u ON b.buddyType = 0 AND b.buddyId = u.userId");
    while (row.NextRow()) {
        Json::Value& buddy =
            buddies.append(ReadMembers(row, {"buddyId", "buddyParent", "buddyName", "buddyOrder"}));
        buddy["buddyType"] = row.GetInt(4);
        const Json::Value profile = ParseProfile(row.GetText(5));
        for (const char* member : {"posName", "deptName", "phone", "mobile"}) {
            if (profile.isMember(member)) buddy[member] = profile[member];
        }
    }
    return buddies;
}

std::string OrgDB::GetBuddyParent(std::string_view buddyId) {
    SqlStatement row = PrepareQuery("SELECT buddyParent FROM buddies WHERE buddyId=? LIMIT 1");
    row.Bind(1, buddyId);
    return row.NextRow() ? std::string(row.GetText(0)) : "";
}

int OrgDB::UpsertBuddies(const Json::Value& buddies) {
    if (!HasElements(buddies)) return 0;
    SqlStatement upsert = Prepare(
        "INSERT INTO buddies (buddyId, buddyParent, buddyName, buddyOrder, buddyType) VALUES (?,?,?,?,?) "
        "ON CONFLICT(buddyId, buddyParent) DO UPDATE SET buddyName=excluded.buddyName, "
        "buddyOrder=excluded.buddyOrder, buddyType=excluded.buddyType");
    return WriteRows(upsert, buddies, [](SqlStatement& statement, const Json::Value& buddy) {
        statement.Bind(5, BuddyTypeOf(JsonGetMember(buddy, "buddyType")));
        return BindMembers(statement, buddy, {"buddyId", "buddyParent", "buddyName", "buddyOrder"});
    });
}

int OrgDB::DeleteBuddies(const Json::Value& buddies) {
    if (!HasElements(buddies)) return 0;
    SqlStatement remove = Prepare("DELETE FROM buddies WHERE buddyId=? AND buddyParent=?");
    return WriteRows(remove, buddies, [](SqlStatement& statement, const Json::Value& buddy) {
        return BindMembers(statement, buddy, {"buddyId", "buddyParent"});
    });
}

int OrgDB::DeleteAllBuddies() {
    return ExecBound("DELETE FROM buddies");
}

int OrgDB::DeleteBuddyEverywhere(std::string_view buddyId) {
    return buddyId.empty() ? 0 : ExecBound("DELETE FROM buddies WHERE buddyId=?", buddyId);
}

int OrgDB::DeleteBuddy(std::string_view buddyId, std::string_view buddyParent) {
    if (buddyId.empty()) return 0;
    return ExecBound("DELETE FROM buddies WHERE buddyId=? AND buddyParent=?", buddyId, buddyParent);
}

int OrgDB::RenameBuddy(std::string_view buddyId, std::string_view buddyParent, std::string_view newName) {
    if (buddyId.empty()) return 0;
    return ExecBound("UPDATE buddies SET buddyName=? WHERE buddyId=? AND buddyParent=?", newName, buddyId,
                     buddyParent);
}

bool OrgDB::MoveBuddy(std::string_view buddyId, std::string_view from, std::string_view to) {
    if (buddyId.empty() || from.empty() || to.empty() || from == to) return false;
    return RunAtomically([&] {
        return ExecBound(
                   "INSERT INTO buddies (buddyId, buddyParent, buddyName, buddyType, buddyOrder) "
                   "SELECT buddyId, ?, buddyName, buddyType, buddyOrder FROM buddies WHERE buddyId=? AND "
                   "buddyParent=? ON CONFLICT(buddyId, buddyParent) DO UPDATE SET "
                   "buddyName=excluded.buddyName, buddyType=excluded.buddyType, "
                   "buddyOrder=excluded.buddyOrder",
                   to, buddyId, from) > 0 &&
               DeleteBuddy(buddyId, from) > 0;
    });
}

OrgResyncGuardState OrgDB::LoadResyncGuard() {
    std::map<std::string, int64_t, std::less<>> stored;
    SqlStatement row = PrepareQuery("SELECT key, version FROM sync_version WHERE key GLOB 'orgFullResync*'");
    while (row.NextRow()) stored.emplace(row.GetText(0), row.GetInt64(1));

    const bool baselinePresent = stored.contains(kBaselineUsers) && stored.contains(kBaselineDepts);
    return {.kind = static_cast<int32_t>(stored[kGuardKind]),
            .streak = stored[kGuardStreak],
            .ratioStreak = stored[kGuardRatioStreak],
            .keySet = static_cast<uint64_t>(stored[kGuardKeySet]),
            .baselinePresent = baselinePresent,
            .baselineUsers = static_cast<uint64_t>(stored[kBaselineUsers]),
            .baselineDepts = static_cast<uint64_t>(stored[kBaselineDepts])};
}

void OrgDB::SeedResyncBaseline(uint64_t users, uint64_t depts) {
    ExecBound("INSERT OR IGNORE INTO sync_version (key, version) VALUES (?,?), (?,?)", kBaselineUsers, users,
              kBaselineDepts, depts);
}

void OrgDB::SaveResyncGuard(const OrgResyncGuardState& state) {
    ExecBound("INSERT OR REPLACE INTO sync_version (key, version) VALUES (?,?), (?,?), (?,?), (?,?)",
              kGuardKind, state.kind, kGuardStreak, state.streak, kGuardRatioStreak, state.ratioStreak,
              kGuardKeySet, state.keySet);
    if (state.baselinePresent) SeedResyncBaseline(state.baselineUsers, state.baselineDepts);
}

void OrgDB::ClearResyncGuard() {
    ExecBound("DELETE FROM sync_version WHERE key GLOB 'orgFullResync*'");
}
