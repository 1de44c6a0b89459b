#include "messenger/mentions/LocalIndexer.h"

#include <QFile>

#include "tests/messenger/mentions/IndexTest.h"

namespace {

class LocalIndexerTest : public IndexTest {};

}  // namespace

TEST_F(LocalIndexerTest, FindsWhatChatsSayAndWhatTheirFilesAreCalled) {
    Join("R1");
    Say("R1", {"c1", "<p>회의 <b>자료</b></p>"});
    Say("R1", {"c2", "plan.pdf", R"({"fileName":" plan.pdf\n"})", 8});
    Say("R1", {"c3", "보세요", R"({"files":[{"name":"a.png"},{"fileName":"  ","name":"b.png"},5]})", 2});
    Say("R1", {"c4", "not a file", R"({"fileName":"x.pdf"})"});
    for (const int hidden : {32, 64, 32769, 6, 99})
        Say("R1", {"h" + std::to_string(hidden), "x", "{}", hidden});
    Say("R1", {.code = "c5", .contents = "deleted", .state = -1});
    Drain();
    EXPECT_EQ(
        Docs(),
        "chat c1 [회의 자료]; chat c3 [보세요]; chat c4 [not a file]; file c2 [plan.pdf]; file c3 [a.png]; ");

    chats->MarkChatDeleted("R1", "c3");
    chats->DeleteChat("R1", "c2");
    Say("R1", {"c1", "고쳤습니다"});
    Drain();
    EXPECT_EQ(Docs(), "chat c1 [고쳤습니다]; chat c4 [not a file]; ");
}

TEST_F(LocalIndexerTest, GoesThroughAllRowsAPieceAtATime) {
    Join("R1");
    for (int number = 0; number < 450; ++number) Say("R1", {std::to_string(number), "text"});
    chats->Exec("DELETE FROM qzIndexDirty; DELETE FROM qzIndexMemberDirty");
    for (const char* docs : {"200", "400", "450"}) {
        EXPECT_TRUE(Step().more);
        EXPECT_EQ(SelectValues(*assist, "count(*)", "search_docs"), docs + std::string(" "));
        EXPECT_STREQ(indexer.GetIndexingState(), "building");
    }
    // A restart goes on where it was.
    CLocalIndexer next("kim");
    EXPECT_TRUE(next.Step(*chats, &*notes, *assist).more);  // the notes
    EXPECT_FALSE(next.Step(*chats, &*notes, *assist).more);
    EXPECT_STREQ(next.GetIndexingState(), "ready");
}

TEST_F(LocalIndexerTest, LeavesAFirstSynchronisationToThePassThroughAllRows) {
    Join("R1");
    for (int number = 1000; number < 2000; ++number) Say("R1", {std::to_string(number), "text"});
    EXPECT_TRUE(Step().more);
    EXPECT_TRUE(Step().more);
    chats->Exec("UPDATE chats SET contents = 'new ' || chatCode WHERE chatCode % 2");
    chats->Exec("DELETE FROM chats WHERE chatCode % 10 = 1");
    Drain();
    EXPECT_EQ(SelectValues(*assist, "count(*)", "searchFts WHERE body = 'text'"), "500 ");
    EXPECT_EQ(SelectValues(*assist, "count(*)", "searchFts WHERE body LIKE 'new %'"), "400 ");
    EXPECT_EQ(SelectValues(*chats, "count(*)", "qzIndexDirty"), "0 ");
}

TEST_F(LocalIndexerTest, FindsNotes) {
    const auto write = [&](const char* code, const char* title, const char* contents, const char* rtf,
                           int state) {
        notes->ExecBound(
            "INSERT OR REPLACE INTO messages (messageCode, title, contents, rtfContents, state, "
            "messageType, sendDate) VALUES (?,?,?,?,?,2,1)",
            code, title, contents, rtf, state);
    };
    write("n1", "제목:", "<p>내용</p>", "rtf", 1);
    write("n2", "제목:", "", "<p>서식</p>", 1);
    write("n3", "taken back", "", "", 16);
    EXPECT_FALSE(indexer.Step(*chats, nullptr, *assist).writeFailed);
    Drain();
    EXPECT_EQ(Docs(), "note n1 [제목:내용]; note n2 [제목:서식]; ");
    write("n1", "", "", "", 16);
    notes->Exec("DELETE FROM messages WHERE messageCode = 'n2'");
    Drain();
    EXPECT_EQ(Docs(), "");
}

TEST_F(LocalIndexerTest, BeginsAnewWithANewFileButKeepsWhatTheUserHasSeen) {
    Join("R1");
    for (const char* code : {"c1", "c2"}) Say("R1", {code, "old", Mentioning({"kim"})});
    notes->Exec("INSERT INTO messages (messageCode, title, messageType) VALUES ('n1', 'note', 1)");
    Drain();
    assist->UpsertMentionReview({"chat", "R1", "c1"}, "kim", 1);
    assist->Exec(
        "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 12000) INSERT INTO search_docs "
        "(source_type, source_id) SELECT iif(i % 2, 'chat', 'file'), i FROM n");

    chats = {};
    Drain();
    EXPECT_EQ(Docs() + Mentions(), "note n1 [note]; ");
    EXPECT_STREQ(indexer.GetIndexingState(), "ready");
    Say("R1", {"c1", "new", Mentioning({"kim"})});
    Drain();
    Join("R1");
    Drain();
    EXPECT_EQ(Docs() + Mentions(), "chat c1 [new]; note n1 [note]; c1 kim/kim; ");
}

// What can't be read isn't gone, and nothing is over.
TEST_F(LocalIndexerTest, WaitsWhenItCannotRead) {
    Join("R1");
    Say("R1", {"c1", "text", Mentioning({"kim"})});
    notes->Exec("INSERT INTO messages (messageCode, title, messageType) VALUES ('n1', 'note', 1)");
    Drain();
    assist->UpsertMentionReview({"chat", "R1", "c1"}, "kim", 1);
    const std::string before = Docs() + Mentions();

    Database* const stores[] = {&*chats, &*notes, &*assist};
    struct Case {
        int store;
        std::string table;
    };
    for (const auto& [store, table] : std::vector<Case>{{0, "qzIndexDirty"},
                                                        {0, "qzIndexMemberDirty"},
                                                        {0, "qzIndexMeta"},
                                                        {0, "channelMembers"},
                                                        {0, "chats"},
                                                        {1, "qzIndexDirty"},
                                                        {1, "messages"},
                                                        {2, "index_checkpoints"}}) {
        chats->Exec("UPDATE chats SET contents = contents || ' '; UPDATE channelMembers SET registDate = 0");
        notes->Exec("UPDATE messages SET title = title || ' '");
        ASSERT_TRUE(
            stores[store]->Exec("PRAGMA legacy_alter_table = ON; ALTER TABLE " + table + " RENAME TO away"));
        const CLocalIndexer::StepResult last = Drain();
        EXPECT_TRUE(last.writeFailed) << table;
        ASSERT_TRUE(stores[store]->Exec("ALTER TABLE away RENAME TO " + table));
        EXPECT_EQ(Mentions(), "c1 kim/kim; ") << table;
        EXPECT_FALSE(Drain().writeFailed) << table;
        EXPECT_EQ(Mentions(), "c1 kim/kim; ") << table;
    }
}

TEST_F(LocalIndexerTest, ComesBackToWhatItCouldNotWrite) {
    Join("R1");
    int number = 0;
    for (const auto& [table, change] :
         std::vector<std::pair<std::string, std::string>>{{"index_checkpoints", "INSERT"},
                                                          {"search_docs", "INSERT"},
                                                          {"search_docs", "DELETE"},
                                                          {"mention_projections", "INSERT"},
                                                          {"mention_projections", "DELETE"}}) {
        SCOPED_TRACE(change + " " + table);
        chats->DeleteChat("R1", std::to_string(number));
        const std::string code = std::to_string(++number);
        Say("R1", {code, "text", Mentioning({"kim"})});
        notes->Exec("DELETE FROM messages");
        notes->ExecBound("INSERT INTO messages (messageCode, title, messageType) VALUES (?, 'note', 1)",
                         code);
        BreakWrites(*assist, table, change);
        EXPECT_TRUE(Drain().writeFailed);
        MendWrites(*assist);
        EXPECT_FALSE(Drain().writeFailed);
        EXPECT_EQ(Docs() + Mentions(),
                  "chat " + code + " [text]; note " + code + " [note]; " + code + " kim/; ");
    }
}

TEST_F(LocalIndexerTest, EndsTheDrainWhileADiskIsFullAndLosesNothing) {
    Join("R1");
    const auto say = [&](int first, int last) {
        chats->RunInTransaction([&] {
            for (int number = first; number < last; ++number) {
                Say("R1", {std::to_string(number), std::string(500, 'a') + " " + std::to_string(number),
                           Mentioning({"kim"})});
            }
            return true;
        });
    };
    const auto count = [&] {
        return SelectValues(*assist, "count(*)", "searchFts") + Mentions().substr(0, 17);
    };
    say(1000, 1100);
    Drain();
    CMentionStore(*assist, *chats, "kim").MarkAllReviewed({}, {100, "R1", "9999"}, 1);
    EXPECT_EQ(count(), "100 1099 kim/kim; 109");

    ASSERT_TRUE(assist->Exec("PRAGMA max_page_count = 1"));  // no page more than there are
    say(1100, 3000);
    for (int drains = 0; drains < 2; ++drains) EXPECT_TRUE(Drain().writeFailed);
    EXPECT_EQ(count(), "100 1099 kim/kim; 109");
    ASSERT_TRUE(assist->Exec("PRAGMA max_page_count = 1000000"));
    ASSERT_TRUE(chats->Exec("PRAGMA query_only = ON"));
    EXPECT_TRUE(Drain().writeFailed);
    ASSERT_TRUE(chats->Exec("PRAGMA query_only = OFF"));
    EXPECT_FALSE(Drain().writeFailed);
    EXPECT_EQ(count(), "2000 2999 kim/; 2998 k");
    EXPECT_EQ(SelectValues(*assist, "count(*)", "mention_reviews"), "100 ");
    EXPECT_TRUE(assist->Exec("INSERT INTO searchFts (searchFts) VALUES ('integrity-check')"));
}

TEST_F(LocalIndexerTest, MendsADamagedIndexAndKeepsWhatTheUserHasSeen) {
    Join("R1");
    for (const char* code : {"c1", "c2"}) Say("R1", {code, "text", Mentioning({"kim"})});
    for (const char* table : {"searchFts_config", "searchFts_data", "search_docs", "mention_projections"}) {
        Drain();
        assist->UpsertMentionReview({"chat", "R1", "c1"}, "kim", 1);
        const int page = std::stoi(
            assist->Query("SELECT rootpage FROM sqlite_master WHERE name = ?", table).value().at(0).at(0));
        assist.Close();
        QFile file(assist.GetLocation().file);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek((page - 1) * 4096));
        file.write(QByteArray(64, 'x'));
        file.close();

        assist.Reopen();
        assist->Query("SELECT * FROM " + std::string(table));  // whoever needs it notices the damage
        assist.Reopen();
        EXPECT_FALSE(Drain().writeFailed) << table;
        EXPECT_EQ(Docs() + Mentions(), "chat c1 [text]; chat c2 [text]; c2 kim/; c1 kim/kim; ") << table;
    }
}
