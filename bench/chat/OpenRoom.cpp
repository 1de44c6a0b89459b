// A page opens a room with a long history: from its request to the answer, beside the bare query for as many
// chats.
#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ListeningBridge.h"
#include "bench/ScriptedServers.h"
#include "bench/chat/ChatBench.h"
#include "bench/chat/Histories.h"
#include "messenger/chat/ChatHandler.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"

namespace {

constexpr int kChats = 100'000;
constexpr int kPage = 1000;
constexpr int kOpenings = 301;

class BareQuery {
public:
    BareQuery() {
        const QString file = DBMgr::GetInstance().GetAccountFolder() + "/chats.db";
        DbKeyProvider::GetInstance().OpenExisting(connection_, file);
        const int result =
            sqlite3_prepare_v2(connection_.GetHandle(),
                               "SELECT channelCode, chatCode, sendUserId, contents, sendDate, additional, "
                               "chatType FROM chats WHERE channelCode=? ORDER BY chatCode DESC LIMIT ?",
                               -1, &query_, nullptr);
        if (result != SQLITE_OK) qFatal("%s", sqlite3_errmsg(connection_.GetHandle()));
    }
    ~BareQuery() { sqlite3_finalize(query_); }

    void Read(int chats) {
        const std::string room = MakeCode("CH", 0);
        sqlite3_bind_text(query_, 1, room.c_str(), -1, SQLITE_STATIC);
        sqlite3_bind_int(query_, 2, chats);
        int rows = 0;
        for (; sqlite3_step(query_) == SQLITE_ROW; ++rows) {
            for (int column = 0; column < sqlite3_column_count(query_); ++column) {
                sqlite3_column_text(query_, column);
            }
        }
        if (rows != chats) qFatal("The bare query has read %d chats", rows);
        sqlite3_reset(query_);
    }

private:
    SqliteConnection connection_;
    sqlite3_stmt* query_ = nullptr;
};

}  // namespace

void FillRoom(CChatDB& store) {
    Json::Value room = Json::arrayValue;
    room.append(MakeRoomEvent(0));
    store.RunInTransaction([&] { return !store.ApplyChannelEvents(room, kOwnUser).failed; });
    for (int begin = 0; begin < kChats; begin += kPage) {
        Json::Value chats;
        for (int number = begin; number < begin + kPage; ++number) chats.append(MakeChat(number, 0));
        store.RunInTransaction([&] { return store.UpsertChatsJson(chats, kOwnUser) == kPage; });
    }
}

void MeasureOpenRoom() {
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    FillRoom(store);

    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    ListeningBridge bridge;
    CChannelCache cache;
    const CUserDirectory directory;
    CSyncSeqEngine engine(servers.router);
    CChannelSyncHandler channels(cache);
    CChatHandler chats(cache, directory, channels, engine, servers.httpClient);
    for (ICommandHandler* handler : std::initializer_list<ICommandHandler*>{&channels, &chats}) {
        handler->SetBridge(&bridge);
        handler->SetRouter(&servers.router);
    }
    const std::string room = MakeCode("CH", 0);
    Json::Value request;
    request["channelCode"] = room;
    BareQuery bareQuery;

    std::printf("Opening a room of %d chats, in ms, median of %d\n", kChats, kOpenings);
    const auto measure = [&](const char* figure, int readChats) {
        store.UpsertChannelOffset(room, kOwnUser, kFounded + readChats * 1000LL);
        std::vector<double> ours, bare;
        for (int opening = 0; opening < kOpenings; ++opening) {
            ours.push_back(MillisecondsOf([&] {
                chats.getChatEntryWindow({.callbackId = "1"}, request);
                bridge.answered.exec();
            }));
            const int shown = static_cast<int>(bridge.answer["chats"].size());
            bare.push_back(MillisecondsOf([&] { bareQuery.Read(shown); }));
        }
        if (bridge.answer["anchorChatCode"].isNull() != (readChats == kChats))
            qFatal("Unread chats are wrong");
        PrintRow(figure, Median(ours), Median(bare));
        PrintFigure(figure, Median(ours), Median(bare));
    };
    measure("open-unread-room", 0);
    measure("open-read-room", kChats);
}
