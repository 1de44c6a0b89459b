#include <future>

#include "tests/messenger/sync/SyncFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

using SyncSeqDiff = SyncFixture;

TEST_F(SyncSeqDiff, GoesOnByWhatTheServerAnswersInPlaceOfAPage) {
    for (const auto& [stream, answer, next] :
         std::vector<std::array<std::string, 3>>{{"msg", R"("errorCode": -40)", "GetCommSnapshot"},
                                                 {"msg", R"("errorCode": -41)", "GetCommSnapshot"},
                                                 {"msg", R"("errorCode": -42)", "GetCommSnapshot"},
                                                 {"msg", R"("errorCode": -43)", "msg failed"},
                                                 {"msg", R"("errorCode": null)", "msg failed"},
                                                 {"msg", R"("errorCode": -44)", "msg failed"},
                                                 {"room/a", R"("errorCode": -44)", "room/a ok"},
                                                 {"msg", R"("errorCode": -52)", "GetCommSnapshot"}}) {
        BeginAnew();
        PutCursor(stream, 5);
        engine.Reconcile(stream, Tell(stream));
        Reply("GetCommDiff", answer);
        EXPECT_EQ(AwaitNext(), next) << stream << ": " << answer;
    }
    EXPECT_EQ(GetCursor("room/a"), "INACTIVE 5");
}

TEST_F(SyncSeqDiff, RefusesPagesThatAreNotWhatWasAskedFor) {
    const std::string event = R"({"seq": 6, "key": "a", "text": "one", "room": "a"})";
    for (const std::string& page : std::vector<std::string>{
             R"("d": "uch", "events": [])", R"("s": "b", "events": [])", R"("g": "g2", "events": [])",
             R"("events": {})", R"("events": [7])", R"("coveredTo": 6.0, "events": [])",
             R"("coveredTo": "-6", "events": [])", R"("coveredTo": 4, "events": [])",
             R"("coveredTo": 7, "events": [)" + event + R"(, {"seq": -7, "key": "b"}])",
             R"("coveredTo": 7, "events": [)" + event + R"(, {"seq": 7, "key": "b", "room": "b"}])"}) {
        BeginAnew();
        PutCursor("room/a", 5);
        engine.Reconcile("room/a", Tell("a"));
        Reply("GetCommDiff", page);
        EXPECT_EQ(AwaitNext(), "a failed") << page;
        EXPECT_EQ(GetCursor("room/a"), "LIVE 5") << page;
    }
    EXPECT_THAT(store->GetItems("room/a"), IsEmpty());
}

TEST_F(SyncSeqDiff, AsksAgainWithoutAnExpiredTokenAndThenForTheWholeStream) {
    PutCursor("msg", 5);
    engine.Reconcile("msg");
    Reply("GetCommDiff", R"("events": [], "hasMore": true, "token": "old")");
    EXPECT_EQ(Await("GetCommDiff")["token"], "old");
    Reply("GetCommDiff", R"("errorCode": -45)");
    EXPECT_FALSE(Await("GetCommDiff").isMember("token"));
    Reply("GetCommDiff", R"("errorCode": -45)");
    Await("GetCommSnapshot");
}

TEST_F(SyncSeqDiff, StoresTheLastPageBeforeTheMembershipChanged) {
    PutCursor("room/a", 5);
    engine.Reconcile("room/a");
    Reply("GetCommDiff",
          R"("errorCode": -52, "coveredTo": 6, "events": [{"seq": 6, "key": "a", "text": "farewell"}])");
    EXPECT_EQ(Await("GetCommSnapshot")["d"], "uch");
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("a=farewell"));
    EXPECT_EQ(GetCursor("room/a"), "LIVE 6");
}

TEST_F(SyncSeqDiff, AppliesNoChangeOfAnItemTwiceAndEveryDeletion) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("msg"));
    // The item comes as it is by now, at version 8, so the event 8 brings nothing new.
    Reply("GetCommDiff", R"("hasMore": true, "coveredTo": 7, "events": [
        {"seq": 6, "iv": 8, "key": "a", "text": "new"}, {"seq": 7, "key": "b", "text": "two"}])");
    Reply("GetCommDiff", R"("coveredTo": 10, "events": [
        {"seq": 8, "key": "a", "text": "old"}, {"seq": 7, "key": "b", "eventType": "DEL"},
        {"seq": 9, "key": "c", "text": "three", "gone": true}, {"seq": 10, "key": "d", "text": "four"}])");
    AwaitTold("msg ok");
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=new", "d=four"));
}

TEST_F(SyncSeqDiff, GivesUpAStreamThatTheServerNeverLetsItContinue) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("msg"));
    for (int attempt = 0; attempt < 2; ++attempt) {
        Reply("GetCommDiff", R"("errorCode": -42)");
        Reply("GetCommSnapshot",
              R"("g": "g2", "items": [], "reads": [], "tombstones": [],
                 "baseSeq": 5, "authoritativeFrom": 1, "complete": true)");
    }
    Reply("GetCommDiff", R"("errorCode": -42)");
    EXPECT_EQ(AwaitNext(), "msg failed");
}

TEST_F(SyncSeqDiff, AsksForTheNextPageWhileOneIsBeingStoredAndForNoFurtherOne) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("msg"));
    Await("GetCommDiff");
    std::promise<void> mayStore, mayStoreMore;
    PostDbJob(DBQueue::Lane::Message, [&] { mayStore.get_future().wait(); });
    Reply("GetCommDiff", R"("hasMore": true, "coveredTo": 6, "events": [])");
    PostDbJob(DBQueue::Lane::Message, [&] { mayStoreMore.get_future().wait(); });
    EXPECT_EQ(Await("GetCommDiff")["after"], "6");
    Reply("GetCommDiff", R"("hasMore": true, "coveredTo": 7, "events": [])");
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    EXPECT_EQ(GetCursor("msg"), "LIVE 5");
    mayStore.set_value();

    // What was fetched counts, even when the next request fails.
    EXPECT_EQ(Await("GetCommDiff")["after"], "7");
    EXPECT_EQ(GetCursor("msg"), "LIVE 6");
    servers.Fail("GetCommDiff");
    EXPECT_THAT(TakeTold(), testing::Not(testing::Contains("msg failed")));
    mayStoreMore.set_value();
    AwaitTold("msg failed");
    EXPECT_EQ(GetCursor("msg"), "LIVE 7");
}
