#include "messenger/store/ChatDB.h"
#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class BuddyEdits : public OrgSyncFixture {
protected:
    using Command = void (COrgSyncHandler::*)(const JsRequestContext&, const Json::Value&);

    BuddyEdits() { Begin(); }

    void Ask(Command command, const std::string& request) {
        (handler.get()->*command)({.callbackId = "9"}, ParseJsonUtf8(request));
    }
    std::string GetStored() {
        return SelectValues(GetOrgDB(), "buddyId || '<' || buddyParent || ':' || buddyName", "buddies");
    }
};

TEST_F(BuddyEdits, AreStoredFromTheServersAnswerBeforeThePageHasIt) {
    struct Case {
        Command command;
        std::string request;
        std::string asked;
        std::string notice;
        std::string stored;
    };
    for (const Case& edit : std::vector<Case>{
             {&COrgSyncHandler::addBuddyGroup, R"({"buddyId":"g","buddyName":" 팀 "})",
              R"(BuddyAdd {"buddyId":"g","buddyName":"팀","buddyParent":"0","buddyType":1,"userId":"me"})",
              R"({"action":"addGroup","buddyId":"g","buddyParent":"0"})", "g<0:팀 "},
             {&COrgSyncHandler::addBuddy, R"({"userId":"kim","buddyParent":"g","buddyName":"김"})",
              R"(BuddyAdd {"buddyId":"kim","buddyName":"김","buddyParent":"g","buddyType":0,"userId":"me"})",
              R"({"action":"add","buddyId":"kim","buddyParent":"g"})", "g<0:팀 kim<g:김 "},
             {&COrgSyncHandler::renameBuddyGroup, R"({"buddyId":"g","name":"새 팀"})",
              R"(BuddyMod {"buddyId":"g","buddyName":"새 팀","buddyParent":"0","userId":"me"})",
              R"({"action":"modGroup","buddyId":"g","buddyParent":"0"})", "g<0:새 팀 kim<g:김 "},
             {&COrgSyncHandler::removeBuddy, R"({"userId":"kim","buddyParent":"g"})",
              R"(BuddyDel {"buddyId":"kim","buddyParent":"g","userId":"me"})",
              R"({"action":"del","buddyId":"kim","buddyParent":"g"})", "g<0:새 팀 "},
             {&COrgSyncHandler::deleteBuddyGroup, R"({"buddyId":"g"})",
              R"(BuddyDel {"buddyId":"g","buddyParent":"0","userId":"me"})",
              R"({"action":"del","buddyId":"g","buddyParent":"0"})", ""}}) {
        const std::string before = GetStored();
        Ask(edit.command, edit.request);
        EXPECT_THAT(servers.TakeAsked(), ElementsAre(edit.asked));
        EXPECT_EQ(GetStored(), before);
        Answer(edit.asked.substr(0, edit.asked.find(' ')), R"({"errorCode":0,"n":1})");
        EXPECT_EQ(GetStored(), edit.stored);
        EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Resolve({"errorCode":0,"n":1}))"));
        EXPECT_EQ(servers.TakeAsked().back(), "SetBuddyChanged " + edit.notice);
    }
    EXPECT_TRUE(CSubscribeMgr::GetInstance().IsSubscribed("kim"));
}

TEST_F(BuddyEdits, MarkARoomInTheRoomListToo) {
    CChatDB& chat = *DBMgr::GetInstance().Get<CChatDB>();
    chat.ExecBound("INSERT INTO channels (channelCode, state) VALUES ('r', 1)");
    Ask(&COrgSyncHandler::addChannelFavorite, R"({"channelCode":"r"})");
    Answer("BuddyAdd", "{}");
    EXPECT_EQ(GetStored(), "r<0:r ");
    EXPECT_EQ(SelectValues(chat, "state", "channels"), "5 ");

    // At a first sign-in the rooms come later than the list that names them.
    chat.ExecBound("UPDATE channels SET state = 1");
    COrgSyncHandler::ApplyFavouriteChannels();
    SettleDbJobs();
    EXPECT_EQ(SelectValues(chat, "state", "channels"), "5 ");

    Ask(&COrgSyncHandler::removeChannelFavorite, R"({"channelCode":"r"})");
    Answer("BuddyDel", "{}");
    EXPECT_EQ(GetStored(), "");
    EXPECT_EQ(SelectValues(chat, "state", "channels"), "1 ");
}

TEST_F(BuddyEdits, ChangeNothingWhenRefused) {
    for (const auto& [command, request, reason] : std::vector<std::tuple<Command, std::string, std::string>>{
             {&COrgSyncHandler::addBuddyGroup, "{}", "missing buddyId"},
             {&COrgSyncHandler::addBuddyGroup, R"({"buddyId":"g","buddyName":" \n"})", "missing buddyName"},
             {&COrgSyncHandler::renameBuddyGroup, R"({"buddyId":"g","buddyName":" ","name":"n"})",
              "missing buddyName"},
             {&COrgSyncHandler::addChannelFavorite, R"({"channelCode":7})", "channelCode 누락"}}) {
        Ask(command, request);
        EXPECT_THAT(TakeHeard(),
                    ElementsAre(R"(_9Reject({"errorCode":-1,"errorMessage":")" + reason + R"("}))"));
    }
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    Ask(&COrgSyncHandler::addBuddy, R"({"userId":"kim"})");
    Answer("BuddyAdd", R"({"errorCode":7,"errorMessage":"full"})");
    Ask(&COrgSyncHandler::addBuddy, R"({"userId":"kim"})");
    servers.Fail("BuddyAdd");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Reject({"errorCode":7,"errorMessage":"full"}))",
                                         StartsWith(R"(_9Reject({"errorCode":-999)")));
    EXPECT_EQ(GetStored(), "");
}

TEST_F(BuddyEdits, OutliveAListThatWasAnsweredBefore) {
    StartSession();
    Ask(&COrgSyncHandler::addBuddy, R"({"userId":"kim"})");
    Answer("BuddyAdd", "{}");
    Answer("SyncOrg", "{}");
    Answer("SyncBuddy", R"({"buddyEventOffset":5,"buddies":[]})");
    EXPECT_EQ(servers.GetWaiting("SyncBuddy")["buddyEventOffset"], 5);
}
