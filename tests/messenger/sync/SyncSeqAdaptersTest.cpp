#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/sync/SyncFixture.h"

using std::chrono_literals::operator""ms;
using testing::ElementsAre;
using testing::IsEmpty;

// The sync engine over the stores of the user "me".
class SyncSeqAdapters : public SyncFixture {
protected:
    SyncSeqAdapters() : SyncFixture(FindSyncSeqAdapter) {
        OpenStores("me");
        SetCurrentUserId("me");
        engine.SetOnApplied([this](const std::string& domain, const SyncSeqAfter& changes) {
            told.push_back("applied " + domain);
            after = changes;
        });
    }
    ~SyncSeqAdapters() override {
        WaitForPendingDbJobs(5000);
        SetCurrentUserId({});
    }

    static CChatDB& Chats() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static CMessageDB& Notes() { return *DBMgr::GetInstance().Get<CMessageDB>(); }
    static CNotiDB& Notis() { return *DBMgr::GetInstance().Get<CNotiDB>(); }

    static void PutCursor(Database& store, const std::string& stream, int64_t seq) {
        ASSERT_TRUE(store.PutSyncStream({.stream = stream, .gen = "g1", .seq = seq, .state = "LIVE"}, 1));
    }
    static std::string Cursors(Database& store) {
        return SelectValues(store, "stream || '=' || state || seq", "sync_stream");
    }

    // A push that changes one thing.
    void Push(int pushCode, const std::string& stream, int seq, const std::string& members) {
        Json::Value body = ParseJsonUtf8("{" + members + "}");
        ASSERT_TRUE(body.isObject()) << members;
        Json::Value& envelope = body["syncSeq"].append({});
        envelope["d"] = StreamDomain(stream);
        envelope["s"] = StreamRoomCode(stream);
        envelope["g"] = "g1";
        envelope["from"] = envelope["to"] = seq;
        const auto tell = [this](const char* what) { return [this, what] { told.push_back(what); }; };
        EXPECT_TRUE(engine.HandlePush(pushCode, body, {tell("delivered"), tell("applied"), tell("covered")}));
        Settle();
    }

    SyncSeqAfter after;
};

TEST(SyncSeqDomains, TellItemsApart) {
    struct Case {
        const char* domain;
        const char* item;
        const char* key;
        bool isTombstone = false;
    };
    for (const Case& test : {
             Case{"noti", R"({"noti": {"notiCode": "n"}, "eventType": "RETRIEVE"})", "n"},
             Case{"noti", R"({"noti": {"notiCode": "n"}, "eventType": "DEL"})", "n", true},
             Case{"noti", R"({"noti": "n", "notiCode": "n"})", ""},
             Case{"msg", R"({"message": {"messageCode": "m"}, "eventType": "RETRIEVE"})", "m", true},
             Case{"msg", R"({"message": {"messageCode": "m", "eventType": "DEL"}})", "m"},
             Case{"sentread", R"({"message": {"messageCode": "m", "readUserId": "u"}, "eventType": "DEL"})",
                  "m:u"},
             Case{"sentread", R"({"message": {"messageCode": "m"}})", ""},
             Case{"uch", R"({"channel": {"channelCode": "r"}, "eventType": "DEL"})", ""},
             Case{"room", R"({"chat": {"chatCode": "c"}, "eventType": "DEL"})", "c", true},
             Case{"room", R"({"chat": {"sendUserId": "u"}, "eventType": "READ"})", "read:u"},
             Case{"room", R"({"chat": {"sendUserId": "u"}, "eventType": "ADD"})", ""},
             Case{"room", R"({"kind": "channel", "chat": {"chatCode": "c"}, "eventType": "DEL"})", ""},
             Case{"room", "7", ""},
         }) {
        const ISyncSeqAdapter* adapter = FindSyncSeqAdapter(test.domain);
        EXPECT_EQ(adapter->ItemKey(ParseJsonUtf8(test.item)), test.key) << test.domain << test.item;
        EXPECT_EQ(adapter->IsTombstone(ParseJsonUtf8(test.item)), test.isTombstone) << test.item;
    }
    // A push and the event of the same change have one key.
    EXPECT_EQ(FindSyncSeqAdapter("room")->PushItemKey(
                  KelPush::ReadChatEvent, ParseJsonUtf8(R"({"readUserId": "u", "chatCode": "c"})")),
              "read:u");
    EXPECT_EQ(FindSyncSeqAdapter("Room"), nullptr);
}

TEST(SyncSeqDomains, KnowWhichItemsBelongToARoom) {
    for (const auto& [item, isInRoom] : std::vector<std::pair<const char*, bool>>{
             {R"({"chat": {"channelCode": "r1"}})", true},
             {R"({"chat": {"channelCode": "r2"}})", false},
             {R"({"chat": {"channelCode": ""}, "channelCode": "r2"})", true},
             {R"({"kind": "channel", "channel": {"channelCode": "r2"}})", false},
             {R"({"kind": "channel", "channelCode": "r2"})", false},
             {R"({"kind": "channel", "channel": {}, "channelCode": "r1"})", true},
             {"[]", true}}) {
        EXPECT_EQ(FindSyncSeqAdapter("room")->ItemInRoom(ParseJsonUtf8(item), "r1"), isInRoom) << item;
    }
}

TEST_F(SyncSeqAdapters, StoreAPushedChatOnlyInARoomThatIsThere) {
    const std::string chat = R"("channelCode": "r1", "chatCode": "c1", "sendUserId": "lee",
                                "contents": "hello", "chatType": 1, "sendDate": 500)";
    PutCursor(Chats(), "room/r1", 5);
    Push(KelPush::SendChatEvent, "room/r1", 6, chat);
    EXPECT_THAT(TakeTold(), ElementsAre("delivered"));
    EXPECT_EQ(Await("GetCommDiff")["s"], "r1");
    Reply("GetCommDiff", R"("events": [])");
    Settle();

    Chats().Exec("INSERT INTO channels (channelCode, channelType) VALUES ('r1', 'GROUP')");
    PutMember(Chats(), "r1", "me", 100);
    BreakWrites(Chats(), "chats", "INSERT");
    Push(KelPush::SendChatEvent, "room/r1", 6, chat);
    EXPECT_THAT(TakeTold(), IsEmpty());
    EXPECT_EQ(Cursors(Chats()), "room/r1=LIVE5 ");
    MendWrites(Chats());
    Reply("GetCommDiff", R"("events": [])");
    Settle();

    Push(KelPush::SendChatEvent, "room/r1", 6, chat);
    EXPECT_THAT(TakeTold(), ElementsAre("applied room", "applied"));
    EXPECT_EQ(Cursors(Chats()), "room/r1=LIVE6 ");
    EXPECT_EQ(SelectValues(Chats(), "contents", "chats"), "hello ");
    EXPECT_THAT(after.roomsWithChatChanges, ElementsAre("r1"));

    SetCurrentUserId({});
    Push(KelPush::DeleteChatEvent, "room/r1", 7, chat);
    EXPECT_THAT(TakeTold(), IsEmpty());
    EXPECT_EQ(Cursors(Chats()), "room/r1=LIVE6 ");
}

TEST_F(SyncSeqAdapters, KeepARoomThatWasMadeWhileTheListOfRoomsCameIn) {
    const auto room = [](const char* code, int64_t registDate) {
        return std::string(R"({"seq": 8, "eventType": "MAKE_CHANNEL", "channelCode": ")") + code +
               R"(", "channel": {"channelCode": ")" + code +
               R"(", "channelType": "GROUP"}, "channelMembers": [{"userId": "me", "registDate": )" +
               std::to_string(registDate) + "}]}";
    };
    const int64_t start = ServerNowMs();
    PutMember(Chats(), "gone", "me", 100);
    engine.Reconcile("uch", Tell("uch"));
    Await("GetCommSnapshot");
    clock.Advance(1000ms);
    PutMember(Chats(), "new", "me", start + 500);
    Reply("GetCommSnapshot", R"("g": "g1", "baseSeq": 7, "authoritativeFrom": 1, "complete": true,
                                "reads": [], "tombstones": [], "items": [)" +
                                 room("old", 100) + "]");
    Reply("GetCommDiff", R"("coveredTo": 9, "events": [)" + room("new", start + 500) + "," +
                             room("gone", start + 600) + "]");
    AwaitTold("uch ok");
    EXPECT_EQ(SelectValues(Chats(), "channelCode", "channelMembers WHERE unregistDate = 0"), "gone new old ");
    EXPECT_THAT(after.roomListTouchedRooms, ElementsAre("new", "gone"));
}

// Pages were told of it meanwhile, because the server took so long.
TEST_F(SyncSeqAdapters, StoreWhatIsNewerThanAWholeStreamTogetherWithIt) {
    const auto fetchAnew = [this](const std::string& stream, const char* snapshotCommand,
                                  const std::function<void()>& pushMeanwhile, const std::string& items) {
        engine.Reconcile(stream);
        Await(snapshotCommand);
        pushMeanwhile();
        clock.Advance(5000ms);
        EXPECT_THAT(TakeTold(), ElementsAre("delivered", "delivered"));
        Reply(snapshotCommand, R"("g": "g1", "baseSeq": 5, "authoritativeFrom": 1, "reads": [],
                                  "tombstones": [], "complete": true, "items": )" +
                                   items);
        Settle();
        TakeTold();
    };

    Chats().Exec("INSERT INTO channels (channelCode, channelType) VALUES ('r1', 'GROUP')");
    PutMember(Chats(), "r1", "me", 100);
    fetchAnew(
        "room/r1", "GetCommSnapshot",
        [this] {
            Push(KelPush::SendChatEvent, "room/r1", 6,
                 R"("channelCode": "r1", "chatCode": "new", "sendUserId": "lee", "sendDate": 600)");
            Push(KelPush::DeleteChatEvent, "room/r1", 7, R"("channelCode": "r1", "chatCode": "old")");
        },
        R"([{"seq": 5, "eventType": "ADD",
             "chat": {"channelCode": "r1", "chatCode": "old", "sendUserId": "lee", "sendDate": 500}}])");
    EXPECT_EQ(SelectValues(Chats(), "chatCode || state", "chats"), "new0 old-1 ");

    Notes().Exec("INSERT INTO messages (messageCode, contents, sendDate) VALUES ('gone', 'gone', 400)");
    fetchAnew(
        "msg", "GetCommSnapshot",
        [this] {
            Push(KelPush::SendMessageEvent, "msg", 6,
                 R"("messageCode": "new", "eventType": "RECEIVE", "sendUserId": "lee", "sendDate": 600,
                    "receivers": [{"list": [{"key": "me"}]}])");
            Push(KelPush::DeleteMessageEvent, "msg", 7, R"("messageCode": "old")");
        },
        R"([{"seq": 5, "eventType": "RECEIVE",
             "message": {"messageCode": "old", "contents": "old", "sendDate": 500}}])");
    EXPECT_EQ(SelectValues(Notes(), "messageCode", "messages"), "new ");
    EXPECT_THAT(after.deletedNoteContents, ElementsAre("gone", "old"));

    fetchAnew(
        "noti", "GetNotiSnapshot",
        [this] {
            Push(KelPush::NotificationEvent, "noti", 6, R"("notiCode": "new", "sendDate": 600)");
            Push(KelPush::DeleteNotiEvent, "noti", 7, R"("notiCode": "old")");
        },
        R"([{"seq": 5, "eventType": "ADD", "noti": {"notiCode": "old", "sendDate": 500}}])");
    EXPECT_EQ(SelectValues(Notis(), "notiCode", "notis"), "new ");
}

// As far as the store knows the user has left the room: it passes over the chats.
TEST_F(SyncSeqAdapters, FetchARoomOnceMoreWhenItCameBeforeTheListThatTakesTheUserBack) {
    Chats().Exec("INSERT INTO channels (channelCode, channelType) VALUES ('r1', 'GROUP')");
    const auto bringList = [this] {
        Reply("GetCommDiff", R"("coveredTo": 6, "events": [{"seq": 6, "eventType": "ADD_MEMBER",
                                "eventDate": 300, "channelCode": "r1", "channelMembers": [{"userId": "me"}]}])");
        Settle();
    };
    const auto bringRoom = [this] {
        Reply("GetCommSnapshot", R"("g": "g1", "baseSeq": 3, "authoritativeFrom": 300, "complete": true,
                                    "reads": [], "tombstones": [], "items": [{"seq": 3, "eventType": "ADD",
                                    "chat": {"channelCode": "r1", "chatCode": "c1", "sendDate": 400}}])");
        Settle();
    };
    const auto endRoom = [this] {
        Reply("GetCommDiff", R"("events": [])");
        Settle();
    };
    for (const bool isListFirst : {true, false}) {
        Chats().Exec("DELETE FROM chats; DELETE FROM sync_stream");
        PutMember(Chats(), "r1", "me", 100, 200);
        PutCursor(Chats(), "uch", 5);
        engine.Reconcile("uch");
        Await("GetCommDiff");
        engine.Reconcile("room/r1");
        Await("GetCommSnapshot");
        isListFirst ? bringList() : bringRoom();
        isListFirst ? bringRoom() : bringList();
        endRoom();

        engine.Reconcile("room/r1");
        Settle();
        EXPECT_EQ(servers.IsWaiting("GetCommSnapshot"), !isListFirst);
        if (!isListFirst) bringRoom();
        endRoom();
        EXPECT_EQ(SelectValues(Chats(), "chatCode", "chats"), "c1 ");
        EXPECT_EQ(Cursors(Chats()), "room/r1=LIVE3 uch=LIVE6 ");
    }
}

TEST_F(SyncSeqAdapters, StoreNotesAndTellOfThoseThatAreGone) {
    PutCursor(Notes(), "msg", 5);
    PutCursor(Notes(), "sentread", 5);
    Push(KelPush::SendMessageEvent, "msg", 6,
         R"("messageCode": "m1", "eventType": "SEND", "sendUserId": "me", "contents": "one", "sendDate": 500,
            "receivers": [{"list": [{"key": "lee"}]}])");
    // It doesn't say whose it is: the server must tell more.
    Push(KelPush::SendMessageEvent, "msg", 7, R"("messageCode": "m2", "contents": "two", "sendDate": 500)");
    Reply("GetCommDiff", R"("coveredTo": 7, "events": [{"seq": 7, "eventType": "RECEIVE", "message":
                            {"messageCode": "m2", "contents": "two", "sendDate": 500}}])");
    Settle();
    EXPECT_EQ(SelectValues(Notes(), "messageCode || messageType", "messages"), "m11 m22 ");

    Push(KelPush::ReadMessageEvent, "sentread", 6,
         R"("messageCode": "m1", "readUserId": "lee", "readDate": 600)");
    EXPECT_THAT(SelectValues(Notes(), "receivers", "messages"), testing::HasSubstr("600"));

    Push(KelPush::DeleteMessageEvent, "msg", 8, R"("messageCode": "m1")");
    EXPECT_THAT(after.deletedNoteContents, ElementsAre("one"));
    Push(KelPush::RetrieveMessageEvent, "msg", 9, R"("messageCode": "m2")");
    EXPECT_THAT(after.deletedNoteContents, ElementsAre("two"));
    EXPECT_EQ(Cursors(Notes()), "msg=LIVE9 sentread=LIVE6 ");
    EXPECT_EQ(std::ranges::count(told, "applied"), 4);
    EXPECT_EQ(std::ranges::count(told, "delivered"), 0);
}

TEST_F(SyncSeqAdapters, StoreNotificationsWithoutMovingTheOrdinaryCursor) {
    PutCursor(Notis(), "noti", 5);
    Push(KelPush::NotificationEvent, "noti", 6, R"("notiCode": "n1", "notiTitle": "one", "sendDate": 500)");
    Push(KelPush::NotificationEvent, "noti", 8, R"("notiCode": "n3", "notiTitle": "three", "sendDate": 500)");
    clock.Advance(1500ms);
    Reply("GetNotiDiff", R"("coveredTo": 7, "events": [{"seq": 7, "eventId": 70, "eventType": "ADD",
                            "noti": {"notiCode": "n2", "notiTitle": "two", "sendDate": 500}}])");
    Settle();
    EXPECT_EQ(SelectValues(Notis(), "notiTitle", "notis"), "one two ");
    EXPECT_EQ(Notis().GetSyncVersion(), 0);
    EXPECT_EQ(Cursors(Notis()), "noti=LIVE7 ");
}
