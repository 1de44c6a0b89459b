// The chat store beside bare SQLite calls on the same kind of file: same key, schema, triggers and sync
// setting. Where a figure ends in "-plain", beside the same calls on a file without key and triggers.
//
// Each piece of work runs in turn on our store and on the bare ones, so that all meet the same disk and
// processor. The last figure compares our store with itself: reading while others write, and alone.
#include <QDir>
#include <QTemporaryDir>
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <functional>
#include <list>
#include <thread>

#include "bench/BareStore.h"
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
#include "tests/platform/FakeKeyring.h"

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
    void Add(const std::string& figure, const char* work, double ours, double bare, double plain) {
        Add(figure.c_str(), work, ours, bare);
        Add((figure + "-plain").c_str(), "  the same beside a plain file", ours, plain);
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

// What our store is measured beside.
struct BareStores {
    BareStore likeOurs, plain;
};

// Chats a second, page by page, into new stores. `storePage` gives the number of chats it has written.
struct Rates {
    double ours, bare, plain;
};
Rates FillStores(CChatDB& store, BareStores& bare, Json::Value (*makeItem)(int),
                 int (*storePage)(CChatDB&, const Json::Value&)) {
    std::array<double, 3> times = {};
    for (int first = 0; first < kChats; first += kPage) {
        Json::Value page;
        std::vector<BareChat> barePage;
        for (int number = first; number < first + kPage; ++number) {
            page.append(makeItem(number));
            barePage.emplace_back(MakeChat(number));
        }
        const std::array<std::function<void()>, 3> work = {
            [&] { store.RunInTransaction([&] { return storePage(store, page) == kPage; }); },
            [&] { bare.likeOurs.Insert(barePage); }, [&] { bare.plain.Insert(barePage); }};
        // Each begins in turn: the later ones find a warm processor.
        for (int turn = 0; turn < 3; ++turn) {
            const int next = (first / kPage + turn) % 3;
            times[next] += MillisecondsOf(work[next]);
        }
    }
    return {kChats / times[0] * 1000, kChats / times[1] * 1000, kChats / times[2] * 1000};
}

void BenchNewest(CChatDB& store, BareStore& bare, Report& report) {
    std::vector<double> ours, theirs;
    for (int run = 0; run < 2000; ++run) {
        ours.push_back(MillisecondsOf([&] { store.GetChatsJson(kRoom, 50, kUser); }));
        theirs.push_back(MillisecondsOf([&] { bare.ReadNewest(kRoom); }));
    }
    report.Add("newest-50", "newest 50 chats of 100,000, ms", Median(ours), Median(theirs));
}

// The bare ones read every row and compare nothing.
void BenchSearch(CChatDB& store, BareStores& bare, Report& report) {
    ChatSearchFilter missing;
    missing.keyword = "회의록";
    std::vector<double> ours, theirs, plain;
    for (int run = 0; run < 20; ++run) {
        ours.push_back(MillisecondsOf([&] { store.SearchChatsInRoom(kRoom, missing, kUser, 500); }));
        theirs.push_back(MillisecondsOf([&] { bare.likeOurs.ScanRoom(kRoom); }));
        plain.push_back(MillisecondsOf([&] { bare.plain.ScanRoom(kRoom); }));
    }
    report.Add("search", "search 100,000 chats without a hit, ms", Median(ours), Median(theirs),
               Median(plain));
}

// What 99 of 100 reads of a room take at most, as long as `goesOn` says.
double TimeReads(CChatDB& store, const std::string& room, const std::function<bool()>& goesOn) {
    std::vector<double> times;
    while (goesOn()) times.push_back(MillisecondsOf([&] { store.GetChatsJson(room, 50, kUser); }));
    const auto slowest = times.begin() + static_cast<ptrdiff_t>(times.size() * 99 / 100);
    std::nth_element(times.begin(), slowest, times.end());
    return *slowest;
}

// Deletes the room of 100,000 chats.
void BenchReadWhileWriting(CChatDB& store, Report& report) {
    const auto storePage = [&](const std::string& room, int first) {
        Json::Value page;
        for (int number = first; number < first + kPage; ++number) {
            page.append(MakeChat(number))["channelCode"] = room;
        }
        store.RunInTransaction([&] { return StoreChats(store, page) == kPage; });
    };
    storePage("read", 0);
    int reads = 0;
    const double alone = TimeReads(store, "read", [&] { return ++reads <= 2000; });

    std::atomic<int> pages = 0;
    std::atomic<bool> isDeleted = false;
    const auto isWriting = [&] { return !isDeleted || pages < 100; };
    std::jthread storing([&] {
        for (; isWriting(); ++pages) storePage("stored", pages * kPage);
    });
    std::jthread deleting([&] {
        store.DeleteChannelCascade(kRoom);
        isDeleted = true;
    });
    report.Add("read-while-writing", "99 of 100 reads, others writing / alone, ms",
               TimeReads(store, "read", isWriting), alone);
}

// All stores of an account, from the sign-in to the last one open.
void BenchOpen(Report& report) {
    DBMgr& stores = DBMgr::GetInstance();
    const auto openOurs = [&] {
        stores.InitPath(kUser);
        return stores.Get<CChatDB>() && stores.Get<CMessageDB>() && stores.Get<CNotiDB>() &&
               stores.Get<CAttachmentDB>() && stores.Get<CUserSettingDB>() && stores.Get<OrgDB>();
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
    const auto locate = [&](const QString& name) {
        return StoreLocation{folder.filePath(name + "/chats.db"), folder.filePath("chats.db"), kUser};
    };
    const auto makeBareStores = [&](const QString& name) {
        return BareStores{{locate("bare-" + name), BareStore::File::LikeOurs},
                          {locate("plain-" + name), BareStore::File::Plain}};
    };
    Report report;
    BenchOpen(report);
    {
        CChatDB store(locate("ours-events"));
        BareStores bare = makeBareStores("events");
        const Rates rates = FillStores(store, bare, MakeEvent, StoreEvents);
        report.Add("apply-events", "store chats from events, chats/s", rates.ours, rates.bare, rates.plain);
    }
    CChatDB store(locate("ours"));
    BareStores bare = makeBareStores("chats");
    const Rates rates = FillStores(store, bare, MakeChat, StoreChats);
    report.Add("upsert-chats", "store chats in pages of 200, chats/s", rates.ours, rates.bare, rates.plain);
    BenchNewest(store, bare.likeOurs, report);
    BenchSearch(store, bare, report);
    BenchReadWhileWriting(store, report);
}
