#include "messenger/common/Json.h"
#include "messenger/sync/Replay.h"
#include "tests/messenger/channels/ChannelFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ChannelSyncSeq : public ChannelFixture {
protected:
    ChannelSyncSeq() { StoreRoom("a"); }

    void StoreRoom(const std::string& code) {
        Json::Value rooms;
        rooms[0]["channelCode"] = code;
        rooms[0]["channelType"] = "GROUP";
        GetChatDB().UpsertChannelJson(rooms);
        GetChatDB().AddMember(code, "me", 1);
    }

    // The engine has taken over, and is through with the room list.
    void BringRoomList() {
        handler->CancelChatRepairForSeqSync();
        handler->OnSeqRoomListCaughtUp(true, {});
        SettleDbJobs();
        servers.TakeAsked();
        TakeHeard();
    }
    // A page asks for everything anew, beside the engine.
    void BeginRepair(CChannelSyncHandler::Done done = [](bool) {}) {
        BringRoomList();
        handler->OnSeqRoomsCaughtUp(true);
        SettleDbJobs();
        handler->OnManualChatRepair(std::move(done));
        SettleDbJobs();
    }
    void Apply(const SyncSeqAfter& after) {
        handler->ApplySeqRoomRows(after);
        SettleDbJobs();
    }

    std::string GetCachedRooms() {
        std::string rooms;
        for (const auto& [code, room] : cache.GetChannels()) rooms += code.toStdString() + " ";
        return rooms;
    }
};

}  // namespace

TEST_F(ChannelSyncSeq, EndsWhatTheOrdinaryWayHasBegun) {
    handler->StartChannelSync();
    SettleDbJobs();
    handler->CancelChatRepairForSeqSync();
    SettleDbJobs();
    EXPECT_EQ(GetCachedRooms(), "a ") << "the stored rooms are there meanwhile";
    EXPECT_TRUE(cache.IsChatSyncing());

    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":9,"events":[]})");
    EXPECT_EQ(GetStoredRooms(), "a ");
    EXPECT_EQ(GetChatDB().GetSyncVersion("channel"), 0);
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

TEST_F(ChannelSyncSeq, TellsThePagesWhatIsReady) {
    handler->CancelChatRepairForSeqSync();
    handler->OnSeqStreamReady("room");
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), IsEmpty()) << "there is no list yet";

    handler->OnSeqRoomListCaughtUp(false, [&] { bridge.heard += "then"; });
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre("channelReady", "then"));

    handler->OnSeqRoomsCaughtUp(false);
    SettleDbJobs();
    EXPECT_TRUE(cache.IsChatSyncIncomplete());
    EXPECT_FALSE(cache.IsChatSyncing());
    clock.Advance(1200ms);
    EXPECT_THAT(TakeHeard(), ElementsAre("chatReady", "channelReady"));

    handler->OnSeqStreamReady("uch");
    handler->OnSeqStreamReady("room");
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre("channelReady", "chatReady"));
}

TEST_F(ChannelSyncSeq, KeepsTheListReadableWhileItIsComparedAfterAReconnect) {
    const auto askForList = [&] {
        roomHandler->getChannelList({}, {});
        SettleDbJobs();
        return TakeAnswer();
    };
    handler->CancelChatRepairForSeqSync();
    EXPECT_EQ(askForList()["errorCode"], -1) << "there was none yet";
    BringRoomList();

    handler->CancelChatRepairForSeqSync();
    EXPECT_EQ(askForList()["channels"].size(), 1);
    servers.LoseConnection();
    handler->OnConnectionLost();
    EXPECT_EQ(askForList()["channels"].size(), 1);
    EXPECT_FALSE(cache.IsChatSyncing());
    EXPECT_TRUE(cache.IsChatSyncIncomplete());
}

TEST_F(ChannelSyncSeq, PlansARepairOnlyWhenRoomsAreMissing) {
    for (const bool isComplete : {false, true}) {
        BringRoomList();  // ends what was planned
        handler->OnSeqRoomsCaughtUp(isComplete);
        SettleDbJobs();
        Wait(300s);
        EXPECT_EQ(servers.IsWaiting("SyncChat"), !isComplete);
        if (!isComplete) Answer("SyncChat", "{}");
        DBMgr::GetInstance().DeleteUserConfig("morvanetalk.repair.chat.once");
    }
}

// The engine stores what is pushed, and its cursor has moved on.
TEST_F(ChannelSyncSeq, LeavesDeletedWhatIsDeletedDuringARepair) {
    BeginRepair();
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":9,"events":[{"eventType":"MAKE_CHANNEL","channel":
                              {"channelCode":"a","channelType":"GROUP"}}]})");
    EXPECT_EQ(JsonGetInt64(servers.GetWaiting("SyncChannel"), "channelEventOffset"), 9)
        << "the engine may have stored what came after the list";
    Answer("SyncChannel", "{}");
    const std::string chat = R"("chat":{"channelCode":"a","chatCode":"a10","sendDate":10}}]})";
    Answer("SyncChat", R"({"lastEventId":10,"events":[{"eventId":10,"eventType":"ADD",)" + chat);
    GetChatDB().MarkChatDeleted("a", "a10");
    EXPECT_TRUE(IsReplaying(GetChatDB()));
    Answer("SyncChat", R"({"lastEventId":11,"events":[{"eventId":11,"eventType":"DEL",)" + chat);
    EXPECT_EQ(SelectValues(GetChatDB(), "chatCode || ' ' || state", "chats"), "a10 -1 ");
    EXPECT_EQ(JsonGetInt64(servers.GetWaiting("SyncChat"), "chatEventOffset"), 11)
        << "this page, too, may have set something back";
    Answer("SyncChat", R"({"lastEventId":11,"events":[]})");
    EXPECT_FALSE(servers.IsWaiting("SyncChat"));
    EXPECT_FALSE(IsReplaying(GetChatDB()));
}

TEST_F(ChannelSyncSeq, AsksOnceMoreAlsoAfterARepairThatNeedsASecondTry) {
    BeginRepair();
    Answer("SyncChannel", "{}");
    servers.Fail("SyncChat");
    Wait(5s);
    Answer("SyncChannel", "{}");
    Answer("SyncChat", R"({"lastEventId":10,"events":[{"eventId":10,"eventType":"READ"}]})");
    EXPECT_EQ(JsonGetInt64(servers.GetWaiting("SyncChat"), "chatEventOffset"), 10);
    Answer("SyncChat", R"({"lastEventId":11})");
    Wait(60s);
    EXPECT_FALSE(servers.IsWaiting("SyncChannel") || servers.IsWaiting("SyncChat"));
}

// The engine begins anew with the next line, and fetches again what the repair has set back.
TEST_F(ChannelSyncSeq, StoresNothingOfARepairAfterTheEndOfTheLine) {
    const std::string list = R"({"events":[{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"b"}}]})";
    const std::string chats =
        R"({"events":[{"eventType":"ADD","chat":{"channelCode":"a","chatCode":"a9"}}]})";
    for (const auto& [late, answer] : {std::pair("SyncChannel", list), std::pair("SyncChat", chats)}) {
        servers.SignIn("me");
        std::vector<bool> outcomes;
        BeginRepair([&](bool ok) { outcomes.push_back(ok); });
        if (late == std::string("SyncChat")) Answer("SyncChannel", "{}");
        servers.LoseConnection();
        handler->OnConnectionLost();
        EXPECT_THAT(outcomes, ElementsAre(false));
        Answer(late, answer);
        EXPECT_EQ(SelectValues(GetChatDB(), "chatCode", "chats") + GetStoredRooms(), "a ") << late;
        EXPECT_TRUE(IsReplaying(GetChatDB()));
    }
}

TEST_F(ChannelSyncSeq, IsCompleteOnceTheEngineHasFetchedTheRest) {
    BringRoomList();
    handler->OnSeqRoomsCaughtUp(false);
    handler->OnSeqRoomsCaughtUp(true);
    SettleDbJobs();
    EXPECT_FALSE(cache.IsChatSyncIncomplete());
    Wait(300s);
    EXPECT_FALSE(servers.IsWaiting("SyncChat")) << "no repair is needed any more";

    handler->OnManualChatRepair([](bool) {});
    handler->OnSeqRoomsCaughtUp(true);
    SettleDbJobs();
    Answer("SyncChannel", "{}");
    EXPECT_TRUE(cache.IsChatSyncing()) << "what a page has asked for goes on";
    BringRoomList();
    handler->OnSeqRoomsCaughtUp(true);
    Answer("SyncChat", "{}");
    EXPECT_FALSE(cache.IsChatSyncing() || IsReplaying(GetChatDB()))
        << "also when one asks for the news meanwhile";
}

TEST_F(ChannelSyncSeq, FollowsWhatTheEngineHasStored) {
    StoreRoom("b");
    StoreRoom("gone");
    BringRoomList();

    GetChatDB().SetChannelName("a", "new name");
    GetChatDB().AddMember("a", "kim", 1);
    GetChatDB().SetLastChatIfNewer("b", 50, "hello");
    GetChatDB().DeleteChannelCascade("gone");
    SyncSeqAfter after;
    after.affectedRooms = {"a", "gone", "a"};
    after.roomsWithChatChanges = {"b"};
    after.destroyedRooms = {"gone"};
    Apply(after);
    EXPECT_EQ(GetCachedRooms(), "a b ");
    EXPECT_EQ(JsonGetString(*cache.Find("a"), "channelName"), "new name");
    EXPECT_EQ(cache.GetMemberCount("a"), 2);
    EXPECT_EQ(JsonGetString(*cache.Find("b"), "lastChatContents"), "hello");
    EXPECT_TRUE(CSubscribeMgr::GetInstance().IsSubscribed("kim"));
    EXPECT_THAT(TakeHeard(), IsEmpty());

    after = {};
    after.revivedDirectRooms = {"b"};
    after.roomsToRestore = {"new"};
    Apply(after);
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(MakeChannelEvent {"channelCode":"b"})"));
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"new","channelMemberList":[{"userId":"me"}]}})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(MakeChannelEvent {"channelCode":"new"})"));
    EXPECT_EQ(GetStoredRooms(), "a b new ");
}

TEST_F(ChannelSyncSeq, LearnsWhoIsInARoomThatHasTakenTheUserInEvenAtTheSecondTry) {
    BringRoomList();
    StoreRoom("b");
    ASSERT_TRUE(GetChatDB().MarkRosterPending("b"));
    SyncSeqAfter after;
    after.affectedRooms = {"b"};
    Apply(after);
    servers.Fail("GetChannelInfo");
    Wait(30s);
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"b","memberCount":2,
                                 "channelMemberList":[{"userId":"me"},{"userId":"kim"}]}})");
    EXPECT_EQ(cache.GetMemberCount("b"), 2);

    after.affectedRooms = {"a"};
    Apply(after);
    EXPECT_FALSE(servers.IsWaiting("GetChannelInfo"));
}

// ---- When the engine gives the rooms up

TEST_F(ChannelSyncSeq, ReceivesEverythingAnewWhileOldAnswersStillArrive) {
    handler->StartChannelSync();
    SettleDbJobs();
    Answer("SyncChannel", R"({"lastEventId":7})");
    GetChatDB().SetSyncVersion(5, "chat");
    ASSERT_TRUE(servers.IsWaiting("SyncChat"));

    std::vector<bool> outcomes;
    handler->StartLegacyFullResync([&](bool ok) { outcomes.push_back(ok); });
    SettleDbJobs();
    Answer("SyncChat", R"({"lastEventId":99})");
    EXPECT_THAT(outcomes, IsEmpty());
    EXPECT_FALSE(servers.GetWaiting("SyncChannel").isMember("channelEventOffset"));
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":7,"events":[]})");
    EXPECT_EQ(GetStoredRooms(), "a ");
    EXPECT_FALSE(servers.GetWaiting("SyncChat").isMember("chatEventOffset"));
    Answer("SyncChat", R"({"lastEventId":6})");
    EXPECT_THAT(outcomes, ElementsAre(true));
    EXPECT_EQ(GetChatDB().GetSyncVersion("chat"), 6);
}

TEST_F(ChannelSyncSeq, IsNotThroughWhenARoomOrAChatIsMissing) {
    const std::string none = R"({"lastEventId":7,"events":[]})";
    const std::string refusal = R"({"errorCode":3})";
    for (const auto& [channels, chats] : {std::pair(refusal, none), std::pair(none, refusal)}) {
        std::vector<bool> outcomes;
        handler->StartLegacyFullResync([&](bool ok) { outcomes.push_back(ok); });
        SettleDbJobs();
        Answer("SyncChannel", channels);
        Answer("SyncChat", chats);
        EXPECT_THAT(outcomes, ElementsAre(false));
    }

    // The room list's cursor can't be set back: chats come all the same.
    GetChatDB().SetSyncVersion(7, "channel");
    ASSERT_TRUE(
        GetChatDB().Exec("CREATE TRIGGER broken BEFORE INSERT ON sync_version WHEN NEW.key='channel' "
                         "BEGIN SELECT RAISE(ABORT, 'disk full'); END;"));
    std::vector<bool> outcomes;
    handler->StartLegacyFullResync([&](bool ok) { outcomes.push_back(ok); });
    SettleDbJobs();
    Answer("SyncChannel", none);
    Answer("SyncChat", none);
    EXPECT_THAT(outcomes, ElementsAre(false));
}
