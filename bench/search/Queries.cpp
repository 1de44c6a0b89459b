// How long a page waits for what it searches, and the UI thread for what the user types.
#include <QElapsedTimer>
#include <QTimer>
#include <algorithm>
#include <array>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/ListeningBridge.h"
#include "bench/ScriptedServers.h"
#include "bench/directory/People.h"
#include "bench/search/SearchBench.h"
#include "messenger/mentions/MentionHandler.h"

namespace {

constexpr int kPeople = 20'000;
constexpr int kRooms = 500;  // those of the chats
constexpr int kMembers = 100;
constexpr int kFound = 20;

// A page of somebody who knows many people and is in many rooms, which are called after their members.
class Searcher {
public:
    Searcher() {
        for (int number = 0; number < kPeople; ++number) {
            const Json::Value user = MakeUser(number);
            directory_.UpsertUser(user["userId"].asString(), user);
        }
        for (int number = 0; number < kRooms; ++number) {
            Json::Value room;
            for (int member = 0; member < kMembers; ++member) {
                room["members"].append(Json::objectValue)["userId"] =
                    Numbered("u", (number * 37 + member * 199) % kPeople);
            }
            rooms_.Merge(QString("CH%1").arg(number), room);
        }
        servers_.SignIn(kOwnUser);
        handler_.SetBridge(&bridge_);
        handler_.SetRouter(&servers_.router);
        handler_.OnLoggedIn();
    }
    ~Searcher() { handler_.Reset(); }

    void Ask(const std::string& query, const Json::Value& types = {}) {
        Json::Value request;
        request["requestId"] = "1";
        request["query"] = query;
        request["types"] = types;
        handler_.OnSearchQuery({.callbackId = "1"}, request);
    }

    // From the call to the answer.
    double FindNewestChats() {
        Json::Value types;
        types.append("chat");
        return MillisecondsOf([&] {
            Ask(kPhrase, types);
            bridge_.answered.exec();
        });
    }
    const Json::Value& GetAnswer() const { return bridge_.answer; }

private:
    ScriptedServers servers_{[](const std::string&, const Json::Value&) { return std::string("{}"); }};
    ListeningBridge bridge_;
    CUserDirectory directory_;
    CChannelCache rooms_;
    CMentionHandler handler_{directory_, rooms_};
};

// The same documents, by a program that knows nothing but SQLite.
class BareQuery {
public:
    BareQuery() {
        DbKeyProvider::GetInstance().OpenExisting(connection_,
                                                  DBMgr::GetInstance().GetAccountFolder() + "/assist.db");
        sqlite3_prepare_v2(
            connection_.GetHandle(),
            "SELECT d.*, f.title, f.body FROM (SELECT d.doc_id FROM searchFts CROSS JOIN search_docs d ON "
            "d.doc_id = searchFts.rowid WHERE searchFts MATCH ? AND d.source_type = 'chat' ORDER BY d.ts "
            "DESC, d.doc_id DESC LIMIT ?) hit CROSS JOIN search_docs d ON d.doc_id = hit.doc_id CROSS JOIN "
            "searchFts f ON f.rowid = d.doc_id ORDER BY d.ts DESC",
            -1, &statement_, nullptr);
        const std::string phrase = std::string("\"") + kPhrase + "\"";
        sqlite3_bind_text(statement_, 1, phrase.data(), static_cast<int>(phrase.size()), SQLITE_TRANSIENT);
        sqlite3_bind_int(statement_, 2, kFound);
    }
    ~BareQuery() { sqlite3_finalize(statement_); }

    // The number of documents.
    int Run() {
        int rows = 0;
        for (; sqlite3_step(statement_) == SQLITE_ROW; ++rows) {
            for (int column = 0; column < sqlite3_column_count(statement_); ++column) {
                sqlite3_column_text(statement_, column);
            }
        }
        sqlite3_reset(statement_);
        return rows;
    }

private:
    SqliteConnection connection_;
    sqlite3_stmt* statement_ = nullptr;
};

// Searches one after the other until everything is indexed: 99 of 100 take at most so long.
double SearchWhileIndexing(Searcher& searcher) {
    std::vector<double> times;
    do {
        times.push_back(searcher.FindNewestChats());
    } while (searcher.GetAnswer()["indexingState"] != "ready");
    std::ranges::sort(times);
    return times[times.size() * 99 / 100];
}

void MeasureSearches(Searcher& searcher) {
    const double whileIndexing = SearchWhileIndexing(searcher);
    BareQuery query;
    std::vector<double> ours, bare;
    for (int search = 0; search < 101; ++search) {
        ours.push_back(searcher.FindNewestChats());
        int found = 0;
        bare.push_back(MillisecondsOf([&] { found = query.Run(); }));
        if (found != kFound || searcher.GetAnswer()["items"].size() != kFound) qFatal("Chats are missing");
    }
    std::printf(
        "The newest %d of a third of %d chats, in ms: median of 101, and 99%% while they are indexed\n",
        kFound, kChats);
    PrintRow("search-query", Median(ours), Median(bare));
    PrintRow("search-while-indexing", whileIndexing, Median(bare));
    PrintFigure("search-query", Median(ours), Median(bare));
    PrintFigure("search-while-indexing", whileIndexing, Median(bare));
}

// Between two calls of a timer of 5 ms, in 5 seconds.
double FindLongestGap(const std::function<void()>& onLetter) {
    QElapsedTimer clock;
    clock.start();
    double last = 0, longest = 0;
    QTimer timer;
    timer.setTimerType(Qt::PreciseTimer);
    QObject::connect(&timer, &QTimer::timeout, [&] {
        const double now = static_cast<double>(clock.nsecsElapsed()) / 1e6;
        longest = std::max(longest, now - std::exchange(last, now));
    });
    QTimer letters;
    QObject::connect(&letters, &QTimer::timeout, onLetter);
    QEventLoop loop;
    QTimer::singleShot(5000, &loop, &QEventLoop::quit);
    timer.start(5);
    letters.start(120);
    loop.exec();
    return longest;
}

void MeasureTyping(Searcher& searcher) {
    constexpr std::array kTyped = {"ㄱ", "개", "개ㅂ", "개발", "김", "김ㅁ", "김민", "김민서", "회", "회의"};
    size_t letter = 0;
    const double typing = FindLongestGap([&] { searcher.Ask(kTyped[letter++ % kTyped.size()]); });
    const double idle = FindLongestGap([] {});
    std::printf(
        "The longest gap of a timer of 5 ms while words are typed, in ms; %d people, %d rooms of %d\n",
        kPeople, kRooms, kMembers);
    PrintRow("typing", typing, idle);
    PrintFigure("typing", typing, idle);
}

}  // namespace

void MeasureQueries() {
    FillChats(OpenNewAccount<CChatDB>(kOwnUser));
    Searcher searcher;
    MeasureSearches(searcher);
    MeasureTyping(searcher);
}
