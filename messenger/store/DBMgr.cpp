// Which account's stores a thread gets, and when they are opened and closed.

#include "messenger/store/DBMgr.h"

#include <malloc.h>

#include <QFileInfo>
#include <algorithm>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Config.h"
#include "messenger/common/Digest.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/DBQueue.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/DbReply.h"
#include "platform/Clock.h"
#include "platform/Folders.h"

namespace {

constexpr int64_t kWaitForJobsMs = 3000;

// Before a store that didn't open is tried again: each time, whoever asks for it may have to wait.
constexpr int64_t kOpeningPauseMs = 10'000;

void AwaitJobs() {
    GetDbJobsAwaitedFlag() = true;
    WaitForPendingDbJobs(kWaitForJobsMs);
    GetDbJobsAwaitedFlag() = false;
}

QString DescribeStoreTrouble(const QString& fileName) {
    switch (DbKeyProvider::GetInstance().GetTrouble()) {
        case DbKeyProvider::Trouble::None:
            return "로컬 데이터베이스(" + fileName +
                   ")를 열지 못했습니다.\n디스크 공간과 폴더 권한을 확인한 뒤 다시 로그인해 주세요.";
        case DbKeyProvider::Trouble::NoKey:
            return "키링을 사용할 수 없어 로컬 데이터베이스를 열지 못했습니다.\n"
                   "키링의 잠금을 해제한 뒤 다시 로그인해 주세요.";
        case DbKeyProvider::Trouble::WrongKey:
            return "설정된 데이터베이스 키로 기존 데이터를 열 수 없습니다.\n관리자에게 문의해 주세요.";
        case DbKeyProvider::Trouble::MissingKey:
            return "기존 데이터를 여는 데 필요한 데이터베이스 키가 설정에 없습니다.\n관리자에게 문의해 "
                   "주세요.";
    }
    return {};
}

}  // namespace

DBMgr& DBMgr::GetInstance() {
    // Never destroyed: what still runs when the process ends may use the stores to its last moment.
    static DBMgr& manager = *new DBMgr;
    return manager;
}

QString DBMgr::GetCommonFolder() {
    return GetInstanceDataDir();
}

QString DBMgr::GetAccountFolderOf(const QString& userId) {
    return GetCommonFolder() + "/" + AppSettings::Get().GetUsersFolderName() + "/" + Sha256Hex(userId);
}

StoreLocation DBMgr::LocateStore(StoreKind kind, const QString& folder, const QString& ownerUserId) {
    const QString fileName = GetStoreFileName(kind);
    return {folder + "/" + fileName, GetCommonFolder() + "/" + fileName, ownerUserId};
}

void DBMgr::OpenCommonStore(std::function<void()> onReadable) {
    {
        const std::lock_guard lock(commonLock_);
        if (std::exchange(hasCommonStore_, true)) return;
    }
    onConfigReadable_ = std::move(onReadable);
    ProvideConfig({[this](const QString& key) { return GetConfig(key); },
                   [this](const QString& key, const QString& value) { SetConfig(key, value); }});
    WhenStoresOpen([](const QString&) {});
}

void DBMgr::InitPath(const QString& userId) {
    OpenCommonStore();
    const QString folder = GetAccountFolderOf(userId);
    const bool keepsStores = GetAccountFolder() == folder && !HasDamagedStore() &&
                             AppSettings::Get().GetDevString("dbReopenOnRelogin") != "1";
    if (keepsStores) {
        WaitForPendingDbJobs(kWaitForJobsMs, DbJobs::OfLanes);
        EndPauses();
    } else {
        CloseAccountStores();
        CreateDirectoryTree(folder);
        const std::lock_guard lock(lock_);
        account_.reset(new Account{DBQueue::GetInstance().GetGeneration(), folder, GetAccountUserId()});
    }
    LoadConfigCache();
    // Side by side: at the first sign-in each waits for the disk several times.
    for (int kind = 0; kind < kStoreKinds; ++kind) {
        StartDetachedJobThread([this, kind] { GetStore(static_cast<StoreKind>(kind)); });
    }
}

void DBMgr::WhenStoresOpen(std::function<void(const QString& trouble)> call) {
    if (FindStoreTrouble().isEmpty()) return call({});
    DbKeyProvider::GetInstance().WhenAnswered([this, call = std::move(call)] { call(FindStoreTrouble()); });
}

// Tries anew what didn't open before: the user may have unlocked the keyring since.
QString DBMgr::FindStoreTrouble() {
    const DbKeyProvider& keys = DbKeyProvider::GetInstance();
    if (keys.GetTrouble() != DbKeyProvider::Trouble::None || !isConfigRead_) {
        EndPauses();
        LoadConfigCache();
    }
    if (keys.GetTrouble() != DbKeyProvider::Trouble::None) return DescribeStoreTrouble({});
    const std::lock_guard lock(commonLock_);
    return common_.trouble;
}

void DBMgr::WhenAccountStoresOpen(std::function<void(const QString& trouble)> call) {
    RunDetachedWithReply(
        anchor_.GetTarget(), [this] { return OpenAccountStores(); }, std::move(call));
}

// What keeps the first of them closed that doesn't open.
QString DBMgr::OpenAccountStores() {
    QString trouble;
    for (int kind = 0; kind < kStoreKinds; ++kind) {
        if (GetStore(static_cast<StoreKind>(kind)) || !trouble.isEmpty()) continue;
        const std::lock_guard lock(lock_);
        if (const Account* account = FindAccount()) trouble = account->slots[kind].trouble;
    }
    return trouble;
}

bool DBMgr::HasDamagedStore() const {
    const std::lock_guard lock(lock_);
    return account_ && std::any_of(account_->slots.begin(), account_->slots.end(),
                                   [](const Slot& slot) { return slot.store && slot.store->IsDamaged(); });
}

void DBMgr::EndPauses() {
    const std::scoped_lock locks(commonLock_, lock_);
    common_.trouble.clear();
    if (!account_) return;
    for (Slot& slot : account_->slots) slot.trouble.clear();
}

// ---- Stores

bool DBMgr::Slot::IsPausing() const {
    return !trouble.isEmpty() && TickMs() - triedAtMs < kOpeningPauseMs;
}

int DBMgr::Account::CountOpen() const {
    return static_cast<int>(
        std::count_if(slots.begin(), slots.end(), [](const Slot& slot) { return slot.store != nullptr; }));
}

// The account that the calling thread works for. A thread without a job isn't waited for when an account is
// retired, so it never sees one that is.
DBMgr::Account* DBMgr::FindAccount() const {
    const int generation = GetThreadJobGeneration();
    if (generation < 0 || generation == DBQueue::GetInstance().GetGeneration()) return account_.get();
    const auto found = std::find_if(
        retired_.begin(), retired_.end(),
        [&](const std::unique_ptr<Account>& account) { return account->generation == generation; });
    return found == retired_.end() ? nullptr : found->get();
}

void DBMgr::SettleStores() {
    std::vector<Database*> open;
    {
        const std::lock_guard lock(lock_);
        const Account* account = FindAccount();
        if (!account) return;
        for (const Slot& slot : account->slots) {
            if (slot.store) open.push_back(slot.store.get());
        }
    }
    for (Database* store : open) store->Settle();
    malloc_trim(0);  // the allocator, too, would keep tens of megabytes all day
}

QString DBMgr::GetAccountFolder() const {
    const std::lock_guard lock(lock_);
    const Account* account = FindAccount();
    return account ? account->folder : QString();
}

Database* DBMgr::GetStore(StoreKind kind) {
    if (!HasStoreClass(kind)) return nullptr;
    const int slot = static_cast<int>(kind);
    // One thread opens a store, the others wait for it. With a second connection they would wait for whatever
    // the first thread writes next.
    const std::lock_guard opening(openingLocks_[slot]);
    StoreLocation location;
    int generation = 0;
    {
        const std::lock_guard lock(lock_);
        const Account* account = FindAccount();
        if (!account) return nullptr;
        if (account->slots[slot].store) return account->slots[slot].store.get();
        if (account->slots[slot].IsPausing()) return nullptr;
        location = LocateStore(kind, account->folder, account->ownerUserId);
        generation = account->generation;
    }
    return InstallStore(kind, OpenSlot(kind, location), generation);
}

DBMgr::Slot DBMgr::OpenSlot(StoreKind kind, const StoreLocation& location) {
    std::unique_ptr<Database> store = MakeStore(kind, location);
    if (store) return {std::move(store)};
    return {nullptr, DescribeStoreTrouble(QFileInfo(location.file).fileName()), TickMs()};
}

// Null when the account has changed since.
Database* DBMgr::InstallStore(StoreKind kind, Slot opened, int generation) {
    const std::lock_guard lock(lock_);
    Account* account = FindAccount();
    if (!account || account->generation != generation) {
        DebugLog(QString("[DBMgr] %1 를 여는 사이 계정이 바뀌었다 — 방금 연 연결은 쓰지 않고 닫는다")
                     .arg(GetStoreFileName(kind)));
        return nullptr;
    }
    if (account != account_.get()) {
        DebugLog(QString("[DBMgr] 이전 계정 작업이 %1 를 처음 요청 — 이전 계정 폴더에서 열었다 (세대 %2)")
                     .arg(GetStoreFileName(kind))
                     .arg(generation));
    }
    if (opened.store) {
        opened.store->SetOnDamage([this] {
            PostToUi(anchor_.GetTarget(), [this] {
                if (onDamage_) onDamage_();
            });
        });
    }
    Slot& slot = account->slots[static_cast<int>(kind)];
    slot = std::move(opened);
    return slot.store.get();
}

Database* DBMgr::GetCommonStore() {
    const std::lock_guard lock(commonLock_);
    if (!common_.store && hasCommonStore_ && !common_.IsPausing()) {
        common_ = OpenSlot(StoreKind::Setting,
                           {GetCommonFolder() + "/common.db",
                            GetCommonFolder() + "/" + GetStoreFileName(StoreKind::Setting), "common"});
    }
    return common_.store.get();
}

// ---- Retiring

void DBMgr::CloseAccountStores() {
    AwaitJobs();
    std::unique_ptr<Account> idle;  // closed when the lock is free again
    const std::lock_guard lock(lock_);
    if (!account_) return;
    DBQueue::GetInstance().AdvanceGeneration();
    // Jobs that start from now on belong to the next generation, and this counts all others.
    if (const int jobs = CountPendingDbJobs(); jobs > 0) {
        RetireAccount(jobs);
    } else {
        idle = std::move(account_);
    }
}

void DBMgr::RetireAccount(int jobs) {
    const int stores = account_->CountOpen();
    const int generation = account_->generation;
    account_->retiredAtMs = TickMs();
    retired_.push_back(std::move(account_));
    if (GetAppExitingFlag()) {
        DebugLog(QString("[DBMgr] 종료 중 — 비동기 DB 작업 %1건이 아직 돌아 유저 DB %2개를 닫지 않고 끝낸다")
                     .arg(jobs)
                     .arg(stores));
        return;
    }
    DebugLog(
        QString("[DBMgr] 이전 유저 DB %1개 닫기 보류 — 비동기 DB 작업 %2건이 아직 돈다. 끝난 뒤에 닫는다 "
                "(세대 %3)")
            .arg(stores)
            .arg(jobs)
            .arg(generation));
    if (std::exchange(isClosing_, true)) return;
    if (closer_.joinable()) closer_.join();  // it needs the lock no more
    closer_ = std::thread(&DBMgr::RetiredCloseThreadProc, this);
}

void DBMgr::RetiredCloseThreadProc() {
    const int64_t startedMs = TickMs();
    bool hasTold = false;
    while (!GetAppExitingFlag()) {
        const std::vector<std::unique_ptr<Account>> idle = TakeIdleAccounts();
        for (const std::unique_ptr<Account>& account : idle) {
            const int stores = account->CountOpen();
            account->slots = {};
            DebugLog(QString("[DBMgr] 이전 유저 DB %1개 닫음 (보류 %2ms)")
                         .arg(stores)
                         .arg(TickMs() - account->retiredAtMs));
        }
        if (!idle.empty()) return;
        if (!hasTold && TickMs() - startedMs > kWaitForJobsMs) {
            hasTold = true;
            DebugLog(QString("[DBMgr] 이전 유저 DB 닫기 3초 넘게 대기 중 (남은 작업 %1건)")
                         .arg(CountPendingDbJobs()));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

// All retired ones, but none as long as any job is pending: it may work for one of them.
std::vector<std::unique_ptr<DBMgr::Account>> DBMgr::TakeIdleAccounts() {
    const std::lock_guard lock(lock_);
    if (CountPendingDbJobs() > 0) return {};
    isClosing_ = false;
    return std::exchange(retired_, {});
}

void DBMgr::Shutdown() {
    GetAppExitingFlag() = true;
    CloseAccountStores();
    if (closer_.joinable()) closer_.join();
    DbKeyProvider::GetInstance().StopAsking();
    ProvideConfig({});
    config_.clear();
    isConfigRead_ = false;
    onConfigReadable_ = {};
    if (CountPendingDbJobs() > 0) return;  // the process ends with the stores open
    TakeIdleAccounts();
    const std::lock_guard lock(commonLock_);
    common_ = {};
    hasCommonStore_ = false;
}
