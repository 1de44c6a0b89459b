#include "messenger/store/DBMgr.h"

namespace {

struct SyncVersionRow {
    SyncVersionKind kind;
    StoreKind store;
    const char* key;
};

constexpr SyncVersionRow kRows[] = {
    {SyncVersionKind::Chat, StoreKind::Chat, "chat"},
    {SyncVersionKind::Channel, StoreKind::Chat, "channel"},
    {SyncVersionKind::Message, StoreKind::Message, "message"},
    {SyncVersionKind::Noti, StoreKind::Noti, "noti"},
    {SyncVersionKind::Org, StoreKind::Org, "org"},
    {SyncVersionKind::Buddy, StoreKind::Org, "buddy"},
    {SyncVersionKind::BuddyEvent, StoreKind::Org, "buddyEvent"},
    {SyncVersionKind::OrgEvent, StoreKind::Org, "orgEvent"},
    {SyncVersionKind::Project, StoreKind::Project, "project"},
    {SyncVersionKind::Issue, StoreKind::Project, "issue"},
    {SyncVersionKind::Thread, StoreKind::Project, "thread"},
    {SyncVersionKind::Calendar, StoreKind::Project, "cal"},
};

const SyncVersionRow* FindRow(SyncVersionKind kind) {
    for (const SyncVersionRow& row : kRows) {
        if (row.kind == kind) return &row;
    }
    return nullptr;
}

}  // namespace

// A null key for an unknown kind.
std::pair<Database*, const char*> DBMgr::FindSyncVersion(SyncVersionKind kind) {
    if (kind == SyncVersionKind::ServerConfig) return {GetCommonStore(), ""};  // the store's own key
    const SyncVersionRow* row = FindRow(kind);
    if (!row) return {};
    return {GetStore(row->store), row->key};
}

int64_t DBMgr::GetSyncVersion(SyncVersionKind kind) {
    const auto [store, key] = FindSyncVersion(kind);
    if (!key) return -1;
    return store ? store->GetSyncVersion(key) : 0;
}

void DBMgr::SetSyncVersion(SyncVersionKind kind, int64_t version) {
    const auto [store, key] = FindSyncVersion(kind);
    if (store) store->SetSyncVersion(version, key);
}

bool DBMgr::ResetSyncVersion(SyncVersionKind kind) {
    const bool canReset =
        kind == SyncVersionKind::Chat || kind == SyncVersionKind::Message || kind == SyncVersionKind::Noti;
    const auto [store, key] = FindSyncVersion(kind);
    return canReset && store && store->ResetSyncVersion(key);
}
