#include <future>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

namespace {

class ChannelList : public ChannelFixture {
protected:
    // A room that the server has told of, with its members: "me you".
    void AddRoom(const std::string& code, const std::string& type, const QString& members,
                 const std::string& more = "{}") {
        Json::Value room = ParseJsonUtf8(more);
        room["channelCode"] = code;
        room["channelType"] = type;
        GetChatDB().UpsertChannelJson(ParseJsonUtf8("[" + JsonToUtf8(room) + "]"));
        for (const QString& member : members.split(' ', Qt::SkipEmptyParts)) {
            GetChatDB().AddMember(code, member.toStdString(), 100);
        }
    }
    void AddChat(const std::string& room, int64_t sendDate, int chatType = 1) {
        Json::Value chat;
        chat["channelCode"] = room;
        chat["chatCode"] = std::to_string(sendDate);
        chat["contents"] = "text of " + std::to_string(sendDate);
        chat["sendDate"] = sendDate;
        chat["chatType"] = chatType;
        Json::Value chats;
        chats.append(chat);
        GetChatDB().UpsertChatsJson(chats, "");
    }
    void Load() {
        handler->StartChannelSync();
        SettleDbJobs();
        Answer("SyncChannel", "{}");
        bridge.TakeHeard();
    }
    using Command = void (CRoomHandler::*)(const JsRequestContext&, const Json::Value&);
    Json::Value Ask(Command command, const std::string& request) {
        (roomHandler.get()->*command)({}, ParseJsonUtf8(request));
        SettleDbJobs();
        return TakeAnswer();
    }
};

}  // namespace

TEST_F(ChannelList, HidesRoomsThatTheUserLeftAndEmptyDirectOnes) {
    for (const auto& [code, type, members] : std::vector<std::tuple<std::string, std::string, QString>>{
             {"group", "GROUP", "me you"},
             {"group without me", "GROUP", "you"},
             {"direct", "dm", "me you"},
             {"direct empty", "DM", "me you"},
             {"direct empty pinned", "DM", "me you"},
             {"direct left", "DM", "me you"},
             {"direct before my time", "DM", "me you"}}) {
        AddRoom(code, type, members);
    }
    for (const char* room : {"direct", "direct left"}) AddChat(room, 500);
    AddChat("direct before my time", 50);
    for (const char* room : {"direct empty pinned", "direct left"}) GetChatDB().SetPinnedDate(room, 7);
    GetChatDB().ExecBound("UPDATE channelMembers SET unregistDate=600 WHERE channelCode='direct left'");
    Load();
    const Json::Value answer = Ask(&CRoomHandler::getChannelList, "{}");
    std::vector<std::string> listed;
    for (const Json::Value& room : answer["channels"]) listed.push_back(room["channelCode"].asString());
    EXPECT_THAT(listed, ElementsAre("direct", "direct empty pinned", "group"));
}

TEST_F(ChannelList, TellsWhatIsKnownOfARoom) {
    directory.UpsertUser("you", ParseJsonUtf8(R"({"userName":"너"})"));
    AddRoom("r", "GROUP", "me you", R"({"masterChannelName":"N","unreadCount":3,"lastChatContents":"old"})");
    AddChat("r", 200);
    GetChatDB().UpsertChannelOffset("r", "you", 150);
    GetChatDB().SetPinnedDate("r", 7);
    GetChatDB().SetChannelStateBits("r", CChatDB::kChannelMuted, CChatDB::Bits::Set);
    Load();
    EXPECT_EQ(
        JsonToUtf8(Ask(&CRoomHandler::getChannelList, "{}")),
        R"({"channels":[{)"
        R"("additional":{},"channelCode":"r","channelMemberList":[{"offsetDate":0,"userId":"me"},)"
        R"({"offsetDate":150,"userId":"you","userName":"너"}],"channelName":"","channelType":"GROUP",)"
        R"("lastChat":"text of 200","lastChatDate":200,"lastChatState":0,"lastChatType":1,)"
        R"("masterChannelName":"N","masterUserId":"","memberCount":2,"muteFlag":1,"pinnedDate":7,"state":2,)"
        R"("unreadCount":3}]})");
}

TEST_F(ChannelList, FindsARoomByItsMembers) {
    AddRoom("group", "GROUP", "me you");
    AddRoom("direct", "DM", "me other");
    for (const auto& [memberIds, code] : std::map<std::string, std::string>{{R"(["you","me",5])", "group"},
                                                                            {R"(["other","me"])", "direct"},
                                                                            {R"(["me"])", ""},
                                                                            {R"("me")", ""},
                                                                            {"[]", ""}}) {
        EXPECT_EQ(
            Ask(&CRoomHandler::findChannelByMembers, R"({"memberIds":)" + memberIds + "}")["channelCode"],
            code)
            << memberIds;
    }
}

TEST_F(ChannelList, OpensTheDirectRoomWithSomebodyOrAPendingOne) {
    AddRoom("group", "GROUP", "me you");
    for (const char* members : {R"(["you"])", R"(["you",{"userId":"me"}])", R"([{"userId":"you"},"me"])"}) {
        const Json::Value pending =
            Ask(&CRoomHandler::openChannel, std::string(R"({"members":)") + members + "}");
        EXPECT_EQ(pending["channelCode"], "") << "a group is no direct room";
        EXPECT_EQ(pending["pending"], true);
        EXPECT_EQ(pending["members"].size(), 2) << members;
    }
    AddRoom("direct", "DM", "me you");
    EXPECT_EQ(Ask(&CRoomHandler::openChannel, R"({"members":["you"]})")["channelCode"], "direct");
    for (const char* request : {"{}", R"({"members":[]})", R"({"members":"you"})"}) {
        EXPECT_EQ(Ask(&CRoomHandler::openChannel, request)["errorMessage"], "members 누락") << request;
    }
}

TEST_F(ChannelList, GivesARoomWithItsNewestChats) {
    AddRoom("r", "GROUP", "me you", R"({"masterChannelName":"N"})");
    for (int64_t sendDate = 1001; sendDate <= 1060; ++sendDate) AddChat("r", sendDate);
    const auto getChannel = [&] {
        roomHandler->getChannel({.callbackId = "c7"}, ParseJsonUtf8(R"({"channelCode":"r"})"));
        SettleDbJobs();
        EXPECT_TRUE(bridge.heard.back().startsWith("_c7Resolve("));
        return TakeAnswer();
    };
    for (const char* source : {"store", "cache"}) {
        SCOPED_TRACE(source);
        const Json::Value room = getChannel();
        EXPECT_EQ(room["channelName"], "N");
        EXPECT_EQ(room["members"], room["channelMemberList"]);
        EXPECT_EQ(room["memberCount"], 2);
        EXPECT_EQ(room["chats"].size(), 50);
        EXPECT_EQ(room["chats"][0]["chatCode"], "1060");
        EXPECT_EQ(room["unreadCount"], 60);
        EXPECT_EQ(room["lastChat"], "text of 1060");
        EXPECT_EQ(room["lastChatDate"], 1060);
        Load();
    }
    cache.Merge("r", ParseJsonUtf8(R"({"lastChatDate":2000,"lastChatContents":"later"})"));
    EXPECT_EQ(getChannel()["lastChat"], "later");

    AddChat("r", 3000, kChatBurn);
    EXPECT_EQ(getChannel()["lastChat"], kBurnPlaceholderText);
}

TEST_F(ChannelList, FetchesARoomThatIsNotKnownHere) {
    const Json::Value request = ParseJsonUtf8(R"({"channelCode":"far"})");
    roomHandler->getChannel({.callbackId = "c7"}, request);
    SettleDbJobs();
    Answer("GetChannelInfo", R"({"errorCode":100001})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_c7Reject({"errorCode":-1,"errorMessage":"채널 정보 없음"}))"));

    roomHandler->getChannel({.callbackId = "c8"}, request);
    SettleDbJobs();
    Answer("GetChannelInfo", R"({"channel":{"channelCode":"far","channelMemberList":[{"userId":"me"}]}})");
    ASSERT_TRUE(bridge.heard.back().startsWith("_c8Resolve("));
    EXPECT_EQ(TakeAnswer()["memberCount"], 1);
    EXPECT_EQ(GetStoredRooms(), "far ");
}

// The first synchronisation stores page after page for many seconds.
TEST_F(ChannelList, NeverHoldsUpTheUiThreadWhileAPageIsBeingStored) {
    AddRoom("r", "GROUP", "me you");
    Load();
    std::promise<void> isStoring, isAsked;
    std::future_status whileStoring;
    PostDbJob(DBQueue::Lane::Chat, [&] {
        GetChatDB().RunInTransaction([&] {
            isStoring.set_value();
            whileStoring = isAsked.get_future().wait_for(std::chrono::seconds(5));
            return true;
        });
    });
    isStoring.get_future().wait();
    roomHandler->getChannelList({.callbackId = "1"}, {});
    roomHandler->getChannel({.callbackId = "2"}, ParseJsonUtf8(R"({"channelCode":"r"})"));
    roomHandler->openChannel({.callbackId = "3"}, ParseJsonUtf8(R"({"members":["you"]})"));
    roomHandler->findChannelByMembers({.callbackId = "4"}, ParseJsonUtf8(R"({"memberIds":["you","me"]})"));
    isAsked.set_value();
    SettleDbJobs();
    EXPECT_EQ(whileStoring, std::future_status::ready);
    EXPECT_THAT(TakeHeard(), UnorderedElementsAre(StartsWith("_1Resolve("), StartsWith("_2Resolve("),
                                                  StartsWith("_3Resolve("), StartsWith("_4Resolve(")));
}

TEST_F(ChannelList, AnswersEveryPageWithAListNoOlderThanItsQuestion) {
    AddRoom("r", "GROUP", "me");
    Load();
    for (const char* callbackId : {"1", "2", "3"}) {
        cache.Merge("r", ParseJsonUtf8(std::string(R"({"unreadCount":)") + callbackId + "}"));
        roomHandler->getChannelList({.callbackId = callbackId}, {});
    }
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(AllOf(StartsWith("_1Resolve"), HasSubstr(R"("unreadCount":1)")),
                                         AllOf(StartsWith("_2Resolve"), HasSubstr(R"("unreadCount":3)")),
                                         AllOf(StartsWith("_3Resolve"), HasSubstr(R"("unreadCount":3)"))));

    roomHandler->getChannelList({}, {});
    handler->Reset();
    roomHandler->Reset();
    Load();
    EXPECT_EQ(Ask(&CRoomHandler::getChannelList, "{}")["channels"].size(), 1)
        << "the question before the sign-out doesn't stand in the way";
}

TEST_F(ChannelList, GivesTheNamesThatPeopleHaveNow) {
    AddRoom("r", "GROUP", "you");
    const auto getName = [&] {
        return Ask(&CRoomHandler::getChannel, R"({"channelCode":"r"})")["members"][0]["userName"];
    };
    EXPECT_EQ(getName(), Json::Value());
    for (const char* name : {"너", "당신"}) {
        Json::Value user;
        user["userName"] = name;
        directory.UpsertUser("you", user);
        EXPECT_EQ(getName(), name);
    }
}
