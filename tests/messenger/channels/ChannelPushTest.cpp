#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "tests/messenger/channels/ChannelFixture.h"
#include "tests/messenger/store/DiskWaits.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// The group "r" with me and kim, where something was written at 10, in cache and store.
class ChannelPushes : public ChannelFixture {
protected:
    ChannelPushes() {
        const Json::Value room = ParseJsonUtf8(
            R"({"channelCode":"r","channelType":"GROUP","channelName":"내 이름","masterChannelName":"점심",
                "masterUserId":"kim","lastChatDate":10,"lastChatContents":"안녕","unreadCount":1,
                "additional":{"localPins":["c1"]},"members":[{"userId":"me"},{"userId":"kim"}]})");
        cache.Merge("r", room);
        GetChatDB().UpsertChannelJson(ParseJsonUtf8("[" + JsonToUtf8(room) + "]"));
        for (const char* member : {"me", "kim"}) GetChatDB().AddMember("r", member, 5);
        GetChatDB().UpsertChatsJson(
            ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c1","sendDate":10,"contents":"안녕"}])"), "me");
    }

    void Push(int code, const std::string& body) {
        EXPECT_TRUE(handler->OnPush(code, ParseJsonUtf8(body))) << body;
        SettleDbJobs();
    }

    Json::Value Cached(const QString& code, const char* member) {
        const Json::Value* room = cache.Find(code);
        return room ? JsonGetMember(*room, member) : Json::Value();
    }
    std::string CachedMembers(const QString& code) {
        std::string userIds;
        for (const Json::Value& member : Cached(code, "members"))
            userIds += JsonGetString(member, "userId") + " ";
        return userIds;
    }
    std::string Stored(const std::string& column) { return SelectValues(GetChatDB(), column, "channels"); }
    // "kim 5-0 ": since when, until when.
    std::string StoredMembers(const std::string& code) {
        return SelectValues(GetChatDB(), "userId || ' ' || registDate || '-' || unregistDate",
                            "channelMembers WHERE channelCode='" + code + "'");
    }
};

TEST_F(ChannelPushes, BringANewRoomAtOnceAndWholeWhenTheServerHasDescribedIt) {
    Push(KelPush::MakeChannelEvent,
         R"({"vo":{"channelCode":"new","channelName":"저녁","sendUserId":"lee","users":["lee","me"]}})");
    EXPECT_EQ(Cached("new", "masterChannelName"), "저녁");
    EXPECT_EQ(Cached("new", "masterUserId"), "lee");
    EXPECT_EQ(CachedMembers("new"), "lee me ");
    EXPECT_EQ(GetStoredRooms(), "r ");

    Answer("GetChannelInfo", R"({"channel":{"channelCode":"new","channelType":"GROUP",
                                 "channelMemberList":[{"userId":"lee"},{"userId":"me"},{"userId":"park"}]}})");
    EXPECT_EQ(Stored("channelCode || masterUserId"), "newlee rkim ");
    EXPECT_EQ(CachedMembers("new"), "lee me park ");
    EXPECT_EQ(Cached("new", "channelType"), "GROUP");
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("MakeChannelEvent")));

    servers.TakeAsked();
    Push(KelPush::MakeChannelEvent, R"({"channelCode":"r","channelName":"","users":["me","kim"]})");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_EQ(Cached("r", "masterChannelName"), "점심");
}

TEST_F(ChannelPushes, BringNewMembersWithoutTakingTheUsersOwnName) {
    Push(
        KelPush::AddChannelMemberEvent,
        R"({"channelCode":"r","channelName":"점심!","registDate":50,"users":["kim",{"userId":"lee","actDate":60}]})");
    EXPECT_EQ(CachedMembers("r"), "me kim lee ");
    EXPECT_EQ(Cached("r", "channelName"), "내 이름");
    EXPECT_EQ(Cached("r", "lastChatDate"), 10);
    EXPECT_EQ(StoredMembers("r"), "kim 50-0 lee 60-0 me 5-0 ");

    Push(KelPush::AddChannelMemberEvent,
         R"({"channelCode":"r","channelMembers":[{"userId":"me"},{"userId":"park","registDate":70}]})");
    EXPECT_EQ(CachedMembers("r"), "me park ");
}

TEST_F(ChannelPushes, BringTheUserBackIntoARoomWithoutItsOldChats) {
    Push(KelPush::AddChannelMemberEvent,
         R"({"channelCode":"r","registDate":50,"users":["me"],"additional":{"password":"p"}})");
    EXPECT_EQ(Cached("r", "lastChatContents"), "");
    EXPECT_EQ(JsonToUtf8(Cached("r", "additional")), R"({"password":"p"})");
    EXPECT_EQ(Stored("additional"), R"({"password":"p"} )");
    EXPECT_EQ(StoredMembers("r"), "kim 5-0 me 49-0 ");
    EXPECT_EQ(SelectValues(GetChatDB(), "chatCode", "chats"), "");
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"r","memberCount":2,
                                 "channelMemberList":[{"userId":"me"},{"userId":"lee"}]}})");
    EXPECT_EQ(CachedMembers("r"), "lee me ");

    Push(KelPush::AddChannelMemberEvent, R"({"channelCode":"new","registDate":50,"users":["me"]})");
    EXPECT_EQ(StoredMembers("new"), "me 49-0 ");
    Answer("GetChannelInfo", R"({"channelCode":"new","channelMemberList":[{"userId":"lee"}]})");
    EXPECT_EQ(CachedMembers("new"), "lee me ");
    EXPECT_EQ(GetStoredRooms(), "new r ");
}

TEST_F(ChannelPushes, FetchWhatIsPinnedInARoomThatTakesTheUserBack) {
    Push(KelPush::AddChannelMemberEvent, R"({"channelCode":"r","registDate":50,"users":["me"]})");
    const std::string room =
        R"({"channel":{"channelCode":"r","memberCount":1,"channelMemberList":[{"userId":"me"}],
                                 "additional":{"pinnedMessages":["c2"]}}})";
    for (int request = 0; request < 2; ++request) Answer("GetChannelInfo", room);
    EXPECT_EQ(JsonToUtf8(Cached("r", "additional")), R"({"pinnedMessages":["c2"]})");
    EXPECT_EQ(Stored("additional"), R"({"pinnedMessages":["c2"]} )");
    EXPECT_THAT(TakeHeard(), Contains(StartsWith("MakeChannelEvent")));
}

// Before the push, the store has passed over what was written there for the user.
TEST_F(ChannelPushes, HaveARoomFetchedAnewThatTakesTheUserBack) {
    GetChatDB().PutSyncStream({.stream = "room/r", .gen = "g", .seq = 2, .state = "LIVE"}, 1);
    const char* push = R"({"channelCode":"r","registDate":50,"users":["me"]})";
    Push(KelPush::AddChannelMemberEvent, push);
    EXPECT_EQ(SelectValues(GetChatDB(), "state", "sync_stream"), "DISABLED ");

    GetChatDB().SetSyncStreamState("room/r", "LIVE", 1);
    Push(KelPush::AddChannelMemberEvent, push);  // it says nothing new
    EXPECT_EQ(SelectValues(GetChatDB(), "state", "sync_stream"), "LIVE ");
}

TEST_F(ChannelPushes, TakePeopleOutOfARoom) {
    Push(KelPush::RemoveChannelMemberEvent, R"({"channelCode":"r","removeDate":20,"users":["kim"]})");
    EXPECT_EQ(CachedMembers("r"), "me ");
    EXPECT_EQ(Cached("r", "lastChatContents"), "안녕");
    EXPECT_EQ(GetChatDB().GetMembershipsOfUser("me"), (std::map<std::string, int64_t>{{"r", 0}}));
    EXPECT_GT(GetChatDB().GetMembershipsOfUser("kim")["r"], 0);

    for (const auto& [code, body] : std::map<int, std::string>{
             {KelPush::RemoveChannelMemberEvent, R"({"channelCode":"r","removeDate":30,"users":["me"]})"},
             {KelPush::RemoveChannelEvent, R"({"channelCode":"r","eventDate":30})"}}) {
        cache.AddMembers("r", {"me"});
        GetChatDB().RejoinRoom("r", "me", 25);
        Push(code, body);
        EXPECT_EQ(CachedMembers("r"), "") << body;
        EXPECT_EQ(Cached("r", "lastChatContents"), "");
        EXPECT_EQ(GetChatDB().GetMembershipsOfUser("me")["r"], 30);
    }
}

// One by one, a thousand who leave a large room would hold up everything for seconds.
TEST_F(ChannelPushes, TakeManyPeopleInAndOutInOneStep) {
    Json::Value body;
    body["channelCode"] = "r";
    for (int number = 0; number < 50; ++number) body["users"].append("u" + std::to_string(number));
    for (const auto& [code, members] : std::vector<std::pair<int, std::string>>{
             {KelPush::AddChannelMemberEvent, "52 "}, {KelPush::RemoveChannelMemberEvent, "2 "}}) {
        const int revision = cache.GetRevision();
        SettleDbJobs();  // the stores have opened
        diskWaits = 0;
        Push(code, JsonToUtf8(body));
        EXPECT_EQ(std::to_string(Cached("r", "members").size()) + " ", members);
        EXPECT_EQ(SelectValues(GetChatDB(), "COUNT(*)", "channelMembers WHERE unregistDate=0"), members);
        EXPECT_LT(cache.GetRevision(), revision + 25);
        EXPECT_LT(diskWaits, 25);
    }
}

TEST_F(ChannelPushes, RemoveADestroyedRoomWhereverTheyNameIt) {
    const Json::Value room = *cache.Find("r");
    for (const char* body :
         {R"({"channelCode":"r"})", R"({"vo":{"channelCode":"r"}})", R"({"channelCode":"r","vo":{}})"}) {
        cache.Merge("r", room);
        GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"}])"));
        Push(KelPush::DestroyChannelEvent, body);
        EXPECT_EQ(cache.Find("r"), nullptr) << body;
        EXPECT_EQ(GetStoredRooms(), "") << body;
    }
}

TEST_F(ChannelPushes, ChangeWhatARoomIsCalledAndWhatIsPinnedThere) {
    Push(KelPush::ModChannelEvent,
         R"({"vo":{"channelCode":"r","channelName":"새 이름","masterUserId":"","additional":{"a":1}}})");
    EXPECT_EQ(Cached("r", "channelName"), "새 이름");
    EXPECT_EQ(Cached("r", "masterUserId"), "kim");
    Push(KelPush::PinEvent, R"({"channelCode":"r","pinnedMessages":[{"chatCode":"c1"}]})");
    const std::string additional = R"({"a":1,"localPins":["c1"],"pinnedMessages":[{"chatCode":"c1"}]})";
    EXPECT_EQ(JsonToUtf8(Cached("r", "additional")), additional);
    EXPECT_EQ(Stored("channelName || additional"), "새 이름" + additional + " ");
    Push(KelPush::UnpinEvent, R"({"channelCode":"r"})");
    EXPECT_EQ(JsonToUtf8(Cached("r", "additional")["pinnedMessages"]), "[]");

    Push(KelPush::MuteChannelEvent, R"({"channelCode":"r","mute":true})");
    Push(KelPush::FavoriteChannelEvent, R"({"channelCode":"r","favorite":true})");
    EXPECT_EQ(Stored("state"), "6 ");
    Push(KelPush::MuteChannelEvent, R"({"channelCode":"r"})");
    EXPECT_EQ(Stored("state"), "4 ");
}

TEST_F(ChannelPushes, AreLoggedOnceEach) {
    Push(KelPush::MakeChannelEvent, R"({"sendDate":1,"vo":{"channelCode":"r","eventId":1,"registDate":11}})");
    Push(KelPush::SetChannelEvent,
         R"({"channelCode":"r","eventId":2.0,"lastModifiedDate":12,"sendUserId":"kim"})");
    Push(KelPush::SetChannelEvent, R"({"channelCode":"r","eventId":2,"lastModifiedDate":13})");
    Push(KelPush::FavoriteChannelEvent, R"({"channelCode":"r","eventId":3,"sendDate":14})");
    Push(KelPush::SetChannelEvent, R"({"channelCode":"r","eventId":0})");
    EXPECT_EQ(SelectValues(GetChatDB(), "eventId || command || sendDate || sendUserId", "chatEvents"),
              "1MakeChannelEvent11 2SetChannelEvent12kim 3FavoriteChannelEvent14 ");
}

TEST_F(ChannelPushes, AreLeftAloneWithoutARoomOrForAnotherHandler) {
    EXPECT_FALSE(handler->OnPush(KelPush::ModChannelEvent, ParseJsonUtf8(R"({"channelName":"a"})")));
    EXPECT_FALSE(handler->OnPush(KelPush::SendChatEvent, ParseJsonUtf8(R"({"channelCode":"r"})")));
}

// Right after the sign-in the cache is still empty. What one push says of a room is not all of it.
TEST_F(ChannelPushes, FindRoomsThatOnlyTheStoreKnows) {
    for (const auto& [code, body] : std::vector<std::pair<int, std::string>>{
             {KelPush::ModChannelEvent, R"({"channelCode":"r","masterChannelName":"m"})"},
             {KelPush::AddChannelMemberEvent, R"({"channelCode":"r","users":["lee"]})"},
             {KelPush::AddChannelMemberEvent, R"({"channelCode":"r","users":["me"]})"}}) {
        cache.Clear();
        Push(code, body);
        EXPECT_EQ(Cached("r", "channelType"), "GROUP") << body;
        EXPECT_THAT(CachedMembers("r"), HasSubstr("me ")) << body;
        EXPECT_THAT(CachedMembers("r"), HasSubstr("kim ")) << body;
    }
}

TEST_F(ChannelPushes, SaveARoomFromAListThatIsOlder) {
    handler->StartChannelSync();
    SettleDbJobs();
    Push(KelPush::AddChannelMemberEvent, R"({"channelCode":"r","registDate":50,"users":["me"]})");
    Answer("SyncChannel", R"({"snapshot":true,"lastEventId":1,"events":[]})");
    EXPECT_EQ(GetStoredRooms(), "r ");
}
