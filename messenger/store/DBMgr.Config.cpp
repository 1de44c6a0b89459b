// The configuration: tables in two stores, read once into memory. The UI thread writes it, so it doesn't wait
// for the disk: what a power failure takes back is asked for or set again.

#include "messenger/store/DBMgr.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "platform/UiThread.h"

namespace {

// A category is kept when the new one is empty.
constexpr char kWrite[] =
    "INSERT INTO config (key, value, category) VALUES (?,?,?) ON CONFLICT(key) DO UPDATE SET "
    "value=excluded.value, category=CASE excluded.category WHEN '' THEN config.category ELSE "
    "excluded.category END";

template <typename... Values>
bool Write(Database* store, std::string_view sql, const Values&... values) {
    return store && store->RunRepeatableTransaction([&] { return store->ExecBound(sql, values...) >= 0; });
}

}  // namespace

void DBMgr::LoadConfigCache() {
    ExpectUiThread();
    config_.clear();
    Database* common = GetCommonStore();
    ReadConfig(common);
    isConfigRead_ = common != nullptr;
    if (isConfigRead_ && onConfigReadable_) std::exchange(onConfigReadable_, {})();
    ReadConfig(GetStore(StoreKind::Setting));
}

// Keys that are known already keep their value.
void DBMgr::ReadConfig(Database* store) {
    if (!store) return;
    SqlStatement row = store->Prepare("SELECT key, value FROM config");
    const auto text = [&](int column) { return Utf8ToCStringJson(std::string(row.GetText(column))); };
    while (row.NextRow()) config_.try_emplace(text(0), ConfigValue{text(1)});
}

QString DBMgr::GetConfig(const QString& key, const QString& missing) const {
    ExpectUiThread();
    const auto found = config_.find(key);
    return found == config_.end() ? missing : found->second.text;
}

QStringList DBMgr::GetConfigKeysWithPrefix(const QString& prefix) {
    QStringList keys;
    if (prefix.isEmpty() || !GetStore(StoreKind::Setting)) return keys;
    for (auto entry = config_.lower_bound(prefix); entry != config_.end(); ++entry) {
        if (!entry->first.startsWith(prefix)) break;
        keys.append(entry->first);
    }
    return keys;
}

Json::Value DBMgr::GetConfigJson(const QString& prefix) const {
    ExpectUiThread();
    Json::Value values = Json::objectValue;
    for (auto entry = config_.lower_bound(prefix); entry != config_.end(); ++entry) {
        if (!entry->first.startsWith(prefix)) break;
        values[entry->first.toStdString()] = entry->second.text.toStdString();
    }
    return values;
}

bool DBMgr::SetConfig(const QString& key, const QString& value, const QString& category) {
    return WriteConfig(GetCommonStore(), key, value, category);
}

bool DBMgr::SetUserConfig(const QString& key, const QString& value) {
    return WriteConfig(GetStore(StoreKind::Setting), key, value, "");
}

bool DBMgr::WriteConfig(Database* store, const QString& key, const QString& value, const QString& category) {
    ExpectUiThread();
    const auto known = config_.find(key);
    const bool isStored = known != config_.end() && known->second.isStored && known->second.text == value;
    if (isStored && category.isEmpty()) return true;
    const bool written = Write(store, kWrite, key, value, category);
    config_[key] = {value, written};
    return written;
}

bool DBMgr::DeleteUserConfig(const QString& key) {
    ExpectUiThread();
    if (!config_.contains(key)) return true;
    if (!Write(GetStore(StoreKind::Setting), "DELETE FROM config WHERE key=?", key)) return false;
    config_.erase(key);
    return true;
}

bool DBMgr::StoreServerConfig(const Json::Value& config, const Json::Value& categories, int64_t syncTime) {
    ExpectUiThread();
    Database* store = GetCommonStore();
    if (!store || !config.isObject()) return false;

    std::map<QString, ConfigValue> stored;
    const bool committed = store->RunRepeatableTransaction([&] {
        bool hasChanged = false;
        for (const std::string& key : config.getMemberNames()) {
            if (!config[key].isString()) continue;
            const std::string value = config[key].asString();
            const int changed = store->ExecBound(
                "INSERT INTO config (key, value, category) VALUES (?,?,?) ON CONFLICT(key) "
                "DO UPDATE SET value=excluded.value, category=excluded.category "
                "WHERE value IS NOT excluded.value OR category IS NOT excluded.category",
                key, value, JsonGetString(categories, key.c_str()));
            if (changed < 0) return false;
            hasChanged = hasChanged || changed > 0;
            stored[Utf8ToCStringJson(key)] = {Utf8ToCStringJson(value)};
        }
        // A new time alone isn't worth a write: with the old one, the server tells the same again.
        if (hasChanged && syncTime > 0) store->SetSyncVersion(syncTime);
        return true;
    });
    if (!committed) return false;
    stored.merge(config_);
    config_.swap(stored);
    return true;
}

void DBMgr::ResetServerConfig() {
    Database* store = GetCommonStore();
    if (!store) return;
    store->Exec(
        "DELETE FROM config WHERE key NOT IN ('UUID', 'morvanetalk.deviceid', "
        "'morvanetalk.notification.position');"
        "DELETE FROM sync_version;");
    config_.clear();
    ReadConfig(store);
}
