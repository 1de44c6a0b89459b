#include "messenger/sync/SyncSeqEngine.h"

#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""ms;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

using SyncSeqEngine = SyncFixture;

TEST_F(SyncSeqEngine, AgreesWithTheServerOnDomainsThatCanGoTogether) {
    EXPECT_EQ(JsonToUtf8(engine.BuildHiOffer()),
              R"({"domains":["msg","noti","room","uch","sentread"],"v":1})");

    for (const auto& [reply, domains] : std::vector<std::pair<std::string, std::vector<std::string>>>{
             {R"({"v": 1, "domains": ["room", "noti", "noti", "other", 7]})", {"noti"}},
             {R"({"v": 1, "domains": ["sentread", "uch", "room"]})", {"room", "uch"}},
             {R"({"v": 1, "domains": ["msg"]})", {"msg"}},
             {R"({"v": 2, "domains": ["msg"]})", {}},
             {R"({"v": 1, "domains": "msg"})", {}},
             {"null", {}}}) {
        engine.OnHiResponse(ParseJsonUtf8(reply));
        std::vector<std::string> negotiated;
        for (const std::string& domain : SyncSeqKnownDomains()) {
            if (engine.IsNegotiated(domain)) negotiated.push_back(domain);
        }
        EXPECT_EQ(negotiated, domains) << reply;
        EXPECT_EQ(engine.IsActive(), !domains.empty()) << reply;
    }
}

TEST_F(SyncSeqEngine, StoresPagesWithTheCursorAndMarksTheStreamLive) {
    PutCursor("msg", 5, "CATCHING_UP");
    engine.Reconcile("msg", Tell("msg"));
    EXPECT_EQ(JsonToUtf8(Await("GetCommDiff")), R"({"after":"5","d":"msg","g":"g1","limit":200})");
    Reply("GetCommDiff", R"("events": [{"seq": 6, "key": "a", "text": "one"}], "coveredTo": 6,
                            "hasMore": true, "token": "next")");
    EXPECT_EQ(JsonToUtf8(Await("GetCommDiff")),
              R"({"after":"6","d":"msg","g":"g1","limit":200,"token":"next"})");
    Reply("GetCommDiff", R"("events": [{"seq": 8, "key": "b", "text": "two"}], "coveredTo": "9")");
    AwaitTold("msg ok");
    EXPECT_THAT(TakeTold(), ElementsAre("applied msg", "applied msg", "msg ok"));
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=one", "b=two"));
    EXPECT_EQ(GetCursor("msg"), "LIVE 9");
}

TEST_F(SyncSeqEngine, TakesNothingOfAPageThatCannotBeStored) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("msg"));
    Reply("GetCommDiff", R"("coveredTo": 7, "events": [{"seq": 6, "key": "a", "text": "one"},
                                                      {"seq": 7, "key": "b", "text": "unstorable"}])");
    AwaitTold("msg failed");
    EXPECT_THAT(TakeTold(), ElementsAre("msg failed"));
    EXPECT_THAT(store->GetItems("msg"), IsEmpty());
    EXPECT_EQ(GetCursor("msg"), "LIVE 5");
}

TEST_F(SyncSeqEngine, RunsOnceMoreForAllWhoAskWhileAFlowRuns) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("first"));
    Await("GetCommDiff");
    engine.Reconcile("msg", Tell("second"));
    engine.Reconcile("msg", Tell("third"));
    Reply("GetCommDiff", R"("events": [])");
    AwaitTold("first ok");
    Reply("GetCommDiff", R"("events": [])");
    AwaitTold("third ok");
    EXPECT_THAT(TakeTold(), ElementsAre("first ok", "second ok", "third ok"));
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
}

TEST_F(SyncSeqEngine, DropsAllWorkWhenTheConnectionEnds) {
    PutCursor("msg", 5);
    PutCursor("noti", 5);
    engine.Reconcile("msg", Tell("msg"));
    engine.Reconcile("msg", [this](SyncSeqResult result) {
        Tell("joined")(result);
        engine.Reconcile("msg", Tell("again"));
    });
    engine.Reconcile("noti", Tell("noti"));
    Await("GetCommDiff");
    Await("GetNotiDiff");
    const SyncGeneration before = engine.Generation();

    // One page is on its way into the store, the other comes too late.
    const std::string page = R"("events": [{"seq": 6, "key": "a", "text": "late"}], "coveredTo": 6)";
    {
        const auto busy = store->LockStore();
        Reply("GetCommDiff", page);
        engine.OnDisconnected();
    }
    EXPECT_FALSE(before.IsCurrent());
    EXPECT_THAT(TakeTold(),
                UnorderedElementsAre("msg dropped", "joined dropped", "again failed", "noti dropped"));
    Reply("GetNotiDiff", page);
    Settle();
    EXPECT_THAT(TakeTold(), IsEmpty());
    EXPECT_EQ(GetCursor("msg"), "LIVE 5");
    EXPECT_EQ(GetCursor("noti"), "LIVE 5");
    EXPECT_THAT(store->GetItems("msg"), IsEmpty());
}

TEST_F(SyncSeqEngine, RefusesWhatIsNoStreamOfThisConnection) {
    engine.OnHiResponse(ParseJsonUtf8(R"({"v": 1, "domains": ["msg", "uch", "room"]})"));
    for (const char* name : {"noti", "other", "room/", "msg/x", ""}) engine.Reconcile(name, Tell(name));
    EXPECT_THAT(TakeTold(),
                ElementsAre("noti failed", "other failed", "room/ failed", "msg/x failed", " failed"));
}

TEST_F(SyncSeqEngine, LeavesTheRefreshToTheCallerWhoAsked) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("asked"));
    Reply("GetCommDiff", R"("events": [{"seq": 6, "key": "a", "text": "one"}], "coveredTo": 6)");
    AwaitTold("asked ok");
    clock.Advance(300ms);
    EXPECT_THAT(TakeTold(), ElementsAre("applied msg", "asked ok"));
}
