#include <thread>

#include "messenger/store/ChatJson.h"
#include "tests/messenger/store/RoomsTest.h"

namespace {

using Texts = std::vector<std::string>;

class ChatDBUpdatesTest : public RoomsTest {
protected:
    // Of the chat "100" in "room", NULL as "".
    std::string Column(const std::string& column) {
        return store->Query("SELECT " + column + " FROM chats WHERE channelCode='room' AND chatCode='100'")
            .value()
            .at(0)
            .at(0);
    }
    std::string LastChat() { return Select("lastChatDate || ' ' || lastChatContents", "channels"); }
};

}  // namespace

// ---------------------------------------------------------------------- chats

TEST_F(ChatDBUpdatesTest, LeavesATombstoneOfADeletedChat) {
    AddChat("room", 100);
    AddChat("room", 200, "lee", 32769);
    store->MarkChatDeleted("room", "100");
    store->MarkChatDeleted("room", "200");
    EXPECT_EQ(Select("contents || state", "chats"), "-1 text of 100-1 ");
}

// Somebody may delete a disappearing chat before its time. Then no deadline sees to it.
TEST_F(ChatDBUpdatesTest, TakesWhatIsDeletedOutOfTheLogToo) {
    const std::vector<std::function<void()>> deletions = {[this] { store->DeleteChat("room", "100"); },
                                                          [this] { store->DeleteChannelCascade("room"); },
                                                          [this] { store->UpsertMember("room", "me", 1000); },
                                                          [this] { store->RejoinRoom("room", "me", 2000); }};
    for (const auto& deleteChat : deletions) {
        AddChat("room", 100, "lee", 32769);
        EXPECT_FALSE(store->CheckpointIfRequested());
        deleteChat();
        EXPECT_TRUE(store->CheckpointIfRequested()) << &deleteChat - deletions.data();
    }
}

TEST_F(ChatDBUpdatesTest, KeepsAwayWhatTheUserHasDeletedHereAndTakesBackWhatAListOfTheServersLacked) {
    const Json::Value chats = ParseJsonUtf8(R"([{"channelCode":"room","chatCode":"1","sendDate":1},
                                                {"channelCode":"room","chatCode":"2","sendDate":2},
                                                {"channelCode":"room","chatCode":"3","sendDate":3}])");
    store->UpsertChatsJson(chats, "kim");
    store->InsertChatEventIfAbsent(7, "DEL", "room", "2", "lee", 2);  // of whose tombstone the user is tired
    store->DeleteChatHere("room", "1");
    store->DeleteChatHere("room", "2");
    store->DeleteChat("room", "3");
    EXPECT_EQ(store->UpsertChatsJson(chats, "kim"), 1);
    EXPECT_EQ(Select("chatCode", "chats"), "3 ");
    store->DeleteChatHere("room", "3");
    EXPECT_EQ(store->UpsertChatsJson(chats, "kim"), 0);
}

TEST_F(ChatDBUpdatesTest, ChangesOnlyWhatTheObjectHas) {
    struct Case {
        const char* change;
        Texts expected;
    };
    for (const Case& test : {Case{R"({"contents":"it's","sendUserId":"choi","burn":{"expireAt":5}})",
                                  {"it's", "{}", "1", "0", ""}},
                             Case{R"({"contents":7,"chatFont":true})", {"7", "{}", "1", "0", "true"}},
                             Case{R"({"chatType":"40ab","state":-1})", {"old", "{}", "40", "-1", ""}},
                             Case{R"({"chatType":"FILE","state":"-1"})", {"old", "{}", "8", "-1", ""}},
                             Case{R"({"additional":{"말":"값"}})", {"old", R"({"말":"값"})", "1", "0", ""}},
                             Case{R"({"additional":"as it is"})", {"old", "as it is", "1", "0", ""}},
                             Case{R"({"additional":5})", {"old", "", "1", "0", ""}},
                             Case{R"({"contents":null,"other":1})", {"old", "{}", "1", "0", ""}},
                             // A part of such an object is worse than nothing.
                             Case{R"({"contents":{"a":1},"state":-1})", {"old", "{}", "1", "0", ""}},
                             Case{R"({"contents":"new","state":[]})", {"old", "{}", "1", "0", ""}},
                             Case{"[1]", {"old", "{}", "1", "0", ""}}}) {
        store->Exec(
            "REPLACE INTO chats (channelCode, chatCode, sendUserId, contents, additional, chatType, state, "
            "chatFont) "
            "VALUES ('room', '100', 'lee', 'old', '{}', 1, 0, '')");
        EXPECT_TRUE(store->UpdateChatFromJson("room", "100", ParseJsonUtf8(test.change))) << test.change;
        EXPECT_EQ(store->Query("SELECT contents, additional, chatType, state, chatFont FROM chats"),
                  QueryRows{test.expected})
            << test.change;
        EXPECT_EQ(Column("sendUserId || COALESCE(burnExpire, '')"), "lee");
    }
    EXPECT_FALSE(store->UpdateChatFromJson("room", "", ParseJsonUtf8(R"({"state":-1})")));
}

TEST_F(ChatDBUpdatesTest, ChangesNothingOfADisappearingChatButItsEnd) {
    AddChat("room", 100, "lee", 32769);
    const auto change = [&](const char* json) {
        EXPECT_TRUE(store->UpdateChatFromJson("room", "100", ParseJsonUtf8(json)));
        return Column("contents || ' ' || COALESCE(burnExpire, '') || ' ' || chatType");
    };
    EXPECT_EQ(change(R"({"contents":"new","chatType":1})"), "text of 100  32769");
    EXPECT_EQ(change(R"({"burn":{"expireAt":900}})"), "text of 100 900 32769");
    EXPECT_EQ(change(R"({"state":-1})"), "  32769");
}

TEST_F(ChatDBUpdatesTest, MergesAnEditIntoWhatTheChatHas) {
    struct Case {
        const char* stored;
        const char* edit;
        const char* expected;
    };
    for (const Case& test : {
             Case{R"({"a":1,"mention":["kim"]})", R"({"contents":"new"})", R"({"a":1,"edited":true})"},
             Case{R"({"mention":["kim"]})", R"({"contents":"new","additional":{"mention":["lee"]}})",
                  R"({"edited":true,"mention":["lee"]})"},
             Case{R"({"a":1,"mention":["kim"]})", R"({"additional":{"b":"값","a":null}})",
                  R"({"b":"값","mention":["kim"]})"},
             Case{R"({"a":1})", R"({"additional":"{\"b\":2}"})", R"({"a":1,"b":2})"},
             Case{R"({"a":1,"agent":{"step":1}})", R"({"contents":"new","additional":{"agent":{"step":2}}})",
                  R"({"agent":{"step":2},"edited":true})"},
             Case{R"({"a":1})", R"({"additional":{"a":null}})", ""},
             Case{R"({ "a": 1 })", R"({"additional":{"a":1}})", R"({ "a": 1 })"},  // nothing to write
             Case{R"({"a":1})", R"({"contents":"new","additional":"no object"})", "no object"},
             Case{"", R"({"contents":"new"})", R"({"edited":true})"},
             Case{R"({"a":1})", R"({"contents":{"odd":1}})", R"({"a":1})"},
         }) {
        store->ExecBound(
            "REPLACE INTO chats (channelCode, chatCode, contents, additional) VALUES ('room', 100, 'old', ?)",
            test.stored);
        const Json::Value edit = ParseJsonUtf8(test.edit);
        EXPECT_TRUE(store->EditChatContents("room", "100", edit)) << test.edit;
        EXPECT_EQ(Column("additional"), test.expected) << test.edit;
        EXPECT_EQ(Column("contents"), edit["contents"].isString() ? "new" : "old") << test.edit;
    }
}

TEST_F(ChatDBUpdatesTest, LosesNoMemberThatTwoThreadsWriteAtOnce) {
    AddRoom("room", "GROUP");
    AddChat("room", 100);
    const auto write = [&](const std::string& name) {
        for (int i = 0; i < 40; ++i) {
            store->SetChatAdditionalMember("room", "100", name + std::to_string(i), i);
            store->SetChannelAdditionalMember("room", name + std::to_string(i), i);
        }
    };
    std::thread other(write, "a");
    write("b");
    other.join();
    EXPECT_EQ(store->GetChatAdditional("room", "100").size(), 80u);
    EXPECT_EQ(store->GetChannelAdditional("room").size(), 80u);
}

TEST_F(ChatDBUpdatesTest, TellsAUserOfOneChat) {
    AddChat("room", 100);
    AddChat("room", 200, "lee", 1, -1);
    AddChat("room", 300, "lee", 32769);
    const auto detail = [&](const char* chatCode, const char* userId = "kim") {
        return JsonToUtf8(store->GetChatDetailJson("room", chatCode, userId).value_or(Json::Value()));
    };
    EXPECT_EQ(
        detail("100"),
        R"({"additional":"","channelCode":"room","chatCode":"100","chatType":1,"contents":"text of 100",)"
        R"("exists":true,"sendDate":100,"sendUserId":"lee"})");
    EXPECT_EQ(detail("200"), R"({"channelCode":"room","chatCode":"200","chatDeleted":true,"chatType":1,)"
                             R"("exists":true,"sendDate":200,"sendUserId":"lee"})");
    EXPECT_EQ(detail("300"), "null");
    EXPECT_EQ(detail("400"), "null");
    EXPECT_EQ(detail("100", ""), "null");
    SetMember("room", "kim", 150, 0);
    EXPECT_EQ(detail("100"), "null");
}

// ------------------------------------------------------------------ last chats

TEST_F(ChatDBUpdatesTest, TakesTheGreatestChatCodeForTheLastChatWhateverItIs) {
    AddRoom("room", "GROUP");
    AddChat("room", 1000, "lee", 32769);
    AddChat("room", 200, "lee", 1, -1);
    EXPECT_TRUE(store->IsNewestChat("room", "200"));
    EXPECT_FALSE(store->IsNewestChat("room", "1000"));
    EXPECT_FALSE(store->IsNewestChat("empty", ""));
    EXPECT_EQ(JsonToUtf8(store->RefreshLastChat("room")),
              R"({"lastChat":"text of 200","lastChatDate":200,"lastChatState":-1,"lastChatType":1})");

    store->DeleteChat("room", "200");
    EXPECT_EQ(LastChat(), "200 text of 200 ");
    EXPECT_EQ(store->RefreshLastChat("room")["lastChat"], kBurnPlaceholderText);
    EXPECT_EQ(LastChat(), std::string("1000 ") + kBurnPlaceholderText + " ");

    store->DeleteChat("room", "1000");
    EXPECT_EQ(JsonToUtf8(store->RefreshLastChat("room")),
              R"({"lastChat":"","lastChatDate":0,"lastChatState":0,"lastChatType":0})");
    EXPECT_EQ(LastChat(), "0  ");
}

TEST_F(ChatDBUpdatesTest, RecomputesTheLastChatsOfRoomsThatHaveChats) {
    AddRoom("room", "GROUP");
    AddRoom("without", "GROUP");
    AddChat("room", 100);
    store->RecomputeAllLastChats();
    store->Exec("INSERT INTO channels (channelCode, lastChatDate) VALUES ('never', ''), ('new', NULL)");
    EXPECT_EQ(JsonToUtf8(store->GetStoredLastChats()),
              R"([{"channelCode":"room","lastChatContents":"text of 100","lastChatDate":100},)"
              R"({"channelCode":"without","lastChatContents":"last","lastChatDate":300}])");
}

TEST_F(ChatDBUpdatesTest, MovesTheLastChatOnlyForward) {
    for (const auto& [stored, date, moves] : std::vector<std::tuple<const char*, int64_t, bool>>{
             {"300", 299, false}, {"300", 300, true}, {"", 1, true}, {nullptr, 1, true}}) {
        store->ExecBound(
            "REPLACE INTO channels (channelCode, lastChatDate, lastChatContents) VALUES ('room', ?, 'old')",
            stored ? std::optional(stored) : std::nullopt);
        store->SetLastChatIfNewer("room", date, "new");
        EXPECT_EQ(Select("lastChatContents", "channels"), moves ? "new " : "old ") << date;
    }
}

// ---------------------------------------------------------------------- rooms

TEST_F(ChatDBUpdatesTest, RemovesARoomWithAllThatItHasButItsLog) {
    for (const char* room : {"gone", "kept"}) {
        AddRoom(room, "GROUP");
        AddChat(room, 100);
        SetMember(room, "kim", 1, 0);
        store->UpsertChannelOffset(room, "kim", 100);
    }
    store->InsertChatEventIfAbsent(1, "ADD", "gone", "100", "lee", 100);
    store->DeleteChannelCascade("gone");
    for (const char* table : {"channels", "chats", "channelMembers", "channelOffsets"}) {
        EXPECT_EQ(Select("channelCode", table), "kept ");
    }
    EXPECT_EQ(Select("channelCode", "chatEvents"), "gone ");
}

TEST_F(ChatDBUpdatesTest, ReplacesTheFavouritesAllAtOnce) {
    for (const char* room : {"a", "b", "c"}) AddRoom(room, "GROUP");
    store->Exec(
        "UPDATE channels SET state = 6 WHERE channelCode = 'a'; UPDATE channels SET state = NULL WHERE "
        "channelCode <> 'a'");
    store->ReplaceChannelStateBit(CChatDB::kChannelFavorite, {"b", "", "unknown"});
    EXPECT_EQ(store->GetAllChannelStates(), (std::map<std::string, int>{{"a", 2}, {"b", 4}, {"c", 0}}));
    EXPECT_EQ(Select("channelCode", "channels WHERE state IS NULL"), "c ");

    // The old ones must not be lost when the new ones can't be written.
    store->Exec(
        "CREATE TRIGGER broken BEFORE UPDATE ON channels WHEN NEW.channelCode='a' BEGIN SELECT RAISE(ABORT, "
        "''); END");
    store->ReplaceChannelStateBit(CChatDB::kChannelFavorite, {"a"});
    EXPECT_EQ(store->GetAllChannelStates()["b"], 4);
}

TEST_F(ChatDBUpdatesTest, KnowsWhichRoomsArePinned) {
    for (const char* room : {"a", "b"}) AddRoom(room, "GROUP");
    store->SetPinnedDate("a", kNow);
    store->SetPinnedDate("b", 0);
    EXPECT_EQ(store->GetAllPinnedDates(), (std::map<std::string, int64_t>{{"a", kNow}, {"b", 0}}));
    EXPECT_EQ(store->GetPinnedDate("a"), kNow);
    EXPECT_EQ(store->GetPinnedDate("unknown"), 0);
    EXPECT_EQ(store->CountPinnedChannels(), 1);
}
