#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "tests/messenger/channels/ChannelFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

// The room "r" with me and kim, in cache and store.
class EditChannel : public ChannelFixture {
protected:
    EditChannel() {
        const Json::Value rooms =
            ParseJsonUtf8(R"([{"channelCode":"r","channelType":"GROUP","masterChannelName":"점심"}])");
        GetChatDB().UpsertChannelJson(rooms);
        cache.Merge("r", rooms[0]);
        for (const char* member : {"me", "kim"}) {
            GetChatDB().AddMember("r", member, 5);
            cache.AddMembers("r", {member});
        }
    }
    ~EditChannel() override { ResetServerClock(); }

    using Command = void (CRoomHandler::*)(const JsRequestContext&, const Json::Value&);
    void Ask(Command command, const std::string& request) {
        ((*roomHandler).*command)({.callbackId = "1"}, ParseJsonUtf8(request));
        SettleDbJobs();
    }

    std::string GetMembers() {
        std::string members;
        for (const Json::Value& member : (*cache.Find("r"))["members"])
            members += member["userId"].asString() + " ";
        return members + "| " + SelectValues(GetChatDB(), "userId", "channelMembers WHERE unregistDate=0");
    }
};

TEST_F(EditChannel, HasNewMembersOnceTheServerHasTakenThemIn) {
    GetChatDB().SetMemberLeft("r", "lee");
    const auto add = [this] {
        Ask(&CRoomHandler::addChannelMember,
            R"({"channelCode":"r","users":[{"userId":"lee"},{"userId":"kim"},{"userName":"?"}]})");
    };
    add();
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(AddChannelMember {"channelCode":"r","deviceType":"PC","sendUserId":"me",)"
                            R"("users":[{"userId":"lee"},{"userId":"kim"},{"userName":"?"}]})"));
    Answer("AddChannelMember", R"({"errorCode":7,"errorMessage":"no"})");
    EXPECT_EQ(GetMembers(), "me kim | kim me ");
    add();
    Answer("AddChannelMember", "{}");
    EXPECT_EQ(GetMembers(), "me kim lee | kim lee me ");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":7,"errorMessage":"no"}))",
                                         R"(_1Resolve({"errorCode":0}))"));
}

TEST_F(EditChannel, HasItsNewNameOnceTheServerHasIt) {
    const auto rename = [this] {
        Ask(&CRoomHandler::setChannelName, R"({"channelCode":"r","channelName":"저녁"})");
    };
    rename();
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(SetChannel {"channelCode":"r","channelName":"저녁","userId":"me"})"));
    Answer("SetChannel", "{}");
    EXPECT_EQ(SelectValues(GetChatDB(), "channelName", "channels"), " ");
    rename();
    Answer("SetChannel", R"({"errorCode":0})");
    EXPECT_EQ(SelectValues(GetChatDB(), "channelName", "channels"), "저녁 ");
    EXPECT_EQ((*cache.Find("r"))["channelName"], "저녁");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":-1}))", R"(_1Resolve({"errorCode":0}))"));
}

TEST_F(EditChannel, PinsAsManyRoomsAsTheCompanyAllows) {
    GetChatDB().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"a"},{"channelCode":"b"}])"));
    DBMgr::GetInstance().SetUserConfig("quorvel.chat.pin.limit", "2");
    const auto pin = [this](const std::string& code, bool isPinned, int64_t now) {
        SetServerClock(now);
        Json::Value request;
        request["channelCode"] = code;
        request["pinned"] = isPinned;
        Ask(&CRoomHandler::setChannelPin, JsonToUtf8(request));
        const Json::Value answer = TakeAnswer();
        return answer["errorCode"].asString() + " " + answer["pinnedDate"].asString() + " of " +
               answer["limit"].asString();
    };
    EXPECT_EQ(pin("r", true, 1000), "0 1000 of 2");
    EXPECT_EQ(pin("a", true, 2000), "0 2000 of 2");
    EXPECT_EQ(pin("b", true, 3000), "-10 0 of 2");
    EXPECT_EQ(pin("r", true, 4000), "0 4000 of 2") << "one that is pinned moves to the top";
    EXPECT_EQ(pin("a", false, 5000), "0 0 of 2");
    EXPECT_EQ(pin("a", false, 5000), "0 0 of 2");
    EXPECT_EQ(pin("unknown", true, 6000), "-1 0 of 2");
    EXPECT_EQ(GetChatDB().GetAllPinnedDates(),
              (std::map<std::string, int64_t>{{"a", 0}, {"b", 0}, {"r", 4000}}));

    for (const char* limit : {"0", "many", ""}) {
        DBMgr::GetInstance().SetUserConfig("quorvel.chat.pin.limit", limit);
        EXPECT_EQ(pin("r", true, 7000), "0 7000 of 10") << limit;
    }
    DBMgr::GetInstance().CloseAccountStores();
    EXPECT_EQ(pin("r", true, 8000), "-1 0 of 10");
}

TEST_F(EditChannel, NeedsToKnowTheRoomAndItsName) {
    Ask(&CRoomHandler::addChannelMember, R"({"users":[{"userId":"lee"}]})");
    Ask(&CRoomHandler::setChannelPin, R"({"pinned":true})");
    Ask(&CRoomHandler::setChannelName, R"({"channelName":"저녁"})");
    Ask(&CRoomHandler::setChannelName, R"({"channelCode":"r","channelName":1})");
    roomHandler->setChannelName({}, ParseJsonUtf8(R"({"channelCode":"r","channelName":"저녁"})"));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    const std::string noRoom = R"(_1Reject({"errorCode":-1,"errorMessage":"channelCode 누락"}))";
    EXPECT_THAT(TakeHeard(), ElementsAre(noRoom, noRoom, noRoom,
                                         R"(_1Reject({"errorCode":-1,"errorMessage":"channelName 누락"}))"));
}

TEST_F(EditChannel, MutesARoomOnceTheServerHasDoneIt) {
    for (const auto& [request, mute, state] : std::vector<std::tuple<std::string, std::string, std::string>>{
             {R"({"channelCode":"r","on":false})", "true", "2 "},
             {R"({"channelCode":"r"})", "false", "0 "}}) {
        Ask(&CRoomHandler::setRoomNotification, request);
        EXPECT_THAT(servers.TakeAsked(),
                    ElementsAre(R"(MuteChannel {"channelCode":"r","deviceType":"PC","mute":)" + mute +
                                R"(,"userId":"me"})"));
        Answer("MuteChannel", R"({"errorCode":0})");
        EXPECT_EQ(SelectValues(GetChatDB(), "state", "channels"), state);
    }
    Ask(&CRoomHandler::setRoomNotification, R"({"channelCode":"r","on":false})");
    Answer("MuteChannel", "<html>");
    EXPECT_EQ(SelectValues(GetChatDB(), "state", "channels"), "0 ");
}
