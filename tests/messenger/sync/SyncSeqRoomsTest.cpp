#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""s;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

class SyncSeqRoomsTest : public SyncFixture {
protected:
    // The rooms asked about since the last time, one by one, in "diff a" or "snapshot b".
    std::vector<std::string> TakeAskedRooms() {
        Settle();
        std::vector<std::string> rooms;
        for (const std::string& line : servers.TakeAsked()) {
            const size_t space = line.find(' ');
            const std::string command = line.substr(0, space);
            const std::string room = JsonGetString(ParseJsonUtf8(line.substr(space)), "s");
            if (command == "GetCommDiff") rooms.push_back("diff " + room);
            if (command == "GetCommSnapshot") rooms.push_back("snapshot " + room);
        }
        return rooms;
    }
    void PutRooms(const std::vector<std::string>& rooms) {
        for (const std::string& code : rooms) PutCursor("room/" + code, 5);
    }
    // The check that soon follows a failure.
    void AwaitNextCheck() {
        PutCursor("uch", 5);
        clock.Advance(5s);
        Reply("GetCommHeads", R"("streams": [{"d": "uch", "status": "CURRENT"}])");
    }
    // A push tells the engine of a change in the list of rooms, and the change touches this room.
    void Touch(const std::string& code) {
        PutCursor("uch", 5);
        engine.HandlePush(0, ParseJsonUtf8(R"({"syncSeq": [{"d": "uch", "g": "g1", "from": 6, "to": 6}]})"),
                          {});
        EXPECT_EQ(Await("GetCommDiff")["d"], "uch");
        Reply("GetCommDiff", R"("events": [{"key": "k", "room": ")" + code + "\"}]");
        TakeAskedRooms();
    }
};

TEST_F(SyncSeqRoomsTest, ReconcilesEachRoomThatIsBehindIncompleteOrNew) {
    PutRooms({"fine", "late"});
    PutCursor("room/part", 3, "CATCHING_UP");
    PutCursor("room/left", 4, "INACTIVE");
    engine.ReconcileRooms(Tell("rooms"));
    EXPECT_EQ(JsonToUtf8(Await("GetCommHeads")),
              R"({"discover":["room"],"streams":[{"d":"room","g":"g1","s":"fine","seq":"5"},)"
              R"({"d":"room","g":"g1","s":"late","seq":"5"},{"d":"room","g":"g1","s":"part","seq":"3"}]})");
    Reply("GetCommHeads", R"("streams": [{"d": "room", "s": "fine", "status": "CURRENT"},
                                         {"d": "room", "s": "late", "status": "BEHIND"},
                                         {"d": "room", "s": "part", "status": "BEHIND"}, {"d": "room"}, 7],
                             "discovered": [{"s": "new"}, {"s": ""}])");
    EXPECT_THAT(TakeAskedRooms(), testing::UnorderedElementsAre("diff late", "diff part", "snapshot new"));
}

TEST_F(SyncSeqRoomsTest, RunsFourRoomsAtATimeAndToTheEndWhenOneFails) {
    PutRooms({"a", "b", "c", "d", "e", "f"});
    engine.ReconcileRooms(Tell("rooms"));
    Reply("GetCommHeads", R"("discovered": [{"s":"a"},{"s":"b"},{"s":"c"},{"s":"d"},{"s":"e"},{"s":"f"}])");
    EXPECT_EQ(TakeAskedRooms().size(), 4u);
    Reply("GetCommDiff", R"("errorCode": -43)");
    EXPECT_THAT(TakeAskedRooms(), ElementsAre("diff e"));
    for (int room = 0; room < 5; ++room) {
        EXPECT_THAT(TakeTold(), IsEmpty());
        Reply("GetCommDiff", R"("events": [])");
    }
    AwaitTold("rooms failed");

    AwaitNextCheck();
    Reply("GetCommHeads", R"("streams": [])");
    EXPECT_THAT(TakeAskedRooms(), Contains("diff a"));
}

TEST_F(SyncSeqRoomsTest, RunsOneMoreRoundForAllWhoAskMeanwhile) {
    PutRooms({"a"});
    engine.ReconcileRooms(Tell("first"));
    Await("GetCommHeads");
    engine.ReconcileRooms(Tell("second"));
    engine.Reconcile("room", Tell("third"));
    Reply("GetCommHeads", R"("streams": [])");
    EXPECT_THAT(TakeTold(), ElementsAre("first ok"));
    Reply("GetCommHeads", R"("streams": [])");
    EXPECT_THAT(TakeTold(), ElementsAre("second ok", "third ok"));
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommHeads"));
}

TEST_F(SyncSeqRoomsTest, FailsWithoutItsCursorsOrTheServersAnswer) {
    room.isStoreOpen = false;
    engine.ReconcileRooms(Tell("store"));
    EXPECT_EQ(AwaitNext(), "store failed");
    room.isStoreOpen = true;
    engine.ReconcileRooms(Tell("server"));
    Reply("GetCommHeads", R"("errorCode": null, "discovered": [{"s": "a"}])");
    AwaitTold("server failed");
    EXPECT_THAT(TakeAskedRooms(), IsEmpty());
    AwaitNextCheck();
    Reply("GetCommHeads", R"("discovered": [{"s": "a"}])");
    EXPECT_THAT(TakeAskedRooms(), Contains("snapshot a"));
}

TEST_F(SyncSeqRoomsTest, TellsWhenAllRoomsHaveComeAfterAFailure) {
    engine.SetOnRoomsRecovered([this] { told.push_back("recovered"); });
    PutRooms({"a", "b"});
    engine.ReconcileRooms(Tell("rooms"));
    Reply("GetCommHeads", R"("errorCode": 9)");
    AwaitTold("rooms failed");

    Touch("a");
    Reply("GetCommDiff", R"("events": [])");
    Settle();
    EXPECT_THAT(TakeTold(), Not(Contains("recovered"))) << "nobody has compared the other room";

    AwaitNextCheck();
    Reply("GetCommHeads", R"("streams": [{"d": "room", "s": "b", "status": "BEHIND"}])");
    Reply("GetCommDiff", R"("events": [])");
    AwaitTold("recovered");
}

TEST_F(SyncSeqRoomsTest, FollowsTheListOfRooms) {
    PutRooms({"a", "b"});
    Touch("a");
    EXPECT_EQ(Await("GetCommDiff")["s"], "a");
    Reply("GetCommDiff", R"("events": [])");
    EXPECT_THAT(TakeAskedRooms(), IsEmpty());
}

TEST_F(SyncSeqRoomsTest, ReconcilesARoomAgainThatIsTouchedAfterItsTurn) {
    PutRooms({"a"});
    engine.ReconcileRooms(Tell("rooms"));
    Reply("GetCommHeads", R"("discovered": [{"s": "a"}, {"s": "b"}])");
    Reply("GetCommDiff", R"("events": [])");
    Touch("a");
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    Reply("GetCommSnapshot", R"("errorCode": -44)");
    EXPECT_EQ(Await("GetCommDiff")["s"], "a");
}

TEST_F(SyncSeqRoomsTest, LeavesARoomToTheFlowThatHasAskedForTheListItself) {
    PutRooms({"a"});
    PutCursor("uch", 5);
    engine.ReconcileRooms(Tell("rooms"));
    Reply("GetCommHeads", R"("discovered": [{"s": "a"}])");
    Reply("GetCommDiff", R"("errorCode": -52)");
    Reply("GetCommDiff", R"("events": [{"key": "k", "room": "a"}])");
    Reply("GetCommSnapshot", R"("errorCode": -44)");
    AwaitTold("rooms ok");
    TakeAskedRooms();
    EXPECT_THAT(TakeAskedRooms(), IsEmpty());
    EXPECT_FALSE(servers.IsWaiting("GetCommSnapshot"));
}

TEST_F(SyncSeqRoomsTest, BringsTheListBeforeTheChatsOfARoomThatTookTheUserBack) {
    PutCursor("room/a", 4, "INACTIVE");
    PutCursor("uch", 5);
    const auto reconcile = [&] {
        engine.ReconcileRooms(Tell("rooms"));
        Reply("GetCommHeads", R"("discovered": [{"s": "a"}])");
        EXPECT_THAT(TakeAskedRooms(), ElementsAre("diff "));
    };
    reconcile();
    Reply("GetCommDiff", R"("errorCode": -43)");
    AwaitTold("rooms failed");
    EXPECT_EQ(GetCursor("room/a"), "INACTIVE 4") << "to be tried again";

    reconcile();
    Reply("GetCommDiff", R"("events": [{"key": "k", "room": "a"}])");
    EXPECT_THAT(TakeAskedRooms(), ElementsAre("snapshot a"));
}
