#include "messenger/store/DBMgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>
#include <future>

#include "messenger/common/Instance.h"
#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBQueue.h"
#include "messenger/store/OrgDB.h"
#include "messenger/store/UserSettingDB.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/store/KeyringOnly.h"

using Lane = DBQueue::Lane;
using ::testing::ElementsAre;

namespace {

// The manager as after the program's start, in an empty folder. Time flies, so that whoever waits for a job
// with a limit gives up at once.
class DBMgrTest : public testing::Test {
protected:
    DBMgrTest() {
        UseTestKey();
        QDir(DBMgr::GetCommonFolder()).removeRecursively();
        stores_.OpenCommonStore();
    }
    ~DBMgrTest() override {
        WaitForPendingDbJobs(3'600'000);
        stores_.Shutdown();
        GetAppExitingFlag() = false;
    }

    void SignIn(const QString& user) {
        SetAccountUserId(user);
        stores_.InitPath(user);
    }

    // Why the stores don't open; empty when they do.
    QString GetTrouble() {
        std::optional<QString> told;
        stores_.WhenStoresOpen([&](const QString& trouble) { told = trouble; });
        EXPECT_TRUE(WaitUntil([&] { return told.has_value(); }));
        return told.value_or("");
    }

    std::vector<Database*> GetStores() {
        return {stores_.Get<CChatDB>(), stores_.Get<OrgDB>(), stores_.Get<CUserSettingDB>()};
    }

    ManualClock clock_;
    std::jthread time_{[this](std::stop_token end) {
        while (!end.stop_requested()) {
            clock_.Advance(std::chrono::seconds(1));
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }};
    DBMgr& stores_ = DBMgr::GetInstance();
};

// Each user leaves a counter with their name in every store they get.
void LeaveMark(Database& store, const std::string& user) {
    store.SetSyncVersion(1, "of " + user);
}

std::string ReadMarks(Database& store) {
    return store.Query("SELECT group_concat(substr(key, 4)) FROM sync_version WHERE key LIKE 'of %'")
        ->at(0)
        .at(0);
}

}  // namespace

TEST_F(DBMgrTest, AJobKeepsItsOwnAccountsStoresAfterAnotherHasSignedIn) {
    SignIn("kim");
    CChatDB* kims = stores_.Get<CChatDB>();
    LeaveMark(*kims, "kim");
    const QString kimsFolder = stores_.GetAccountFolder();

    std::promise<void> running, lee;
    PostDbJob(Lane::Chat, [&] {
        running.set_value();
        lee.get_future().wait();
        EXPECT_EQ(stores_.Get<CChatDB>(), kims);
        EXPECT_EQ(stores_.GetAccountFolder(), kimsFolder);
        LeaveMark(*stores_.Get<OrgDB>(), "kim");  // opened only now
    });
    running.get_future().wait();
    SignIn("lee");
    EXPECT_EQ(ReadMarks(*stores_.Get<CChatDB>()), "");
    LeaveMark(*stores_.Get<OrgDB>(), "lee");
    lee.set_value();

    // SQLite removes the log with the last connection.
    EXPECT_TRUE(WaitUntil([&] { return !QFileInfo::exists(kimsFolder + "/chats.db-wal"); }));
    EXPECT_EQ(ReadMarks(*stores_.Get<OrgDB>()), "lee");
    SignIn("kim");
    EXPECT_EQ(ReadMarks(*stores_.Get<CChatDB>()), "kim");
    EXPECT_EQ(ReadMarks(*stores_.Get<OrgDB>()), "kim");
}

TEST_F(DBMgrTest, NobodySeesAnothersRowsHoweverQuicklyAccountsChange) {
    const std::vector<std::string> users = {"kim", "lee", "park"};
    std::atomic<int> worked = 0;
    const auto work = [&](const std::string& user) {
        for (int i = 0; i < 20; ++i) {
            for (Database* store : GetStores()) {
                ASSERT_TRUE(store);  // jobs always have their stores
                LeaveMark(*store, user);
                ASSERT_EQ(ReadMarks(*store), user);
                ++worked;
            }
        }
    };
    for (int round = 0; round < 60; ++round) {
        const std::string& user = users[round % users.size()];
        SignIn(QString::fromStdString(user));
        for (const Lane lane : {Lane::Chat, Lane::Org, Lane::General}) {
            PostDbJob(lane, [&work, user, lane] {
                work(user);
                PostDbJob(lane, [&work, user] { work(user); });
            });
        }
        for (Database* store : GetStores()) LeaveMark(*store, user);
        std::this_thread::sleep_for(std::chrono::milliseconds(round % 7));
    }
    WaitForPendingDbJobs(3'600'000);
    EXPECT_GT(worked, 1000);
    for (const std::string& user : users) {
        SignIn(QString::fromStdString(user));
        for (Database* store : GetStores()) EXPECT_EQ(ReadMarks(*store), user);
    }
}

TEST_F(DBMgrTest, TheSameAccountKeepsItsStores) {
    EXPECT_EQ(stores_.Get<CChatDB>(), nullptr);
    SignIn("kim");
    const CChatDB* open = stores_.Get<CChatDB>();
    EXPECT_TRUE(open);
    SignIn("kim");
    EXPECT_EQ(stores_.Get<CChatDB>(), open);
}

// On a thread of its own, a large file may be on its way to a slow disk for minutes.
TEST_F(DBMgrTest, TheSameAccountWaitsForTheLanesAlone) {
    SignIn("kim");
    WaitForPendingDbJobs(3'600'000);
    time_ = {};  // stands still from here: whoever waits for a job waits for its end
    std::promise<void> signedIn;
    bool isAwaited = false, isStored = false;
    StartDetachedJobThread([&] {
        isAwaited = signedIn.get_future().wait_for(std::chrono::seconds(5)) != std::future_status::ready;
    });
    PostDbJob(Lane::Chat, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        isStored = true;
    });
    SignIn("kim");
    EXPECT_TRUE(isStored);
    signedIn.set_value();
    WaitForPendingDbJobs(1);
    EXPECT_FALSE(isAwaited);
}

// With a connection of its own, a thread would wait for all that another one writes.
TEST_F(DBMgrTest, OpensAStoreOnceHoweverManyAskForIt) {
    static std::atomic<int> opened;
    opened = 0;
    const StoreFactory factory =
        SetStoreFactory(StoreKind::Org, [](const StoreLocation& location) -> std::unique_ptr<Database> {
            ++opened;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            return OpenStore<OrgDB>(location);
        });
    SignIn("kim");
    for (const Lane lane : {Lane::Chat, Lane::Noti, Lane::Org}) {
        PostDbJob(lane, [&] { EXPECT_TRUE(stores_.Get<OrgDB>()); });
    }
    EXPECT_TRUE(stores_.Get<OrgDB>());
    WaitForPendingDbJobs(3'600'000);
    EXPECT_EQ(opened, 1);
    SetStoreFactory(StoreKind::Org, factory);
}

TEST_F(DBMgrTest, TriesAStoreThatDoesNotOpenAgainAfterAWhileOrAtTheNextSignIn) {
    static std::atomic<int> tries;
    tries = 0;
    const StoreFactory factory = SetStoreFactory(
        StoreKind::Org, [](const StoreLocation&) -> std::unique_ptr<Database> { return ++tries, nullptr; });
    const auto askForAccount = [&] {
        std::optional<QString> told;
        stores_.WhenAccountStoresOpen([&](const QString& trouble) { told = trouble; });
        EXPECT_TRUE(WaitUntil([&] { return told.has_value(); }));
        return told.value_or("");
    };
    SignIn("kim");
    EXPECT_TRUE(askForAccount().contains("org.db"));
    const int before = tries;
    EXPECT_TRUE(WaitUntil([&] { return !stores_.Get<OrgDB>() && tries > before; }));

    SetStoreFactory(StoreKind::Org, factory);
    SignIn("kim");
    EXPECT_EQ(askForAccount(), "");
    EXPECT_TRUE(stores_.Get<OrgDB>());
}

TEST_F(DBMgrTest, ADamagedStoreIsNewAfterTheNextSignIn) {
    SignIn("kim");
    stores_.Get<CChatDB>()->Exec("CREATE TABLE big AS SELECT zeroblob(1000000)");
    LeaveMark(*stores_.Get<CChatDB>(), "kim");
    const QString file = stores_.GetAccountFolder() + "/chats.db";
    WaitForPendingDbJobs(3'600'000);
    stores_.CloseAccountStores();
    QFile damaged(file);
    ASSERT_TRUE(damaged.open(QIODevice::ReadWrite) && damaged.seek(500'000) && damaged.write("x"));
    damaged.close();

    SignIn("kim");
    EXPECT_FALSE(stores_.Get<CChatDB>()->Query("SELECT * FROM big"));
    EXPECT_EQ(ReadMarks(*stores_.Get<CChatDB>()), "kim");
    SignIn("kim");
    EXPECT_EQ(ReadMarks(*stores_.Get<CChatDB>()), "");
}

// What is missing then, such as the device's id, would be made anew and written over the old one.
TEST_F(DBMgrTest, ReadsWhatADamagedConfigurationStillHoldsAtTheSameStart) {
    constexpr int kKeys = 300;
    for (int key = 0; key < kKeys; ++key) stores_.SetConfig(QString("key/%1").arg(key), QString(300, 'v'));
    stores_.Shutdown();
    GetAppExitingFlag() = false;
    QFile file(DBMgr::GetCommonFolder() + "/common.db");
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(file.size() / 2) && file.write("damage"));
    file.close();

    stores_.OpenCommonStore();
    EXPECT_GT(stores_.GetConfigJson("key/").size(), kKeys - 20u);  // all but one page
}

TEST_F(DBMgrTest, SaysWhyNoStoreOpensAndOpensThemOnceThereIsAKey) {
    FakeKeyring keyring;
    keyring.answers = false;
    const KeyringOnly machine(keyring);
    SignIn("kim");
    EXPECT_EQ(stores_.Get<CChatDB>(), nullptr);
    EXPECT_FALSE(GetTrouble().isEmpty());

    keyring.answers = true;
    EXPECT_TRUE(WaitUntil([&] { return stores_.Get<CChatDB>() != nullptr; }));
    EXPECT_EQ(GetTrouble(), "");
}

TEST_F(DBMgrTest, OpensTheStoresWhenTheUserHasUnlockedTheKeyring) {
    FakeKeyring open;
    const KeyringOnly machine(open);
    stores_.SetConfig("theme", "dark");
    stores_.Shutdown();
    LockedKeyring keyring;
    keyring.items = open.items;
    DbKeyProvider::GetInstance().SetSources("", keyring);

    QString read;
    stores_.OpenCommonStore([&] { read = stores_.GetConfig("theme"); });
    std::optional<QString> trouble;
    stores_.WhenStoresOpen([&](const QString& told) { trouble = told; });
    EXPECT_EQ(read, "");
    EXPECT_FALSE(trouble);

    keyring.unlocked.count_down();
    EXPECT_TRUE(WaitUntil([&] { return trouble == ""; }));
    EXPECT_EQ(read, "dark");
}

TEST_F(DBMgrTest, SyncVersionsLieInTheStoreOfTheirKind) {
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::Chat), 0);
    SignIn("kim");
    stores_.SetSyncVersion(SyncVersionKind::Channel, 5);
    stores_.SetSyncVersion(SyncVersionKind::Chat, 7);
    stores_.SetSyncVersion(SyncVersionKind::Chat, 6);
    stores_.SetSyncVersion(SyncVersionKind::ServerConfig, 8);
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::Chat), 7);
    EXPECT_EQ(stores_.Get<CChatDB>()->GetSyncVersion("channel"), 5);
    EXPECT_EQ(stores_.GetCommonStore()->GetSyncVersion(), 8);
    EXPECT_EQ(stores_.GetSyncVersion(static_cast<SyncVersionKind>(5)), -1);

    EXPECT_TRUE(stores_.ResetSyncVersion(SyncVersionKind::Chat));
    EXPECT_FALSE(stores_.ResetSyncVersion(SyncVersionKind::Channel));
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::Chat), 0);
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::Channel), 5);
}

// ---- Configuration

TEST_F(DBMgrTest, ConfigurationOfTheInstallationGoesBeforeTheAccounts) {
    SignIn("kim");
    EXPECT_EQ(stores_.GetConfig("theme", "[NULL]"), "[NULL]");
    EXPECT_TRUE(stores_.SetConfig("theme", "all"));
    EXPECT_TRUE(stores_.SetUserConfig("theme", "kim's"));
    EXPECT_TRUE(stores_.SetUserConfig("localprefs/b", "1"));
    EXPECT_TRUE(stores_.SetUserConfig("localprefs/a", "2"));
    EXPECT_EQ(stores_.GetConfig("theme"), "kim's");
    EXPECT_THAT(stores_.GetConfigKeysWithPrefix("localprefs/"), ElementsAre("localprefs/a", "localprefs/b"));
    EXPECT_TRUE(stores_.DeleteUserConfig("localprefs/a"));

    SignIn("lee");
    EXPECT_EQ(stores_.GetConfig("theme"), "all");
    EXPECT_THAT(stores_.GetConfigKeysWithPrefix("localprefs/"), ElementsAre());
    SignIn("kim");
    EXPECT_EQ(stores_.GetConfig("theme"), "all");
    EXPECT_EQ(JsonToUtf8(stores_.GetConfigJson("localprefs/")), R"({"localprefs/b":"1"})");
}

TEST_F(DBMgrTest, AValueThatCouldNotBeStoredIsWrittenAgain) {
    SignIn("kim");
    const std::vector<Database*> stores = {stores_.GetCommonStore(), stores_.Get<CUserSettingDB>()};
    for (Database* store : stores) store->Exec("PRAGMA query_only=1");
    EXPECT_FALSE(stores_.SetConfig("common", "x"));
    EXPECT_FALSE(stores_.SetUserConfig("own", "x"));
    EXPECT_EQ(stores_.GetConfig("own"), "x");
    for (Database* store : stores) store->Exec("PRAGMA query_only=0");
    EXPECT_TRUE(stores_.SetConfig("common", "x"));
    EXPECT_TRUE(stores_.SetUserConfig("own", "x"));

    SignIn("kim");
    EXPECT_EQ(stores_.GetConfig("common"), "x");
    EXPECT_EQ(stores_.GetConfig("own"), "x");
}

TEST_F(DBMgrTest, TheServersConfigurationIsStoredWholeOrNotAtAll) {
    const auto readRows = [&]() -> std::string {
        const char* sql =
            "SELECT group_concat(key || '=' || value || '(' || category || ')', ' ') "
            "FROM (SELECT * FROM config ORDER BY key)";
        return stores_.GetCommonStore()->Query(sql)->at(0).at(0);
    };
    Json::Value categories;
    categories["a"] = "first";
    EXPECT_TRUE(
        stores_.StoreServerConfig(ParseJsonUtf8(R"({"a":"1","b":"2","n":3,"o":{"a":"4"}})"), categories, 9));
    EXPECT_TRUE(stores_.SetConfig("a", "5"));
    EXPECT_TRUE(
        stores_.StoreServerConfig(ParseJsonUtf8(R"({"b":"2"})"), {}, 10));  // nothing new but the time
    EXPECT_EQ(readRows(), "a=5(first) b=2()");
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::ServerConfig), 9);

    stores_.GetCommonStore()->Exec(
        "CREATE TRIGGER full BEFORE INSERT ON config WHEN NEW.key='c' BEGIN SELECT RAISE(FAIL,'full'); END");
    EXPECT_FALSE(stores_.StoreServerConfig(ParseJsonUtf8(R"({"a":"6","c":"7"})"), {}, 10));
    EXPECT_FALSE(stores_.StoreServerConfig(ParseJsonUtf8("[]"), {}, 10));
    EXPECT_EQ(readRows(), "a=5(first) b=2()");
    EXPECT_EQ(stores_.GetConfig("a"), "5");
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::ServerConfig), 9);

    stores_.SetConfig("morvanetalk.deviceid", "id");
    stores_.ResetServerConfig();
    EXPECT_EQ(readRows(), "morvanetalk.deviceid=id()");
    EXPECT_EQ(stores_.GetConfig("a"), "");
    EXPECT_EQ(stores_.GetSyncVersion(SyncVersionKind::ServerConfig), 0);
}
