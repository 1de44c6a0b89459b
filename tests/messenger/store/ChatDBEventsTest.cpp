#include "tests/messenger/store/RoomsTest.h"

namespace {

class ChatDBEventsTest : public RoomsTest {
protected:
    ChatEventApply ApplyToChats(const std::string& events) {
        return store->ApplyChatEvents(ParseJsonUtf8(events), "kim");
    }
    ChannelEventApply ApplyToRooms(const std::string& events) {
        return store->ApplyChannelEvents(ParseJsonUtf8(events), "kim");
    }
    std::vector<std::string> Room(const std::string& columns) {
        return store->Query("SELECT " + columns + " FROM channels WHERE channelCode='room'").value().at(0);
    }
};

using Texts = std::vector<std::string>;

}  // namespace

// ---------------------------------------------------------------------- chats

TEST_F(ChatDBEventsTest, AppliesWhatHappenedToChatsInOrder) {
    const ChatEventApply summary = ApplyToChats(R"([
        {"eventType":"ADD","eventId":1,"chat":{"channelCode":"room","chatCode":"a","sendDate":100,"contents":"old",
                                               "sendUserId":"lee"}},
        {"eventType":"ADD","eventId":"2","chat":{"channelCode":"room","chatCode":"b","sendDate":200,"contents":"b"}},
        {"eventType":"ADD","eventId":3,"chat":{"channelCode":"room","chatCode":"c","sendDate":300,"contents":"c",
                                               "chatType":32769}},
        {"eventType":"MOD","eventId":4,"eventDate":400,"channelCode":"room","chatCode":"a","contents":"new"},
        {"eventType":"DEL","eventId":5,"chat":{"channelCode":"room"},"chatCode":"b"},
        {"eventType":"BURN","eventId":5,"chat":{"channelCode":"room","chatCode":"c","burn":{"expireAt":900}}},
        {"eventType":"READ","chat":{"channelCode":"room","sendUserId":"park","sendDate":150}}])");
    EXPECT_FALSE(summary.failed);
    EXPECT_EQ(summary.chatsWritten, 3u);
    EXPECT_EQ(summary.eventsWritten, 6u);
    EXPECT_EQ(summary.deletedChatCodes, Texts{"b"});
    EXPECT_EQ(summary.missingRooms, Texts{"room"});
    EXPECT_EQ(store->Query("SELECT chatCode, contents, state, burnExpire FROM chats ORDER BY chatCode"),
              QueryRows({{"a", "new", "0", ""}, {"b", "b", "-1", ""}, {"c", "c", "0", "900"}}));
    EXPECT_EQ(store->Query("SELECT eventId, command, chatCode, sendUserId, sendDate FROM chatEvents"),
              QueryRows({{"1", "ADD", "a", "lee", "100"},
                         {"2", "ADD", "b", "", "200"},
                         {"3", "ADD", "c", "", "300"},
                         {"4", "MOD", "", "", "400"},
                         {"5", "BURN", "c", "", "0"}}));
    EXPECT_EQ(store->Query("SELECT userId, offsetDate FROM channelOffsets ORDER BY userId"),
              QueryRows({{"lee", "100"}, {"park", "150"}}));
}

// A repair receives it with its text first, and may be cut off before it hears of the deletion.
TEST_F(ChatDBEventsTest, LeavesDeletedWhatComesOnceMore) {
    const std::string chat = R"({"channelCode":"room","chatCode":"a","sendDate":100,"state":0}})";
    const std::string textAndEdit =
        R"([{"eventType":"ADD","chat":)" + chat + R"(,{"eventType":"MOD","chat":)" + chat + "]";
    ApplyToChats(textAndEdit);
    store->MarkChatDeleted("room", "a");
    ApplyToChats(textAndEdit);
    EXPECT_EQ(Select("state", "chats"), "-1 ");
}

TEST_F(ChatDBEventsTest, PassesOverChatsFromOutsideTheMembershipButNotTheirEventsAndReadOffsets) {
    AddRoom("room", "GROUP");
    SetMember("room", "kim", 200, 0);
    const ChatEventApply summary = ApplyToChats(R"([
        {"eventType":"ADD","eventId":1,"chat":{"channelCode":"room","chatCode":"a","sendDate":199,"sendUserId":"lee"}},
        {"eventType":"ADD","eventId":2,"chat":{"channelCode":"room","chatCode":"b","sendDate":200}}])");
    EXPECT_EQ(summary.eventsWritten, 2u);
    EXPECT_EQ(Select("chatCode", "chats"), "b ");
    EXPECT_EQ(Select("offsetDate", "channelOffsets"), "199 ");
    EXPECT_EQ(summary.missingRooms, Texts());
}

TEST_F(ChatDBEventsTest, BringsADirectRoomBackBeforeItStoresTheChatsThatDoSo) {
    AddRoom("room", "DM");
    SetMember("room", "kim", 50, 200);
    const ChatEventApply summary = ApplyToChats(R"([
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"a","sendDate":200}},
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"b","sendDate":201}},
        {"eventType":"ADD","chat":{"channelCode":"room","chatCode":"c","sendDate":300}}])");
    EXPECT_EQ(summary.rejoinedDmRooms, Texts{"room"});
    EXPECT_EQ(Select("chatCode", "chats"), "b c ");
}

TEST_F(ChatDBEventsTest, FailsWithEveryChatStatementThatFails) {
    struct Case {
        const char* table;
        const char* change;
        const char* event;
    };
    for (const Case& test :
         {Case{"chats", "INSERT", R"("ADD","chat":{"channelCode":"room","chatCode":"new","sendDate":5})"},
          Case{"chats", "UPDATE", R"("DEL","channelCode":"room","chatCode":"100")"},
          Case{"chats", "UPDATE", R"("MOD","channelCode":"room","chatCode":"100","contents":"new")"},
          Case{"chats", "UPDATE",
               R"("BURN","chat":{"channelCode":"room","chatCode":"200","burn":{"expireAt":9}})"},
          Case{"chatEvents", "INSERT", R"("READ","eventId":1)"},
          Case{"channelOffsets", "INSERT",
               R"("READ","chat":{"channelCode":"room","sendUserId":"lee","sendDate":5})"},
          Case{"channelMembers", "UPDATE",
               R"("ADD","chat":{"channelCode":"direct","chatCode":"a","sendDate":5})"}}) {
        store->Exec("DELETE FROM chats; DELETE FROM channels;");
        AddChat("room", 100);
        AddChat("room", 200, "lee", 32769);
        AddRoom("direct", "DM");
        SetMember("direct", "kim", 1, 2);
        BreakWrites(test.table, test.change);
        const std::string events = std::string(R"([{"eventType":)") + test.event + "}]";
        EXPECT_TRUE(ApplyToChats(events).failed) << events;
        MendWrites();
        EXPECT_FALSE(ApplyToChats(events).failed) << events;
    }
}

// ---------------------------------------------------------------------- rooms

TEST_F(ChatDBEventsTest, KeepsTheNameARoomWasMadeWithAndTheOneItsUserGaveIt) {
    ApplyToRooms(R"([{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"room","channelName":"made",
                      "channelType":"GROUP","sendUserId":"lee","additional":{"a":1}}}])");
    const char columns[] = "masterChannelName, channelName, channelType, masterUserId, additional";
    EXPECT_EQ(Room(columns), Texts({"made", "", "GROUP", "lee", R"({"a":1})"}));

    store->Exec(R"(UPDATE channels SET additional='{"localPins":["c1"]}')");
    const ChannelEventApply summary = ApplyToRooms(
        R"([{"eventType":"SET_CHANNEL","channel":{"channelCode":"room","channelName":"mine","additional":{"a":2}}},
            {"eventType":"MOD_CHANNEL","channel":{"channelCode":"room"}}])");
    EXPECT_EQ(summary.channelsWritten, 2u);
    EXPECT_EQ(Room(columns), Texts({"made", "mine", "GROUP", "lee", R"({"a":2,"localPins":["c1"]})"}));

    ApplyToRooms(R"([{"eventType":"MOD_CHANNEL","channel":{"channelCode":"room","channelName":""}}])");
    EXPECT_EQ(Room("masterChannelName, channelName"), Texts({"made", ""}));
}

TEST_F(ChatDBEventsTest, WritesTheMembersThatAnEventLists) {
    AddRoom("room", "GROUP");
    ApplyToRooms(R"([{"eventType":"MAKE_CHANNEL","channelCode":"room","channelMembers":[
        {"userId":"kim","registDate":"100","muteFlag":true}, {"userId":"lee","channelCode":"room","registDate":100},
        {"userId":"park"}, {"registDate":5}, "choi"]}])");
    EXPECT_EQ(*store->GetMemberRows("room"),
              (MemberRowMap{{"kim", {100, 0}}, {"lee", {100, 0}}, {"park", {0, 0}}}));
    EXPECT_EQ(Room("state"), Texts{"2"});

    ApplyToRooms(R"([{"eventType":"REMOVE_MEMBER","channelCode":"room","channelMembers":[
        {"userId":"lee","unregistDate":300}]}])");
    EXPECT_EQ(Member("room", "lee"), (MemberRow{100, 300}));
    EXPECT_EQ(Room("pinnedDate"), Texts{"5"});
    ApplyToRooms(R"([{"eventType":"REMOVE_MEMBER","channelCode":"room","channelMembers":[
        {"userId":"kim","unregistDate":300}]}])");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{100, 300}));
    EXPECT_EQ(Room("pinnedDate"), Texts{"0"});
}

// A push may overtake the page of events: new chats would be passed over.
TEST_F(ChatDBEventsTest, LeavesTheOwnUserInARoomThatHasTakenHimBackSince) {
    AddRoom("room", "GROUP");
    store->RejoinRoom("room", "kim", 500);
    ApplyToRooms(R"([{"eventType":"REMOVE_MEMBER","channelCode":"room","channelMembers":[
        {"userId":"kim","registDate":100,"unregistDate":300}]},
        {"eventType":"REMOVE_CHANNEL","channelCode":"room","eventDate":400}])");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{499, 0}));
    EXPECT_EQ(Room("pinnedDate"), Texts{"5"}) << "it stays at the top of the list";
}

// Pushes move no cursor: the next synchronisation tells once more of what they have told.
TEST_F(ChatDBEventsTest, KeepsThePinsThatTheUserHasSetSinceAPushTookHimIntoTheRoom) {
    const auto joinAt = [this](const std::string& date) {
        ApplyToRooms(R"([{"eventType":"ADD_MEMBER","eventDate":)" + date +
                     R"(,"channel":{"channelCode":"room","additional":{"a":1}},
                         "channelMembers":[{"userId":"kim"}]}])");
        return Room("additional");
    };
    AddRoom("room", "GROUP");
    store->RejoinRoom("room", "kim", 500);
    AddChat("room", 600);
    store->Exec(R"(UPDATE channels SET additional='{"localPins":[{"chatCode":"600"}]}')");
    for (const char* told : {"300", "500", "501"}) {
        EXPECT_EQ(joinAt(told), Texts{R"({"a":1,"localPins":[{"chatCode":"600"}]})"}) << told;
    }
    EXPECT_EQ(joinAt("700"), Texts{R"({"a":1})"}) << "he was away: the chat has gone, too";
}

TEST_F(ChatDBEventsTest, ShowsTheChatsOfARoomWhoseEventGivesNoDates) {
    AddChat("room", 100);
    ApplyToRooms(R"([{"eventType":"MAKE_CHANNEL","channelCode":"room","channelMembers":[
        {"userId":"kim","channelCode":"room"}]}])");
    EXPECT_EQ(store->GetChatsJson("room", 9, "kim")->size(), 1u);
    EXPECT_EQ(Select("typeof(registDate) || typeof(unregistDate)", "channelMembers"), "integerinteger ");
}

TEST_F(ChatDBEventsTest, JoinsTheOwnUserAgainAndAsksForTheOtherMembers) {
    SetMember("room", "kim", 50, 150);
    for (int date : {100, 198, 199, 200}) AddChat("room", date);
    const ChannelEventApply summary =
        ApplyToRooms(R"([{"eventType":"ADD_MEMBER","eventDate":200,"channel":{"channelCode":"room"},
        "channelMembers":[{"userId":"kim","registDate":1},{"userId":"lee","registDate":200}]}])");
    EXPECT_EQ(summary.membersWritten, 1u);
    EXPECT_EQ(*store->GetMemberRows("room"), (MemberRowMap{{"kim", {199, 0}}, {"lee", {200, 0}}}));
    EXPECT_EQ(Select("sendDate", "chats"), "199 200 ");
    EXPECT_EQ(store->ListRosterPending(), Texts{"room"});
}

TEST_F(ChatDBEventsTest, DescribesARoomThatTakesTheOwnUserBackByTheEventThatSaysSo) {
    for (const char* event : {R"("ADD_MEMBER","eventDate":300)", R"("MAKE_CHANNEL")"}) {
        store->Exec("DELETE FROM channels; DELETE FROM chats;");
        AddRoom("room", "GROUP");
        AddChat("room", 100);
        SetMember("room", "kim", 50, 200);
        ApplyToRooms(std::string(R"([{"eventType":)") + event +
                     R"(,"channel":{"channelCode":"room","additional":{"password":"1234"}},
                         "channelMembers":[{"userId":"kim","registDate":300}]}])");
        EXPECT_EQ(Member("room", "kim"), (MemberRow{299, 0}));
        EXPECT_EQ(Select("chatCode", "chats"), "");
        EXPECT_EQ(Room("lastChatDate, additional"), Texts({"0", R"({"password":"1234"})"})) << event;
        EXPECT_EQ(store->ListRosterPending(), Texts{"room"}) << event;
        store->ClearRosterPending("room");
    }
}

TEST_F(ChatDBEventsTest, ReopensADirectRoomByANewChatButNotByTheListOfRooms) {
    AddRoom("room", "DM");
    SetMember("room", "kim", 200, 200);
    ApplyToRooms(R"([{"eventType":"MAKE_CHANNEL","channel":{"channelCode":"room","channelType":"DM"},
                      "channelMembers":[{"userId":"kim","registDate":1},{"userId":"lee","registDate":1}]}])");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{200, 200}));
    const std::string old =
        R"({"eventType":"ADD","chat":{"channelCode":"room","chatCode":"a","sendDate":100}})";
    ApplyToChats("[" + old + "]");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{200, 200}));
    ApplyToChats("[" + old +
                 R"(,{"eventType":"ADD","chat":{"channelCode":"room","chatCode":"b","sendDate":300}}])");
    EXPECT_EQ(Member("room", "kim"), (MemberRow{201, 0}));
    EXPECT_EQ(Select("chatCode", "chats"), "b ");
}

TEST_F(ChatDBEventsTest, LeavesAndRemovesRooms) {
    for (const char* room : {"left", "destroyed"}) {
        AddRoom(room, "GROUP");
        AddChat(room, 100);
        SetMember(room, "kim", 1, 0);
    }
    ApplyToRooms(R"([{"eventType":"REMOVE_CHANNEL","channelCode":"left","eventDate":100},
                     {"eventType":"DESTROY_CHANNEL","channelCode":"destroyed"}, {"eventType":"DESTROY_CHANNEL"}])");
    EXPECT_EQ(Select("channelCode", "channels"), "left ");
    EXPECT_EQ(Select("channelCode", "chats"), "");
    EXPECT_EQ(Member("left", "kim"), (MemberRow{100, 100}));
    EXPECT_FALSE(Member("destroyed", "kim"));
}

TEST_F(ChatDBEventsTest, SetsTheFlagsOfRooms) {
    AddRoom("room", "GROUP");
    for (const auto& [type, state] :
         std::vector<std::pair<std::string, const char*>>{{"MUTE_CHANNEL", "2"},
                                                          {"FAVORITE_CHANNEL", "6"},
                                                          {"UNMUTE_CHANNEL", "4"},
                                                          {"UNFAVORITE_CHANNEL", "0"},
                                                          {"OTHER", "0"}}) {
        ApplyToRooms(R"([{"channelCode":"room","eventType":")" + type + R"("}])");
        EXPECT_EQ(Room("state"), Texts{state}) << type;
    }
}

TEST_F(ChatDBEventsTest, FailsWithEveryRoomStatementThatFails) {
    struct Case {
        const char* table;
        const char* change;
        const char* event;
    };
    const char added[] = R"("ADD_MEMBER","channelCode":"room","channelMembers":[{"userId":"kim"}])";
    for (const Case& test :
         {Case{"channels", "INSERT", R"("MAKE_CHANNEL","channel":{"channelCode":"new"})"},
          Case{"channels", "UPDATE", R"("SET_CHANNEL","channel":{"channelCode":"room","channelName":"new"})"},
          Case{"channels", "UPDATE", R"("MUTE_CHANNEL","channelCode":"room")"},
          Case{"channels", "DELETE", R"("DESTROY_CHANNEL","channelCode":"room")"},
          Case{"channelMembers", "INSERT",
               R"("REMOVE_MEMBER","channelCode":"room","channelMembers":[{"userId":"lee"}])"},
          Case{"channelMembers", "INSERT", R"("REMOVE_CHANNEL","channelCode":"room")"},
          Case{"channelMembers", "INSERT", added}, Case{"sync_version", "INSERT", added}}) {
        store->Exec("DELETE FROM channels; DELETE FROM channelMembers; DELETE FROM sync_version;");
        AddRoom("room", "GROUP");
        BreakWrites(test.table, test.change);
        const std::string events = std::string(R"([{"eventType":)") + test.event + "}]";
        EXPECT_TRUE(ApplyToRooms(events).failed) << events;
        MendWrites();
        EXPECT_FALSE(ApplyToRooms(events).failed) << events;
    }
}

TEST_F(ChatDBEventsTest, PassesOverWhatItCannotUse) {
    const std::string odd = R"([1, "ADD", null, [], {}, {"eventType":["ADD"]}, {"eventType":"ADD"},
        {"eventType":"ADD","chat":[1]}, {"eventType":"ADD","chat":{"channelCode":{},"chatCode":"a","sendDate":[]}},
        {"eventType":"ADD","eventId":"x","chat":{"channelCode":"room","chatCode":null,"sendDate":5}},
        {"eventType":"MOD","chat":{"channelCode":"room","chatCode":"100","contents":{"a":1},"state":"gone"}},
        {"eventType":"MOD","channelCode":"room","chatCode":"unknown","contents":"a"},
        {"eventType":"DEL","channelCode":"room","chatCode":"unknown"}, {"eventType":"DEL","chat":7},
        {"eventType":"BURN","chat":{"channelCode":"room","chatCode":"100","burn":"soon"}},
        {"eventType":"MAKE_CHANNEL","channel":"room","channelMembers":{"userId":"kim"}},
        {"eventType":"ADD_MEMBER","channelMembers":[{"userId":"kim"}, 5]},
        {"eventType":"REMOVE_CHANNEL"}, {"eventType":"MUTE_CHANNEL"}])";
    AddChat("room", 100);
    EXPECT_FALSE(ApplyToChats(odd).failed);
    EXPECT_FALSE(ApplyToRooms(odd).failed);
    EXPECT_EQ(Select("contents", "chats"), "text of 100 ");
    EXPECT_EQ(Select("channelCode", "channels"), "");
    EXPECT_EQ(Select("channelCode", "channelMembers"), "");
    for (const char* noList : {"{}", "[]", "7", R"({"a":{"eventType":"DEL"}})"}) {
        EXPECT_EQ(ApplyToChats(noList).deletedChatCodes.size(), 0u);
    }
}
