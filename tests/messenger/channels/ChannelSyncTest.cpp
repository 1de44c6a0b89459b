
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "tests/messenger/channels/ChannelFixture.h"

using std::chrono_literals::operator""ms;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ChannelSync : public ChannelFixture {
protected:
    void Start() {
        handler->StartChannelSync();
        SettleDbJobs();
    }

    // The server: rooms by the number of the event that made them. It sends two on a page, and to somebody
    // who has none it sends the whole list. Who stops inside the list gets its rest the next time.
    std::map<int64_t, std::string> serverRooms = {{10, "a"}, {20, "b"}, {30, "c"}, {40, "d"}, {50, "e"}};
    int64_t listEnd = 0;

    std::string MakePage(int64_t cursor) {
        if (cursor == 0) listEnd = serverRooms.rbegin()->first;
        Json::Value page;
        page["snapshot"] = cursor < listEnd;
        page["events"] = Json::arrayValue;
        auto room = serverRooms.upper_bound(cursor);
        for (; room != serverRooms.end() && page["events"].size() < 2; ++room) {
            page["events"].append(ParseJsonUtf8(
                R"({"eventType":"MAKE_CHANNEL","channelMembers":[{"userId":"me"}],"channel":{"channelCode":")" +
                room->second + R"(","channelType":"GROUP"}})"));
            cursor = room->first;
        }
        page["lastEventId"] = cursor;
        page["hasMore"] = room != serverRooms.end();
        return JsonToUtf8(page);
    }
    // The answer to the oldest request, also to one that its sender has given up.
    void SendPage() {
        servers.Answer("SyncChannel",
                       MakePage(JsonGetInt64(servers.GetWaiting("SyncChannel"), "channelEventOffset")));
    }
    void SendAllPages() {
        while (servers.IsWaiting("SyncChannel")) {
            SendPage();
            SettleDbJobs();
        }
    }
};

}  // namespace

TEST_F(ChannelSync, BringsTheRoomListPageByPageAndOnlyChangesTheNextTime) {
    serverRooms = {{10, "a"}, {20, "b"}, {5'000'000'000, "c"}};
    Start();
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(SyncChannel {"limit":200,"reset":true,"userId":"me"})"));
    SendAllPages();
    EXPECT_THAT(servers.TakeAsked(),
                Contains(R"(SyncChannel {"channelEventOffset":20,"limit":200,"reset":false,"userId":"me"})"));
    EXPECT_THAT(TakeHeard(), ElementsAre("channelReady"));
    EXPECT_EQ(GetStoredRooms(), "a b c ");

    Start();
    EXPECT_THAT(servers.TakeAsked(), Contains(HasSubstr(R"("channelEventOffset":5000000000)")));
}

TEST_F(ChannelSync, LosesNoRoomWhateverInterruptsTheList) {
    const std::map<std::string, std::function<void()>> interruptions = {
        {"the request fails", [&] { servers.Fail("SyncChannel"); }},
        {"the server refuses", [&] { servers.Answer("SyncChannel", R"({"errorCode":5})"); }},
        {"the program ends", [&] { MakeHandler(); }},
        {"another run begins", [&] { handler->StartChannelSync(); }},
        {"another run begins while a page is stored",
         [&] {
             SendPage();
             handler->StartChannelSync();
         }},
        {"a page can't be stored",
         [&] {
             BreakWrites(GetChatDB(), "channelMembers", "INSERT");
             SendPage();
             SettleDbJobs();
             MendWrites(GetChatDB());
         }},
    };
    for (const auto& [name, interrupt] : interruptions) {
        for (int pagesBefore = 0; pagesBefore < 3; ++pagesBefore) {
            SCOPED_TRACE(name + " after " + std::to_string(pagesBefore) + " pages");
            for (const auto& [id, room] : serverRooms) GetChatDB().DeleteChannelCascade(room);
            ASSERT_TRUE(GetChatDB().ResetSyncVersion("channel"));
            Start();
            for (int page = 0; page < pagesBefore; ++page) {
                SendPage();
                SettleDbJobs();
            }
            interrupt();
            SettleDbJobs();
            SendAllPages();
            Start();
            SendAllPages();
            EXPECT_EQ(GetStoredRooms(), "a b c d e ");
            EXPECT_EQ(SelectValues(GetChatDB(), "channelCode", "channelMembers"), "a b c d e ");
        }
    }
}

TEST_F(ChannelSync, DeletesTheRoomsThatAWholeListLacksButNoOthers) {
    GetChatDB().UpsertChannelJson(
        ParseJsonUtf8(R"([{"channelCode":"archive","additional":{"legacyArchive":true}},
        {"channelCode":"gone"},{"channelCode":"made meanwhile"}])"));
    Start();
    handler->CountAsListed("made meanwhile");
    SendAllPages();
    EXPECT_EQ(GetStoredRooms(), "a archive b c d e made meanwhile ");
    EXPECT_EQ(cache.Find("gone"), nullptr);
}

TEST_F(ChannelSync, LeavesTheRoomsThatARepairsListLacksAndDeletesNone) {
    Start();
    SendAllPages();
    Answer("SyncChat", "{}");
    serverRooms.erase(20);  // nobody has told us of it
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(
        R"([{"channelCode":"archive","channelType":"GROUP","additional":{"legacyArchive":true}}])"));
    GetChatDB().AddMember("archive", "me", 100);

    handler->OnManualChatRepair([](bool) {});
    SettleDbJobs();
    clock.Advance(1000ms);
    GetChatDB().AddMember("joined meanwhile", "me", ServerNowMs());
    SendAllPages();
    EXPECT_EQ(GetStoredRooms(), "a archive b c d e ");
    EXPECT_EQ(SelectValues(GetChatDB(), "channelCode", "channelMembers WHERE unregistDate = 0"),
              "a archive c d e joined meanwhile ");
    EXPECT_EQ(cache.GetMemberCount("a"), 1);
    EXPECT_EQ(cache.GetMemberCount("b"), 0) << "pages don't list it";
}

// The list doesn't tell who has left a room.
TEST_F(ChannelSync, AsksForTheMembersOfEachGroupAfterARepairThatTheProgramsEndHasCutOff) {
    serverRooms = {{10, "a"}};
    Start();
    SendAllPages();
    Answer("SyncChat", "{}");
    handler->OnManualChatRepair([](bool) {});
    SettleDbJobs();

    MakeHandler();
    servers.TakeAsked();
    Start();
    SendAllPages();
    EXPECT_THAT(servers.TakeAsked(), Contains(HasSubstr("GetChannelInfo")));
}

TEST_F(ChannelSync, ShowsRoomsThatAreImportedWhileTheirUserIsSignedIn) {
    Start();
    SendAllPages();
    TakeHeard();
    GetChatDB().ImportChannelRow({"former", "옛 방", "", "GROUP", "100", "", "0", "0"});
    handler->OnPrevDataImported();
    SettleDbJobs();
    EXPECT_TRUE(cache.Find("former"));
    clock.Advance(1200ms);
    EXPECT_THAT(TakeHeard(), ElementsAre("messageReady", "chatReady", "channelReady"));
}

TEST_F(ChannelSync, KeepsARoomThatWasMadeAfterTheWholeList) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"gone"}])"));
    Start();
    Answer("SyncChannel", R"({"snapshot":true,"hasMore":true,"lastEventId":1,
        "events":[{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"listed"}}]})");
    Answer("SyncChannel", R"({"snapshot":false,"lastEventId":2,
        "events":[{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"new"}}]})");
    EXPECT_EQ(GetStoredRooms(), "listed new ");
}

TEST_F(ChannelSync, DeletesNothingWhenTheListIsNotCertainToBeWhole) {
    const std::map<std::string, std::string> lastPages = {
        {"stalls", R"({"snapshot":true,"hasMore":true,"lastEventId":0,"events":[{"channelCode":"a"}]})"},
        {"has a room without a code", R"({"snapshot":true,"lastEventId":2,"events":[{"channelCode":[]}]})"},
        {"has no list", R"({"snapshot":true,"lastEventId":2,"events":null})"},
        {"has changes only", R"({"lastEventId":2,"events":[]})"},
    };
    for (const auto& [name, lastPage] : lastPages) {
        SCOPED_TRACE(name);
        GetChatDB().ResetSyncVersion("channelSnapshotOpen");
        GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"mine"}])"));
        Start();
        Answer("SyncChannel", lastPage);
        EXPECT_EQ(GetStoredRooms(), "mine ");
        EXPECT_THAT(TakeHeard(), ElementsAre("channelReady"));
    }
}
