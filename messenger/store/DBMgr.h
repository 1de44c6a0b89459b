// Keeps the local stores: the one of this installation (common.db) and the eight of the signed-in account,
// each opened when it is first asked for. Also the configuration, which is read from memory.
//
// When another account signs in, jobs of the one before may still be running. Whatever such a job asks for
// here is its own account's, until it ends; the stores are closed after the last of them.
#pragma once

#include <json/value.h>

#include <QString>
#include <QStringList>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "messenger/store/StoreFactory.h"
#include "platform/UiThread.h"

// A counter of changes taken over from the server, each a row of one store.
enum class SyncVersionKind {
    Chat = 0,
    Message = 1,
    Noti = 2,
    Org = 3,
    Buddy = 4,
    ServerConfig = 6,
    Channel = 7,
    Project = 8,
    Issue = 9,
    Thread = 10,
    Calendar = 11,
    BuddyEvent = 12,
    OrgEvent = 13,
};

// Rows that moved-aside store files have given back.
struct BakMergeResult {
    int chats = 0;  // and rooms' pins, members and read offsets
    int notes = 0;
    int notis = 0;
    bool isRescanComplete = false;  // false also when none was asked for
};

class DBMgr {
public:
    static DBMgr& GetInstance();

    // ---- Start, sign-in, end. UI thread.

    // Makes the installation's configuration readable, once, at the start. With a locked keyring that comes
    // later. `onReadable` is called then, or at once.
    void OpenCommonStore(std::function<void()> onReadable = {});

    // Selects the account's folder and reads its configuration. Call SetAccountUserId() first: the stores
    // record whose they are. Keeps the stores open when they are this account's already, and sound; a
    // sign-out leaves them open too. Those that are closed are opened in the background.
    void InitPath(const QString& userId);

    // Whether one of the account's stores is damaged: the next InitPath() makes a new one. `onDamage` is
    // called each time that this is found out.
    bool HasDamagedStore() const;
    void SetOnDamage(std::function<void()> onDamage) { onDamage_ = std::move(onDamage); }

    // Gives up the account's stores. They are closed when no job uses them any more.
    void CloseAccountStores();

    // The last call, after the job queue has ended. Sets the application-exiting flag.
    void Shutdown();

    // For the sign-in. Calls back when the stores open, or with the reason why they don't, for the page to
    // say: at once, or when the keyring's user has unlocked it or refused.
    void WhenStoresOpen(std::function<void(const QString& trouble)> call);

    // The same for the account's own stores, after InitPath(). Dropped when the account changes.
    void WhenAccountStoresOpen(std::function<void(const QString& trouble)> call);

    // ---- The stores, as the calling thread should see them. Any thread. Null when nobody has signed in,
    // when the store can't be opened now, and when the account has just changed: skip the work then. Ask anew
    // for each piece of work; nobody may keep the pointer. One that didn't open is tried again after a while.
    //
    //     if (CChatDB* store = DBMgr::GetInstance().Get<CChatDB>()) store->SetUnreadCount(code, 0);

    template <typename Store>
    Store* Get() {
        return static_cast<Store*>(GetStore(Store::kKind));
    }

    // The installation's, the same for every account.
    Database* GetCommonStore();

    // Database::Settle() for all that are open.
    void SettleStores();

    // ---- Old data. Both take as long as there are rows, and leave the stores to others meanwhile.

    // Brings back what the account's moved-aside store files still hold (DBMgr.BackupMerge.cpp), while this
    // user is signed in. `Once` reads the chats of those anew that have been merged before. In a job of its
    // own.
    enum class BakRescan { No, Once };
    BakMergeResult MergeBackups(const QString& userId, BakRescan rescan);

    // Takes over what an earlier program has left in the folder "prevData" (DBMgr.Import.cpp), for users who
    // may never have signed in here. The files stay, and `onImported` is called at the end. UI thread.
    void ImportPrevData();
    void SetOnImported(std::function<void()> onImported) { onImported_ = std::move(onImported); }
    // Once at the start: the program may have ended in the middle of it.
    void ResumePrevDataImport();

    // ---- Where the stores lie

    QString GetAccountFolder() const;  // empty without an account
    static QString GetAccountFolderOf(const QString& userId);
    static StoreLocation LocateStore(StoreKind kind, const QString& folder, const QString& ownerUserId);
    static QString GetCommonFolder();

    // ---- Configuration: texts by key, from common.db and the account's setting.db. A key that is in both
    // has common.db's value. Writes are remembered here even when the store can't take them. UI thread.

    // `missing` is given for a key that isn't set.
    QString GetConfig(const QString& key, const QString& missing = {}) const;
    QStringList GetConfigKeysWithPrefix(const QString& prefix);  // none without an account
    Json::Value GetConfigJson(const QString& prefix) const;      // an object of texts

    // For this installation. An empty category keeps the stored one. False when it couldn't be stored.
    bool SetConfig(const QString& key, const QString& value, const QString& category = {});

    // For the signed-in account. False when it couldn't be stored.
    bool SetUserConfig(const QString& key, const QString& value);
    bool DeleteUserConfig(const QString& key);

    // All texts of the server's configuration, or nothing. `categories` has a text for some of the keys.
    bool StoreServerConfig(const Json::Value& config, const Json::Value& categories, int64_t syncTime);

    // Forgets what servers have set, when the installation is moved to another one.
    void ResetServerConfig();

    // ---- Sync versions. Any thread.

    int64_t GetSyncVersion(SyncVersionKind kind);  // 0 without the store, -1 for an unknown kind
    void SetSyncVersion(SyncVersionKind kind, int64_t version);  // never goes down
    bool ResetSyncVersion(SyncVersionKind kind);                 // only Chat, Message and Noti

private:
    // A store, or why it isn't open.
    struct Slot {
        std::unique_ptr<Database> store = {};
        QString trouble = {};  // for the user; empty before the first attempt
        int64_t triedAtMs = 0;

        bool IsPausing() const;
    };

    // An account's stores, while it is signed in and until its last job has ended.
    struct Account {
        int generation;
        QString folder;
        QString ownerUserId;
        int64_t retiredAtMs = 0;
        std::array<Slot, kStoreKinds> slots = {};

        int CountOpen() const;
    };

    DBMgr() = default;

    Database* GetStore(StoreKind kind);

    Account* FindAccount() const;
    static Slot OpenSlot(StoreKind kind, const StoreLocation& location);
    Database* InstallStore(StoreKind kind, Slot opened, int generation);
    QString OpenAccountStores();
    void EndPauses();
    void RetireAccount(int jobs);
    void RetiredCloseThreadProc();
    std::vector<std::unique_ptr<Account>> TakeIdleAccounts();

    std::pair<Database*, const char*> FindSyncVersion(SyncVersionKind kind);

    QString FindStoreTrouble();
    void LoadConfigCache();
    void ReadConfig(Database* store);
    bool WriteConfig(Database* store, const QString& key, const QString& value, const QString& category);

    // The accounts and the stores in them. Never held while a store is opened or closed.
    mutable std::mutex lock_;
    std::unique_ptr<Account> account_;
    std::vector<std::unique_ptr<Account>> retired_;
    bool isClosing_ = false;  // `closer_` will still take all of `retired_`
    std::thread closer_;
    std::array<std::mutex, kStoreKinds> openingLocks_;  // each taken before `lock_`

    std::mutex commonLock_;  // also while common.db is opened: it is opened once
    bool hasCommonStore_ = false;
    Slot common_;

    struct ConfigValue {
        QString text;
        bool isStored = true;
    };
    std::map<QString, ConfigValue> config_;
    bool isConfigRead_ = false;  // the installation's, at least
    std::function<void()> onConfigReadable_;
    std::function<void()> onDamage_;
    std::function<void()> onImported_;

    UiAnchor anchor_;
};
