// The first photos of a room with a long history: from the page's request to the answer, beside the bare
// query for the chats that carry something, and parsing what they say of it.
#include <simdjson.h>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ListeningBridge.h"
#include "bench/ScriptedServers.h"
#include "bench/search/SearchBench.h"
#include "messenger/files/CollectionHandler.h"
#include "messenger/store/ChatDB.h"

namespace {

constexpr int kPhotos = kChats / 10;
constexpr int kRequests = 51;

void FillRoom(CChatDB& store) {
    constexpr int kPage = 1000;
    store.Exec("INSERT INTO channels (channelCode) VALUES ('r')");
    store.AddMember("r", kOwnUser, 1);
    for (int first = 0; first < kChats; first += kPage) {
        Json::Value chats;
        for (int number = first; number < first + kPage; ++number) {
            const std::string name = std::to_string(number) + "번째 현장 사진.jpg";
            Json::Value& chat = chats.append(Json::objectValue);
            chat["channelCode"] = "r";
            chat["chatCode"] = "CT" + std::to_string(1'000'000 + number);
            chat["sendUserId"] = "lee";
            chat["sendDate"] = Json::Int64(1'700'000'000'000 + number * 1000LL);
            chat["contents"] = name;
            chat["chatType"] = 1;
            if (number % 10) continue;
            const std::string fileId = "4d1f7b0c9a8e4f6f8f7f" + std::to_string(number);
            chat["chatType"] = 2;
            chat["additional"]["fileId"] = fileId;
            chat["additional"]["url"] = "/api/media/file/download/" + fileId;
            chat["additional"]["thumbnail"] = "/api/media/file/download/thumb/" + fileId;
            chat["additional"]["fileName"] = name;
            chat["additional"]["fileSize"] = 2'400'000 + number;
            chat["additional"]["imgW"] = 4032;
            chat["additional"]["imgH"] = 3024;
        }
        if (!store.RunInTransaction([&] { return store.UpsertChatsJson(chats, kOwnUser) == kPage; })) {
            qFatal("Chats can't be stored");
        }
    }
}

class BareQuery {
public:
    explicit BareQuery(const QString& file) {
        DbKeyProvider::GetInstance().OpenExisting(connection_, file);
        connection_.ExecDml("PRAGMA cache_size = -2000");  // as for every query of a store
        sqlite3_prepare_v2(
            connection_.GetHandle(),
            "SELECT chatCode, sendUserId, sendDate, contents, additional, localPath FROM chats WHERE "
            "channelCode='r' AND additional <> '' AND additional <> '{}' AND chatType & 10",
            -1, &query_, nullptr);
    }
    ~BareQuery() { sqlite3_finalize(query_); }

    int CountPhotos() {
        int photos = 0;
        while (sqlite3_step(query_) == SQLITE_ROW) {
            for (int column = 0; column < sqlite3_column_count(query_); ++column)
                sqlite3_column_text(query_, column);
            const auto* json = reinterpret_cast<const char*>(sqlite3_column_text(query_, 4));
            simdjson::dom::element details;
            photos += !parser_.parse(json, sqlite3_column_bytes(query_, 4)).get(details);
        }
        sqlite3_reset(query_);
        return photos;
    }

private:
    SqliteConnection connection_;
    sqlite3_stmt* query_ = nullptr;
    simdjson::dom::parser parser_;
};

}  // namespace

void MeasureCollection() {
    CChatDB& store = OpenNewAccount<CChatDB>(kOwnUser);
    FillRoom(store);
    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    ListeningBridge bridge;
    const CUserDirectory people;
    CCollectionHandler collection(people);
    collection.SetBridge(&bridge);
    collection.SetRouter(&servers.router);
    BareQuery bareQuery(store.GetLocation().file);

    const Json::Value request = ParseJsonUtf8(R"({"channelCode":"r","kind":"photo"})");
    std::vector<double> ours, bare;
    for (int i = 0; i < kRequests; ++i) {
        ours.push_back(MillisecondsOf([&] {
            collection.OnChatCollection({}, request);
            bridge.answered.exec();
        }));
        int photos = 0;
        bare.push_back(MillisecondsOf([&] { photos = bareQuery.CountPhotos(); }));
        if (photos != kPhotos || bridge.answer["total"] != kPhotos) qFatal("Not all photos were found");
    }
    std::printf("The first of %d photos among %d chats, in ms, median of %d\n", kPhotos, kChats, kRequests);
    PrintRow("collection", Median(ours), Median(bare));
    PrintFigure("collection", Median(ours), Median(bare));
}
