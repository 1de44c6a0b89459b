#include "tests/messenger/store/RoomsTest.h"

namespace {

class ChatDBMembersTest : public RoomsTest {};

}  // namespace

TEST_F(ChatDBMembersTest, KeepsWhenEverybodyElseCameAndLeft) {
    SetMember("room", "lee", 100, 200);
    store->AddMemberIfAbsent("room", "lee", 300);
    EXPECT_EQ(Member("room", "lee"), (MemberRow{100, 200}));
    store->AddMember("room", "lee", 0);
    EXPECT_EQ(Member("room", "lee"), (MemberRow{100, 0}));
    store->AddMember("room", "lee", 300);
    EXPECT_EQ(Member("room", "lee"), (MemberRow{300, 0}));
    store->SetMemberLeft("room", "lee");
    EXPECT_EQ(Member("room", "lee"), (MemberRow{300, kNow}));

    store->SetMemberLeft("room", "park");
    store->AddMemberIfAbsent("room", "choi", 400);
    store->AddMemberIfAbsent("", "choi", 400);
    EXPECT_EQ(*store->GetMemberRows("room"),
              (MemberRowMap{{"choi", {400, 0}}, {"lee", {300, kNow}}, {"park", {0, kNow}}}));
    EXPECT_FALSE(store->GetMemberRows(""));
    EXPECT_EQ(store->GetMembershipsOfUser("park"), (std::map<std::string, int64_t>{{"room", kNow}}));
}

TEST_F(ChatDBMembersTest, LeavingDeletesWhatTheOwnUserCouldSee) {
    for (const char* room : {"room", "other"}) {
        AddRoom(room, "GROUP");
        for (int date : {100, 200, 300}) AddChat(room, date);
        store->InsertChatEventIfAbsent(*room, "ADD", room, "", "lee", 200);
    }
    store->UpsertMember("room", "kim", 200);
    EXPECT_EQ(Member("room", "kim"), (MemberRow{200, 200}));
    EXPECT_EQ(Select("sendDate", "chats WHERE channelCode='room'"), "300 ");
    EXPECT_EQ(Select("channelCode", "chatEvents"), "other ");
    EXPECT_EQ(store->Query("SELECT lastChatDate, lastChatContents, unreadCount, additional, pinnedDate FROM "
                           "channels ORDER BY channelCode"),
              QueryRows({{"300", "last", "2", "{}", "5"}, {"0", "", "0", "", "0"}}));

    store->UpsertMember("other", "kim", 0);
    EXPECT_EQ(Member("other", "kim"), (MemberRow{kNow, kNow}));
}

TEST_F(ChatDBMembersTest, JoiningAgainDeletesWhatWasSentBefore) {
    AddRoom("room", "GROUP");
    SetMember("room", "kim", 100, 200);
    for (int date : {4998, 4999, 5000}) AddChat("room", date);
    store->RejoinRoom("room", "kim", 5000);
    EXPECT_EQ(Member("room", "kim"), (MemberRow{4999, 0}));
    EXPECT_EQ(Select("sendDate", "chats"), "4999 5000 ");

    // Told once more, by a push that the list of rooms has overtaken.
    store->SetChannelAdditional("room", ParseJsonUtf8(R"({"pinnedMessages":["c1"]})"));
    store->RejoinRoom("room", "kim", 5000);
    EXPECT_EQ(Select("additional", "channels"), R"({"pinnedMessages":["c1"]} )");
}

// A push may come behind the list that has told of more: the room's new chats would be passed over, and when
// the line breaks before the next push, that would be so for good.
TEST_F(ChatDBMembersTest, KeepsWhatTheOwnUserDidAfterWhatIsToldNow) {
    AddRoom("room", "GROUP");
    store->RejoinRoom("room", "kim", 500);
    store->Exec("UPDATE channels SET additional='{}'");  // as the list says
    store->UpsertMember("room", "kim", 300);
    for (int date : {400, 500}) store->RejoinRoom("room", "kim", date);
    EXPECT_EQ(Select("additional", "channels"), "{} ");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{499, 0}));
    store->UpsertMember("room", "kim", 600);
    store->RejoinRoom("room", "kim", 500);
    EXPECT_EQ(Member("room", "kim"), (MemberRow{600, 600}));
}

TEST_F(ChatDBMembersTest, ALaterChatBringsADirectRoomBackButNoGroup) {
    struct Case {
        const char* type;
        int64_t left, chatDate;
        bool revived;
    };
    for (const Case& test :
         {Case{"DM", 200, 201, true}, Case{"dm", 200, 201, true}, Case{"DM", 200, 200, false},
          Case{"DM", 0, 201, false}, Case{"GROUP", 200, 201, false}}) {
        store->Exec("DELETE FROM channels; DELETE FROM chats;");
        AddRoom("room", test.type);
        for (int date : {200, 201}) AddChat("room", date);
        SetMember("room", "kim", 100, test.left);
        EXPECT_EQ(store->ReviveDirectRoom("room", "kim", test.chatDate), test.revived);
        EXPECT_EQ(Member("room", "kim"), test.revived ? (MemberRow{201, 0}) : (MemberRow{100, test.left}));
        EXPECT_EQ(Select("sendDate", "chats"), test.revived ? "201 " : "200 201 ");
    }
    EXPECT_FALSE(store->ReviveDirectRoom("room", "nobody", 500));
}

TEST_F(ChatDBMembersTest, WritingIntoADirectRoomBringsItBack) {
    AddRoom("direct", "DM");
    AddRoom("group", "GROUP");
    SetMember("group", "kim", 100, 200);
    EXPECT_FALSE(store->RejoinDirectRoomIfLeft("group", "kim", 500));
    EXPECT_FALSE(store->RejoinDirectRoomIfLeft("unknown", "kim", 500));
    EXPECT_TRUE(store->RejoinDirectRoomIfLeft("direct", "kim", 500)) << "no row at all";
    EXPECT_FALSE(store->RejoinDirectRoomIfLeft("direct", "kim", 600)) << "a member by now";
    EXPECT_EQ(Member("direct", "kim"), (MemberRow{499, 0}));
}

// -------------------------------------------------------------------- rosters

TEST_F(ChatDBMembersTest, RemembersWhichRostersToFetchAgain) {
    store->SetSyncVersion(7, "uch");
    store->SetSyncVersion(1, "rosterPending:");
    for (const char* room : {"b", "a", "b"}) EXPECT_TRUE(store->MarkRosterPending(room));
    EXPECT_FALSE(store->MarkRosterPending(""));
    EXPECT_EQ(store->ListRosterPending(), (std::vector<std::string>{"a", "b"}));
    EXPECT_TRUE(store->ClearRosterPending("a"));
    EXPECT_TRUE(store->ClearRosterPending("a"));
    EXPECT_EQ(store->ListRosterPending(), (std::vector<std::string>{"b"}));

    for (const char* room : {"b", "group", "direct", "left", "stranger"}) {
        AddRoom(room, room == std::string_view("direct") ? "dm" : "GROUP");
        if (room != std::string_view("stranger")) SetMember(room, "kim", 1, *room == 'l' ? 9 : 0);
    }
    EXPECT_EQ(store->MarkRosterPendingAllGroups("kim"), 1);
    EXPECT_EQ(store->ListRosterPending(), (std::vector<std::string>{"b", "group"}));
    EXPECT_EQ(store->MarkRosterPendingAllGroups(""), -1);
    EXPECT_TRUE(store->RunInTransaction([&] { return store->MarkRosterPendingAllGroups("kim") == -1; }));
}

TEST_F(ChatDBMembersTest, BringsTheMembersInLineWithTheServersListButKeepsNewerChanges) {
    using enum CChatDB::RosterApply;
    for (const char* user : {"kim", "gone", "stays", "leavesMeanwhile"}) SetMember("room", user, 10, 0);
    SetMember("room", "back", 10, 20);
    store->MarkRosterPending("room");
    const MemberRowMap baseline = *store->GetMemberRows("room");
    SetMember("room", "leavesMeanwhile", 10, 50);
    SetMember("room", "comesMeanwhile", 60, 0);

    const auto apply = [&] {
        return store->ApplyRoster("room", "kim", baseline,
                                  {"", "kim", "stays", "back", "new", "leavesMeanwhile"}, 99);
    };
    EXPECT_TRUE(store->RunInTransaction([&] { return apply().outcome == WriteFailed; }));
    SetMember("room", "kim", 11, 0);
    EXPECT_EQ(apply().outcome, OwnRowChanged);
    SetMember("room", "kim", 10, 0);
    EXPECT_EQ(store->GetMemberRows("room")->size(), 6u);
    EXPECT_EQ(store->ListRosterPending()->size(), 1u);

    const CChatDB::RosterResult result = apply();
    EXPECT_EQ(result.outcome, Applied);
    EXPECT_EQ(result.added, 2);
    EXPECT_EQ(result.removed, 1);
    EXPECT_EQ(*store->GetMemberRows("room"), (MemberRowMap{{"kim", {10, 0}},
                                                           {"stays", {10, 0}},
                                                           {"gone", {10, 99}},
                                                           {"back", {10, 0}},
                                                           {"new", {0, 0}},
                                                           {"leavesMeanwhile", {10, 50}},
                                                           {"comesMeanwhile", {60, 0}}}));
    EXPECT_EQ(store->ListRosterPending()->size(), 0u);
}

// --------------------------------------------------------- read and unread

TEST_F(ChatDBMembersTest, MovesReadOffsetsOnlyForward) {
    for (int date : {5000, 4000, 5000, 6000, 5500}) store->UpsertChannelOffset("room", "lee", date);
    const ReadOffsets offsets = {{"lee", 6000}};
    EXPECT_EQ(store->GetChannelOffsets("room"), offsets);
    EXPECT_EQ(store->GetAllChannelOffsets(), (std::map<std::string, ReadOffsets>{{"room", offsets}}));
    EXPECT_FALSE(store->GetLastSendDateAndOffset("room", "lee"));
    AddChat("room", 7000);
    EXPECT_FALSE(store->GetLastSendDateAndOffset("room", "kim"));
    EXPECT_EQ(store->GetLastSendDateAndOffset("room", "lee")->lastSendDate, 7000);
    EXPECT_EQ(store->GetLastSendDateAndOffset("room", "lee")->offsetDate, 6000);
}

TEST_F(ChatDBMembersTest, CountsWhatOthersWroteSinceTheLastReadChat) {
    constexpr int kSystem = 32, kBurn = 32768;
    AddRoom("room", "GROUP");
    AddChat("room", 100);
    AddChat("room", 200);
    AddChat("room", 300, "lee", 1, -1);
    AddChat("room", 400, "kim");
    AddChat("room", 500, "lee", kSystem + 1);
    AddChat("room", 600, "lee", kBurn + 1);
    AddChat("room", 700);
    EXPECT_EQ(store->CountUnread("room", "kim"), 4);
    store->UpsertChannelOffset("room", "kim", 100);
    EXPECT_EQ(store->CountUnread("room", "kim"), 3);
    SetMember("room", "kim", 300, 700);
    EXPECT_EQ(store->CountUnread("room", "kim"), 1);
    EXPECT_EQ(store->CountUnread("room", ""), 0);
    EXPECT_EQ(store->GetChannelSummariesJson("kim")[0]["unreadCount"], 1);
}

TEST_F(ChatDBMembersTest, ShowsEachRoomsNewestVisibleChat) {
    for (const char* room : {"a", "b", "c"}) AddRoom(room, "GROUP");
    AddChat("a", 100);
    AddChat("a", 300, "lee", 32769);
    AddChat("b", 100, "lee", 1, -1);
    AddChat("b", 300);
    AddChat("withoutRoom", 400);
    SetMember("b", "kim", 0, 200);
    SetMember("withoutRoom", "kim", 0, 200);
    EXPECT_EQ(
        JsonToUtf8(store->GetChannelSummariesJson("kim")),
        R"([{"channelCode":"a","lastChat":"🔥 자동 삭제 메시지","lastChatContents":"🔥 자동 삭제 메시지","lastChatDate":300,"lastChatState":0,"lastChatType":32769,"unreadCount":1},)"
        R"({"channelCode":"b","lastChat":"text of 100","lastChatContents":"text of 100","lastChatDate":100,"lastChatState":-1,"lastChatType":1,"unreadCount":1},)"
        R"({"channelCode":"c","lastChat":"last","lastChatContents":"last","lastChatDate":300,"lastChatState":0,"lastChatType":0,"unreadCount":0}])");
    EXPECT_EQ(
        JsonToUtf8(store->GetLastVisibleChatsJson("kim")),
        R"([{"channelCode":"a","lastChat":"🔥 자동 삭제 메시지","lastChatDate":300,"lastChatState":0,"lastChatType":32769},)"
        R"({"channelCode":"b","lastChat":"text of 100","lastChatDate":100,"lastChatState":-1,"lastChatType":1}])");
    EXPECT_EQ(store->GetLastVisibleChatsJson("").size(), 3u);
}
