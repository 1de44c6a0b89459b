#include <QFileInfo>

#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;

namespace {

class Sync : public SignInFixture {
protected:
    // The names of the events that the main page has had since the last time.
    QStringList TakeEvents() {
        QStringList names;
        for (const QString& post : std::exchange(page.posts, {})) {
            names += JsonGetCString(ParseJsonText(post), "event");
        }
        return names;
    }

    // Instead of GreetServer() and the steps after it: the server numbers the changes of these domains.
    void SyncByNumbers(const std::string& domains) {
        GreetServer();
        servers.Answer("HI", R"({"errorCode":0,"syncSeq":{"v":1,"domains":)" + domains + "}}");
        CompleteSync();
    }
    // As a connection has left it that went by the numbers of changes.
    static void KeepByNumbers(Database* store, const char* stream) {
        ASSERT_TRUE(store->PutSyncStream({.stream = stream, .gen = "g", .seq = 5, .state = "LIVE"}, 1));
    }

    // From where notes and notifications were asked for first, when that is the same place.
    int64_t AnswerBoxes() {
        SettleDbJobs();
        const int64_t cursor = JsonGetInt64(servers.GetWaiting("SyncMessage"), "messageEventOffset", -1);
        EXPECT_EQ(JsonGetInt64(servers.GetWaiting("SyncNoti"), "notiEventOffset", -1), cursor);
        for (const char* command : {"SyncMessage", "SyncNoti"}) {
            while (servers.IsWaiting(command)) {
                servers.Answer(command, R"({"lastEventId":70})");
                SettleDbJobs();
            }
        }
        return cursor;
    }
    void AnswerRoomsAndChats() {
        for (const char* command : {"SyncChannel", "SyncChat"}) {
            servers.Answer(command, R"({"lastEventId":70})");
            SettleDbJobs();
        }
    }
};

}  // namespace

TEST_F(Sync, IsCompleteOnceWhenAllPartsAreReadyInWhateverOrder) {
    for (const char* part : {"notiReady", "channelReady", "messageReady", "notiReady"}) {
        bridge->SignalReadyOnce(part);
    }
    EXPECT_EQ(TakeEvents(), QStringList({"notiReady", "channelReady", "messageReady"}));
    bridge->SignalReadyOnce("buddyReady");
    bridge->SignalReadyOnce("orgReady");
    EXPECT_EQ(TakeEvents(), QStringList({"buddyReady", "syncComplete", "orgReady"}));
}

TEST_F(Sync, TellsAPageThatAsksHowFarItIs) {
    bridge->SignalReadyOnce("orgReady");
    bridge->SignalReadyOnce("configReady");
    page.posts.clear();
    EXPECT_EQ(CallsAfter(R"({"action":"getSyncStatus"})"),
              QStringList(R"(_getSyncStatusResolve({"completed":["configReady","orgReady"]}))"));
    EXPECT_EQ(TakeEvents(), QStringList({"configReady", "orgReady"}));
}

TEST_F(Sync, BeginsAnewWhenAPageWantsItAndSomebodyIsSignedIn) {
    EXPECT_EQ(CallsAfter(R"({"action":"fullSync"})"),
              QStringList(R"(_fullSyncReject({"errorCode":-1,"errorMessage":"not connected"}))"));
    CompleteLogin();
    bridge->SignalReadyOnce("orgReady");
    TakeEvents();
    EXPECT_EQ(CallsAfter(R"({"action":"fullSync"})"), QStringList(R"(_fullSyncResolve({"errorCode":0}))"));
    EXPECT_EQ(TakeEvents(), QStringList("syncStart"));
    EXPECT_EQ(CallsAfter(R"({"action":"getSyncStatus"})"),
              QStringList(R"(_getSyncStatusResolve({"completed":[]}))"));
}

TEST_F(Sync, BringsTheRoomsWhileTheServerKeepsThePeopleToItself) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    SettleDbJobs();
    ASSERT_TRUE(servers.IsWaiting("SyncOrg"));
    clock.Advance(std::chrono::seconds(10));
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));

    servers.TakeAsked();
    bridge->SignalReadyOnce("orgReady");
    bridge->SignalReadyOnce("buddyReady");
    SettleDbJobs();
    EXPECT_THAT(servers.TakeAsked(), testing::Not(testing::Contains(testing::HasSubstr("SyncChannel"))));
}

TEST_F(Sync, ShowsTheOtherRoomsWhileTheServerKeepsTheListOrOneOfThemToItself) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    CChatDB& store = *DBMgr::GetInstance().Get<CChatDB>();
    store.Exec("INSERT INTO channels (channelCode) VALUES ('r1'), ('r2')");
    for (const char* stream : {"uch", "room/r1", "room/r2"}) KeepByNumbers(&store, stream);
    SyncByNumbers(R"(["uch", "room"])");
    EXPECT_THAT(TakeEvents(), testing::Not(testing::Contains("channelReady")));
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_THAT(TakeEvents(), testing::Contains("channelReady"));

    servers.Answer("GetCommHeads", R"({"errorCode": 0, "streams": [
        {"d": "room", "s": "r1", "status": "BEHIND"}, {"d": "room", "s": "r2", "status": "BEHIND"}]})");
    SettleDbJobs();
    servers.Answer("GetCommDiff", R"({"errorCode": 0, "d": "uch", "g": "g", "events": []})");
    SettleDbJobs();
    servers.Answer("GetCommDiff", R"({"errorCode": 0, "d": "room", "s": "r1", "g": "g", "events": []})");
    SettleDbJobs();
    TakeEvents();
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_THAT(TakeEvents(), testing::Contains("channelReady"));
}

TEST_F(Sync, WaitsForTheFirstListOfRoomsHoweverLongItTakes) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    SyncByNumbers(R"(["uch", "room"])");
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("GetCommSnapshot"));
    EXPECT_FALSE(servers.IsWaiting("GetCommHeads"));
}

TEST_F(Sync, ShowsTheNotesWhileTheServerKeepsToItselfWhoHasReadThem) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    for (const char* stream : {"msg", "sentread"}) {
        KeepByNumbers(DBMgr::GetInstance().Get<CMessageDB>(), stream);
    }
    SyncByNumbers(R"(["msg", "sentread"])");
    servers.Answer("GetCommDiff", R"({"errorCode": 0, "d": "msg", "g": "g", "events": []})");
    SettleDbJobs();
    ASSERT_EQ(servers.GetWaiting("GetCommDiff")["d"], "sentread");
    EXPECT_THAT(TakeEvents(), testing::Not(testing::Contains("messageReady")));
    clock.Advance(std::chrono::seconds(5));
    EXPECT_THAT(TakeEvents(), testing::Contains("messageReady"));
}

TEST_F(Sync, IsNotCompleteForNotesThatAMovedAsideStoreHas) {
    CompleteLogin();
    const QString folder = DBMgr::GetInstance().GetAccountFolder();
    CMessageDB({folder + "/message.db_bak", folder + "/template.db", "hana"})
        .Exec("INSERT INTO messages (messageCode) VALUES ('old')");
    AnswerRoomsAndChats();
    EXPECT_EQ(DBMgr::GetInstance().Get<CMessageDB>()->GetRecentMessages(9).size(), 1u);
    EXPECT_THAT(TakeEvents(), testing::Not(testing::Contains("messageReady")));
    AnswerBoxes();
    EXPECT_THAT(TakeEvents(), testing::Contains("messageReady"));
}

TEST_F(Sync, RepairsWhatAPageWantsAndSaysHowEachPartWent) {
    const auto repair = [&](const QString& more) {
        const QStringList calls = CallsAfter(R"({"action":"repairSync","_callbackId":"7")" + more + "}");
        return calls.join(' ');
    };
    EXPECT_EQ(repair(""), R"(_7Reject({"errorCode":-1,"errorMessage":"not connected"}))");
    CompleteLogin();
    TakeCalls();
    EXPECT_EQ(repair(""), "") << "all is on its way";
    AnswerBoxes();
    EXPECT_EQ(TakeCalls(),
              QStringList(R"(_7Resolve({"domains":{"message":true,"noti":true},"errorCode":0}))"));
    for (const char* domains : {"[]", R"(["x", 5])"}) {
        EXPECT_TRUE(repair(QString(R"(,"domains":)") + domains).startsWith(R"(_7Reject({"errorCode":-2,)"));
    }
    EXPECT_EQ(repair(R"(,"domains":["chat","x"])"), R"(_7Resolve({"domains":{"chat":false},"errorCode":-1}))")
        << "the rooms are still on their way";
}

TEST_F(Sync, BringsNotesAndNotificationsOnceMoreWhenTheyWereLastKeptByTheNumbersOfChanges) {
    CompleteLogin();
    AnswerBoxes();
    KeepByNumbers(DBMgr::GetInstance().Get<CMessageDB>(), "msg");
    KeepByNumbers(DBMgr::GetInstance().Get<CNotiDB>(), "noti");
    for (const int64_t cursor : {0, 70}) {
        Ask(R"({"action":"fullSync"})");
        bridge->SignalReadyOnce("orgReady");
        bridge->SignalReadyOnce("buddyReady");
        EXPECT_EQ(AnswerBoxes(), cursor);
        EXPECT_THAT(TakeEvents(), testing::IsSupersetOf({QString("messageReady"), QString("notiReady")}));
    }
}

TEST_F(Sync, BringsWhatTheServerDidWithoutSayingSo) {
    CompleteLogin();
    AnswerBoxes();
    Ask(R"({"action":"sendChat","channelCode":"r","contents":"안녕"})");
    servers.Answer("SendChat", "", 504);
    EXPECT_FALSE(servers.IsWaiting("SyncMessage"));
    clock.Advance(std::chrono::seconds(1));
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("SyncMessage"));
    // The rooms were still on their way: it is asked for the list anew when that run is through.
    AnswerRoomsAndChats();
    EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));
}

TEST_F(Sync, AsksForWhatTheServerDidWithoutSayingSoAlsoByNumbers) {
    BeginLogin();
    AcceptPassword();
    TellSettings();
    KeepByNumbers(DBMgr::GetInstance().Get<CMessageDB>(), "msg");
    SyncByNumbers(R"(["msg"])");
    servers.Answer("GetCommDiff", R"({"errorCode": 0, "d": "msg", "g": "g", "events": []})");
    Ask(R"({"action":"sendMessage","receivers":["u2"],"contents":"안녕"})");
    servers.Answer("SendMessage", "", 504);
    EXPECT_FALSE(servers.IsWaiting("GetCommHeads"));
    clock.Advance(1s);
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("GetCommHeads"));
}

// A gateway gives up before the server does, and mostly because the server has too much to do.
TEST_F(Sync, LooksOnceMoreForWhatTheServerWasStillAtButNotAfterEachLostAnswer) {
    CompleteLogin();
    AnswerBoxes();
    const auto looksAfter = [&](std::chrono::milliseconds pause) {
        clock.Advance(pause);
        SettleDbJobs();
        const bool looks = servers.IsWaiting("SyncMessage");
        if (looks) servers.Answer("SyncMessage", R"({"lastEventId":70})");
        SettleDbJobs();
        return looks;
    };
    for (int lost = 0; lost < 3; ++lost) {
        Ask(R"({"action":"sendChat","channelCode":"r","contents":"안녕"})");
        servers.Answer("SendChat", "", 504);
        EXPECT_TRUE(looksAfter(1s));
        EXPECT_FALSE(looksAfter(9s));
    }
    EXPECT_FALSE(looksAfter(19s));
    EXPECT_TRUE(looksAfter(1s));
    EXPECT_FALSE(looksAfter(30s));
}

TEST_F(Sync, LeavesLostAnswersToTheNextConnectionWhileThereIsNone) {
    CompleteLogin();
    AnswerBoxes();
    AnswerRoomsAndChats();
    clock.Advance(std::chrono::seconds(2));
    Ask(R"({"action":"sendChat","channelCode":"1","contents":"안녕"})");
    Ask(R"({"action":"sendChat","channelCode":"2","contents":"안녕"})");
    servers.Answer("SendChat", "", 504);
    servers.LoseConnection();
    servers.Answer("SendChat", "", 504);
    TakeEvents();
    clock.Advance(1min);
    SettleDbJobs();
    EXPECT_EQ(TakeEvents().filter("Ready"), QStringList());
}

TEST_F(Sync, SettlesTheStoresOnlyWhenNoMoreChatsCome) {
    CompleteLogin();
    AnswerBoxes();
    servers.Answer("SyncChannel", R"({"lastEventId":70})");
    SettleDbJobs();
    const QString file = DBMgr::GetInstance().GetAccountFolder() + "/chats.db";
    const auto getSize = [&] { return QFileInfo(file).size(); };  // without the log beside it
    const int64_t size = getSize();
    DBMgr::GetInstance().Get<CChatDB>()->Exec("CREATE TABLE filler AS SELECT zeroblob(100000)");
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_EQ(getSize(), size);

    servers.Answer("SyncChat", R"({"lastEventId":70})");
    SettleDbJobs();
    clock.Advance(std::chrono::seconds(5));
    SettleDbJobs();
    EXPECT_GT(getSize(), size);
}

TEST_F(Sync, SubscribesToEverybodyAgainOnlyWhenTheServerHasForgottenThem) {
    CompleteLogin();
    CSubscribeMgr::GetInstance().AddRef("u2", Subscribe::Now);
    servers.Answer("Subscribe", "{}");
    servers.LoseConnection();
    clock.Advance(std::chrono::seconds(3));
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A2","refreshToken":"R2"})");
    TellSettings();
    GreetServer();
    EXPECT_FALSE(servers.IsWaiting("Subscribe"));
    AcceptHi();
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("Subscribe")["targetList"]), R"(["u2"])");
}

TEST_F(Sync, SubscribesToEverybodyAgainWhenTheUserSignsInByPasswordAfterALostLine) {
    CompleteLogin();
    CSubscribeMgr::GetInstance().AddRef("u2", Subscribe::Now);
    servers.Answer("Subscribe", "{}");
    servers.LoseConnection();
    BeginLogin();
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("Subscribe")["targetList"]), R"(["u2"])");
}
