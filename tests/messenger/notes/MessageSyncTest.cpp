#include "messenger/sync/Replay.h"
#include "tests/messenger/notes/MessageFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class MessageSync : public MessageFixture {
protected:
    void Begin() {
        notes.StartMessageSync();
        SettleDbJobs();
    }

    // Brings this note.
    enum class Then { More, End };
    static std::string Page(const std::string& code, int64_t lastEventId, Then then = Then::End) {
        return R"({"events":[{"eventId":1,"eventType":"RECEIVE","message":{"messageCode":")" + code +
               R"(","sendUserId":"kim","contents":"c"}}],"lastEventId":)" + std::to_string(lastEventId) +
               R"(,"hasMore":)" + (then == Then::More ? "true" : "false") + "}";
    }

    // From where the notes are being asked for; -1 when they aren't.
    int64_t GetAskedCursor() {
        return servers.IsWaiting("SyncMessage")
                   ? JsonGetInt64(servers.GetWaiting("SyncMessage"), "messageEventOffset")
                   : -1;
    }
    static int64_t GetCursor() { return Store().GetSyncVersion("message"); }

    void Repair() {
        notes.RepairSync([this](bool ok) { bridge.heard += ok ? "repaired" : "not repaired"; });
        SettleDbJobs();
    }
};

}  // namespace

TEST_F(MessageSync, StoresPageAfterPageAndGoesOnThereTheNextTime) {
    Begin();
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("SyncMessage")),
              R"({"limit":500,"messageEventOffset":0,"metaOnly":true,"reset":true,"userId":"me"})");
    Answer("SyncMessage", Page("a", 10, Then::More));
    EXPECT_EQ(GetCursor(), 10);
    EXPECT_EQ(GetAskedCursor(), 10);
    EXPECT_THAT(TakeHeard(), IsEmpty());

    Answer("SyncMessage", Page("b", 20));
    EXPECT_EQ(StoredNotes(), "a b ");
    EXPECT_THAT(TakeHeard(), ElementsAre("ready"));
    EXPECT_TRUE(CSubscribeMgr::GetInstance().IsSubscribed("kim"));

    Begin();
    EXPECT_FALSE(JsonGetBool(servers.GetWaiting("SyncMessage"), "reset", true));
    EXPECT_EQ(GetAskedCursor(), 20);
    Answer("SyncMessage", R"({"lastEventId":20,"hasMore":true})");
    EXPECT_EQ(GetAskedCursor(), -1);
}

TEST_F(MessageSync, ThatFailsIsRepeatedFromWhereItWasAfterAPause) {
    const std::map<std::string, std::function<void()>> failures = {
        {"the server refuses", [&] { Answer("SyncMessage", R"({"errorCode":5})"); }},
        {"the request fails", [&] { servers.Fail("SyncMessage"); }},
        {"there is something else in place of the list",
         [&] { Answer("SyncMessage", R"({"events":{},"lastEventId":30})"); }},
        {"the next page would be the same", [&] { Answer("SyncMessage", Page("b", 10, Then::More)); }},
        {"a page can't be stored",
         [&] {
             BreakWrites(Store(), "messages", "INSERT");
             Answer("SyncMessage", Page("b", 30, Then::More));
             MendWrites(Store());
         }},
    };
    for (const auto& [name, fail] : failures) {
        SCOPED_TRACE(name);
        Store().ResetSyncVersion("message");
        Begin();
        Answer("SyncMessage", Page("a", 10, Then::More));
        fail();
        EXPECT_EQ(GetCursor(), 10);
        EXPECT_EQ(GetAskedCursor(), -1);
        EXPECT_THAT(TakeHeard(), ElementsAre("ready"));
        Wait(5s);
        EXPECT_EQ(GetAskedCursor(), 10);
        Answer("SyncMessage", Page("c", 40));
        Wait(10min);
        EXPECT_EQ(GetAskedCursor(), -1);
        TakeHeard();
    }
}

TEST_F(MessageSync, DoesNotBringBackWhatWasDeletedMeanwhile) {
    Begin();
    notes.HandlePushQueued(KelPush::DeleteMessageEvent, ParseJsonUtf8(R"({"messageCode":"a"})"), [] {});
    Answer("SyncMessage", Page("a", 10));
    EXPECT_EQ(GetAskedCursor(), 10);
    Answer("SyncMessage",
           R"({"events":[{"eventType":"DEL","message":{"messageCode":"a"}}],"lastEventId":11})");
    EXPECT_EQ(StoredNotes(), "");
    EXPECT_EQ(GetAskedCursor(), -1);
}

TEST_F(MessageSync, RepairReceivesEverythingOnceMore) {
    Begin();
    Answer("SyncMessage", Page("a", 10, Then::More));
    Repair();
    Answer("SyncMessage", Page("late", 500));  // asked for before: it comes once more
    EXPECT_EQ(GetCursor(), 0);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Repair();
    EXPECT_THAT(TakeHeard(), ElementsAre("not repaired"));

    EXPECT_EQ(GetAskedCursor(), 0);
    Answer("SyncMessage", Page("b", 20));
    Answer("SyncMessage", "{}");
    EXPECT_EQ(GetCursor(), 20);
    EXPECT_EQ(StoredNotes(), "a b ");
    EXPECT_THAT(TakeHeard(), ElementsAre("repaired", "ready"));
}

// The sync engine stores what is pushed, and its cursor has moved on.
TEST_F(MessageSync, RepairBringsBackNothingThatWasDeletedMeanwhile) {
    for (const bool needsSecondTry : {false, true}) {
        Repair();
        if (needsSecondTry) {
            Answer("SyncMessage", Page("b", 5, Then::More));
            servers.Fail("SyncMessage");
            TakeHeard();
            Wait(5s);
        }
        Answer("SyncMessage", Page("a", 10));
        EXPECT_EQ(GetAskedCursor(), 10);
        EXPECT_THAT(TakeHeard(), IsEmpty());
        // This one may be outdated, too. One that brings nothing new can't be.
        Answer("SyncMessage",
               R"({"events":[{"eventType":"DEL","message":{"messageCode":"a"}}],"lastEventId":11})");
        EXPECT_EQ(StoredNotes(), needsSecondTry ? "b " : "");
        EXPECT_EQ(GetAskedCursor(), 11);
        Answer("SyncMessage", Page("b", 11));
        EXPECT_EQ(GetAskedCursor(), -1);
        EXPECT_EQ(TakeHeard().back(), "ready");
        EXPECT_FALSE(IsReplaying(Store()));
    }
}

TEST_F(MessageSync, OfASessionThatHasEndedConcernsTheNextOneNoMore) {
    Repair();
    notes.Reset();
    Answer("SyncMessage", Page("a", 10));
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Repair();
    EXPECT_EQ(GetAskedCursor(), 0);
    Answer("SyncMessage", R"({"errorCode":5})");
    EXPECT_THAT(TakeHeard(), ElementsAre("not repaired", "ready"));
}

TEST_F(MessageSync, FetchesAllMissingContentsAFewAtATimeAndOnlyOnce) {
    for (int number = 10; number < 55; ++number) Receive("n" + std::to_string(number), "");
    const auto ask = [&] {
        notes.OnMessageReady();
        SettleDbJobs();
    };
    const auto getAsked = [&] { return servers.GetWaiting("GetMessageContents")["messageCodes"]; };
    ask();
    servers.Fail("GetMessageContents");
    EXPECT_FALSE(servers.IsWaiting("GetMessageContents"));
    ask();
    ask();
    EXPECT_EQ(getAsked().size(), 20);
    const std::string code = getAsked()[0].asString();
    Answer("GetMessageContents", R"({"messages":[{"contents":"text","sendDate":7,"messageCode":")" + code +
                                     R"(","receivers":[{"list":[{"key":"me"}]}]}]})");
    const Json::Value note = Store().GetMessageRow(code);
    EXPECT_EQ(JsonGetString(note, "contents") + JsonGetString(note, "receivers"),
              R"(text[{"list":[{"key":"me"}]}])");
    for (const unsigned left : {5, 20}) {  // those that failed come last
        EXPECT_EQ(getAsked().size(), left);
        Answer("GetMessageContents", R"({"messages":[]})");
    }
    ask();
    EXPECT_FALSE(servers.IsWaiting("GetMessageContents")) << "the others may really be empty";
}
