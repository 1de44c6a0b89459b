#include "messenger/common/ServerClock.h"
#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""ms;
using testing::ElementsAre;

namespace {

const std::string kBegin = R"("g": "g2", "baseSeq": "20", "authoritativeFrom": 3, "mrv": "m")";
const std::string kNoMore = R"(, "reads": [], "tombstones": [], "complete": true)";

}  // namespace

class SyncSeqSnapshotTest : public SyncFixture {
protected:
    ~SyncSeqSnapshotTest() override { ResetServerClock(); }
};

TEST_F(SyncSeqSnapshotTest, ReplacesTheStreamWhenTheLastPageHasComeAndCatchesUpFromThere) {
    PutCursor("room/a", 5, "DISABLED");
    store->Apply("room/a", ParseJsonUtf8(R"({"key": "old", "text": "gone"})"));
    SetServerClock(1'000'000);
    engine.Reconcile("room/a", Tell("a"));
    EXPECT_EQ(JsonToUtf8(Await("GetCommSnapshot")), R"({"d":"room","limit":200,"s":"a"})");
    clock.Advance(60'000ms);
    Reply("GetCommSnapshot", kBegin + R"(, "items": [{"seq": 9, "iv": 21, "key": "x", "text": "one"}],
                       "reads": [], "tombstones": [], "next": "")");
    EXPECT_EQ(JsonToUtf8(Await("GetCommSnapshot")), R"({"d":"room","limit":200,"page":"","s":"a"})");
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("old=gone"));
    EXPECT_EQ(GetCursor("room/a"), "RESETTING 0");
    Reply("GetCommSnapshot", R"("g": "g2", "items": [{"seq": 12, "key": "y", "text": "two"}])" + kNoMore);

    EXPECT_EQ(JsonToUtf8(Await("GetCommDiff")),
              R"({"after":"20","d":"room","g":"g2","limit":200,"mrv":"m","s":"a"})");
    Settle();
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("x=one", "y=two"));
    EXPECT_EQ(GetCursor("room/a"), "CATCHING_UP 20");
    // What came into being while the pages came isn't in them.
    EXPECT_NEAR(room.snapshotTakenAt, 1'000'000, 10'000);

    Reply("GetCommDiff", R"("coveredTo": 21, "events": [{"seq": 21, "key": "x", "text": "older"}])");
    AwaitTold("a ok");
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("x=one", "y=two"));
    EXPECT_EQ(GetCursor("room/a"), "LIVE 21");
}

TEST_F(SyncSeqSnapshotTest, FetchesAnewWhateverCannotBeContinued) {
    for (const auto& [stream, state, request] :
         std::vector<std::array<std::string, 3>>{{"msg", "", "GetCommSnapshot"},
                                                 {"msg", "RESETTING", "GetCommSnapshot"},
                                                 {"msg", "DISABLED", "GetCommSnapshot"},
                                                 {"room/a", "INACTIVE", "GetCommSnapshot"},
                                                 {"msg", "INACTIVE", "GetCommDiff"},
                                                 {"room/a", "CATCHING_UP", "GetCommDiff"}}) {
        BeginAnew();
        if (!state.empty()) PutCursor(stream, 5, state);
        engine.Reconcile(stream);
        EXPECT_EQ(AwaitNext(), request) << stream << " " << state;
    }
}

TEST_F(SyncSeqSnapshotTest, LeavesWhatIsStoredWhenAPageIsNotUsable) {
    store->Apply("room/a", ParseJsonUtf8(R"({"key": "old", "text": "kept"})"));
    const std::string noItems = R"(, "items": [])" + kNoMore;
    for (const std::string& page : std::vector<std::string>{
             R"("g": "g2", "authoritativeFrom": 3)" + noItems, R"("g": "g2", "baseSeq": 20)" + noItems,
             R"("g": "g2", "baseSeq": 20, "authoritativeFrom": 0)" + noItems,
             R"("g": "g2", "baseSeq": "9223372036854775807", "authoritativeFrom": 3)" + noItems,
             R"("g": "", "baseSeq": 20, "authoritativeFrom": 3)" + noItems,
             R"("d": "uch", )" + kBegin + noItems, R"("s": "b", )" + kBegin + noItems, kBegin + kNoMore,
             kBegin + R"(, "items": [{"key": "x", "iv": 1.5}])" + kNoMore,
             kBegin + R"(, "items": [{"key": "x", "room": "b", "gone": true}])" + kNoMore,
             kBegin + R"(, "items": [], "reads": [], "tombstones": [])"}) {
        BeginAnew();
        engine.Reconcile("room/a", Tell("a"));
        Reply("GetCommSnapshot", page);
        EXPECT_EQ(AwaitNext(), "a failed") << page;
    }
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("old=kept"));
    EXPECT_EQ(GetCursor("room/a"), "RESETTING 0");
}

TEST_F(SyncSeqSnapshotTest, RefusesALaterPageOfAnotherGeneration) {
    for (const char* gen : {R"("g": "g3", )", R"("g": null, )"}) {
        BeginAnew();
        engine.Reconcile("msg", Tell("msg"));
        Reply("GetCommSnapshot", kBegin + R"(, "items": [], "reads": [], "tombstones": [], "next": "2")");
        Reply("GetCommSnapshot", std::string(gen) + R"("items": [])" + kNoMore);
        EXPECT_EQ(AwaitNext(), "msg failed") << gen;
    }
}

TEST_F(SyncSeqSnapshotTest, BeginsAgainWhenItExpiresButNotForever) {
    engine.Reconcile("msg", Tell("msg"));
    for (const char* code : {"-48", "-45"}) {
        Reply("GetCommSnapshot", kBegin + R"(, "items": [{"seq": 9, "key": "x", "text": "stale"}],
                                              "reads": [], "tombstones": [], "next": "2")");
        EXPECT_EQ(Await("GetCommSnapshot")["page"], "2");
        Reply("GetCommSnapshot", std::string(R"("errorCode": )") + code);
        EXPECT_FALSE(Await("GetCommSnapshot").isMember("page"));
    }
    Reply("GetCommSnapshot", R"("errorCode": -48)");
    EXPECT_EQ(AwaitNext(), "msg failed");
    EXPECT_EQ(GetCursor("msg"), "RESETTING 0");
}

TEST_F(SyncSeqSnapshotTest, TakesAnEmptyStreamForOne) {
    store->Apply("msg", ParseJsonUtf8(R"({"key": "old", "text": "gone"})"));
    engine.Reconcile("msg");
    Reply("GetCommSnapshot", kBegin + R"(, "items": [])" + kNoMore);
    Await("GetCommDiff");
    Settle();
    EXPECT_THAT(store->GetItems("msg"), ElementsAre());
}

TEST_F(SyncSeqSnapshotTest, CannotEndTheReFetchOfAnother) {
    store->Apply("msg", ParseJsonUtf8(R"({"key": "old", "text": "kept"})"));
    engine.Reconcile("msg", Tell("msg"));
    Await("GetCommSnapshot");
    const SyncStreamRow other{.stream = "msg", .gen = {}, .state = "RESETTING", .resetId = "other"};
    ASSERT_TRUE(store->PutSyncStream(other, 1));
    Reply("GetCommSnapshot", kBegin + R"(, "items": [{"seq": 9, "key": "x", "text": "one"}])" + kNoMore);
    AwaitTold("msg failed");
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("old=kept"));
}

TEST_F(SyncSeqSnapshotTest, LeavesARoomThatTheUserIsNotIn) {
    engine.Reconcile("room/a", Tell("a"));
    Reply("GetCommSnapshot", R"("errorCode": -44)");
    EXPECT_EQ(AwaitNext(), "a ok");
    EXPECT_EQ(GetCursor("room/a"), "INACTIVE 0");
    engine.Reconcile("msg", Tell("msg"));
    Reply("GetCommSnapshot", R"("errorCode": -44)");
    AwaitTold("msg failed");
}
