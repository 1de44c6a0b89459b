// Notes on their way: from the server into the store, and from the store onto the page.
#include <QCoreApplication>
#include <QEventLoop>
#include <algorithm>
#include <map>

#include "bench/Account.h"
#include "bench/BareQuery.h"
#include "bench/Figures.h"
#include "bench/ListeningBridge.h"
#include "bench/ScriptedServers.h"
#include "messenger/notes/MessageHandler.h"

namespace {

constexpr char kOwnUser[] = "me";
constexpr int kNotes = 10'000;
constexpr int kNotesOnAPage = 500;
constexpr int kNotesInTheBox = 200;
constexpr int kReaders = 5000;

Json::Value MakeNote(int number) {
    Json::Value note;
    note["messageCode"] = "n" + std::to_string(1'000'000 + number);
    note["sendUserId"] = "u" + std::to_string(number % 300);
    note["title"] = "주간 회의 " + std::to_string(number);
    note["sendDate"] = Json::Int64(1'700'000'000'000 + number);
    note["receivers"][0]["list"][0]["key"] = kOwnUser;
    return note;
}

// ---- Synchronisations, beside the same pages given straight to the store

struct Synchronisation {
    std::function<void(CMessageDB& store)> prepare;
    std::map<int64_t, Json::Value> pages = {};  // by the cursor with which each is asked for
    std::function<bool(CMessageDB& store)> isStored;

    void AddPages(int events, const std::function<Json::Value(int number)>& makeEvent) {
        for (int begin = 0; begin < events; begin += kNotesOnAPage) {
            Json::Value& page = pages[begin];
            for (int number = begin; number < begin + kNotesOnAPage; ++number) {
                Json::Value& event = page["events"].append(makeEvent(number));
                event["eventId"] = number + 1;
            }
            page["lastEventId"] = begin + kNotesOnAPage;
            page["hasMore"] = begin + kNotesOnAPage < events;
        }
    }
};

CMessageDB& OpenStoreFor(const Synchronisation& all) {
    CMessageDB& store = OpenNewAccount<CMessageDB>(kOwnUser);
    all.prepare(store);
    return store;
}

// Both return milliseconds.
double Synchronise(const Synchronisation& all) {
    CMessageDB& store = OpenStoreFor(all);
    std::map<int64_t, std::string> answers;
    for (const auto& [cursor, page] : all.pages) answers[cursor] = JsonToUtf8(page);
    ScriptedServers servers([&](const std::string& path, const Json::Value& request) {
        return path == "/api/comm/syncmessage" ? answers.at(JsonGetInt64(request, "messageEventOffset"))
                                               : "{}";
    });
    servers.SignIn(kOwnUser);
    FakeJsBridge bridge;
    const CUserDirectory directory;
    CSyncSeqEngine engine(servers.router);
    CMessageHandler notes(directory, engine);
    notes.SetBridge(&bridge);
    notes.SetRouter(&servers.router);
    QEventLoop loop;
    notes.SetReadyCallback([&] { loop.quit(); });
    const double time = MillisecondsOf([&] {
        notes.StartMessageSync();
        loop.exec();
    });
    if (!all.isStored(store)) qFatal("Something is missing");
    notes.Reset();
    return time;
}

double StoreDirectly(const Synchronisation& all) {
    CMessageDB& store = OpenStoreFor(all);
    const double time = MillisecondsOf([&] {
        for (const auto& [cursor, page] : all.pages) {
            std::vector<std::string> removed;
            store.RunRepeatableTransaction([&] { return store.ApplyMessageEvents(page["events"], removed); });
        }
    });
    if (!all.isStored(store)) qFatal("Something is missing");
    return time;
}

bool HasAllNotes(CMessageDB& store) {
    return store.GetMailboxCounts()["inbox"] == kNotes;
}

void MeasureFirstNotes() {
    Synchronisation all{.prepare = [](CMessageDB&) {}, .isStored = HasAllNotes};
    all.AddPages(kNotes, [](int number) {
        Json::Value event;
        event["eventType"] = "RECEIVE";
        event["message"] = MakeNote(number);
        return event;
    });
    const BestRates best = GetBestRates([&] { return kNotes / Synchronise(all) * 1000; },
                                        [&] { return kNotes / StoreDirectly(all) * 1000; });
    std::printf("First synchronisation of %d notes, in notes a second, the best of 5\n", kNotes);
    PrintRow("first-notes", best.ours, best.bare);
    PrintFigure("first-notes", best.ours, best.bare);
}

// ---- Somebody wrote to the whole company, and signs in again when everybody has read it

void StoreNoteToAll(CMessageDB& store) {
    Json::Value note;
    note["messageCode"] = "n";
    note["sendUserId"] = kOwnUser;
    for (int number = 0; number < kReaders; ++number) {
        Json::Value& reader = note["receivers"][0]["list"][number];
        reader["key"] = "u" + std::to_string(number);
        reader["name"] = "김하나";
    }
    store.UpsertMessageJson(note, MessageRole::Send);
}

bool HasAllReadMarks(CMessageDB& store) {
    const Json::Value groups = ParseJsonUtf8(JsonGetString(store.GetMessageRow("n"), "receivers"));
    int marks = 0;
    for (const Json::Value& reader : groups[0]["list"]) marks += reader.isMember("readDate");
    return marks == kReaders;
}

void MeasureReadMarks() {
    Synchronisation all{.prepare = StoreNoteToAll, .isStored = HasAllReadMarks};
    all.AddPages(kReaders, [](int number) {
        Json::Value event;
        event["eventType"] = "READ";
        event["message"]["messageCode"] = "n";
        event["message"]["readUserId"] = "u" + std::to_string(number);
        event["message"]["readDate"] = Json::Int64(1'700'000'000'000 + number);
        return event;
    });
    std::vector<double> ours, bare;
    for (int round = 0; round < 5; ++round) {
        ours.push_back(Synchronise(all));
        bare.push_back(StoreDirectly(all));
    }
    std::printf("%d read marks of one note in one synchronisation, in ms, median of 5\n", kReaders);
    PrintRow("read-marks", Median(ours), Median(bare));
    PrintFigure("read-marks", Median(ours), Median(bare));
}

// ---- A page opens the box, beside the bare query

void FillBox(CMessageDB& store) {
    store.RunInTransaction([&] {
        for (int number = 0; number < kNotes; ++number) {
            Json::Value note = MakeNote(number);
            note["contents"] = "<p>" + std::string(2000, 'a') + "</p>";
            if (!store.UpsertMessageJson(note, MessageRole::Receive)) return false;
        }
        return true;
    });
    if (!HasAllNotes(store)) qFatal("Notes are missing");
}

void MeasureOpenNotes() {
    FillBox(OpenNewAccount<CMessageDB>(kOwnUser));
    ScriptedServers servers([](const std::string&, const Json::Value&) { return std::string("{}"); });
    servers.SignIn(kOwnUser);
    ListeningBridge bridge;
    const CUserDirectory directory;
    CSyncSeqEngine engine(servers.router);
    CMessageHandler notes(directory, engine);
    notes.SetBridge(&bridge);
    notes.SetRouter(&servers.router);

    BareQuery query("message.db", "SELECT * FROM messages ORDER BY sendDate DESC LIMIT 200");
    std::vector<double> ours, bare;
    for (int opening = 0; opening < 101; ++opening) {
        ours.push_back(MillisecondsOf([&] {
            notes.syncMessage({.callbackId = "1"}, {});
            bridge.answered.exec();
        }));
        int rows = 0;
        bare.push_back(MillisecondsOf([&] { rows = query.Read(); }));
        if (bridge.answer["messages"].size() != kNotesInTheBox || rows != kNotesInTheBox) {
            qFatal("Notes are missing");
        }
    }
    std::printf("Opening a box of %d notes, in ms, median of 101\n", kNotes);
    PrintRow("open-notes", Median(ours), Median(bare));
    PrintFigure("open-notes", Median(ours), Median(bare));
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const BenchFolder folder;
    MeasureFirstNotes();
    MeasureReadMarks();
    MeasureOpenNotes();
}
