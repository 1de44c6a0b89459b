#include "messenger/sync/Replay.h"
#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""ms;
using testing::ElementsAre;
using testing::IsEmpty;

class SyncSeqFallbackTest : public SyncFixture {
protected:
    SyncSeqFallbackTest() {
        for (const char* domain : {"msg", "sentread", "noti", "room", "uch"}) {
            engine.SetLegacyRefetch(domain, [this, domain](std::function<void(bool)> done) {
                told.push_back(std::string("ordinary ") + domain);
                legacyDone = std::move(done);
            });
        }
    }

    bool HasTrace(const std::string& domain) {
        std::optional<bool> found;
        engine.CheckIncrementalTrace(domain, [&found](bool answer) { found = answer; });
        EXPECT_TRUE(WaitUntil([&] { return found.has_value(); }));
        return found.value_or(false);
    }

    void PushToRoom(const std::string& code, int seq) {
        Json::Value body;
        body["room"] = body["syncSeq"][0]["s"] = code;
        body["syncSeq"][0]["d"] = "room";
        body["syncSeq"][0]["g"] = "g1";
        body["syncSeq"][0]["from"] = body["syncSeq"][0]["to"] = seq;
        engine.HandlePush(ItemAdapter::kItemPush, body,
                          {[this, code] {
                               told.push_back("push for " + code);
                               throw std::runtime_error("a handler that stumbles over it");
                           },
                           {},
                           {}});
    }

    std::function<void(bool)> legacyDone;
};

TEST_F(SyncSeqFallbackTest, FetchesAllRoomsTheOrdinaryWayOnceWhenTheServerStopsNumberingThem) {
    for (const char* stream : {"room/a", "room/b", "uch"}) {
        PutCursor(stream, 5);
        engine.Reconcile(stream, Tell(stream));
        Await("GetCommDiff");
        Settle();
    }
    engine.Reconcile("uch", Tell("joined"));
    engine.ReconcileRooms(Tell("rooms"));
    PutCursor("room/c", 5);
    PushToRoom("a", 7);  // held while the flow runs
    PushToRoom("c", 7);  // waits for 6
    Settle();

    // A page of one room is on its way into the store when another room hears it.
    {
        const auto busy = store->LockStore();
        Reply("GetCommDiff", R"("coveredTo": 6, "events": [{"seq": 6, "key": "x", "text": "last"}])");
        Reply("GetCommDiff", R"("errorCode": -46)");
        EXPECT_THAT(TakeTold(),
                    ElementsAre("push for a", "push for c", "room/a failed", "uch failed", "joined failed"));
        EXPECT_FALSE(engine.IsNegotiated("room") || engine.IsNegotiated("uch"));
        EXPECT_TRUE(engine.IsNegotiated("msg"));
        EXPECT_FALSE(WaitUntil([this] { return !told.empty(); }, 50ms)) << "before the page is stored";
    }
    AwaitTold("ordinary room");
    EXPECT_THAT(store->GetItems("room/a"), ElementsAre("x=last"));
    EXPECT_THAT(TakeTold(), ElementsAre("applied room", "ordinary room"));

    servers.AnswerAllLate();
    EXPECT_THAT(TakeTold(), ElementsAre("rooms failed"));
    legacyDone(true);
    AwaitTold("room/b ok");
    EXPECT_THAT(TakeTold(), ElementsAre("room/b ok"));
    for (const char* stream : {"room/a", "room/b", "room/c", "uch"}) {
        EXPECT_THAT(GetCursor(stream), testing::StartsWith("DISABLED")) << stream;
    }
}

TEST_F(SyncSeqFallbackTest, SwitchesOffWhatTheDomainTakesWithIt) {
    for (const auto& [domain, off] : std::vector<std::pair<std::string, std::vector<std::string>>>{
             {"msg", {"msg", "sentread"}}, {"sentread", {"sentread"}}, {"noti", {"noti"}}}) {
        BeginAnew();
        for (const char* stream : {"msg", "sentread", "noti"}) PutCursor(stream, 5);
        engine.Reconcile(domain, Tell(domain));
        Reply(domain == "noti" ? "GetNotiDiff" : "GetCommDiff", R"("errorCode": -46)");
        AwaitTold("ordinary " + domain);
        legacyDone(true);
        AwaitTold(domain + " ok");
        for (const char* stream : {"msg", "sentread", "noti"}) {
            const bool isOff = std::ranges::count(off, stream) > 0;
            EXPECT_EQ(engine.IsNegotiated(stream), !isOff) << domain << " " << stream;
            EXPECT_EQ(GetCursor(stream), isOff ? "DISABLED 5" : "LIVE 5") << domain << " " << stream;
        }
    }
}

TEST_F(SyncSeqFallbackTest, KeepsTheTraceUntilEverythingHasComeTheOrdinaryWay) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("msg"));
    Reply("GetCommDiff", R"("errorCode": -46)");
    AwaitTold("ordinary msg");
    legacyDone(false);
    AwaitTold("msg failed");
    EXPECT_TRUE(HasTrace("msg"));

    engine.ClearIncrementalTrace("msg");
    EXPECT_FALSE(HasTrace("msg"));
}

TEST_F(SyncSeqFallbackTest, FindsATraceInAnyRoomAndClearsAll) {
    EXPECT_FALSE(HasTrace("room"));
    PutCursor("room/a", 5, "DISABLED");
    PutCursor("room/b", 5);
    PutCursor("uch", 5);
    EXPECT_TRUE(HasTrace("room"));
    engine.ClearIncrementalTrace("room");
    EXPECT_TRUE(HasTrace("room")) << "of a domain that the engine still keeps";

    engine.OnHiResponse({});
    engine.ClearIncrementalTrace("room");
    EXPECT_FALSE(HasTrace("room"));
    EXPECT_TRUE(HasTrace("uch"));
    EXPECT_FALSE(HasTrace("other"));
}

TEST_F(SyncSeqFallbackTest, LooksIntoTheListOfRoomsWhenAMembershipChanged) {
    using Membership = OwnMembership;
    for (const auto& [membership, next, cursor] :
         std::vector<std::tuple<Membership, std::string, std::string>>{
             {Membership::Member, "GetCommSnapshot", "RESETTING 0"},
             {Membership::NoMember, "a ok", "INACTIVE 5"},
             {Membership::Unreadable, "a failed", "LIVE 5"}}) {
        BeginAnew();
        PutCursor("room/a", 5);
        PutCursor("uch", 5);
        room.membership = membership;
        engine.Reconcile("room/a", Tell("a"));
        Reply("GetCommDiff", R"("errorCode": -52)");
        EXPECT_EQ(Await("GetCommDiff")["d"], "uch");
        Reply("GetCommDiff", R"("events": [])");
        EXPECT_EQ(AwaitNext(), next);
        EXPECT_EQ(GetCursor("room/a"), cursor);
    }
}

TEST_F(SyncSeqFallbackTest, LeavesARoomForLaterWhenItsMembershipDoesNotSettle) {
    PutCursor("uch", 5);
    PutCursor("room/a", 5);
    engine.Reconcile("room/a", Tell("list"));
    Reply("GetCommDiff", R"("errorCode": -52)");
    Reply("GetCommDiff", R"("errorCode": -43)");
    EXPECT_EQ(AwaitNext(), "list failed");
    EXPECT_EQ(GetCursor("room/a"), "LIVE 5");

    TakeTold();
    engine.Reconcile("room/a", Tell("again"));
    Reply("GetCommDiff", R"("errorCode": -52)");
    Reply("GetCommDiff", R"("events": [])");
    Reply("GetCommSnapshot", R"("g": "g2", "items": [], "reads": [], "tombstones": [],
                                "baseSeq": 5, "authoritativeFrom": 1, "complete": true)");
    Reply("GetCommDiff", R"("errorCode": -52)");
    EXPECT_EQ(AwaitNext(), "again failed");
}

TEST_F(SyncSeqFallbackTest, FetchesEverythingAnewOnceAfterARepairThatWasCutOff) {
    for (const bool isCutOff : {true, false}) {
        for (const char* stream : {"room/a", "uch"}) PutCursor(stream, 5);
        if (isCutOff) BeginReplay(*store);
        engine.OnHiResponse(ParseJsonUtf8(R"({"v": 1, "domains": ["room", "uch"]})"));
        Settle();
        for (const char* stream : {"room/a", "uch"}) {
            EXPECT_EQ(GetCursor(stream), isCutOff ? "DISABLED 5" : "LIVE 5") << stream;
        }
    }
}
