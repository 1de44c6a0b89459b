#include <future>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/net/KelCommands.h"
#include "tests/messenger/channels/ChannelFixture.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ChatSync : public ChannelFixture {
protected:
    // The user's rooms "a" and "b" are there, and the chats are asked for.
    void Begin() {
        handler->StartChannelSync();
        SettleDbJobs();
        Answer("SyncChannel", kRooms);
        servers.TakeAsked();
        TakeHeard();
    }

    // A page with one new chat for each character: "ab" brings one for room "a" and one for "b", sent at the
    // time `lastEventId`.
    enum class Then { More, End };
    static std::string ChatPage(const std::string& rooms, int64_t lastEventId, Then then = Then::End) {
        Json::Value page;
        page["hasMore"] = then == Then::More;
        page["lastEventId"] = lastEventId;
        page["events"] = Json::arrayValue;
        for (const char room : rooms) page["events"].append(MakeChat(std::string(1, room), lastEventId));
        return JsonToUtf8(page);
    }
    static Json::Value MakeChat(const std::string& room, int64_t time) {
        Json::Value event;
        event["eventType"] = "ADD";
        event["eventId"] = time;
        Json::Value& chat = event["chat"];
        chat["channelCode"] = room;
        chat["chatCode"] = room + std::to_string(time);
        chat["sendUserId"] = "kim";
        chat["sendDate"] = time;
        chat["contents"] = "text " + std::to_string(time);
        return event;
    }

    std::string GetChats() { return SelectValues(GetChatDB(), "chatCode", "chats"); }
    int64_t GetChatCursor() { return GetChatDB().GetSyncVersion("chat"); }
    // From where the chats are being asked for; -1 when they aren't.
    int64_t GetAskedCursor() {
        return servers.IsWaiting("SyncChat") ? JsonGetInt64(servers.GetWaiting("SyncChat"), "chatEventOffset")
                                             : -1;
    }

    static constexpr char kRooms[] = R"({"lastEventId":1,"events":[
        {"eventType":"MAKE_CHANNEL","channel":{"channelCode":"a","channelType":"GROUP"},
         "channelMembers":[{"userId":"me","registDate":1},{"userId":"kim","registDate":1}]},
        {"eventType":"MAKE_CHANNEL","channel":{"channelCode":"b","channelType":"DM"},
         "channelMembers":[{"userId":"me","registDate":1},{"userId":"kim","registDate":1}]}]})";
    static constexpr char kRepairMark[] = "morvanetalk.repair.chat.once";
};

}  // namespace

TEST_F(ChatSync, BringsBackWhatAMovedAsideStoreHas) {
    const QString folder = DBMgr::GetInstance().GetAccountFolder();
    CChatDB({folder + "/chats.db_bak", folder + "/template.db", "me"})
        .Exec(
            "INSERT INTO chats (channelCode, chatCode, sendDate) VALUES ('a', 'old', 5), ('a', 'older', 0);");
    SetCurrentUserId("me");
    Begin();
    Answer("SyncChat", ChatPage("a", 10));
    SetCurrentUserId({});
    EXPECT_EQ(GetChats(), "a10 old ");
    EXPECT_THAT(TakeHeard(), ElementsAre("chatReady", "chatReady"));
    EXPECT_EQ(DBMgr::GetInstance().GetConfig("morvanetalk.bakmerge.rescan.once"), "1");
}

TEST_F(ChatSync, StoresAllPagesAndMovesTheCursorWithTheLast) {
    Begin();
    EXPECT_EQ(GetAskedCursor(), 0);
    EXPECT_TRUE(cache.IsChatSyncing());
    Answer("SyncChat", ChatPage("ab", 10, Then::More));
    EXPECT_EQ(GetAskedCursor(), 10);
    EXPECT_EQ(GetChatCursor(), 0);
    EXPECT_THAT(TakeHeard(), IsEmpty());

    Answer("SyncChat", ChatPage("a", 20));
    EXPECT_EQ(GetChatCursor(), 20);
    EXPECT_EQ(GetChats(), "a10 a20 b10 ");
    EXPECT_EQ(JsonGetString(*cache.Find("a"), "lastChatContents"), "text 20");
    EXPECT_FALSE(cache.IsChatSyncing() || cache.IsChatSyncIncomplete());
    EXPECT_THAT(TakeHeard(), ElementsAre("chatReady"));
    clock.Advance(1200ms);
    EXPECT_THAT(TakeHeard(), ElementsAre("channelReady"));
}

TEST_F(ChatSync, RepeatsARunThatBrokeOff) {
    const std::map<std::string, std::function<void()>> interruptions = {
        {"the request fails", [&] { servers.Fail("SyncChat"); }},
        {"the server refuses", [&] { Answer("SyncChat", R"({"errorCode":5})"); }},
        {"a page can't be stored",
         [&] {
             BreakWrites(GetChatDB(), "chats", "INSERT");
             Answer("SyncChat", ChatPage("b", 20, Then::More));
             MendWrites(GetChatDB());
             Answer("SyncChat", ChatPage("a", 30, Then::More));
             Answer("SyncChat", ChatPage("", 40));
         }},
    };
    for (const auto& [name, interrupt] : interruptions) {
        SCOPED_TRACE(name);
        Begin();
        Answer("SyncChat", ChatPage("a", 10, Then::More));
        interrupt();
        EXPECT_TRUE(cache.IsChatSyncIncomplete());
        EXPECT_THAT(TakeHeard(), ElementsAre("chatReady"));
        EXPECT_EQ(GetChatCursor(), 0);
    }
}

TEST_F(ChatSync, ComesRightByItselfOnceTheServerAnswersAgain) {
    Begin();
    Answer("SyncChat", R"({"errorCode":5})");
    for (const std::chrono::seconds pause : {5s, 10s, 20s}) {
        Wait(pause - 1s);
        EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
        Wait(1s);
        servers.Fail("SyncChannel");  // the list is missing, too
        SettleDbJobs();
        Answer("SyncChat", ChatPage("a", 10));
        EXPECT_EQ(GetChatCursor(), 0);
    }
    Wait(40s);
    Answer("SyncChannel", "{}");
    Answer("SyncChat", ChatPage("ab", 10));
    EXPECT_EQ(GetChats(), "a10 b10 ");
    EXPECT_EQ(GetChatCursor(), 10);
    EXPECT_FALSE(cache.IsChatSyncIncomplete());
    Wait(100s);
    EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
}

TEST_F(ChatSync, RepeatsNothingThatNobodyWaitsForAnyMore) {
    const std::map<std::string, std::function<void()>> ends = {
        {"the line goes",
         [&] {
             servers.LoseConnection();
             handler->OnConnectionLost();
         }},
        {"the sync engine takes over", [&] { handler->CancelChatRepairForSeqSync(); }},
        {"the user signs out", [&] { handler->Reset(); }},
    };
    for (const auto& [name, end] : ends) {
        for (const bool isBrokenOff : {true, false}) {
            SCOPED_TRACE(name + (isBrokenOff ? " before the repetition" : " during the run"));
            servers.SignIn("me");
            Begin();
            if (isBrokenOff) servers.Fail("SyncChat");
            end();
            if (!isBrokenOff) servers.Fail("SyncChat");
            SettleDbJobs();
            Wait(30s);
            EXPECT_FALSE(servers.IsWaiting("SyncChannel") || servers.IsWaiting("SyncChat"));
        }
    }
}

// Whatever stands there would never come again.
TEST_F(ChatSync, DoesNotGoOnBehindAPageThatItCannotRead) {
    for (const char* events : {"{}", "\"\"", "7"}) {
        SCOPED_TRACE(events);
        const std::string page = std::string(R"({"lastEventId":90,"events":)") + events + "}";
        Begin();
        Answer("SyncChat", page);
        EXPECT_TRUE(cache.IsChatSyncIncomplete());
        EXPECT_EQ(GetChatCursor(), 0);

        handler->StartChannelSync();
        SettleDbJobs();
        Answer("SyncChannel", page);
        EXPECT_EQ(GetChatDB().GetSyncVersion("channel"), 1);
        Answer("SyncChat", "{}");
    }
}

TEST_F(ChatSync, EndsWhenTheServerHasMoreButDoesNotMoveOn) {
    Begin();
    Answer("SyncChat", ChatPage("a", 10, Then::More));
    Answer("SyncChat", ChatPage("a", 10, Then::More));
    EXPECT_EQ(GetAskedCursor(), -1);
    EXPECT_EQ(GetChatCursor(), 10);
}

TEST_F(ChatSync, GoesOnTheNextTimeWhenThereIsTooMuchForOneRun) {
    Begin();
    int64_t last = 0;
    while (GetAskedCursor() == last) Answer("SyncChat", ChatPage("", ++last, Then::More));
    EXPECT_TRUE(cache.IsChatSyncIncomplete());
    Begin();
    EXPECT_EQ(GetAskedCursor(), last);
}

TEST_F(ChatSync, DropsWhatComesForARunThatIsOver) {
    const std::map<std::string, std::function<void()>> ends = {
        {"another begins", [&] { Begin(); }},
        {"the sync engine takes over", [&] { handler->CancelChatRepairForSeqSync(); }},
        {"the user signs out", [&] { handler->Reset(); }},
    };
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        Begin();
        end();
        Answer("SyncChat", ChatPage("a", 90));
        EXPECT_EQ(GetChats(), "");
        EXPECT_EQ(GetChatCursor(), 0);
        EXPECT_THAT(TakeHeard(), IsEmpty());
        if (servers.IsWaiting("SyncChat")) Answer("SyncChat", "{}");
        TakeHeard();
    }
}

TEST_F(ChatSync, BringsBackADirectRoomThatTheUserHadLeft) {
    Begin();
    GetChatDB().UpsertMember("b", "me", 5);
    cache.LoadFromArray(GetChatDB().GetAllChannelsJson(), cache.GetRevision());
    ASSERT_EQ(cache.GetMemberCount("b"), 1);
    Answer("SyncChat", ChatPage("b", 10));
    EXPECT_EQ(cache.GetMemberCount("b"), 2);
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(MakeChannelEvent {"channelCode":"b"})", "chatReady"));
}

TEST_F(ChatSync, MissesNoChatOfARoomThatTookTheUserBackWhileTheRoomListFailed) {
    Begin();
    Answer("SyncChat", ChatPage("a", 10));
    GetChatDB().UpsertMember("a", "me", 15);

    handler->StartChannelSync();
    SettleDbJobs();
    servers.Fail("SyncChannel");
    SettleDbJobs();
    Answer("SyncChat", ChatPage("a", 30));
    EXPECT_EQ(GetChats(), "") << "as far as is known, the user isn't in the room";

    handler->StartChannelSync();
    SettleDbJobs();
    Answer("SyncChannel", R"({"lastEventId":2,"events":[{"eventType":"ADD_MEMBER","eventDate":20,
        "channel":{"channelCode":"a"},"channelMembers":[{"userId":"me","registDate":20}]}]})");
    EXPECT_EQ(GetAskedCursor(), 10);
    Answer("SyncChat", ChatPage("a", 30));
    EXPECT_EQ(GetChats(), "a30 ");
    EXPECT_EQ(GetChatCursor(), 30);
}

TEST_F(ChatSync, MissesNoChatOfARoomThatTookTheUserBackWhileTheLineWasDown) {
    Begin();
    GetChatDB().UpsertMember("a", "me", 15);
    handler->OnConnectionLost();
    Answer("SyncChat", ChatPage("ab", 30));
    EXPECT_EQ(GetChats(), "b30 ");
    EXPECT_EQ(GetChatCursor(), 0) << "the next run gets it, behind the list that takes the user back";
}

TEST_F(ChatSync, AsksForTheRoomsOnceMoreWhenOneHasChangedWhileTheListWasOnItsWay) {
    handler->StartChannelSync();
    SettleDbJobs();
    handler->OnPush(KelPush::PinEvent, ParseJsonUtf8(R"({"channelCode":"a","pinnedMessages":["c1"]})"));
    Answer("SyncChannel", kRooms);
    Answer("SyncChat", ChatPage("a", 10));
    EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
    clock.Advance(60s);
    SettleDbJobs();
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));
    Answer("SyncChannel", R"({"lastEventId":2,"events":[]})");
    Answer("SyncChat", ChatPage("", 10));
    clock.Advance(60s);
    SettleDbJobs();
    EXPECT_FALSE(servers.IsWaiting("SyncChannel")) << "nothing has changed since";
}

// ---- Rooms that aren't there

TEST_F(ChatSync, FetchesTheRoomsOfChatsThatHaveNone) {
    Begin();
    Answer("SyncChat", ChatPage("awxyz", 10));
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(GetChannelInfo {"channelCode":"w","userId":"me"})",
                                                 HasSubstr("\"x\""), HasSubstr("\"y\""), HasSubstr("\"z\"")));
    TakeHeard();
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"w","channelType":"GROUP","channelMemberList":[
        {"userId":"me","registDate":5},{"userId":"kim"},{"userId":""}]}})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(MakeChannelEvent {"channelCode":"w"})"));
    EXPECT_EQ(SelectValues(GetChatDB(), "userId", "channelMembers WHERE channelCode='w'"), "kim me ");
    EXPECT_EQ(SelectValues(GetChatDB(), "lastChatContents", "channels WHERE channelCode='w'"), "text 10 ");
    EXPECT_NE(cache.Find("w"), nullptr);

    Answer("GetChannelInfo", R"({"errorCode":7,"channel":{"channelCode":"x"}})");
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"a"}})");
    Answer("GetChannelInfo", R"({"channel":[]})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_EQ(GetStoredRooms(), "a b w ");
    EXPECT_EQ(cache.GetChannels().size(), 3);
}

TEST_F(ChatSync, AsksTheListForARoomThatCouldNotBeFetched) {
    Begin();
    Answer("SyncChat", ChatPage("w", 10, Then::More));
    servers.Fail("GetChannelInfo");
    Wait(5s);
    EXPECT_FALSE(servers.IsWaiting("SyncChannel")) << "what is under way comes to its end first";
    Answer("SyncChat", R"({"lastEventId":11})");
    Wait(5s);
    Answer("SyncChannel",
           R"({"lastEventId":2,"events":[{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"w"},
        "channelMembers":[{"userId":"me","registDate":1}]}]})");
    Answer("SyncChat", R"({"lastEventId":11})");
    EXPECT_EQ(GetStoredRooms(), "a b w ");
    EXPECT_EQ(GetChats(), "w10 ");

    Wait(60s);
    EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
    handler->OnPush(KelPush::MakeChannelEvent, ParseJsonUtf8(R"({"vo":{"channelCode":"new"}})"));
    SettleDbJobs();
    servers.Fail("GetChannelInfo");
    Wait(5s);
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));
}

TEST_F(ChatSync, KeepsADeletionThatComesBeforeTheRoom) {
    Begin();
    Answer("SyncChat", ChatPage("w", 10, Then::More));
    Answer("SyncChat", R"({"lastEventId":11,"events":[
        {"eventId":11,"eventType":"DEL","chat":{"channelCode":"w","chatCode":"w10"}}]})");
    Answer("GetChannelInfo", R"({"channelCode":"w","members":[{"userId":"me"}]})");
    EXPECT_EQ(GetStoredRooms(), "a b w ");
    EXPECT_EQ(SelectValues(GetChatDB(), "chatCode || ' ' || state", "chats"), "w10 -1 ");
}

// ---- The repair

TEST_F(ChatSync, RepairsEachAccountOnceByItself) {
    Begin();
    Answer("SyncChat", ChatPage("a", 10));
    Wait(179s);
    EXPECT_EQ(GetAskedCursor(), -1);

    Begin();  // "fullSync", say: the repair waits for its end
    Wait(130s);
    Answer("SyncChat", ChatPage("a", 20));
    EXPECT_EQ(DBMgr::GetInstance().GetConfig(kRepairMark), "");
    Wait(60s);
    EXPECT_EQ(DBMgr::GetInstance().GetConfig(kRepairMark), "1");
    EXPECT_EQ(GetAskedCursor(), 0);
    Answer("SyncChat", ChatPage("ab", 15));
    EXPECT_EQ(GetChats(), "a10 a15 a20 b15 ");
    EXPECT_EQ(GetChatCursor(), 15);

    Wait(400s);
    EXPECT_EQ(GetAskedCursor(), -1);
}

TEST_F(ChatSync, RepairsRoomsAndChatsWhenThePageAsks) {
    Begin();
    Answer("SyncChat", ChatPage("a", 10));
    std::vector<bool> outcomes;
    const auto note = [&](bool ok) { outcomes.push_back(ok); };
    handler->OnManualChatRepair(note);
    SettleDbJobs();
    handler->OnManualChatRepair(note);
    EXPECT_THAT(outcomes, ElementsAre(false)) << "one at a time";

    EXPECT_THAT(servers.TakeAsked(), Contains(AllOf(HasSubstr("SyncChannel"), HasSubstr(R"("reset":true)"))));
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":1,"events":[]})");
    EXPECT_EQ(GetStoredRooms(), "a b ") << "it deletes no room";
    EXPECT_EQ(GetAskedCursor(), 0);
    Answer("SyncChat", ChatPage("a", 10));
    EXPECT_THAT(outcomes, ElementsAre(false, true));

    handler->OnManualChatRepair(note);
    SettleDbJobs();
    servers.Fail("SyncChannel");
    SettleDbJobs();
    Answer("SyncChat", ChatPage("a", 10));
    EXPECT_THAT(outcomes, ElementsAre(false, true, false)) << "the room list is missing";
}

TEST_F(ChatSync, SaysWhenARepairIsCutOff) {
    const std::vector<std::function<void()>> cuts = {[&] { handler->CancelChatRepairForSeqSync(); },
                                                     [&] { handler->Reset(); }};
    for (const auto& cut : cuts) {
        Begin();
        Answer("SyncChat", "{}");
        std::vector<bool> outcomes;
        handler->OnManualChatRepair([&](bool ok) { outcomes.push_back(ok); });
        EXPECT_THAT(outcomes, IsEmpty());
        cut();
        EXPECT_THAT(outcomes, ElementsAre(false));
    }
}

TEST_F(ChatSync, KeepsTheAccountsOwnRepairWhenItRefusesThePages) {
    handler->StartChannelSync();
    SettleDbJobs();
    bool refused = false;
    handler->OnManualChatRepair([&](bool ok) { refused = !ok; });
    EXPECT_TRUE(refused);
    EXPECT_EQ(DBMgr::GetInstance().GetConfig(kRepairMark), "");

    Answer("SyncChannel", kRooms);
    refused = false;
    handler->OnManualChatRepair([&](bool ok) { refused = !ok; });
    EXPECT_TRUE(refused);
    Answer("SyncChat", ChatPage("a", 10));
    Wait(300s);
    EXPECT_EQ(GetAskedCursor(), 0);
}

TEST_F(ChatSync, AsksForTheNextPageWhileOneIsBeingStoredAndForNoFurtherOne) {
    Begin();
    std::promise<void> mayStore;
    PostDbJob(DBQueue::Lane::Chat, [&] { mayStore.get_future().wait(); });
    servers.Answer("SyncChat", ChatPage("a", 10, Then::More));
    EXPECT_EQ(GetAskedCursor(), 10);
    servers.Answer("SyncChat", ChatPage("a", 20, Then::More));
    EXPECT_EQ(GetAskedCursor(), -1);
    mayStore.set_value();
    SettleDbJobs();
    EXPECT_EQ(GetAskedCursor(), 20);
    EXPECT_EQ(GetChats(), "a10 a20 ");

    // What was fetched counts, even when the next request fails.
    std::promise<void> mayStoreMore;
    PostDbJob(DBQueue::Lane::Chat, [&] { mayStoreMore.get_future().wait(); });
    servers.Answer("SyncChat", ChatPage("b", 30, Then::More));
    servers.Fail("SyncChat");
    mayStoreMore.set_value();
    SettleDbJobs();
    EXPECT_EQ(GetChats(), "a10 a20 b30 ");
    EXPECT_EQ(GetChatCursor(), 0);
}
