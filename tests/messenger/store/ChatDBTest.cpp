#include "messenger/store/ChatDB.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "platform/ManualClock.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

constexpr int64_t kNow = 1'800'000'000'000;
constexpr int kBurn = 32768;

Json::Value Chat(const std::string& code, int64_t sendDate, const char* more = "{}") {
    Json::Value chat = ParseJsonUtf8(more);
    chat["channelCode"] = "room";
    chat["chatCode"] = code;
    chat["sendDate"] = Json::Int64(sendDate);
    if (!chat.isMember("contents")) chat["contents"] = "text of " + code;
    return chat;
}

std::string Codes(const Json::Value& chats) {
    std::string codes;
    for (const Json::Value& chat : chats) codes += chat["chatCode"].asString() + " ";
    return codes;
}

class ChatDBTest : public testing::Test {
protected:
    int Store(const Json::Value& chat, std::string_view userId = {}) {
        Json::Value chats;
        chats.append(chat);
        return store->UpsertChatsJson(chats, userId);
    }
    void SetMember(int64_t registDate, int64_t unregistDate) {
        PutMember(*store, "room", "kim", registDate, unregistDate);
    }
    Json::Value Read(const std::string& code) {
        return (*store->GetChatsAfterJson("room", code, 1, {}, CChatDB::Anchor::Included))[0];
    }
    // Several columns of one chat, NULL as "".
    std::vector<std::string> Columns(const std::string& code, const std::string& columns) {
        return store->Query("SELECT " + columns + " FROM chats WHERE chatCode=?", code).value().at(0);
    }

    ManualClock clock{kNow};
    TemporaryStore<CChatDB> store;
};

}  // namespace

TEST_F(ChatDBTest, StoresAChatAndGivesItBack) {
    const char given[] =
        R"({"sendUserId":"lee","contents":"안녕 '\"","additional":{"vote":{"a":1},"말":"값"},
            "chatType":"FILE","systemCommand":"none","chatFont":"12","state":0,"burn":{"expireAt":5}})";
    ASSERT_EQ(Store(Chat("c1", 5000, given)), 1);

    Json::Value expected = Chat("c1", 5000, given);
    expected["chatType"] = Json::Int64(8);
    expected.removeMember("burn");
    EXPECT_EQ(JsonToUtf8(Read("c1")), JsonToUtf8(expected));
    EXPECT_EQ(Columns("c1", "burnExpire, burnRedacted"), (std::vector<std::string>{"", "0"}));
}

TEST_F(ChatDBTest, TakesNumbersAsTextsAndPassesOverWhatIsNoChat) {
    const Json::Value chats = ParseJsonUtf8(
        R"([{"channelCode":"room","chatCode":17,"sendDate":"5000","contents":42,"chatType":"16","state":"0"},
            {"channelCode":"room","sendDate":6000}, "text", null, [1]])");
    EXPECT_EQ(store->UpsertChatsJson(chats, "kim"), 1);
    EXPECT_EQ(Columns("17", "contents, sendDate, chatType"), (std::vector<std::string>{"42", "5000", "16"}));
    EXPECT_EQ(store->UpsertChatsJson("text", {}), 0);
    EXPECT_EQ(store->GetBatchToken(), 0);
}

TEST_F(ChatDBTest, PagesThroughARoomByChatCode) {
    // The send dates run against the codes.
    for (const auto& [code, sendDate] :
         std::map<std::string, int>{{"a", 900}, {"b", 800}, {"c", 700}, {"d", 600}}) {
        Store(Chat(code, sendDate));
    }
    using enum CChatDB::Anchor;
    EXPECT_EQ(Codes(*store->GetChatsJson("room", 3, {})), "d c b ");
    EXPECT_EQ(Codes(*store->GetChatsJson("room", 9, {}, "c", 850)), "b a ");
    EXPECT_EQ(Codes(*store->GetChatsJson("room", 2, {}, {}, 850)), "b c ");
    EXPECT_EQ(Codes(*store->GetChatsAfterJson("room", "b", 2, {}, Included)), "b c ");
    EXPECT_EQ(Codes(*store->GetChatsAfterJson("room", "b", 9, {}, Excluded)), "c d ");
    EXPECT_EQ(Codes(*store->GetChatsAfterJson("room", "", 9, {}, Included)), "");
    EXPECT_EQ(Codes(*store->GetChatsJson("elsewhere", 9, {})), "");

    store->Exec("DROP TABLE chats");
    EXPECT_FALSE(store->GetChatsJson("room", 3, {}));
}

TEST_F(ChatDBTest, ShowsAndStoresOnlyWhatWasSentDuringTheMembership) {
    for (int date : {100, 200, 300}) Store(Chat(std::to_string(date), date));
    struct Case {
        const char* user;
        std::optional<MemberRow> member;
        const char* visible;
    };
    for (const Case& expected :
         {Case{"kim", {}, "300 200 100 "}, Case{"kim", MemberRow{0, 0}, "300 200 100 "},
          Case{"kim", MemberRow{200, 0}, "300 200 "}, Case{"kim", MemberRow{100, 300}, "200 100 "},
          Case{"kim", MemberRow{300, 300}, ""}, Case{"", MemberRow{300, 300}, "300 200 100 "},
          Case{"' OR 1=1 --", MemberRow{300, 300}, "300 200 100 "}}) {
        store->Exec("DELETE FROM channelMembers");
        if (expected.member) SetMember(expected.member->registDate, expected.member->unregistDate);
        EXPECT_EQ(Codes(*store->GetChatsJson("room", 9, expected.user)), expected.visible);
        std::string written;
        for (int date : {300, 200, 100}) {
            if (Store(Chat(std::to_string(date), date), expected.user)) written += std::to_string(date) + " ";
        }
        EXPECT_EQ(written, expected.visible);
    }
}

TEST_F(ChatDBTest, LeavesNothingOfAPageThatFindsNoRoomAndTakesItWholeLater) {
    Json::Value page;
    for (int number = 0; number < 200; ++number) {
        page.append(Chat(std::to_string(1000 + number), number, R"({"additional":{"a":1}})"));
    }
    const auto storePage = [&] {
        return store->RunInTransaction([&] {
            const int token = store->GetBatchToken();
            store->UpsertChatsJson(page, "kim");
            store->SetSyncVersion(7, "cursor");
            return store->IsTransactionStillOpen(token);
        });
    };
    const std::string pages = store->Query("PRAGMA page_count").value()[0][0];
    store->Exec("PRAGMA max_page_count = " + std::to_string(std::stoi(pages) + 2));
    EXPECT_FALSE(storePage());
    EXPECT_EQ(Codes(*store->GetChatsJson("room", 500, {})), "");
    EXPECT_EQ(store->GetSyncVersion("cursor"), 0);

    store->Exec("PRAGMA max_page_count = 100000");
    EXPECT_TRUE(storePage());
    EXPECT_EQ(store->GetChatsJson("room", 500, {})->size(), 200u);
    EXPECT_EQ(store->Query("PRAGMA integrity_check"), QueryRows({{"ok"}}));
}

TEST_F(ChatDBTest, SaysThatAChatIsDeleted) {
    Store(Chat("c1", 100, R"({"state":-1,"additional":{"a":1}})"));
    EXPECT_EQ(Read("c1")["contents"], "🗑️ 삭제된 메시지입니다.");
    EXPECT_EQ(Read("c1")["additional"]["a"], 1);
}

TEST_F(ChatDBTest, ReadsAndWritesSingleColumns) {
    Store(Chat("c1", 100));
    using enum CChatDB::ChatField;
    EXPECT_EQ(store->GetChatField("room", "c1", Contents), "text of c1");
    EXPECT_EQ(store->GetChatField("room", "c2", Contents), std::nullopt);

    EXPECT_TRUE(store->UpdateChatColumns("room", "c1", {{"contents", "it's"}, {"sendDate", "250"}}));
    EXPECT_EQ(Columns("c1", "contents, typeof(sendDate)"), (std::vector<std::string>{"it's", "integer"}));
    EXPECT_FALSE(store->UpdateChatColumns("room", "c1", {}));
    EXPECT_FALSE(store->UpdateChatColumns("room", "c1", {{"noColumn", ""}}));
}

TEST_F(ChatDBTest, ImportsRowsOfAPreviousProgram) {
    EXPECT_TRUE(
        store->ImportChatRow({"c1", "room", "lee", "a{\\n}b{\\t}{\\r}", "-5 o'clock", "+17", "", "{}"}));
    EXPECT_EQ(Columns("c1", "contents, sendDate, chatType, state"),
              (std::vector<std::string>{"a\nb\t\r", "-5", "17", "0"}));
    EXPECT_TRUE(store->ImportChannelRow({"room", "a{\\n}b", "", "DM", "100", "", "3", "4"}));
    EXPECT_EQ(store->Query("SELECT channelName, lastChatDate, state, pinnedDate FROM channels"),
              QueryRows({{"a\nb", "100", "4", "0"}}));
}

TEST_F(ChatDBTest, ImportsNothingOverWhatIsNewer) {
    const auto import = [&] {
        for (const char* code : {"edited", "deleted", "deleted unseen"}) {
            EXPECT_TRUE(store->ImportChatRow({code, "room", "lee", "old", "100", "1", "0", ""}));
        }
        EXPECT_TRUE(store->ImportChannelRow({"room", "old", "", "GROUP", "100", "", "3", "0"}));
    };
    store->ApplyChatEvents(ParseJsonUtf8(R"([{"eventId":7,"eventType":"DEL","channelCode":"room",
        "chat":{"channelCode":"room","chatCode":"deleted unseen"}}])"),
                           "kim");
    import();
    store->UpdateChatColumns("room", "edited", {{"contents", "new"}});
    store->DeleteChat("room", "deleted");
    store->SetChannelName("room", "new");
    import();
    EXPECT_EQ(store->Query("SELECT chatCode, contents FROM chats"), QueryRows({{"edited", "new"}}));
    EXPECT_EQ(store->Query("SELECT channelName FROM channels"), QueryRows({{"new"}}));
}

TEST_F(ChatDBTest, KeepsAnImportedRoomAsAnArchiveUntilTheServerNamesIt) {
    const auto isArchive = [&](const char* room) {
        return JsonGetBool(store->GetChannelJson(room)["additional"], "legacyArchive");
    };
    store->UpsertMember("left", "kim", 5);
    for (const char* room : {"left", "made", "listed"}) {
        store->ImportChannelRow({room, "", "", "GROUP", "100", "", "0", "0"});
        EXPECT_EQ(isArchive(room), room != std::string("left")) << room;
    }
    store->UpsertChannelJson(
        ParseJsonUtf8(R"([{"channelCode":"by the server","additional":{"legacyArchive":true}}])"));
    for (const std::string room : {"made", "by the server"}) {
        store->ApplyChannelEvents(
            ParseJsonUtf8(R"([{"eventType":"MOD_CHANNEL","channel":{"channelCode":")" + room + R"("}}])"),
            "kim");
    }
    store->UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"listed"}])"));
    EXPECT_FALSE(isArchive("made"));
    EXPECT_FALSE(isArchive("listed"));
    EXPECT_TRUE(isArchive("by the server"));
}

// ---------------------------------------------------------- disappearing chats

namespace {

Json::Value BurnChat(const std::string& code, const char* more = "{}") {
    Json::Value chat = Chat(code, 100, more);
    chat["chatType"] = kBurn + 1;
    return chat;
}

}  // namespace

TEST_F(ChatDBTest, ErasesADisappearingChatAtItsEarliestDeadlineByThisMachinesClock) {
    // The server's clock is one second ahead.
    const std::string burn = R"({"burn":{"hardDeadline":1800000006000,"roomDeadline":1800000003000,
                                         "serverTime":1800000001000},"additional":{"a":1}})";
    Store(BurnChat("c1", burn.c_str()));
    Store(Chat("c2", 100));
    const Json::Value shown = Read("c1");
    EXPECT_EQ(shown["contents"], "text of c1");
    EXPECT_EQ(JsonToUtf8(shown["burn"]),
              R"({"hardDeadline":1800000006000,"roomDeadline":1800000003000,"serverTime":1800000001000})");

    EXPECT_EQ(store->GetNextBurnDeadline(), 2000);
    clock.SetUnixMs(kNow + 1999);
    EXPECT_EQ(store->PurgeExpiredBurnChats().value().size(), 0u);
    clock.SetUnixMs(kNow + 2000);
    EXPECT_EQ(store->GetNextBurnDeadline(), 0);
    const auto erased = store->PurgeExpiredBurnChats().value();
    ASSERT_EQ(erased.size(), 1u);
    EXPECT_EQ(erased[0].chatCode, "c1");
    EXPECT_EQ(store->GetNextBurnDeadline(), -1);

    const Json::Value gone = Read("c1");
    EXPECT_EQ(gone["contents"], "");
    EXPECT_EQ(gone["additional"], Json::Value(Json::objectValue));
    EXPECT_EQ(gone["reason"], "SELF_DESTRUCT");
    EXPECT_FALSE(gone.isMember("burn"));
    EXPECT_EQ(Read("c2")["contents"], "text of c2");
}

// The server keeps a list of what was sent, with the time at which it was.
TEST_F(ChatDBTest, ErasesAChatInTimeThatComesLate) {
    SetServerClock(kNow + 7000);
    Store(BurnChat("c1", R"({"burn":{"hardDeadline":1800000010000,"serverTime":1800000000000}})"));
    ResetServerClock();
    EXPECT_EQ(store->GetNextBurnDeadline(), 3000);
}

// A machine may start with a clock that is wrong by hours, and learn the time later.
TEST_F(ChatDBTest, KnowsADeadlineHoweverTheMachinesClockIsSetMeanwhile) {
    SetServerClock(kNow);
    Store(BurnChat("c1", R"({"burn":{"hardDeadline":1800000010000,"serverTime":1800000000000}})"));
    for (const int64_t hours : {-9, 9}) {
        clock.SetUnixMs(kNow + hours * 3'600'000);
        EXPECT_EQ(store->GetNextBurnDeadline(), 10'000);
        EXPECT_EQ(Read("c1")["burn"]["serverTime"], Json::Int64(kNow));
        EXPECT_EQ(store->PurgeExpiredBurnChats().value().size(), 0u);
    }
    clock.Advance(std::chrono::seconds(10));
    EXPECT_EQ(store->PurgeExpiredBurnChats().value().size(), 1u);
    ResetServerClock();
}

TEST_F(ChatDBTest, KeepsAnErasedChatErased) {
    Store(BurnChat("c1", R"({"burn":{"expireAt":1800000001000}})"));
    ASSERT_TRUE(store->RedactChat("room", "c1"));
    EXPECT_EQ(Store(BurnChat("c1", R"({"burn":{"expireAt":1900000000000}})")), 1);
    EXPECT_EQ(Store(Chat("c1", 100, R"({"chatType":1})")), 1);
    EXPECT_FALSE(store->RestoreBurnContents("room", "c1", "again"));
    EXPECT_FALSE(store->MergeBurnDeadlines("room", "c1", {.hard = 5}));
    EXPECT_EQ(Columns("c1", "contents, additional, state, localPath, burnExpire"),
              (std::vector<std::string>{"", "", "-1", "", ""}));
}

TEST_F(ChatDBTest, ErasesByADeletedCopyOnlyWhatDisappears) {
    Store(BurnChat("c1"));
    Store(Chat("c2", 100));
    for (const char* code : {"c1", "c2", "c3"}) EXPECT_EQ(Store(BurnChat(code, R"({"state":-1})")), 0);
    EXPECT_EQ(Read("c1")["reason"], "SELF_DESTRUCT");
    EXPECT_EQ(Read("c2")["contents"], "text of c2");
    EXPECT_FALSE(store->GetChatType("room", "c3"));
}

TEST_F(ChatDBTest, LetsTheEarlierDeadlineHold) {
    const auto burnColumns = [&] { return Columns("c1", "burnHard, burnRoom, burnExpire, burnSkew"); };
    using Texts = std::vector<std::string>;
    Store(BurnChat("c1", R"({"burn":{"roomDeadline":3000,"serverTime":1800000000700}})"));
    EXPECT_EQ(burnColumns(), Texts({"", "3000", "", "700"}));
    // Without the server's time a copy must not reset the skew.
    Store(BurnChat("c1", R"({"burn":{"roomDeadline":2000,"expireAt":9000}})"));
    EXPECT_EQ(burnColumns(), Texts({"", "2000", "9000", "700"}));
    Store(BurnChat("c1"));
    EXPECT_EQ(burnColumns(), Texts({"", "2000", "9000", "700"}));

    EXPECT_TRUE(store->MergeBurnDeadlines("room", "c1", {.hard = 4000, .room = 2500, .expire = 8000}));
    EXPECT_EQ(burnColumns(), Texts({"4000", "2000", "8000", "700"}));
    EXPECT_FALSE(store->MergeBurnDeadlines("room", "c1", {.serverTime = kNow}));
}

TEST_F(ChatDBTest, KeepsContentsThatACopyWithholdsAndTakesThemWhenTheyCome) {
    const char withheld[] = R"({"contents":"","redacted":true})";
    Store(BurnChat("known", R"({"additional":{"a":1}})"));
    Store(BurnChat("known", withheld));
    EXPECT_EQ(Read("known")["contents"], "text of known");
    EXPECT_EQ(Read("known")["additional"]["a"], 1);
    EXPECT_FALSE(Read("known").isMember("redacted"));

    Store(BurnChat("unknown", withheld));
    EXPECT_EQ(Read("unknown")["redacted"], true);
    EXPECT_TRUE(store->RestoreBurnContents("room", "unknown", "now known"));
    EXPECT_EQ(Read("unknown")["contents"], "now known");
    EXPECT_FALSE(store->RestoreBurnContents("room", "unknown", "once more"));
}

TEST_F(ChatDBTest, RefusesToPurgeInsideATransaction) {
    Store(BurnChat("c1", R"({"burn":{"expireAt":1}})"));
    EXPECT_TRUE(store->RunInTransaction([&] { return !store->PurgeExpiredBurnChats(); }));
    EXPECT_EQ(Read("c1")["contents"], "text of c1");
}
