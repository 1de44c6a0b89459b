#include "messenger/store/ChatDB.h"
#include "tests/messenger/notes/MessageFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

using MessageCommands = MessageFixture;

TEST_F(MessageCommands, SendANoteWithWhateverElseThePageSays) {
    for (
        const auto& [request, sent] : std::vector<std::pair<std::string, std::string>>{
            {R"({"action":"sendMessage","_callbackId":"1","contents":"http://a","title":"t","important":true,
                  "receivers":[{"list":[{"key":"kim"}]}],"scheduledDate":"7","scheduleDate":9,"own":5})",
             R"({"contents":"http://a","deviceType":"PC","important":true,"individual":false,"messageCode":"","own":5,)"
             R"("receivers":[{"list":[{"key":"kim"}]}],"scheduledDate":9,"sendUserId":"me","state":129,)"
             R"("title":"t"})"},
            {R"({"receivers":"kim","sendUserId":"kim","scheduledDate":0})",
             R"({"contents":"","deviceType":"PC","important":false,"individual":false,"messageCode":"","receivers":[],)"
             R"("sendUserId":"me","state":1,"title":""})"}}) {
        Ask(&CMessageHandler::sendMessage, request);
        EXPECT_EQ(JsonToUtf8(servers.GetWaiting("SendMessage")), sent);
        Answer("SendMessage", R"({"messageCode":"a","dateTime":5})");
        EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"dateTime":5,"errorCode":0,"messageCode":"a"}))"));
        EXPECT_EQ(JsonGetInt(Store().GetMessageRow("a"), "messageType"), 1);
    }
    Ask(&CMessageHandler::sendMessage,
        R"({"attachInfo":"[{\"fileId\":\"f\",\"name\":\"a.pdf\",\"localPath\":\"/home/a.pdf\"}]"})");
    Answer("SendMessage", R"({"messageCode":"b","dateTime":5})");
    EXPECT_EQ(Store().GetAttachLocalPath("b", "f"), "/home/a.pdf");
    TakeHeard();

    Ask(&CMessageHandler::sendMessage, "{}");
    Answer("SendMessage", R"({"errorCode":5,"errorMessage":"no"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":5,"errorMessage":"no"}))"));
}

TEST_F(MessageCommands, GiveThePageItsBox) {
    Ask(&CMessageHandler::syncMessage, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("errorCode":0,"messages":[]})")));
    Receive("a");
    Ask(&CMessageHandler::syncMessage, "{}");
    EXPECT_EQ(TakeAnswer()["messages"][0]["messageCode"], "a");
    Ask(&CMessageHandler::getMessageCounts, "{}");
    EXPECT_EQ(TakeAnswer()["counts"]["inboxUnread"], 1);
}

TEST_F(MessageCommands, FetchTheContentsOfANoteThatIsOpened) {
    Receive("full");
    Receive("a", "");
    Ask(&CMessageHandler::getMessageDetail, R"({"messageCode":"full"})");
    EXPECT_EQ(TakeAnswer()["contents"], "text");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    const auto detail = [&](const std::string& code, const std::string& reply) {
        Ask(&CMessageHandler::getMessageDetail, R"({"messageCode":")" + code + "\"}");
        Answer("GetMessageContents", reply);
        return TakeAnswer();
    };
    EXPECT_EQ(detail("a", R"({"messages":[{"messageCode":"a","contents":"new"}]})")["contents"], "new");
    EXPECT_EQ(detail("b", R"({"messages":[]})")["errorMessage"], "메시지 없음");
    EXPECT_EQ(detail("b", "{}")["errorMessage"], "메시지 없음");
    EXPECT_EQ(detail("b", R"({"errorCode":5})")["errorCode"], 5);
}

TEST_F(MessageCommands, MarkNotesAsRead) {
    Receive("a");
    Receive("b");
    Receive("c");
    Ask(&CMessageHandler::readMessage, R"({"messageCode":"a","sendUserId":"kim"})");
    EXPECT_EQ(
        JsonToUtf8(servers.GetWaiting("ReadMessage")),
        R"({"deviceType":"PC","messageList":[{"messageCode":"a","sendUserId":"kim"}],"readUserId":"me"})");
    EXPECT_FALSE(GetState("a") & kMessageRead);
    Answer("ReadMessage", "{}");
    EXPECT_EQ(TakeAnswer()["messageCode"], "a");
    EXPECT_TRUE(GetState("a") & kMessageRead);

    Ask(&CMessageHandler::readAllMessages, "{}");
    EXPECT_EQ(servers.GetWaiting("ReadMessage")["messageList"].size(), 2);
    Answer("ReadMessage", "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre("ready", R"(_1Resolve({"errorCode":0,"read":2}))"));
    Ask(&CMessageHandler::readAllMessages, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0,"read":0}))"));
}

TEST_F(MessageCommands, DeleteAndRecallNotesOnceTheServerAgrees) {
    for (const char* code : {"a", "b", "c"}) Receive(code);
    Ask(&CMessageHandler::deleteMessage, R"({"messageCodeList":["",5,"a"],"receive":true})");
    EXPECT_EQ(JsonToUtf8(servers.GetWaiting("DeleteMessage")),
              R"({"deleteUserId":"me","deviceType":"PC","messageCodeList":["a"],"receive":true})");
    Answer("DeleteMessage", "{}");
    Ask(&CMessageHandler::deleteMessage, R"({"messageCodeList":[],"messageCode":"b"})");
    Answer("DeleteMessage", R"({"errorCode":5})");
    EXPECT_EQ(StoredNotes(), "b c ");
    TakeHeard();
    Ask(&CMessageHandler::deleteMessage, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("messageCode/messageCodeList 누락")));

    Ask(&CMessageHandler::retrieveMessage, R"({"messageCode":"c"})");
    Answer("RetrieveMessage", "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0}))"));
    EXPECT_TRUE(GetState("c") & kMessageRetrieved);
}

TEST_F(MessageCommands, OpenANewComposerEachTime) {
    directory.UpsertUser("kim", ParseJsonUtf8(R"({"userInfo":{"userName":"김"}})"));
    Ask(&CMessageHandler::openMessageSendWindow, R"({"userIds":["kim","lee"]})");
    Ask(&CMessageHandler::openMessageSendWindow, "{}");
    ASSERT_EQ(bridge.popups.opened.size(), 2);
    EXPECT_NE(bridge.popups.opened[0].key, bridge.popups.opened[1].key);
    EXPECT_EQ(JsonToUtf8(ParseJsonText(bridge.popups.opened[0].initData)["receivers"]),
              R"([{"userId":"kim","userName":"김"},{"userId":"lee","userName":"lee"}])");
}

TEST_F(MessageCommands, WriteToEverybodyElseInARoom) {
    CChatDB& rooms = *DBMgr::GetInstance().Get<CChatDB>();
    for (const char* userId : {"me", "kim", "lee"}) rooms.AddMember("r", userId, 1);
    rooms.SetMemberLeft("r", "lee");
    rooms.AddMember("alone", "me", 1);
    Ask(&CMessageHandler::sendMessageToRoomMembers, R"({"channelCode":"alone"})");
    EXPECT_TRUE(bridge.popups.opened.empty());
    Ask(&CMessageHandler::sendMessageToRoomMembers, R"({"channelCode":"r"})");
    ASSERT_EQ(bridge.popups.opened.size(), 1);
    EXPECT_EQ(JsonToUtf8(ParseJsonText(bridge.popups.opened[0].initData)["userIds"]), R"(["kim"])");
}
