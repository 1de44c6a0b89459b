// The chat store beside bare SQLite calls on the same kind of file: same key, schema, triggers and sync
// setting.
//
// Each piece of work runs in turn on our store and on the bare one, so that both meet the same disk and
// processor.
#include <QDir>
#include <QTemporaryDir>
#include <algorithm>
#include <array>
#include <cstdio>
#include <functional>
#include <list>

#include "bench/Figures.h"
#include "messenger/common/Json.h"
#include "messenger/store/AttachmentDB.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DbKeyProvider.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/OrgDB.h"
#include "messenger/store/UserSettingDB.h"
#include "platform/FakeKeyring.h"

namespace {

constexpr int kChats = 100'000;
constexpr int kPage = 200;
constexpr char kRoom[] = "CH20260301093000123";
constexpr char kUser[] = "kim";

// A row of the table now, and the figure for the end.
class Report {
public:
    Report() { std::printf("%-50s%12s%12s%8s\n", "", "ours", "bare", "ratio"); }
    ~Report() { std::printf("\n%s", figures_.c_str()); }

    void Add(const char* figure, const char* work, double ours, double bare) {
        std::printf("%-50s%12.4g%12.4g%8.2f\n", work, ours, bare, ours / bare);
        std::fflush(stdout);
        std::array<char, 200> line;
        std::snprintf(line.data(), line.size(), "figure\t%s\t%.4g\t%.4g\t%.3f\n", figure, ours, bare,
                      ours / bare);
        figures_ += line.data();
    }

private:
    std::string figures_;
};

// As the server sends it. The codes grow with time.
Json::Value MakeChat(int number) {
    Json::Value chat;
    chat["channelCode"] = kRoom;
    chat["chatCode"] = QString("CT%1").arg(number, 17, 10, QChar('0')).toStdString();
    chat["sendUserId"] = number % 3 ? "lee" : kUser;
    chat["contents"] =
        std::to_string(number) +
        "번째 메시지입니다. 회의는 오후 세 시에 본관 4층에서 시작합니다. 자료를 미리 읽어 주세요.";
    chat["sendDate"] = Json::Int64(1'700'000'000'000 + number * 1000LL);
    chat["additional"] = Json::objectValue;
    if (number % 5 == 0) chat["additional"]["mention"][0] = "park";
    chat["chatType"] = 1;
    chat["systemCommand"] = "";
    chat["chatFont"] = "";
    chat["state"] = 0;
    return chat;
}

// One row as a program holds it that knows nothing but these columns.
struct BareChat {
    explicit BareChat(const Json::Value& chat)
        : chatCode(chat["chatCode"].asString()),
          sendUserId(chat["sendUserId"].asString()),
          contents(chat["contents"].asString()),
          sendDate(chat["sendDate"].asInt64()),
          additional(JsonToUtf8(chat["additional"])),
          chatType(chat["chatType"].asInt()),
          systemCommand(chat["systemCommand"].asString()),
          chatFont(chat["chatFont"].asString()),
          state(chat["state"].asInt()) {}

    std::string chatCode, sendUserId, contents;
    int64_t sendDate;
    std::string additional;
    int chatType;
    std::string systemCommand, chatFont;
    int state;
};

class BareStore {
public:
    explicit BareStore(const StoreLocation& location) {
        { const CChatDB schema(location); }
        DbKeyProvider::GetInstance().OpenExisting(connection_, location.file);
        connection_.ExecDml("PRAGMA secure_delete = ON;");
        insert_ = Prepare(
            "INSERT INTO chats (channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, "
            "systemCommand, chatFont, state) VALUES (?,?,?,?,?,?,?,?,?,?)");
        newest_ = Prepare(
            "SELECT channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, "
            "systemCommand, chatFont, state, burnHard, burnRoom, burnExpire, burnSkew, burnRedacted FROM "
            "chats "
            "WHERE channelCode=? ORDER BY chatCode DESC LIMIT 50");
        scan_ = Prepare(
            "SELECT chatCode, contents, sendUserId, sendDate FROM chats WHERE channelCode=? ORDER BY "
            "chatCode "
            "DESC");
    }
    ~BareStore() {
        sqlite3_finalize(insert_);
        sqlite3_finalize(newest_);
        sqlite3_finalize(scan_);
    }

    void Insert(const std::vector<BareChat>& page) {
        sqlite3_exec(connection_.GetHandle(), "BEGIN IMMEDIATE", nullptr, nullptr, nullptr);
        for (const BareChat& chat : page) {
            BindText(insert_, 1, kRoom);
            BindText(insert_, 2, chat.chatCode);
            BindText(insert_, 3, chat.sendUserId);
            BindText(insert_, 4, chat.contents);
            sqlite3_bind_int64(insert_, 5, chat.sendDate);
            BindText(insert_, 6, chat.additional);
            sqlite3_bind_int(insert_, 7, chat.chatType);
            BindText(insert_, 8, chat.systemCommand);
            BindText(insert_, 9, chat.chatFont);
            sqlite3_bind_int(insert_, 10, chat.state);
            sqlite3_step(insert_);
            sqlite3_reset(insert_);
        }
        sqlite3_exec(connection_.GetHandle(), "COMMIT", nullptr, nullptr, nullptr);
    }

    int ReadNewest() { return ReadRoom(newest_); }
    int ScanRoom() { return ReadRoom(scan_); }

private:
    static int ReadRoom(sqlite3_stmt* query) {
        int bytes = 0;
        BindText(query, 1, kRoom);
        while (sqlite3_step(query) == SQLITE_ROW) {
            for (int column = 0; column < sqlite3_column_count(query); ++column) {
                sqlite3_column_text(query, column);
                bytes += sqlite3_column_bytes(query, column);
            }
        }
        sqlite3_reset(query);
        return bytes;
    }
    sqlite3_stmt* Prepare(const char* sql) {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(connection_.GetHandle(), sql, -1, &statement, nullptr);
        return statement;
    }
    static void BindText(sqlite3_stmt* statement, int index, std::string_view text) {
        sqlite3_bind_text(statement, index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
    }

    SqliteConnection connection_;
    sqlite3_stmt* insert_ = nullptr;
    sqlite3_stmt* newest_ = nullptr;
    sqlite3_stmt* scan_ = nullptr;
};

Json::Value MakeEvent(int number) {
    Json::Value event;
    event["eventType"] = "ADD";
    event["eventId"] = number + 1;
    event["chat"] = MakeChat(number);
    event["eventDate"] = event["chat"]["sendDate"];
    return event;
}

int StoreChats(CChatDB& store, const Json::Value& chats) {
    return store.UpsertChatsJson(chats, kUser);
}

int StoreEvents(CChatDB& store, const Json::Value& events) {
    return static_cast<int>(store.ApplyChatEvents(events, kUser).chatsWritten);
}

// Chats a second, page by page, into two new stores. `storePage` gives the number of chats it has written.
struct Rates {
    double ours, bare;
};
Rates FillStores(CChatDB& store, BareStore& bare, Json::Value (*makeItem)(int),
                 int (*storePage)(CChatDB&, const Json::Value&)) {
    double ours = 0, theirs = 0;
    for (int first = 0; first < kChats; first += kPage) {
        Json::Value page;
        std::vector<BareChat> barePage;
        for (int number = first; number < first + kPage; ++number) {
            page.append(makeItem(number));
            barePage.emplace_back(MakeChat(number));
        }
        const auto storeOurs = [&] {
            ours += MillisecondsOf(
                [&] { store.RunInTransaction([&] { return storePage(store, page) == kPage; }); });
        };
        // The second finds a warm processor.
        if (first / kPage % 2 == 0) storeOurs();
        theirs += MillisecondsOf([&] { bare.Insert(barePage); });
        if (first / kPage % 2 == 1) storeOurs();
    }
    return {kChats / ours * 1000, kChats / theirs * 1000};
}

void BenchNewest(CChatDB& store, BareStore& bare, Report& report) {
    std::vector<double> ours, theirs;
    for (int run = 0; run < 2000; ++run) {
        ours.push_back(MillisecondsOf([&] { store.GetChatsJson(kRoom, 50, kUser); }));
        theirs.push_back(MillisecondsOf([&] { bare.ReadNewest(); }));
    }
    report.Add("newest-50", "newest 50 chats of 100,000, ms", Median(ours), Median(theirs));
}

// The bare side reads every row and compares nothing.
void BenchSearch(CChatDB& store, BareStore& bare, Report& report) {
    ChatSearchFilter missing;
    missing.keyword = "회의록";
    std::vector<double> ours, theirs;
    for (int run = 0; run < 20; ++run) {
        ours.push_back(MillisecondsOf([&] { store.SearchChatsInRoom(kRoom, missing, kUser, 500); }));
        theirs.push_back(MillisecondsOf([&] { bare.ScanRoom(); }));
    }
    report.Add("search", "search 100,000 chats without a hit, ms", Median(ours), Median(theirs));
}

// All stores of an account, from the sign-in to the last one open.
void BenchOpen(Report& report) {
    DBMgr& stores = DBMgr::GetInstance();
    const auto openOurs = [&] {
        stores.InitPath(kUser);
        return stores.GetChatDB() && stores.GetMessageDB() && stores.GetNotiDB() &&
               stores.GetAttachmentDB() && stores.GetSettingDB() && stores.GetOrgDB();
    };
    if (!openOurs()) return;  // made now
    const QDir folder(stores.GetAccountFolder());
    const QStringList files = folder.entryList({"*.db"});
    std::vector<double> ours, theirs;
    for (int run = 0; run < 200; ++run) {
        stores.CloseAccountStores();
        ours.push_back(MillisecondsOf(openOurs));
        stores.CloseAccountStores();
        std::list<SqliteConnection> connections;
        theirs.push_back(MillisecondsOf([&] {
            for (const QString& file : files) {
                DbKeyProvider::GetInstance().OpenExisting(connections.emplace_back(), folder.filePath(file));
            }
        }));
    }
    report.Add("open", "open the 6 stores of an account, ms", Median(ours), Median(theirs));
}

}  // namespace

int main() {
    const QTemporaryDir folder;
    qputenv("XDG_CONFIG_HOME", folder.path().toUtf8());
    FakeKeyring keyring;
    DbKeyProvider::GetInstance().SetSources("raw:" + QString("5a").repeated(32), keyring);
    const auto locate = [&](const char* name) {
        return StoreLocation{folder.filePath(QString(name) + "/chats.db"), folder.filePath("chats.db"),
                             kUser};
    };
    Report report;
    BenchOpen(report);
    {
        CChatDB store(locate("ours-events"));
        BareStore bare(locate("bare-events"));
        const Rates rates = FillStores(store, bare, MakeEvent, StoreEvents);
        report.Add("apply-events", "store chats from events, chats/s", rates.ours, rates.bare);
    }
    CChatDB store(locate("ours"));
    BareStore bare(locate("bare"));
    const Rates rates = FillStores(store, bare, MakeChat, StoreChats);
    report.Add("upsert-chats", "store chats in pages of 200, chats/s", rates.ours, rates.bare);
    BenchNewest(store, bare, report);
    BenchSearch(store, bare, report);
}
