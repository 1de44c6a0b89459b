#include "tests/messenger/sync/SyncFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

class SyncSeqHeadsTest : public SyncFixture {
protected:
    // Only the notes: one request asks about both of their domains.
    SyncSeqHeadsTest() {
        Connect();
        PutCursor("msg", 5);
        PutCursor("sentread", 7);
    }
    void Connect() { engine.OnHiResponse(ParseJsonUtf8(R"({"v": 1, "domains": ["msg", "sentread"]})")); }

    // The server has answered no heartbeat meanwhile, so the session needs a new line.
    void PassTenMinutes() {
        clock.Advance(11min);
        servers.SignIn("me");
    }
};

TEST_F(SyncSeqHeadsTest, AsksEveryTenMinutesAndParentsComeBeforeTheirChildren) {
    PassTenMinutes();
    EXPECT_EQ(JsonToUtf8(Await("GetCommHeads")),
              R"({"streams":[{"d":"msg","g":"g1","seq":"5"},{"d":"sentread","g":"g1","seq":"7"}]})");
    const std::string bothBehind = R"("streams": [{"d": "sentread", "status": "BEHIND"}, {"d": "other"},
                                                  {"d": "msg", "status": 2}, "msg"])";
    Reply("GetCommHeads", bothBehind);
    EXPECT_EQ(Await("GetCommDiff")["d"], "msg");
    Settle();
    servers.TakeAsked();
    Reply("GetCommDiff", R"("events": [])");
    EXPECT_EQ(Await("GetCommDiff")["d"], "sentread");
    Reply("GetCommDiff", R"("events": [])");
    Settle();

    PassTenMinutes();
    Reply("GetCommHeads", bothBehind);
    Reply("GetCommDiff", R"("errorCode": -43)");
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff")) << "after a parent that failed";
}

TEST_F(SyncSeqHeadsTest, AsksOnceMoreAfterSleep) {
    engine.OnResumeFromSleep();
    Reply("GetCommHeads", R"("streams": [{"d": "msg", "status": "CURRENT"}])");
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    PassTenMinutes();
    Await("GetCommHeads");
}

TEST_F(SyncSeqHeadsTest, ReconcilesWhatItKnowsToBeBehindWhateverTheServerSays) {
    for (const char* answer : {R"("errorCode": null, "streams": [{"d": "sentread", "status": "BEHIND"}])",
                               R"("errorCode": -1)", R"("streams": {})"}) {
        Connect();
        PutCursor("msg", 5, "CATCHING_UP");
        engine.OnResumeFromSleep();
        EXPECT_EQ(Await("GetCommHeads")["streams"].size(), 1u);
        Reply("GetCommHeads", answer);
        EXPECT_EQ(Await("GetCommDiff")["d"], "msg") << answer;
        Reply("GetCommDiff", R"("events": [])");
        Settle();
        EXPECT_FALSE(servers.IsWaiting("GetCommDiff")) << answer;
    }
    Connect();
    PutCursor("msg", 5, "CATCHING_UP");
    engine.OnResumeFromSleep();
    Await("GetCommHeads");
    servers.Fail("GetCommHeads");
    EXPECT_EQ(Await("GetCommDiff")["d"], "msg");
    Reply("GetCommDiff", R"("events": [])");
    Settle();
    clock.Advance(5s);
    Reply("GetCommHeads", R"("streams": [])");
    EXPECT_EQ(Await("GetCommDiff")["d"], "sentread") << "which the server told nothing of";
}

TEST_F(SyncSeqHeadsTest, ComesSoonAndThenLaterAndLaterWhileSomethingFails) {
    const auto expectNextAfter = [this](std::chrono::milliseconds pause) {
        Settle();
        clock.Advance(pause - 1ms);
        Settle();
        EXPECT_FALSE(servers.IsWaiting("GetCommHeads"));
        clock.Advance(1ms);
        Reply("GetCommHeads", R"("streams": [{"d": "sentread", "status": "CURRENT"}])");
        EXPECT_EQ(Await("GetCommDiff")["d"], "msg");
    };
    engine.Reconcile("msg");
    for (const auto pause : {5s, 10s, 20s}) {
        Reply("GetCommDiff", R"("errorCode": -43)");
        expectNextAfter(pause);
    }
    engine.Reconcile("sentread", Tell("sentread"));
    Settle();
    Reply("GetCommDiff", R"("errorCode": -43)");
    Reply("GetCommDiff", R"("errorCode": -43)");
    AwaitTold("sentread failed");
    clock.Advance(5s);
    EXPECT_EQ(Await("GetCommDiff")["d"], "msg") << "soon again for what hadn't failed before";
    Reply("GetCommDiff", R"("events": [])");
    EXPECT_EQ(Await("GetCommDiff")["d"], "sentread");
    Reply("GetCommDiff", R"("events": [])");
    Settle();
    clock.Advance(9min);
    Settle();
    EXPECT_EQ(AwaitNext(), "sentread failed") << "nothing more fails";
}

TEST_F(SyncSeqHeadsTest, TellsOfItsOwnChangesOnceForEachDomain) {
    PutCursor("msg", 5, "CATCHING_UP");
    for (int change = 6; change < 8; ++change) {
        engine.OnResumeFromSleep();
        if (change == 7) {
            Reply("GetCommHeads", R"("streams": [{"d": "msg", "status": "BEHIND"}])");
        } else {
            Reply("GetCommHeads", R"("streams": [])");
        }
        const std::string seq = std::to_string(change);
        Reply("GetCommDiff", R"("coveredTo": )" + seq + R"(, "events": [{"seq": )" + seq +
                                 R"(, "key": "a", "text": "one"}])");
        Settle();
    }
    EXPECT_THAT(TakeTold(), ElementsAre("applied msg", "applied msg"));
    clock.Advance(300ms);
    EXPECT_THAT(TakeTold(), ElementsAre("changed msg"));
}
