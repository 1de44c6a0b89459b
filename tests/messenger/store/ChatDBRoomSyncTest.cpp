#include "messenger/store/ChatJson.h"
#include "tests/messenger/store/RoomsTest.h"

namespace {

using Texts = std::vector<std::string>;
using enum CChatDB::MissingMembers;

class ChatDBRoomSyncTest : public RoomsTest {
protected:
    bool ApplyList(const std::string& events, CChatDB::MissingMembers missing = Keep) {
        changes = {};
        return store->ApplyRoomListEvents(ParseJsonUtf8(events), "kim", missing, changes);
    }
    bool ApplyListSnapshot(const std::string& items, int64_t takenAt, const char* reads = "[]") {
        changes = {};
        return store->ApplyRoomListSnapshot(ParseJsonUtf8(items), ParseJsonUtf8(reads), "kim", takenAt,
                                            changes);
    }
    bool ApplyRoom(const std::string& events) {
        changes = {};
        return store->ApplyRoomEvents("room", ParseJsonUtf8(events), "kim", changes);
    }
    bool Push(const char* name, const std::string& body) {
        changes = {};
        return store->ApplyRoomPush(name, ParseJsonUtf8(body), "kim", changes);
    }
    std::string LastChat() { return Select("lastChatDate || ' ' || lastChatContents", "channels"); }

    RoomChangeSet changes;
};

std::string Listed(const std::string& room, int64_t registDate) {
    return R"({"eventType":"MAKE_CHANNEL","channelCode":")" + room +
           R"(","channelMembers":[{"userId":"kim","registDate":)" + std::to_string(registDate) + "}]}";
}

}  // namespace

// ------------------------------------------------------------------ room list

TEST_F(ChatDBRoomSyncTest, AppliesRoomsAndMembersInTheirOrder) {
    EXPECT_TRUE(ApplyList(R"([
        {"eventType":"ADD_MEMBER","channelCode":"room","channelMembers":[{"userId":"lee","registDate":100}]},
        {"eventType":"MEMBER","member":{"channelCode":"room","userId":"lee","unregistDate":200}},
        {"eventType":"MEMBER","member":{"channelCode":"other","userId":"lee","registDate":100}},
        {"eventType":"MEMBER","member":{"channelCode":"other"}},
        {"eventType":"ADD_MEMBER","channelCode":"other","channelMembers":[{"userId":"lee","unregistDate":300}]},
        {"eventType":"DESTROY_CHANNEL","channelCode":"gone"}])"));
    EXPECT_EQ(Member("room", "lee"), (MemberRow{100, 200}));
    EXPECT_EQ(Member("other", "lee"), (MemberRow{100, 300}));
    EXPECT_EQ(changes.affectedRooms, Texts({"room", "other", "gone"}));
    EXPECT_EQ(changes.destroyedRooms, Texts{"gone"});
    EXPECT_TRUE(changes.roomsChanged);
    EXPECT_FALSE(changes.chatsChanged);
}

TEST_F(ChatDBRoomSyncTest, BringsTheOwnUserBackOnlyIntoAGroupAndOnlyWithALaterDate) {
    struct Case {
        const char* type;
        MemberRow stored;
        int64_t listed;
        MemberRow expected;
    };
    for (const Case& test :
         {Case{"GROUP", {100, 200}, 200, {100, 200}}, Case{"GROUP", {100, 200}, 201, {200, 0}},
          Case{"DM", {100, 200}, 500, {100, 200}}, Case{"DM", {100, 0}, 50, {100, 0}},
          Case{"DM", {100, 0}, 0, {100, 0}}, Case{"DM", {100, 0}, 150, {150, 0}},
          Case{"GROUP", {100, 0}, 50, {50, 0}}, Case{"GROUP", {100, 0}, 101, {101, 0}},
          Case{"GROUP", {100, 0}, 201, {200, 0}}}) {
        const std::string member = R"([{"eventType":"MEMBER","member":{"channelCode":"room","userId":"kim",
                                       "registDate":)" +
                                   std::to_string(test.listed) + "}}]";
        for (const std::string& events : {"[" + Listed("room", test.listed) + "]", member}) {
            store->Exec("DELETE FROM channels; DELETE FROM chats;");
            AddRoom("room", test.type);
            AddChat("room", 150);
            SetMember("room", "kim", test.stored.registDate, test.stored.unregistDate);
            EXPECT_TRUE(ApplyList(events));
            EXPECT_EQ(Member("room", "kim"), test.expected) << events;
            const bool rejoined = test.expected == MemberRow{test.listed - 1, 0};
            EXPECT_EQ(changes.chatsChanged, rejoined);
            EXPECT_EQ(Select("sendDate", "chats"), rejoined ? "" : "150 ");
        }
    }
}

TEST_F(ChatDBRoomSyncTest, KeepsTheLaterTimeAtWhichTheOwnUserLeft) {
    for (const char* type : {"GROUP", "DM"}) {
        AddRoom(type, type);
        SetMember(type, "kim", 500, 500);
        const auto leaveAt = [&](const std::string& date) {
            EXPECT_TRUE(ApplyList(std::string(R"([{"eventType":"MEMBER","member":{"channelCode":")") + type +
                                  R"(","userId":"kim","registDate":600,"unregistDate":)" + date + "}}]"));
        };
        leaveAt("300");
        EXPECT_EQ(Member(type, "kim"), (MemberRow{500, 500}));
        leaveAt("700");
        EXPECT_EQ(Member(type, "kim"), (MemberRow{600, 700}));
    }
}

TEST_F(ChatDBRoomSyncTest, ClosesTheMembersThatACompleteRoomLacks) {
    struct Case {
        const char* members;
        CChatDB::MissingMembers missing;
        bool closed;
    };
    for (const Case& test :
         {Case{R"([{"userId":"kim"}])", Close, true}, Case{R"([{"userId":"kim"}])", Keep, false},
          Case{R"([{"userId":"kim"},{"registDate":1}])", Close, false},
          Case{R"([{"userId":"park"}])", Close, false}}) {
        SetMember("room", "kim", 100, 0);
        SetMember("room", "lee", 100, 0);
        SetMember("room", "choi", 100, 150);
        EXPECT_TRUE(
            ApplyList(std::string(R"([{"eventType":"MAKE_CHANNEL","channelCode":"room","channelMembers":)") +
                          test.members + "}]",
                      test.missing));
        EXPECT_EQ(Member("room", "lee"), (MemberRow{100, test.closed ? kNow : 0})) << test.members;
        EXPECT_EQ(Member("room", "choi"), (MemberRow{100, 150}));
        EXPECT_EQ(Member("room", "kim"), (MemberRow{100, 0}));
    }
}

TEST_F(ChatDBRoomSyncTest, LeavesTheRoomsThatACompleteListLacksAtTheTimeOfTheList) {
    for (const char* room : {"archive", "gone", "kept", "left"}) {
        AddRoom(room, "GROUP");
        AddChat(room, 500);
        SetMember(room, "kim", 100, *room == 'l' ? 200 : 0);
    }
    store->Exec(R"(UPDATE channels SET additional='{"legacyArchive":true}' WHERE channelCode='archive')");
    // Made while the list came in.
    AddRoom("new", "DM");
    AddChat("new", 1001);
    SetMember("new", "kim", 1000, 0);

    const std::string kept = Listed("kept", 100);
    EXPECT_TRUE(
        ApplyListSnapshot("[" + kept + R"(,{"eventType":"MUTE_CHANNEL","channelCode":"kept"}])", 1000));
    EXPECT_EQ(changes.leftRooms, Texts()) << "not a mere list of rooms";

    EXPECT_TRUE(ApplyListSnapshot("[" + kept + "]", 1000, R"([{"channelCode":"kept","offsetDate":400},{}])"));
    EXPECT_EQ(changes.leftRooms, Texts{"gone"});
    EXPECT_EQ(changes.affectedRooms, Texts{"kept"});
    EXPECT_EQ(Member("gone", "kim"), (MemberRow{1000, 1000}));
    EXPECT_EQ(Select("channelCode", "chats"), "archive kept left new ");
    EXPECT_EQ(Select("offsetDate", "channelOffsets"), "400 ");

    // The event that follows the list tells of a group that was made a moment later.
    EXPECT_TRUE(ApplyList("[" + Listed("gone", 1001) + "]"));
    EXPECT_EQ(Member("gone", "kim"), (MemberRow{1000, 0}));

    EXPECT_TRUE(ApplyListSnapshot("[]", 2000));
    EXPECT_EQ(changes.leftRooms, Texts({"gone", "kept", "new"}));
}

// ------------------------------------------------------------------- one room

TEST_F(ChatDBRoomSyncTest, AppliesARoomsEventsInOrder) {
    AddRoom("room", "GROUP");
    SetMember("room", "kim", 1, 100);
    // The chat between leaving and joining again isn't for the user.
    EXPECT_TRUE(ApplyRoom(R"([
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"a","sendDate":150}},
        {"eventType":"DEL","chat":{"channelCode":"room","chatCode":"z"}},
        {"kind":"channel","eventType":"ADD_MEMBER","eventDate":201,"channelCode":"room",
         "channelMembers":[{"userId":"kim"}]},
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"c","sendDate":300,"contents":"secret",
                                   "chatType":"BURN"}},
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"b","sendDate":400,"contents":"text"}},
        {"eventType":"ADD","chat":{"channelCode":"unknown","chatCode":"a","sendDate":400}}])"));
    EXPECT_EQ(Select("chatCode", "chats WHERE channelCode='room'"), "b c ");
    EXPECT_EQ(LastChat(), std::string("300 ") + kBurnPlaceholderText + " ");
    EXPECT_TRUE(changes.chatsChanged);
    EXPECT_EQ(changes.roomsToRestore, Texts{"unknown"});
    EXPECT_EQ(changes.deletedChatCodes, Texts{"z"});
}

TEST_F(ChatDBRoomSyncTest, DeletesWhatARoomsSnapshotShouldHaveButHasNot) {
    AddRoom("room", "GROUP");
    for (int date : {100, 200, 300, 400}) AddChat("room", date);
    AddChat("room", 500, "lee", 32769);
    AddChat("room", 600);
    AddChat("other", 300);
    RoomSnapshot snapshot;
    snapshot.takenAt = 600;
    snapshot.items = ParseJsonUtf8(R"([
        {"kind":"channel","eventType":"SET_CHANNEL","channel":{"channelCode":"room","channelName":"new"}},
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"200","sendDate":200,"contents":"again"}}])");
    snapshot.reads = ParseJsonUtf8(
        R"([{"eventType":"READ","chat":{"channelCode":"room","sendUserId":"lee","sendDate":250}}])");
    snapshot.tombstones =
        ParseJsonUtf8(R"([{"eventType":"DEL","chat":{"channelCode":"room","chatCode":"400"}}])");
    const auto chats = [&] { return Select("chatCode || state", "chats WHERE channelCode='room'"); };

    EXPECT_TRUE(store->ApplyRoomSnapshot("room", snapshot, "kim", changes));
    EXPECT_EQ(chats(), "1000 2000 3000 400-1 5000 6000 ");
    snapshot.authoritativeFrom = 200;
    EXPECT_TRUE(store->ApplyRoomSnapshot("room", snapshot, "kim", changes));
    EXPECT_EQ(chats(), "1000 2000 400-1 5000 6000 ");
    EXPECT_EQ(Select("chatCode", "chats WHERE channelCode='other'"), "300 ");
    EXPECT_EQ(Select("channelName", "channels"), "new ");
    EXPECT_EQ(Select("offsetDate", "channelOffsets"), "250 ");
    EXPECT_FALSE(store->ApplyRoomSnapshot("", snapshot, "kim", changes));
}

TEST_F(ChatDBRoomSyncTest, AppliesPushes) {
    AddRoom("room", "GROUP");
    EXPECT_TRUE(
        Push("SendChatEvent", R"({"channelCode":"room","chatCode":"a","sendDate":400,"contents":"hello",
                                          "sendUserId":"lee"})"));
    EXPECT_EQ(LastChat(), "400 hello ");
    EXPECT_EQ(Select("userId || offsetDate", "channelOffsets"), "lee400 ");
    EXPECT_TRUE(changes.chatsChanged);
    EXPECT_EQ(changes.revivedDirectRooms, Texts());

    EXPECT_TRUE(Push("ReadChatEvent", R"({"channelCode":"room","readUserId":"park","readDate":"500"})"));
    EXPECT_FALSE(changes.chatsChanged);
    EXPECT_EQ(Select("userId || offsetDate", "channelOffsets"), "lee400 park500 ");

    EXPECT_TRUE(Push("ReactionChatEvent", R"({"channelCode":"room","chatCode":"a","reactions":["+1"]})"));
    EXPECT_TRUE(Push("VoteEvent", R"({"channelCode":"room","chatCode":"a","vote":{"yes":1}})"));
    EXPECT_TRUE(Push("CloseVoteEvent", R"({"channelCode":"room","chatCode":"a"})"));
    EXPECT_EQ(Select("additional", "chats"), R"({"reactions":["+1"],"vote":{"yes":1}} )");

    EXPECT_TRUE(Push("DeleteChatEvent", R"({"channelCode":"room","chatCode":"a"})"));
    EXPECT_EQ(Select("state", "chats"), "-1 ");
    EXPECT_EQ(changes.deletedChatCodes, Texts{"a"});

    EXPECT_FALSE(Push("DeleteChatEvent", R"({"channelCode":"room"})"));
    EXPECT_FALSE(Push("SendChatEvent", R"({"chatCode":"b"})"));
    EXPECT_FALSE(Push("UnknownEvent", R"({"channelCode":"room","chatCode":"a"})"));
    for (const char* body : {"[]", "7", "null"}) EXPECT_FALSE(Push("ReadChatEvent", body));
}

TEST_F(ChatDBRoomSyncTest, BringsADirectRoomBackWithAPushedChat) {
    AddRoom("room", "DM");
    const auto send = [&](int64_t sendDate) {
        const std::string date = std::to_string(sendDate);
        EXPECT_TRUE(Push("SendChatEvent",
                         R"({"channelCode":"room","chatCode":")" + date + R"(","sendDate":)" + date + "}"));
        return changes.revivedDirectRooms == Texts{"room"};
    };
    SetMember("room", "kim", 1, 0);
    EXPECT_TRUE(send(100)) << "its first chat";
    EXPECT_FALSE(send(200));
    SetMember("room", "kim", 1, 250);
    EXPECT_TRUE(send(300));
    EXPECT_EQ(Select("sendDate", "chats"), "300 ");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{251, 0}));
}

TEST_F(ChatDBRoomSyncTest, KnowsWhetherAPushedChatHasItsRoom) {
    using enum OwnMembership;
    const Json::Value body = ParseJsonUtf8(R"({"channelCode":"room"})");
    AddRoom("room", "GROUP");
    EXPECT_EQ(store->GetOwnMembership("room", "kim"), NoMember);
    EXPECT_FALSE(store->CanApplySendChat(body, "kim"));
    SetMember("room", "kim", 1, 2);
    EXPECT_EQ(store->GetOwnMembership("room", "kim"), NoMember);
    EXPECT_TRUE(store->CanApplySendChat(body, "kim"));
    SetMember("room", "kim", 1, 0);
    EXPECT_EQ(store->GetOwnMembership("room", "kim"), Member);
    EXPECT_EQ(store->GetOwnMembership("", "kim"), NoMember);
    store->Exec("DROP TABLE channelMembers");
    EXPECT_EQ(store->GetOwnMembership("room", "kim"), Unreadable);
}

TEST_F(ChatDBRoomSyncTest, FailsWithEveryStatementThatFails) {
    AddRoom("room", "GROUP");
    AddRoom("other", "GROUP");
    AddChat("room", 100);
    SetMember("other", "kim", 1, 0);
    const auto whileBroken = [&](const char* table, const char* change, const std::function<bool()>& apply) {
        BreakWrites(table, change);
        EXPECT_FALSE(apply()) << table << " " << change;
        MendWrites();
        EXPECT_TRUE(apply()) << table << " " << change;
    };
    const std::string chat = R"({"channelCode":"room","chatCode":"100","sendDate":500,"reactions":[]})";
    const std::string listed = "[" + Listed("room", 100) + "]";
    RoomSnapshot empty;
    empty.authoritativeFrom = 1;
    empty.takenAt = 1000;
    whileBroken("channelMembers", "INSERT", [&] { return ApplyList(listed); });
    whileBroken("channelMembers", "INSERT", [&] { return ApplyListSnapshot(listed, 50); });
    whileBroken("chats", "INSERT", [&] { return ApplyRoom(R"([{"eventType":"ADD","chat":)" + chat + "}]"); });
    for (const char* push : {"SendChatEvent", "DeleteChatEvent", "ReactionChatEvent"}) {
        whileBroken("chats", "UPDATE", [&] { return Push(push, chat); });
    }
    whileBroken("chats", "DELETE", [&] { return store->ApplyRoomSnapshot("room", empty, "kim", changes); });
}
