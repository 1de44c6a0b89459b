#include "messenger/common/Json.h"
#include "tests/messenger/channels/ChannelFixture.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Rooms "a", "b", … with the members "me" and "old", marked for a new member list.
class RosterFilling : public ChannelFixture {
protected:
    void StoreRooms(const std::string& codes) {
        for (const char code : codes) {
            const std::string room(1, code);
            Json::Value rooms;
            rooms[0]["channelCode"] = room;
            rooms[0]["channelType"] = "GROUP";
            GetChatDB().UpsertChannelJson(rooms);
            for (const char* user : {"me", "old"}) GetChatDB().AddMember(room, user, 1);
            ASSERT_TRUE(GetChatDB().MarkRosterPending(room));
        }
    }
    // The end of the engine's work on the room list starts a run over the marked rooms.
    void Begin() {
        handler->OnSeqRoomListCaughtUp(true, {});
        SettleDbJobs();
        TakeHeard();
    }

    static std::string Roster(const std::string& room, const std::vector<std::string>& users,
                              int memberCount) {
        Json::Value reply;
        Json::Value& channel = reply["channel"];
        channel["channelCode"] = room;
        channel["memberCount"] = memberCount;
        channel["channelMemberList"] = Json::arrayValue;
        for (const std::string& user : users)
            channel["channelMemberList"].append(Json::objectValue)["userId"] = user;
        return JsonToUtf8(reply);
    }

    // The room that the server is being asked for.
    std::string GetAskedRoom() { return JsonGetString(servers.GetWaiting("GetChannelInfo"), "channelCode"); }
    std::string GetMarks() {
        return SelectValues(GetChatDB(), "substr(key, 15)", "sync_version WHERE key LIKE 'rosterPending:%'");
    }
    std::string GetMembers(const std::string& room) {
        std::string members;
        for (const Json::Value& member : GetChatDB().GetActiveMemberIds(room)) {
            members += JsonGetString(member, "userId") + " ";
        }
        return members;
    }
};

}  // namespace

TEST_F(RosterFilling, BringsOneRoomAfterTheOtherInLineWithTheServer) {
    StoreRooms("abc");
    GetChatDB().UpsertMember("b", "me", 5);  // nobody asks for a room that the user has left
    Begin();
    EXPECT_EQ(GetAskedRoom(), "a");
    Answer("GetChannelInfo", Roster("a", {"me", "kim"}, 2));
    EXPECT_EQ(GetMembers("a"), "kim me ");
    EXPECT_EQ(GetAskedRoom(), "c");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Answer("GetChannelInfo", Roster("c", {"me", "old"}, 2));
    EXPECT_EQ(GetMarks(), "");

    EXPECT_THAT(TakeHeard(), ElementsAre("channelReady"));
    EXPECT_EQ(JsonToUtf8((*cache.Find("a"))["members"]), R"([{"userId":"kim"},{"userId":"me"}])");
    EXPECT_TRUE(CSubscribeMgr::GetInstance().IsSubscribed("kim"));
}

TEST_F(RosterFilling, ChangesNothingByAnAnswerThatIsNotTheWholeList) {
    const std::vector<std::pair<std::string, std::string>> answers = {
        {R"({"errorCode":100001})", ""},
        {R"({"errorCode":100004})", ""},
        {Roster("a", {"kim"}, 1), ""},  // without the user
        {R"({"errorCode":5})", "a "},
        {R"({"channel":[]})", "a "},
        {Roster("b", {"me"}, 1), "a "},
        {R"({"channel":{"channelCode":"a","channelMemberList":[{"userId":"me"}]}})", "a "},
        {Roster("a", {"me"}, 2), "a "},
        {Roster("a", {"me", "me"}, 2), "a "},
    };
    for (const auto& [answer, marks] : answers) {
        SCOPED_TRACE(answer);
        StoreRooms("a");
        Begin();
        Answer("GetChannelInfo", answer);
        EXPECT_EQ(GetMembers("a"), "me old ");
        EXPECT_EQ(GetMarks(), marks);
        EXPECT_THAT(TakeHeard(), IsEmpty());
    }
}

TEST_F(RosterFilling, TriesAgainTwice) {
    StoreRooms("a");
    Begin();
    const auto fail = [&] {
        servers.Fail("GetChannelInfo");
        SettleDbJobs();
    };
    fail();
    for (const std::chrono::seconds delay : {30s, 120s}) {
        Wait(delay - 1s);
        EXPECT_EQ(GetAskedRoom(), "");
        Wait(1s);
        EXPECT_EQ(GetAskedRoom(), "a");
        fail();
    }
    Wait(1000s);
    EXPECT_EQ(GetAskedRoom(), "");

    Begin();
    fail();
    Wait(30s);
    EXPECT_EQ(GetAskedRoom(), "a") << "each ordinary start has its own retries";
}

TEST_F(RosterFilling, KeepsTheMarkWhenTheUserLeftMeanwhile) {
    StoreRooms("a");
    Begin();
    GetChatDB().UpsertMember("a", "me", 5);
    Answer("GetChannelInfo", Roster("a", {"me", "kim"}, 2));
    EXPECT_EQ(GetMembers("a"), "old ");
    EXPECT_EQ(GetMarks(), "a ");
}

TEST_F(RosterFilling, EndsWhenARoomListComesAnew) {
    StoreRooms("ab");
    Begin();
    handler->StartChannelSync();
    Answer("GetChannelInfo", Roster("a", {"me", "kim"}, 2));
    EXPECT_EQ(GetMembers("a"), "me old ");
    Wait(200s);
    EXPECT_EQ(GetAskedRoom(), "");
}

TEST_F(RosterFilling, TakesEveryGroupAfterARepair) {
    StoreRooms("a");
    ASSERT_TRUE(GetChatDB().ClearRosterPending("a"));
    handler->StartLegacyFullResync([](bool) {});
    SettleDbJobs();
    Answer("SyncChannel", R"({"lastEventId":1})");
    EXPECT_EQ(GetAskedRoom(), "a");
}
