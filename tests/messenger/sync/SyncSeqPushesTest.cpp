#include <random>

#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""ms;
using testing::ElementsAre;
using testing::IsEmpty;

class SyncSeqPushes : public SyncFixture {
protected:
    // An entry of "syncSeq": "msg 6-6", "room/r1 6-8".
    static Json::Value Envelope(const std::string& text, const std::string& gen = "g1") {
        const size_t space = text.find(' ');
        const size_t dash = text.find('-', space);
        Json::Value envelope;
        envelope["d"] = StreamDomain(text.substr(0, space));
        if (envelope["d"] == "room") envelope["s"] = StreamRoomCode(text.substr(0, space));
        envelope["g"] = gen;
        envelope["from"] = text.substr(space + 1, dash - space - 1);
        envelope["to"] = text.substr(dash + 1);
        return envelope;
    }

    // Pushes {"key": key, "text": key}. What becomes of it is told as "key delivered", "key applied" or "key
    // covered".
    bool Push(const std::string& key, const std::vector<Json::Value>& envelopes, const std::string& room = "",
              const std::string& text = "", int pushCode = ItemAdapter::kItemPush) {
        Json::Value body;
        body["key"] = key;
        body["text"] = text.empty() ? key : text;
        if (!room.empty()) body["room"] = room;
        for (const Json::Value& envelope : envelopes) body["syncSeq"].append(envelope);
        const auto tell = [this, key](const std::string& what) {
            return [this, line = key + " " + what] { told.push_back(line); };
        };
        return engine.HandlePush(pushCode, body, {tell("delivered"), tell("applied"), tell("covered")});
    }
    bool Push(const std::string& key, const std::string& envelope) { return Push(key, {Envelope(envelope)}); }

    void ReplyNothingNew() { Reply("GetCommDiff", R"("events": [])"); }
};

TEST_F(SyncSeqPushes, AreStoredWithTheCursorWhenTheyFollowIt) {
    PutCursor("msg", 5);
    PutCursor("room/r1", 2);
    EXPECT_TRUE(Push("a", "msg 6-6"));
    EXPECT_TRUE(Push("b", "msg 7-9"));
    EXPECT_TRUE(Push("c", {Envelope("room/r1 3-3")}, "r1"));
    AwaitTold("b applied");
    AwaitTold("c applied");
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=a", "b=b"));
    EXPECT_THAT(store->GetItems("room/r1"), ElementsAre("c=c"));
    EXPECT_EQ(GetCursor("msg"), "LIVE 9");
    EXPECT_EQ(GetCursor("room/r1"), "LIVE 3");
    EXPECT_EQ(std::ranges::count(told, "applied msg"), 2);

    // Only a single change says which version of its item it is.
    const auto versions = store->Query("SELECT * FROM sync_item_ver WHERE stream = 'msg'");
    ASSERT_EQ(versions->size(), 1);
    std::optional<int64_t> version;
    EXPECT_TRUE(store->ReadSyncItemVersion("msg", "a", "g1", version));
    EXPECT_EQ(version, 6);
}

TEST_F(SyncSeqPushes, GoTheirWayByWhatTheStoreHas) {
    struct Case {
        const char* push;
        const char* gen;
        const char* state;
        const char* told;  // empty: the server is asked for what it brings
        bool isAsked;
        const char* text = "hello";
        bool isStoreOpen = true;
        bool isReady = true;
    };
    for (const Case& test : {
             Case{"msg 4-5", "g1", "LIVE", "push covered", false},
             Case{"msg 4-5", "g1", "CATCHING_UP", "push covered", false},
             Case{"msg 6-6", "g1", "CATCHING_UP", "", true},
             Case{"msg 6-6", "g2", "LIVE", "", true},
             Case{"msg 5-6", "g1", "LIVE", "", true},
             Case{"msg 6-6", "g1", "LIVE", "", true, "unstorable"},
             Case{"msg 6-6", "g1", "LIVE", "push delivered", true, "hello", true, false},
             Case{"msg 6-6", "g1", "LIVE", "push delivered", false, "hello", false},
         }) {
        SCOPED_TRACE(std::string(test.push) + " " + test.gen + " " + test.state + " " + test.text);
        PutCursor("msg", 5, test.state);
        msg.isStoreOpen = test.isStoreOpen;
        msg.isPushReady = test.isReady;
        EXPECT_TRUE(Push("push", {Envelope(test.push, test.gen)}, "", test.text));
        Settle();
        EXPECT_EQ(servers.IsWaiting("GetCommDiff"), test.isAsked);
        if (test.isAsked) ReplyNothingNew();
        Settle();
        const std::string told = test.told;
        EXPECT_EQ(TakeTold(), told.empty() ? std::vector<std::string>() : std::vector{told});
        EXPECT_THAT(store->GetItems("msg"), IsEmpty());
        EXPECT_EQ(GetCursor("msg"), test.isAsked ? "LIVE 5" : std::string(test.state) + " 5");
    }
}

TEST_F(SyncSeqPushes, ShowWhileTheServerDoesNotAnswer) {
    PutCursor("msg", 5);
    Push("b", "msg 7-7");
    Settle();
    clock.Advance(1500ms);
    Await("GetCommDiff");
    Push("c", "msg 8-8");
    clock.Advance(4900ms);
    EXPECT_THAT(TakeTold(), IsEmpty());
    clock.Advance(100ms);
    EXPECT_THAT(TakeTold(), ElementsAre("b delivered", "c delivered"));

    // An answer from before the last of them.
    Reply("GetCommDiff", R"("events": [{"seq": 7, "key": "b", "text": "b"}], "coveredTo": 7)");
    EXPECT_EQ(Await("GetCommDiff")["after"], "7");
}

TEST_F(SyncSeqPushes, ShowWhileTheServerSendsTheWholeStreamAndStayWhenItLacksThem) {
    PutCursor("room/r1", 5, "DISABLED");
    engine.Reconcile("room/r1", Tell("flow"));
    const auto push = [this](const std::string& key, int seq, const std::string& gen = "g2") {
        const std::string number = std::to_string(seq);
        Push(key, {Envelope("room/r1 " + number + "-" + number, gen)}, "r1");
    };
    Await("GetCommSnapshot");
    push("covered", 20);
    push("newer", 21);
    push("newer", 21);
    push("unstorable", 22);
    push("of before", 30, "g1");
    clock.Advance(4900ms);
    EXPECT_THAT(TakeTold(), IsEmpty());
    clock.Advance(100ms);
    EXPECT_THAT(TakeTold(), ElementsAre("covered delivered", "newer delivered", "newer covered",
                                        "unstorable delivered", "of before delivered"));
    push("newer", 21);
    push("last", 23);
    clock.Advance(5000ms);
    EXPECT_THAT(TakeTold(), ElementsAre("newer covered", "last delivered"));

    Reply("GetCommSnapshot", R"("errorCode": -48)");  // it has expired, and begins again
    Reply("GetCommSnapshot",
          R"("g": "g2", "baseSeq": 20, "authoritativeFrom": 1, "reads": [], "tombstones": [],
                                "complete": true, "items": [{"seq": 20, "key": "covered", "text": "edited"}])");
    EXPECT_EQ(Await("GetCommDiff")["after"], "20");
    Settle();
    EXPECT_THAT(store->GetItems("room/r1"), ElementsAre("covered=edited", "last=last", "newer=newer"));
    Reply("GetCommDiff", R"("coveredTo": 23, "events": [{"seq": 21, "key": "newer", "text": "edited"}])");
    EXPECT_EQ(Await("GetCommDiff")["after"], "23");
    ReplyNothingNew();
    Settle();
    std::erase(told, "applied room");
    EXPECT_THAT(TakeTold(), ElementsAre("flow ok"));
    EXPECT_THAT(store->GetItems("room/r1"), ElementsAre("covered=edited", "last=last", "newer=edited"));
}

TEST_F(SyncSeqPushes, ShowBeforeWhatFollowsThemTheOrdinaryWay) {
    PutCursor("msg", 5);
    Push("chat", "msg 7-7");
    Settle();
    Push("its edit", {Envelope("msg 8-8")}, "", "", ItemAdapter::kItemPush + 1);
    EXPECT_THAT(TakeTold(), ElementsAre("chat delivered", "its edit delivered"));
    Await("GetCommDiff");
    Push("chat", "msg 9-9");
    Push("its edit", {Envelope("msg 10-10")}, "", "", ItemAdapter::kItemPush + 1);
    EXPECT_THAT(TakeTold(), ElementsAre("chat delivered", "its edit delivered"));
}

// The line lags behind the answers, after sleep for instance.
TEST_F(SyncSeqPushes, DoNotSetBackWhatAnAnswerHasBroughtSince) {
    const auto pushEdit = [this](const std::vector<Json::Value>& envelopes) {
        Push("edit", envelopes, "", "", ItemAdapter::kItemPush + 1);
    };
    PutCursor("msg", 5);
    PutCursor("sentread", 5);
    engine.Reconcile("msg");
    Await("GetCommDiff");
    Push("chat", "msg 6-6");
    Reply("GetCommDiff", R"("coveredTo": 9, "hasMore": true,
                            "events": [{"seq": 9, "key": "chat", "text": "newest"}])");
    pushEdit({Envelope("msg 7-7")});
    EXPECT_THAT(TakeTold(), ElementsAre("chat applied", "edit applied")) << "the pages may not know of them";
    pushEdit({Envelope("msg 9-9")});
    EXPECT_THAT(TakeTold(), ElementsAre("edit delivered")) << "nothing has followed it";
    pushEdit({Envelope("msg 8-8"), Envelope("sentread 6-6")});
    EXPECT_THAT(TakeTold(), ElementsAre("edit applied"));
    ReplyNothingNew();
    EXPECT_EQ(Await("GetCommDiff")["d"], "sentread") << "the rest of it is fetched";
}

TEST_F(SyncSeqPushes, GoTheOrdinaryWayWhenTheStoreCannotTakeTheAnswer) {
    PutCursor("msg", 5);
    Push("a", "msg 7-7");
    Settle();
    clock.Advance(1500ms);
    Reply("GetCommDiff", R"("coveredTo": 9, "events": [{"seq": 9, "key": "b", "text": "unstorable"}])");
    Settle();
    EXPECT_THAT(TakeTold(), ElementsAre("a delivered"));
}

TEST_F(SyncSeqPushes, OfAnUnknownRoomGoTheOrdinaryWay) {
    EXPECT_TRUE(Push("a", {Envelope("room/r1 1-1")}, "r1"));
    AwaitTold("a delivered");
    EXPECT_EQ(GetCursor("room/r1"), "none");
}

TEST_F(SyncSeqPushes, ThatNoDomainCanApplyAloneAreDeliveredAndFetchedAgain) {
    for (const char* stream : {"msg", "sentread", "room/r1", "uch"}) PutCursor(stream, 5);
    const auto ask = [this](const std::vector<std::string>& domains) {
        for (const std::string& domain : domains) {
            EXPECT_EQ(Await("GetCommDiff")["d"], domain);
            ReplyNothingNew();
        }
        Settle();
        EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    };
    EXPECT_TRUE(Push("two", {Envelope("msg 6-6"), Envelope("sentread 6-6")}));
    EXPECT_THAT(TakeTold(), ElementsAre("two delivered"));
    ask({"msg", "sentread"});
    EXPECT_TRUE(Push("other room", {Envelope("room/r1 6-6")}, "r2"));
    ask({"room"});
    EXPECT_TRUE(Push("other code", {Envelope("uch 6-6")}, "", "", ItemAdapter::kItemPush + 1));
    ask({"uch"});
    EXPECT_THAT(TakeTold(), ElementsAre("other room delivered", "other code delivered"));

    // These don't concern the engine.
    engine.OnHiResponse(ParseJsonUtf8(R"({"v": 1, "domains": ["msg"]})"));
    EXPECT_FALSE(Push("none", std::vector<Json::Value>()));
    EXPECT_FALSE(Push("not agreed", "noti 6-6"));
    EXPECT_FALSE(Push("backwards", "msg 6-5"));
    EXPECT_FALSE(engine.HandlePush(ItemAdapter::kItemPush, "text", {}));
    // Of two, one that is agreed is left.
    EXPECT_TRUE(Push("one", {Envelope("msg 6-6"), Envelope("sentread 6-6")}));
    AwaitTold("one applied");
}

TEST_F(SyncSeqPushes, WaitForTheOneBeforeThemAndFollowItInOrder) {
    PutCursor("msg", 5);
    for (const char* envelope : {"msg 9-9", "msg 7-8", "msg 7-7"}) Push(envelope, envelope);
    Settle();
    EXPECT_THAT(TakeTold(), IsEmpty());
    Push("msg 6-6", "msg 6-6");
    AwaitTold("msg 9-9 applied");
    std::erase(told, "applied msg");
    EXPECT_THAT(TakeTold(), ElementsAre("msg 6-6 applied", "msg 7-8 applied", "msg 9-9 applied"));
    EXPECT_EQ(GetCursor("msg"), "LIVE 9");
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
}

TEST_F(SyncSeqPushes, AreFetchedWhenTheOneBeforeThemDoesNotCome) {
    PutCursor("msg", 5);
    Push("b", "msg 7-7");
    Settle();
    clock.Advance(1499ms);
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    clock.Advance(1ms);
    Reply("GetCommDiff", R"("events": [{"seq": 6, "key": "a", "text": "one"},
                                       {"seq": 7, "key": "b", "text": "two"}], "coveredTo": 7)");
    Settle();
    EXPECT_EQ(GetCursor("msg"), "LIVE 7");
    // Nothing of it is left to come again.
    Push("c", "msg 8-8");
    AwaitTold("c applied");
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=one", "b=two", "c=c"));
}

TEST_F(SyncSeqPushes, GoTheOrdinaryWayWhenTheServerDoesNotSendThemAgain) {
    struct Case {
        const char* push;
        const char* state;
        const char* text;
    };
    for (const Case& test :
         {Case{"msg 7-7", "LIVE", "waits for 6"}, Case{"msg 6-6", "CATCHING_UP", "undecided"},
          Case{"msg 6-6", "LIVE", "unstorable"}}) {
        BeginAnew();
        PutCursor("msg", 5, test.state);
        Push("push", {Envelope(test.push)}, "", test.text);
        Settle();
        clock.Advance(1500ms);
        Await("GetCommDiff");
        EXPECT_THAT(TakeTold(), IsEmpty());
        Reply("GetCommDiff", R"("errorCode": -43)");
        EXPECT_THAT(TakeTold(), ElementsAre("push delivered")) << test.text;
        clock.Advance(5000ms);
        Settle();
        while (servers.IsWaiting("GetCommHeads")) Reply("GetCommHeads", R"("streams": [])");
        EXPECT_EQ(Await("GetCommDiff")["after"], "5") << test.text;
    }
}

TEST_F(SyncSeqPushes, WaitForTheFlowOfTheirStream) {
    PutCursor("msg", 5);
    Push("b", "msg 7-7");  // the flow begins before this is judged
    engine.Reconcile("msg", Tell("flow"));
    Await("GetCommDiff");
    Push("a", "msg 6-6");
    Settle();
    EXPECT_THAT(TakeTold(), IsEmpty());
    Reply("GetCommDiff", R"("events": [{"seq": 6, "key": "a", "text": "one"}], "coveredTo": 6)");
    AwaitTold("a covered");
    std::erase(told, "applied msg");
    EXPECT_THAT(TakeTold(), ElementsAre("flow ok", "b applied", "a covered"));
    EXPECT_THAT(store->GetItems("msg"), ElementsAre("a=one", "b=b"));
}

TEST_F(SyncSeqPushes, ShowAtOnceAndAreFetchedAfterTheFlowWhenTooManyWaitForIt) {
    PutCursor("msg", 5);
    engine.Reconcile("msg", Tell("flow"));
    Await("GetCommDiff");
    for (int seq = 6; seq < 6 + 257; ++seq) {
        Push("a", "msg " + std::to_string(seq) + "-" + std::to_string(seq));
    }
    EXPECT_EQ(TakeTold(), std::vector<std::string>(257, "a delivered"));
    ReplyNothingNew();
    AwaitTold("flow ok");
    EXPECT_EQ(Await("GetCommDiff")["after"], "5");
    ReplyNothingNew();
    Settle();
    EXPECT_THAT(TakeTold(), ElementsAre("flow ok"));
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
}

TEST_F(SyncSeqPushes, AreFetchedAtOnceWhenTooMuchIsMissing) {
    const auto expectAsked = [this] {
        std::vector<std::string> asked;
        for (int stream = 0; stream < 2; ++stream) {
            asked.push_back(Await("GetCommDiff")["d"].asString());
            ReplyNothingNew();
        }
        Settle();
        EXPECT_THAT(asked, testing::UnorderedElementsAre("msg", "uch"));
        EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    };
    PutCursor("msg", 5);
    PutCursor("uch", 5);
    Push("first", "uch 7-7");
    for (int seq = 7; seq < 7 + 255; ++seq) {
        Push("a", "msg " + std::to_string(seq) + "-" + std::to_string(seq));
    }
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    Push("last", "msg 900-900");
    expectAsked();

    // By their size.
    const std::string text(4'500'000, 'x');
    Push("small", "uch 7-7");
    Push("large", {Envelope("msg 7-7")}, "", text);
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
    Push("large", {Envelope("msg 8-8")}, "", text);
    expectAsked();
    EXPECT_THAT(TakeTold(), IsEmpty());

    // What has found its place counts no more.
    Push("large", {Envelope("uch 7-7")}, "", text);
    Push("first", "uch 6-6");
    AwaitTold("large applied");
    Push("large", {Envelope("uch 9-9")}, "", text);
    Settle();
    EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
}

TEST_F(SyncSeqPushes, OfAConnectionThatEndsAreNeitherStoredByItNorLost) {
    PutCursor("msg", 5);
    PutCursor("uch", 5);
    Push("gap", "uch 7-7");
    Settle();
    {
        const auto busy = store->LockStore();
        Push("a", "msg 6-6");
        engine.OnDisconnected();
    }
    AwaitTold("a delivered");
    EXPECT_THAT(TakeTold(), ElementsAre("a delivered"));
    EXPECT_THAT(store->GetItems("msg"), IsEmpty());
    EXPECT_EQ(GetCursor("msg"), "LIVE 5");
}

TEST_F(SyncSeqPushes, ThatNobodyCanHandleStillBringTheStreamUpToDate) {
    PutCursor("msg", 5);
    Json::Value body;
    body["syncSeq"].append(Envelope("msg 6-6"));
    EXPECT_TRUE(engine.HandlePush(1, body, {[] { throw std::runtime_error("unexpected"); }, {}, {}}));
    EXPECT_EQ(Await("GetCommDiff")["after"], "5");
}

TEST_F(SyncSeqPushes, AreMissedAfterTheUsersOwnSends) {
    const auto isFetched = [this](const Json::Value& envelopes, CSyncSeqEngine::Envelopes which) {
        engine.CheckAfterSend(envelopes, which);
        Settle();
        EXPECT_FALSE(servers.IsWaiting("GetCommDiff"));
        clock.Advance(1500ms);
        Settle();
        const bool isAsked = servers.IsWaiting("GetCommDiff");
        if (isAsked) ReplyNothingNew();
        Settle();
        return isAsked;
    };
    Json::Value envelopes;
    envelopes.append(Envelope("uch 5-5"));
    envelopes.append(Envelope("msg 6-6"));
    PutCursor("uch", 5);
    PutCursor("msg", 5);
    EXPECT_TRUE(isFetched(envelopes, CSyncSeqEngine::Envelopes::All));
    EXPECT_FALSE(isFetched(envelopes, CSyncSeqEngine::Envelopes::First));
    PutCursor("msg", 6);
    EXPECT_FALSE(isFetched(envelopes, CSyncSeqEngine::Envelopes::All)) << "the push has come";
    PutCursor("msg", 5, "INACTIVE");
    EXPECT_FALSE(isFetched(envelopes, CSyncSeqEngine::Envelopes::All));
    EXPECT_FALSE(isFetched(Json::Value(), CSyncSeqEngine::Envelopes::All));
}

// Pushes get lost, come late, twice and in any order, pages come between them or fail, and the connection
// breaks. In the end the store has the newest text of every item.
TEST_F(SyncSeqPushes, AndPagesTogetherMissNothing) {
    constexpr int kChanges = 1000;
    const auto itemOf = [](int seq) { return "k" + std::to_string(seq % 7); };
    std::mt19937 random(1);
    const auto happens = [&random](int percent) { return static_cast<int>(random() % 100) < percent; };

    int last = 0;  // on the server
    const auto replyPage = [&] {
        const int after = std::stoi(Await("GetCommDiff")["after"].asString());
        const int coveredTo = std::min(after + 10, last);
        Json::Value events(Json::arrayValue);
        for (int seq = after + 1; seq <= coveredTo; ++seq) {
            Json::Value event;
            event["seq"] = seq;
            event["key"] = itemOf(seq);
            event["text"] = std::to_string(seq);
            events.append(event);
        }
        Reply("GetCommDiff", R"("events": )" + JsonToUtf8(events) + R"(, "coveredTo": )" +
                                 std::to_string(coveredTo) + R"(, "hasMore": )" +
                                 (coveredTo < last ? "true" : "false"));
    };

    PutCursor("msg", 0);
    std::vector<int> underWay;
    while (last < kChanges) {
        underWay.push_back(++last);
        if (happens(5)) underWay.push_back(last);
        if (happens(3)) std::ranges::shuffle(underWay, random);
        while (!underWay.empty() && happens(60)) {
            const int seq = underWay.front();
            underWay.erase(underWay.begin());
            const std::string text = std::to_string(seq);
            if (!happens(1)) Push(itemOf(seq), {Envelope("msg " + text + "-" + text)}, "", text);
        }
        if (happens(30)) Settle();
        if (happens(60) && servers.IsWaiting("GetCommDiff")) {
            happens(20) ? Reply("GetCommDiff", R"("errorCode": -43)") : replyPage();
        }
        if (happens(5)) clock.Advance(500ms);
        if (happens(1)) {
            BeginAnew();
            engine.Reconcile("msg");
        }
    }
    TakeTold();
    engine.Reconcile("msg", Tell("last"));
    for (Settle(); servers.IsWaiting("GetCommDiff"); Settle()) replyPage();
    EXPECT_THAT(told, testing::Contains("last ok"));
    EXPECT_EQ(GetCursor("msg"), "LIVE " + std::to_string(kChanges));
    std::vector<std::string> newest;
    for (int seq = kChanges - 6; seq <= kChanges; ++seq) {
        newest.push_back(itemOf(seq) + "=" + std::to_string(seq));
    }
    EXPECT_THAT(store->GetItems("msg"), testing::UnorderedElementsAreArray(newest));
}
