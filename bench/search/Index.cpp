// What the indexer makes of all chats, beside a program that knows nothing but SQLite and inserts the same
// rows and texts, in transactions of the same size.
#include <algorithm>

#include "bench/Account.h"
#include "bench/Figures.h"
#include "bench/search/SearchBench.h"
#include "messenger/mentions/LocalIndexer.h"

namespace {

class BareIndex {
public:
    explicit BareIndex(const StoreLocation& location) {
        { const CAssistDB schema(location); }
        DbKeyProvider::GetInstance().OpenExisting(connection_, location.file);
        connection_.ExecDml("PRAGMA synchronous = NORMAL");  // as the indexer does while it catches up
        insertDoc_ = Prepare(
            "INSERT INTO search_docs (doc_id, source_type, container_id, source_id, sender_id, ts) VALUES "
            "(?, 'chat', ?, ?, ?, ?)");
        insertText_ = Prepare("INSERT INTO searchFts (rowid, title, body) VALUES (?, '', ?)");
    }
    ~BareIndex() {
        sqlite3_finalize(insertDoc_);
        sqlite3_finalize(insertText_);
    }

    void Insert(const Json::Value& chats) {
        connection_.ExecDml("BEGIN IMMEDIATE");
        for (const Json::Value& chat : chats) {
            ++docId_;
            sqlite3_bind_int64(insertDoc_, 1, docId_);
            BindText(insertDoc_, 2, chat["channelCode"]);
            BindText(insertDoc_, 3, chat["chatCode"]);
            BindText(insertDoc_, 4, chat["sendUserId"]);
            sqlite3_bind_int64(insertDoc_, 5, chat["sendDate"].asInt64());
            sqlite3_bind_int64(insertText_, 1, docId_);
            BindText(insertText_, 2, chat["contents"]);
            for (sqlite3_stmt* insert : {insertDoc_, insertText_}) {
                if (sqlite3_step(insert) != SQLITE_DONE) qFatal("A row can't be inserted");
                sqlite3_reset(insert);
            }
        }
        connection_.ExecDml("COMMIT");
    }

private:
    sqlite3_stmt* Prepare(const char* sql) {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(connection_.GetHandle(), sql, -1, &statement, nullptr);
        return statement;
    }
    static void BindText(sqlite3_stmt* statement, int index, const Json::Value& text) {
        const char* begin = nullptr;
        const char* end = nullptr;
        text.getString(&begin, &end);
        sqlite3_bind_text(statement, index, begin, static_cast<int>(end - begin), SQLITE_STATIC);
    }

    SqliteConnection connection_;
    sqlite3_stmt* insertDoc_ = nullptr;
    sqlite3_stmt* insertText_ = nullptr;
    int64_t docId_ = 0;
};

}  // namespace

void MeasureIndex() {
    CChatDB& chats = OpenNewAccount<CChatDB>(kOwnUser);
    FillChats(chats);
    CAssistDB& assist = *DBMgr::GetInstance().Get<CAssistDB>();
    const QTemporaryDir folder;
    BareIndex bare({folder.filePath("assist.db"), folder.filePath("template.db"), kOwnUser});

    CLocalIndexer indexer(kOwnUser);
    double ours = 0, theirs = 0, longestStep = 0;
    int64_t rowid = 0;
    int steps = 0;
    while (std::string_view(indexer.GetIndexingState()) != "ready") {
        const double step = MillisecondsOf([&] { indexer.Step(chats, nullptr, assist); });
        ours += step;
        ++steps;
        longestStep = std::max(longestStep, step);
        const Json::Value page = *chats.GetChatsAfterRowid(rowid, 200);
        if (page.empty()) continue;
        rowid = page[page.size() - 1]["rid"].asInt64();
        theirs += MillisecondsOf([&] { bare.Insert(page); });
    }
    std::printf("Indexing %d chats, in chats a second; %d steps, longest step %.0f ms\n", kChats, steps,
                longestStep);
    PrintRow("index", kChats / ours * 1000, kChats / theirs * 1000);
    PrintFigure("index", kChats / ours * 1000, kChats / theirs * 1000);
}
