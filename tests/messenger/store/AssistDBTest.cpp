#include "messenger/store/AssistDB.h"

#include <gtest/gtest.h>

#include "tests/messenger/store/TemporaryStore.h"

namespace {

class AssistDBTest : public ::testing::Test {
protected:
    void AddMention(const std::string& room, const std::string& chat, int64_t date,
                    const std::string& version) {
        EXPECT_TRUE(store->UpsertMentionProjection({{"chat", room, chat}, "lee", date, version}));
    }
    void Review(const std::string& room, const std::string& chat, const std::string& version) {
        EXPECT_TRUE(store->UpsertMentionReview({"chat", room, chat}, version, 1));
    }
    std::string ReadReview(const std::string& chat) {
        const auto rows =
            store->Query("SELECT reviewed_version FROM mention_reviews WHERE source_id=?", chat);
        return rows->empty() ? "none" : rows->front().front();
    }

    int64_t AddDoc(const SearchDocKey& key, int64_t date, const std::string& body,
                   const std::string& title = "") {
        const int64_t id = store->UpsertSearchDoc(key, "lee", date);
        EXPECT_TRUE(store->WriteSearchFts(id, title, body));
        return id;
    }
    // "c2 c1": the documents found.
    std::string Search(const FtsQuery& query) {
        std::string found;
        for (const SearchDoc& doc : store->QuerySearchFts(query)) {
            found += (found.empty() ? "" : " ") + doc.key.sourceId;
        }
        return found;
    }

    TemporaryStore<CAssistDB> store;
};

template <typename Mentions>
std::string CodesOf(const Mentions& mentions) {
    std::string codes;
    for (const auto& mention : mentions) codes += mention.key.sourceId + " ";
    return codes;
}

}  // namespace

TEST_F(AssistDBTest, ListsMentionsPageByPage) {
    AddMention("R1", "c1", 100, "t1");
    AddMention("R1", "c2", 200, "t1");
    AddMention("R2", "c3", 200, "t1");
    AddMention("R2", "c4", 300, "all,t1");
    Review("R1", "c2", "t1");
    Review("R2", "c4", "t1");  // mentioned again since

    EXPECT_EQ(CodesOf(store->QueryMentionPage({}, {}, 2)), "c4 c3 ");
    EXPECT_EQ(CodesOf(store->QueryMentionPage({}, MentionCursorKey{200, "R2", "c3"}, 9)), "c2 c1 ");
    EXPECT_EQ(CodesOf(store->QueryMentionPage({.unreviewedOnly = true}, {}, 9)), "c4 c3 c1 ");
    EXPECT_EQ(CodesOf(store->QueryMentionPage({.containerId = "R1", .senderId = "lee"}, {}, 9)), "c2 c1 ");
    EXPECT_EQ(CodesOf(store->QueryMentionPage({.senderId = "kim"}, {}, 9)), "");
    EXPECT_EQ(CodesOf(store->ListUnreviewedUpTo({}, {200, "R2", "c3"})), "c3 c1 ");

    EXPECT_EQ(store->ListContainersWithUnreviewed(), (std::vector<std::string>{"R1", "R2"}));
    std::vector<MentionWindow> windows(401, {"no room", 0});
    windows.front() = {"R1", 0};
    windows.back() = {"R2", 201};
    EXPECT_EQ(store->CountUnreviewedInWindows(windows), 2);
}

TEST_F(AssistDBTest, WithdrawsOneTokenOfAReview) {
    struct Case {
        std::string reviewed, left;
        int changed;
    };
    for (const Case& review :
         std::vector<Case>{{"a,all,b", "a,b", 1}, {"all", "none", 1}, {"small", "small", 0}}) {
        Review("R1", "c1", review.reviewed);
        EXPECT_EQ(store->WithdrawReviewedToken({"chat", "R1", "c1"}, "all"), review.changed);
        EXPECT_EQ(ReadReview("c1"), review.left);
    }
}

TEST_F(AssistDBTest, FindsTheNewestTheBestAndTheShortestWords) {
    AddDoc({"chat", "R1", "c1"}, 100, "회의 자료를 보냅니다");
    AddDoc({"chat", "R2", "c2"}, 200, "회의 자료 회의 자료 회의 자료");
    const int64_t last = AddDoc({"chat", "R1", "c3"}, 300, "내일 회의 자료는 없습니다");
    AddDoc({"note", "", "n1"}, 400, "회의 자료", "ABC 회의");

    const FtsQuery phrase = {.sourceType = "chat", .matchText = "\"회의 자료\""};
    const auto with = [](FtsQuery query, auto change) {
        change(query);
        return query;
    };
    EXPECT_EQ(Search(phrase), "c3 c2 c1");
    EXPECT_EQ(Search(with(phrase, [](FtsQuery& query) { query.limit = 2; })), "c3 c2");
    EXPECT_EQ(Search(with(phrase, [&](FtsQuery& query) { query.after = {300, last}; })), "c2 c1");
    EXPECT_EQ(Search(with(phrase, [](FtsQuery& query) { query.containerId = "R1"; })), "c3 c1");
    EXPECT_EQ(Search(with(phrase, [](FtsQuery& query) { query.fromTime = 200, query.toTime = 200; })), "c2");
    EXPECT_EQ(Search(with(phrase, [](FtsQuery& query) { query.byRelevance = true, query.limit = 1; })), "c2");
    EXPECT_EQ(Search({.sourceType = "chat", .needle = "자료"}), "c3 c2 c1");
    EXPECT_EQ(Search({.sourceType = "chat", .needle = "자료", .window = 1}), "c3");
    EXPECT_EQ(Search({.sourceType = "chat", .containerId = "R2", .needle = "자료", .window = 1}), "c2");
    EXPECT_EQ(Search({.sourceType = "note", .needle = "bc"}), "n1");
}

TEST_F(AssistDBTest, KeepsADocumentsIdAndItsNewestText) {
    const SearchDocKey key = {"chat", "R1", "c1"};
    const int64_t id = AddDoc(key, 100, "먼저 보낸 글");
    EXPECT_EQ(store->UpsertSearchDoc(key, "lee", 200), id);
    EXPECT_FALSE(store->WriteSearchFts(id, "", "먼저 보낸 글"));
    EXPECT_TRUE(store->WriteSearchFts(id, "", "고쳐 보낸 글"));
    EXPECT_EQ(Search({.sourceType = "chat", .matchText = "먼저"}) +
                  Search({.sourceType = "chat", .matchText = "\"먼저 보\""}),
              "");
    EXPECT_EQ(Search({.sourceType = "chat", .matchText = "\"고쳐 보\""}), "c1");

    EXPECT_EQ(store->DeleteSearchDoc(key), id);
    EXPECT_EQ(store->DeleteSearchDoc(key), -1);
    store->DeleteSearchFts(id);
    EXPECT_EQ(store->Query("SELECT count(*) FROM searchFts"), QueryRows({{"0"}}));
}

// Everything that was indexed before would never be found.
TEST_F(AssistDBTest, BeginsAnewWhenItsTextTableIsNew) {
    std::optional<IndexCheckpoint> checkpoint;
    store->ResetIndexCheckpoint("chat", "1234", 2, 5);
    store->UpdateIndexCheckpoint("chat", 70, true, 6);
    store.Reopen();
    EXPECT_TRUE(store->GetIndexCheckpoint("chat", checkpoint));
    EXPECT_EQ(checkpoint.value().backfillRowid, 70);

    store->Exec("DROP TABLE searchFts");
    store.Reopen();
    EXPECT_TRUE(store->HasFts());
    EXPECT_TRUE(store->GetIndexCheckpoint("chat", checkpoint));
    EXPECT_FALSE(checkpoint);

    store->Exec("DROP TABLE index_checkpoints");
    EXPECT_FALSE(store->GetIndexCheckpoint("chat", checkpoint));
}
