#include "messenger/chat/BurnHandler.h"

#include <gmock/gmock.h>

#include "messenger/net/KelCommands.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int64_t kNow = 1'800'000'000'000;
constexpr char kGranted[] = R"({"caps":["burn1"]})";
constexpr char kNothing[] = R"(CapsUpdate {"caps":[]})";
constexpr char kBurn1[] = R"(CapsUpdate {"caps":["burn1"]})";

std::string SelfDestruct(const std::string& code) {
    return R"(DeleteChatEvent {"channelCode":"r","chatCode":")" + code + R"(","reason":"SELF_DESTRUCT"})";
}

}  // namespace

class BurnHandler : public HandlerFixture {
protected:
    BurnHandler() {
        Join(burn);
        OpenStores("me");
        servers.SignIn("me");
        registry.SetChangedCallback([this] { burn.SendCapsUpdate(); });
    }
    ~BurnHandler() override {
        registry.SetChangedCallback({});
        for (const WindowId window : {kMainWindow, kPopup}) registry.Forget(window);
        burn.Reset();
    }

    void Declare(WindowId window, const std::string& caps, const std::string& docGen = "d1") {
        burn.declareCaps({.sourceWindow = window, .action = "declareCaps"},
                         ParseJsonUtf8(R"({"caps":)" + caps + R"(,"docGen":")" + docGen + R"("})"));
    }
    void BeginWithPromotion() {
        Declare(kMainWindow, R"(["burn1"])");
        burn.OnSessionStart();
        Answer("CapsUpdate", kGranted);
        servers.TakeAsked();
    }

    // A chat that disappears so many ms from now, as the server has announced it.
    void StoreChat(const std::string& code, int64_t msLeft) {
        Store().UpsertChatsJson(ParseJsonUtf8(R"([{"channelCode":"r","contents":"secret","chatType":32769,
            "chatCode":")" + code + R"(","burn":{"hardDeadline":)" +
                                              std::to_string(UnixMs() + msLeft) + "}}]"),
                                {});
        burn.ScheduleNextDeadline();
        SettleDbJobs();
    }

    // Time passes, and whatever timers set off meanwhile is done in its time.
    void Pass(std::chrono::milliseconds time) {
        for (; time > 0ms; time -= 50ms) {
            clock.Advance(50ms);
            SettleDbJobs();
        }
    }

    void Open(const std::string& chatCodes, WindowId window = kMainWindow) {
        burn.openChat({.sourceWindow = window, .callbackId = "1"},
                      ParseJsonUtf8(R"({"channelCode":"r","chatCodes":)" + chatCodes + "}"));
    }

    bool TellsRestServer() {
        CHttpRequest request;
        servers.router.AddCapsHeader(request);
        return request.headers.contains("X-QZ-Caps");
    }
    static CChatDB& Store() { return *DBMgr::GetInstance().Get<CChatDB>(); }
    static std::string StoredTexts() { return SelectValues(Store(), "chatCode || '=' || contents", "chats"); }
    static bool IsCaptureProtected() { return CBurnCaptureGuard::Instance().IsActive(); }

    static constexpr WindowId kPopup = 7;
    WindowCapsRegistry& registry = WindowCapsRegistry::Instance();
    CBurnHandler burn;
};

// ---- The connection

TEST_F(BurnHandler, TellsTheServerWhetherAnyWindowCanShowWhatDisappears) {
    burn.OnSessionStart();
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    Declare(kPopup, R"(["other",1,"burn1"])");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(kBurn1));
    EXPECT_FALSE(TellsRestServer());
    Answer("CapsUpdate", kGranted);
    EXPECT_TRUE(TellsRestServer());

    Declare(kMainWindow, R"(["burn1"])");
    Declare(kPopup, "[]");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    registry.Forget(kMainWindow);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(kNothing));
    Declare(kMainWindow, R"(["burn1"])", "d2");  // the page was only loaded anew
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    Answer("CapsUpdate", "{}");
    EXPECT_FALSE(TellsRestServer());
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(kBurn1));
}

TEST_F(BurnHandler, AsksAServerThatRefusesOnceForEachConnection) {
    Declare(kMainWindow, R"(["burn1"])");
    for (const char* refusal :
         {R"({"errorCode":5,"caps":["burn1"]})", R"({"caps":[]})", R"({"caps":"burn1"})"}) {
        burn.OnSessionStart();
        EXPECT_THAT(servers.TakeAsked(), ElementsAre(kBurn1));
        Answer("CapsUpdate", refusal);
        registry.Forget(kMainWindow);
        Declare(kMainWindow, R"(["burn1"])");
        EXPECT_THAT(servers.TakeAsked(), IsEmpty()) << refusal;
        EXPECT_FALSE(TellsRestServer());
        burn.OnConnectionLost();
    }

    burn.OnSessionStart();
    burn.OnSessionStart();
    Answer("CapsUpdate", kGranted);  // to the connection before
    EXPECT_FALSE(TellsRestServer());
    Answer("CapsUpdate", kGranted);
    EXPECT_TRUE(TellsRestServer());
    burn.OnConnectionLost();
    EXPECT_FALSE(TellsRestServer());
}

TEST_F(BurnHandler, AsksAgainWhenItGetsNoAnswer) {
    Declare(kMainWindow, R"(["burn1"])");
    burn.OnSessionStart();
    Wait(130s);                          // the line looks for what is late once a minute
    servers.Answer("CapsUpdate", "{}");  // to the first, which nobody waits for any more
    while (servers.IsWaiting("CapsUpdate")) servers.Answer("CapsUpdate", kGranted);
    EXPECT_TRUE(TellsRestServer());
}

TEST_F(BurnHandler, GoesOnWhenTheLineFailsInTheMomentOfAsking) {
    servers.LoseConnection();
    Declare(kMainWindow, R"(["burn1"])");
    burn.OnSessionStart();
    EXPECT_FALSE(TellsRestServer());
    servers.SignIn("me");
    burn.OnSessionStart();
    Answer("CapsUpdate", kGranted);
    EXPECT_TRUE(TellsRestServer());
}

TEST_F(BurnHandler, PassesOverADeclarationThatIsNone) {
    Declare(kMainWindow, R"(["burn1"])", std::string(256, 'd'));
    Declare(kMainWindow, R"({"burn1":1})");
    Declare(kMainWindow, "[]", "");
    Declare(kMainWindow, "[]", std::string(257, 'd'));
    EXPECT_TRUE(registry.HasBurnSupport(kMainWindow));
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

// ---- Deadlines

TEST_F(BurnHandler, WipesAChatAtItsDeadlineAndTellsThePages) {
    burn.OnSessionStart();
    StoreChat("c1", 90'000);
    StoreChat("c2", 200);
    Pass(200ms);
    EXPECT_EQ(StoredTexts(), "c1=secret c2=secret ");
    Pass(50ms);
    EXPECT_EQ(StoredTexts(), "c1=secret c2= ");
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c2")));
    Pass(90s);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1")));
}

TEST_F(BurnHandler, CatchesUpAfterASleepAndAtTheNextSignIn) {
    burn.OnSessionStart();
    StoreChat("c1", 1000);
    clock.SetUnixMs(UnixMs() + 2000);
    burn.OnResume();
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1")));

    StoreChat("c2", 1000);
    burn.Reset();
    Pass(2s);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    burn.OnSessionStart();
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c2")));
}

TEST_F(BurnHandler, TakesTheRoomsDeadlineAndThatOfTheOwnUser) {
    burn.OnSessionStart();
    for (const char* code : {"c1", "c2", "c3"}) StoreChat(code, 3'600'000);
    const auto push = [this](const std::string& chat, const std::string& members) {
        EXPECT_TRUE(
            burn.OnPush(KelPush::ChatBurnDeadlineEvent,
                        ParseJsonUtf8(R"({"channelCode":"r","chatCode":")" + chat + "\"," + members + "}")));
        SettleDbJobs();
    };
    const std::string soon = std::to_string(kNow + 1000);
    push("c1", R"("userId":"kim","expireAt":)" + soon);
    push("c2", R"("userId":"me","expireAt":)" + soon);
    push("c3", R"("userId":"kim","roomDeadline":)" + soon);
    Pass(1050ms);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c2"), SelfDestruct("c3")));
    EXPECT_FALSE(burn.OnPush(KelPush::SendChatEvent, {}));
}

TEST_F(BurnHandler, TriesLessAndLessOftenWhileTheDiskIsFull) {
    burn.OnSessionStart();
    StoreChat("c1", 100);
    BreakWrites(Store(), "chats", "UPDATE");
    Pass(10s);  // by now it waits for 6.4 seconds
    MendWrites(Store());
    Pass(2s);
    EXPECT_EQ(StoredTexts(), "c1=secret ");
    Pass(5s);
    EXPECT_EQ(StoredTexts(), "c1= ");
}

TEST_F(BurnHandler, ComesBackToAStoreThatCouldNotBeReadForAWhile) {
    burn.OnSessionStart();
    StoreChat("c1", 100);
    Store().Exec("ALTER TABLE chats RENAME TO away");
    Pass(1s);
    Store().Exec("ALTER TABLE away RENAME TO chats");
    Pass(1s);
    EXPECT_EQ(StoredTexts(), "c1= ");
}

TEST_F(BurnHandler, ClearsTheStoresLogOnceNobodyReadsItAnyMore) {
    burn.OnSessionStart();
    StoreChat("c1", 100);
    {
        SqlStatement reading = Store().PrepareQuery("SELECT chatCode FROM chats");
        ASSERT_TRUE(reading.NextRow());
        Pass(150ms);
        EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1")));
    }
    Pass(1s);
    EXPECT_FALSE(Store().CheckpointIfRequested());
}

// ---- Opening

TEST_F(BurnHandler, RefusesToOpenWhatItCannotShow) {
    const auto refusalOf = [this](const std::string& chatCodes, WindowId window = kMainWindow) {
        Open(chatCodes, window);
        return JsonGetInt(TakeAnswer(), "errorCode");
    };
    EXPECT_EQ(refusalOf(R"(["c1"])"), -4);
    BeginWithPromotion();
    EXPECT_EQ(refusalOf(R"(["c1"])", kPopup), -4);
    std::string codes = R"("c")";
    for (int count = 1; count < 50; ++count) codes += R"(,"c")";
    for (const std::string& invalid : {std::string("[]"), std::string(R"("c1")"), "[" + codes + R"(,"c"])"}) {
        EXPECT_EQ(refusalOf(invalid), -1) << invalid;
    }
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    Open("[" + codes + "]");
    Answer("OpenChat", R"({"errorCode":7,"errorMessage":"no"})");
    Open(R"(["c1"])");
    Answer("OpenChat", "", 503);
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":7,"errorMessage":"no"}))",
                                         testing::StartsWith(R"(_1Reject({"errorCode":503)")));
}

TEST_F(BurnHandler, OpensChatsAndKeepsThemOutOfPicturesUntilTheyAreGone) {
    BeginWithPromotion();
    for (const char* code : {"c1", "c2", "c3"}) StoreChat(code, 3'600'000);
    Store().Exec("UPDATE chats SET contents='', burnRedacted=1");
    Open(R"(["c1","c2","c3"])");
    const std::string reply =
        R"({"errorCode":0,"items":[{"chatCode":"c1","state":"GONE"},)"
        R"({"burn":{"hardDeadline":1800000005000},"chat":{"contents":"veiled","redacted":true},)"
        R"("chatCode":"c2","state":"LIVE"},)"
        R"({"burn":{"roomDeadline":1800000011000},"chat":{"contents":"open"},)"
        R"("chatCode":"c3","state":"LIVE"}],"serverTime":1800000001000})";
    Answer("OpenChat", reply);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1"), "_1Resolve(" + reply + ")"));
    EXPECT_EQ(StoredTexts(), "c1= c2= c3=open ");
    EXPECT_TRUE(IsCaptureProtected());

    Pass(10s);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c2")));
    Pass(50ms);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c3")));
    EXPECT_FALSE(IsCaptureProtected());
}

TEST_F(BurnHandler, AnswersNoOtherDocumentThanTheOneThatAskedButKeepsTheDeadline) {
    BeginWithPromotion();
    StoreChat("c1", 3'600'000);
    Open(R"(["c1"])");
    Declare(kMainWindow, R"(["burn1"])", "d2");
    Answer("OpenChat", R"({"items":[{"chatCode":"c1","state":"LIVE","burn":{"expireAt":1800000001000}}]})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_TRUE(IsCaptureProtected());
    Pass(1050ms);
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1")));
}

TEST_F(BurnHandler, WipesWhatWasOpenedWhileTheDiskWasFull) {
    BeginWithPromotion();
    StoreChat("c1", 3'600'000);
    BreakWrites(Store(), "chats", "UPDATE");
    Open(R"(["c1"])");
    Answer("OpenChat", R"({"items":[{"chatCode":"c1","state":"LIVE","burn":{"expireAt":1800000001000}}]})");
    TakeHeard();
    Pass(2s);
    EXPECT_TRUE(IsCaptureProtected()) << "it is still on the screen";
    MendWrites(Store());
    Pass(2s);
    EXPECT_EQ(StoredTexts(), "c1= ");
    EXPECT_THAT(TakeHeard(), ElementsAre(SelfDestruct("c1")));
    EXPECT_FALSE(IsCaptureProtected());
}

TEST_F(BurnHandler, EndsTheProtectionOfAChatThatWasDeletedSomeOtherWay) {
    BeginWithPromotion();
    const auto open = [this] {
        StoreChat("c1", 3'600'000);
        Open(R"(["c1"])");
        Answer("OpenChat",
               R"({"items":[{"chatCode":"c1","state":"LIVE","burn":{"expireAt":1800000001000}}]})");
        ASSERT_TRUE(IsCaptureProtected());
    };
    open();
    burn.OnDeleteChatPush(ParseJsonUtf8(R"({"channelCode":"r","chatCode":"c1"})"));
    EXPECT_FALSE(IsCaptureProtected());
    open();
    Store().DeleteChat("r", "c1");  // with its room, say
    burn.ScheduleNextDeadline();
    SettleDbJobs();
    Pass(1050ms);
    EXPECT_FALSE(IsCaptureProtected());
}
