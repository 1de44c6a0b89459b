#include <gmock/gmock.h>

#include "messenger/chat/LocalRetentionHandler.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/UserSettingDB.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr int64_t kHour = 3'600'000;
constexpr int64_t kDay = 24 * kHour;
constexpr int64_t kNow = 1'800'000'000'000;  // a full hour

Json::Value MakePolicy(int chatDays, const char* scope = "all") {
    Json::Value policy =
        ParseJsonUtf8(R"({"v":1,"device":"pc","basis":"rolling24h","userId":"me","source":"user",
        "locked":false,"message":{"days":0,"scope":"all"},"noti":{"days":0,"scope":"all"}})");
    policy["chat"]["days"] = chatDays;
    policy["chat"]["scope"] = scope;
    return policy;
}

// The user "me" has a room with 700 chats of two days ago, and one of today. She hasn't read the last 100 of
// them.
class LocalRetention : public HandlerFixture {
protected:
    LocalRetention() {
        Join(retention);
        OpenStores("me");
        servers.SignIn("me");
        servers.Answer("timeRequest", "{}");  // the session's own
        Chats().ExecBound(
            "WITH numbers AS (SELECT 0 AS n UNION ALL SELECT n + 1 FROM numbers WHERE n < 699) INSERT INTO "
            "chats "
            "(channelCode, chatCode, sendDate, sendUserId, contents) SELECT 'r', ?1 + n, ?1 + n, 'kim', "
            "'old' FROM "
            "numbers",
            kNow - 2 * kDay);
        AddChat(kNow - 1, "new");
        Chats().ExecBound(
            "INSERT INTO channels (channelCode, lastChatContents, unreadCount) VALUES ('r', 'new', 101)");
        Chats().UpsertChannelOffset("r", "me", kNow - 2 * kDay + 599);
        channelCache.Merge("r", Chats().GetChannelJson("r"));
        retention.OnSessionStart();
    }

    static CChatDB& Chats() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static void AddChat(int64_t date, const char* contents) {
        Chats().ExecBound(
            "INSERT INTO chats (channelCode, chatCode, sendDate, sendUserId, contents) VALUES ('r', ?1, ?1, "
            "'kim', "
            "?2)",
            date, contents);
    }
    static int CountChats() { return std::stoi((*Chats().Query("SELECT COUNT(*) FROM chats"))[0][0]); }

    // What the page hears to it.
    std::string Set(const Json::Value& policy) {
        retention.setLocalRetention({.callbackId = "1"}, policy);
        return JsonToUtf8(TakeAnswer());
    }
    void TellTime() { Answer("timeRequest", R"({"nowTime":)" + std::to_string(kNow) + "}"); }
    void Synchronise() {
        for (const char* event : {"chatReady", "messageReady", "notiReady"}) retention.OnDomainReady(event);
    }

    // The call runs while the first batch that changes this table is being written.
    void Meanwhile(const std::string& table, std::function<void()> call) {
        Chats().SetChangeListener("test", [=, this, isDone = false](std::string_view changed) mutable {
            if (changed == table && !std::exchange(isDone, true)) PostToUi(anchor.GetTarget(), call);
        });
    }

    CUserDirectory directory;
    CChannelCache channelCache;
    CLocalRetentionHandler retention{channelCache};
    UiAnchor anchor;
};

}  // namespace

TEST(RetentionPolicy, CountsDaysFromTheServersHourOrByTheOrganisationsCalendar) {
    const auto time = [](const char* text) {
        return QDateTime::fromString(text, Qt::ISODate).toMSecsSinceEpoch();
    };
    const int64_t now = time("2026-03-05T10:35:00+09:00");
    EXPECT_EQ(ComputeRetentionCutoff(now, {.days = 1}), time("2026-03-04T10:00:00+09:00"));
    for (const auto& [days, cutoff] : std::vector<std::pair<int, const char*>>{
             {1, "2026-03-05T00:00:00+09:00"}, {7, "2026-02-27T00:00:00+09:00"}}) {
        EXPECT_EQ(ComputeRetentionCutoff(now, {.days = days, .calendarDay = true}), time(cutoff));
    }
    const int64_t earlyMorning = time("2026-03-05T00:10:00+09:00");  // still the day before by UTC
    EXPECT_EQ(ComputeRetentionCutoff(earlyMorning, {.days = 1, .calendarDay = true}),
              time("2026-03-05T00:00:00+09:00"));
}

TEST_F(LocalRetention, SaysWhatIsWrongWithAPolicyTheFirstFaultFirst) {
    for (const auto& [change, error] : std::vector<std::pair<const char*, const char*>>{
             {R"({"v":2,"device":"phone"})", "v 는 1 이어야 한다"},
             {R"({"v":"1"})", "v 는 1 이어야 한다"},
             {R"({"device":null})", "device 는 'pc' 여야 한다"},
             {R"({"basis":"calendarDay"})", "basis 는 'rolling24h' 여야 한다"},
             {R"({"userId":"kim"})", "userId 가 로그인 계정과 다르다"},
             {R"({"source":1})", "source 없음"},
             {R"({"source":"me"})", "source 는 'user' 또는 'company' 여야 한다"},
             {R"({"locked":0})", "locked 는 true/false 여야 한다"},
             {R"({"chat":7})", "chat 없음"},
             {R"({"message":{"days":7}})", "message.scope 없음"},
             {R"({"noti":{"days":-1,"scope":"all"}})", "noti.days 는 0 이상 정수여야 한다"},
             {R"({"noti":{"days":1.5,"scope":"all"}})", "noti.days 는 0 이상 정수여야 한다"},
             {R"({"noti":{"days":3000000000,"scope":"all"}})", "noti.days 는 0 이상 정수여야 한다"},
             {R"({"chat":{"days":3,"scope":"none"}})", "chat.scope 는 'all' 또는 'read' 여야 한다"},
             {R"({"chat":{"days":3,"scope":"all","basis":null}})",
              "chat.basis 는 'rolling24h' 또는 'calendarDay' 여야 한다"}}) {
        Json::Value policy = MakePolicy(1);
        const Json::Value changes = ParseJsonUtf8(change);
        for (const std::string& member : changes.getMemberNames()) policy[member] = changes[member];
        EXPECT_EQ(Set(policy), std::string(R"({"errorCode":-1,"errorMsg":")") + error + "\"}");
    }
    EXPECT_EQ(Set(MakePolicy(1)), R"({"errorCode":0})");
    retention.Reset();
    EXPECT_THAT(Set(MakePolicy(1)), HasSubstr("로그인 전"));
}

TEST_F(LocalRetention, DeletesWhatIsOlderOnceEachPartIsSynchronised) {
    for (Database* store : {(Database*)DBMgr::GetInstance().Get<CMessageDB>(),
                            (Database*)DBMgr::GetInstance().Get<CNotiDB>()}) {
        const bool isNotes = store == DBMgr::GetInstance().Get<CMessageDB>();
        for (const int64_t date : {kNow - 2 * kDay, kNow - kDay, kNow}) {
            store->ExecBound(isNotes ? "INSERT INTO messages (messageCode, sendDate) VALUES (?1, ?1)"
                                     : "INSERT INTO notis (notiCode, sendDate) VALUES (?1, ?1)",
                             date);
        }
    }
    Json::Value policy = MakePolicy(1);
    policy["message"]["days"] = 1;
    policy["noti"]["days"] = 2;
    Set(policy);
    EXPECT_FALSE(servers.IsWaiting("timeRequest"));

    retention.OnDomainReady("chatReady");
    TellTime();
    EXPECT_EQ(CountChats(), 1);
    const std::string cutoff = std::to_string(kNow - kDay);
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(localRetentionPurged {"chat":700,"cutoff":{"chat":)" + cutoff + "}}"));

    retention.OnDomainReady("messageReady");
    retention.OnDomainReady("notiReady");  // has to wait for the run
    TellTime();
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(localRetentionPurged {"cutoff":{"message":)" + cutoff + R"(},"message":1})"));
    TellTime();
    EXPECT_THAT(TakeHeard(), IsEmpty()) << "one of exactly that time stays";
    EXPECT_FALSE(servers.IsWaiting("timeRequest"));
}

TEST_F(LocalRetention, KeepsWhatIsUnreadWhenOnlyReadChatsMayGo) {
    Set(MakePolicy(1, "read"));
    Synchronise();
    TellTime();
    EXPECT_EQ(CountChats(), 101);
}

TEST_F(LocalRetention, ShowsTheRoomAsItIsAfterwardsAndKeepsTheBadgeOfAChatThatCameMeanwhile) {
    const auto describe = [&] {
        const Json::Value& room = *channelCache.Find("r");
        return JsonGetString(room, "lastChatContents") + ", unread " +
               std::to_string(JsonGetInt(room, "unreadCount"));
    };
    Set(MakePolicy(1));
    Synchronise();
    TellTime();
    EXPECT_EQ(describe(), "new, unread 1");

    AddChat(kNow - 3 * kDay, "old");
    Meanwhile("channels", [&] {
        PostToUi(anchor.GetTarget(), [&] {  // while the room is read for the last time
            Json::Value counted;
            counted.append(*channelCache.Find("r"))["unreadCount"] = 2;
            channelCache.LoadFromArray(counted, channelCache.GetRevision());
            channelCache.Merge("r",
                               ParseJsonUtf8(R"({"lastChatContents":"newer","lastChatDate":1900000000000})"));
        });
    });
    Synchronise();
    TellTime();
    EXPECT_EQ(CountChats(), 1);
    EXPECT_EQ(describe(), "newer, unread 2");
}

TEST_F(LocalRetention, StopsBetweenTwoBatchesWhenLessMayGo) {
    struct Case {
        const char* name;
        std::function<void()> change;
        int left;
    };
    const int all = CountChats();
    for (const Case& each : {Case{"nothing", [&] { Set(MakePolicy(0)); }, all - 200},
                             Case{"a refused policy", [&] { Set(Json::objectValue); }, all - 400},
                             Case{"the end of the session", [&] { retention.Reset(); }, all - 600}}) {
        Meanwhile("chats", each.change);
        Set(MakePolicy(1));
        Synchronise();
        TellTime();
        EXPECT_EQ(CountChats(), each.left) << each.name;
    }
}

TEST_F(LocalRetention, MakesOneMoreRunOfAllThatIsAskedForMeanwhile) {
    Set(MakePolicy(1));
    Synchronise();
    for (int i = 0; i < 3; ++i) retention.OnResume();
    Set(MakePolicy(3));
    TellTime();
    EXPECT_EQ(CountChats(), 701) << "the policy had changed before the first batch";
    Set(MakePolicy(1));
    TellTime();
    TellTime();
    EXPECT_EQ(CountChats(), 1);
    EXPECT_FALSE(servers.IsWaiting("timeRequest"));
}

TEST_F(LocalRetention, ComesBackEveryFullHourAndAfterATimeThatTheServerDidNotTell) {
    Set(MakePolicy(1));
    Synchronise();
    Answer("timeRequest", R"({"errorCode":5})");
    EXPECT_EQ(CountChats(), 701);
    Wait(std::chrono::seconds(3619));
    EXPECT_FALSE(servers.IsWaiting("timeRequest"));
    Wait(std::chrono::seconds(1));
    TellTime();
    EXPECT_EQ(CountChats(), 1);

    retention.OnDisconnected();
    Wait(std::chrono::seconds(3600));
    retention.OnSessionStart();
    retention.OnResume();
    EXPECT_FALSE(servers.IsWaiting("timeRequest")) << "this connection hasn't synchronised yet";
}

TEST_F(LocalRetention, KeepsEverythingWhenTheServersClockIsFarAhead) {
    Set(MakePolicy(7));
    Synchronise();
    Answer("timeRequest", R"({"nowTime":)" + std::to_string(kNow + 365 * kDay) + "}");
    EXPECT_EQ(CountChats(), 701);
}

TEST_F(LocalRetention, StoresAPolicyThatCouldNotBeStoredWhenItComesAgain) {
    Database& settings = *DBMgr::GetInstance().Get<CUserSettingDB>();
    BreakWrites(settings, "config", "INSERT");
    EXPECT_THAT(Set(MakePolicy(1)), HasSubstr("저장 실패"));
    Synchronise();
    EXPECT_FALSE(servers.IsWaiting("timeRequest"));
    MendWrites(settings);
    EXPECT_EQ(Set(MakePolicy(1)), R"({"errorCode":0})");
    EXPECT_THAT(SelectValues(settings, "value", "config"), HasSubstr(R"("chat":{"days":1,"scope":"all"})"));
    EXPECT_TRUE(servers.IsWaiting("timeRequest"));
}

TEST_F(LocalRetention, GoesOnAfterAReconnectThatHasOpenedTheStoresAnew) {
    Set(MakePolicy(1));
    Meanwhile("chats", [&] {
        DBMgr::GetInstance().CloseAccountStores();  // one of them was damaged
        DBMgr::GetInstance().InitPath("me");
    });
    Synchronise();
    TellTime();
    ASSERT_GT(CountChats(), 1);

    retention.OnDisconnected();
    retention.OnSessionStart();
    Synchronise();
    TellTime();
    EXPECT_EQ(CountChats(), 1);
}
