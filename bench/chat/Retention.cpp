// The retention policy deletes what is old in many rooms, beside bare deletes by row id in as large
// transactions.
#include <QEventLoop>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ScriptedServers.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "messenger/chat/LocalRetentionHandler.h"
#include "tests/messenger/page/FakeJsBridge.h"

namespace {

constexpr int kRooms = 100;
constexpr int kChats = 100'000;
constexpr int kBatch = 200;
constexpr int kRounds = 3;

constexpr char kPolicy[] =
    R"({"v":1,"device":"pc","basis":"rolling24h","userId":"me","source":"user","locked":false,
    "chat":{"days":1,"scope":"all"},"message":{"days":0,"scope":"all"},"noti":{"days":0,"scope":"all"}})";

class PurgeBridge : public FakeJsBridge {
public:
    QEventLoop purged;
    void EmitKelPush(const Json::Value&, const Json::Value&) override { purged.quit(); }
};

CChatDB& FillRooms() {
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    Json::Value rooms;
    for (int room = 0; room < kRooms; ++room) rooms.append(MakeRoomEvent(room));
    store.RunInTransaction([&] { return !store.ApplyChannelEvents(rooms, kOwnUser).failed; });
    Json::Value chats;
    for (int number = 0; number < kChats; ++number) chats.append(MakeChat(number, number % kRooms));
    store.RunInTransaction([&] { return store.UpsertChatsJson(chats, kOwnUser) == kChats; });
    store.Settle();
    return store;
}

void CheckEmpty(CChatDB& store) {
    if (store.Query("SELECT 1 FROM chats LIMIT 1")->size() > 0) qFatal("Not all is deleted");
}

double PurgeByPolicy() {
    CChatDB& store = FillRooms();
    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    PurgeBridge bridge;
    CChannelCache cache;
    CLocalRetentionHandler retention(cache);
    retention.SetBridge(&bridge);
    retention.SetRouter(&servers.router);
    retention.OnSessionStart();
    retention.setLocalRetention({}, ParseJsonUtf8(kPolicy));
    const double time = MillisecondsOf([&] {
        retention.OnDomainReady("chatReady");
        bridge.purged.exec();
    });
    CheckEmpty(store);
    return time;
}

double DeleteByRowId() {
    CChatDB& store = FillRooms();
    const QueryRows rows = *store.Query("SELECT rowid FROM chats ORDER BY channelCode, sendDate");
    SqliteConnection connection;
    DbKeyProvider::GetInstance().OpenExisting(connection, store.GetLocation().file);
    connection.ExecDml("PRAGMA secure_delete = ON; PRAGMA wal_autocheckpoint = 8000");  // as the store does
    sqlite3_stmt* remove = nullptr;
    sqlite3_prepare_v2(connection.GetHandle(), "DELETE FROM chats WHERE rowid=?", -1, &remove, nullptr);
    const double time = MillisecondsOf([&] {
        for (int begin = 0; begin < kChats; begin += kBatch) {
            connection.ExecDml("BEGIN IMMEDIATE");
            for (int row = begin; row < begin + kBatch; ++row) {
                sqlite3_bind_int64(remove, 1, std::stoll(rows[row][0]));
                sqlite3_step(remove);
                sqlite3_reset(remove);
            }
            connection.ExecDml("COMMIT");
        }
    });
    sqlite3_finalize(remove);
    CheckEmpty(store);
    return time;
}

}  // namespace

void MeasureRetention() {
    std::printf("Deleting %d old chats in %d rooms, in chats a second, the best of %d\n", kChats, kRooms,
                kRounds);
    double ours = 0, bare = 0;
    for (int round = 0; round < kRounds; ++round) {
        ours = std::max(ours, 1000 * kChats / PurgeByPolicy());
        bare = std::max(bare, 1000 * kChats / DeleteByRowId());
    }
    PrintRow("retention", ours, bare);
    PrintFigure("retention", ours, bare);
}
