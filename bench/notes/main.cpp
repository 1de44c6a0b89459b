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

Json::Value MakeNote(int number) {
    Json::Value note;
    note["messageCode"] = "n" + std::to_string(1'000'000 + number);
    note["sendUserId"] = "u" + std::to_string(number % 300);
    note["title"] = "주간 회의 " + std::to_string(number);
    note["sendDate"] = Json::Int64(1'700'000'000'000 + number);
    note["receivers"][0]["list"][0]["key"] = kOwnUser;
    return note;
}

// ---- The first synchronisation, beside the same pages given straight to the store

using Pages = std::map<int64_t, Json::Value>;  // by the cursor with which each is asked for

Pages MakePages() {
    Pages pages;
    for (int begin = 0; begin < kNotes; begin += kNotesOnAPage) {
        Json::Value& page = pages[begin];
        for (int number = begin; number < begin + kNotesOnAPage; ++number) {
            Json::Value& event = page["events"].append(Json::objectValue);
            event["eventId"] = number + 1;
            event["eventType"] = "RECEIVE";
            event["message"] = MakeNote(number);
        }
        page["lastEventId"] = begin + kNotesOnAPage;
        page["hasMore"] = begin + kNotesOnAPage < kNotes;
    }
    return pages;
}

void CheckStored(CMessageDB& store) {
    if (store.GetMailboxCounts()["inbox"] != kNotes) qFatal("Notes are missing");
}

double Synchronise(const std::map<int64_t, std::string>& answers) {
    CMessageDB& store = OpenNewAccount<CMessageDB>(kOwnUser);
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
    CheckStored(store);
    notes.Reset();
    return kNotes / time * 1000;
}

double StoreDirectly(const Pages& pages) {
    CMessageDB& store = OpenNewAccount<CMessageDB>(kOwnUser);
    const double time = MillisecondsOf([&] {
        for (const auto& [cursor, page] : pages) {
            std::vector<std::string> removed;
            store.RunRepeatableTransaction([&] { return store.ApplyMessageEvents(page["events"], removed); });
        }
    });
    CheckStored(store);
    return kNotes / time * 1000;
}

void MeasureFirstNotes() {
    const Pages pages = MakePages();
    std::map<int64_t, std::string> answers;
    for (const auto& [cursor, page] : pages) answers[cursor] = JsonToUtf8(page);
    const BestRates best =
        GetBestRates([&] { return Synchronise(answers); }, [&] { return StoreDirectly(pages); });
    std::printf("First synchronisation of %d notes, in notes a second, the best of 5\n", kNotes);
    PrintRow("first-notes", best.ours, best.bare);
    PrintFigure("first-notes", best.ours, best.bare);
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
    CheckStored(store);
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
    MeasureOpenNotes();
}
