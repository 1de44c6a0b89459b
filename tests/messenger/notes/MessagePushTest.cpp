#include "tests/messenger/notes/MessageFixture.h"

using testing::ElementsAre;

namespace {

class MessagePush : public MessageFixture {
protected:
    // The pages hear "shown" once it is through.
    void Push(int code, const std::string& body) {
        EXPECT_TRUE(notes.HandlePushQueued(code, ParseJsonUtf8(body), [this] { bridge.heard += "shown"; }));
    }
};

}  // namespace

TEST_F(MessagePush, IsStoredBeforeThePagesHearOfIt) {
    Push(KelPush::SendMessageEvent,
         R"({"eventType":"RECEIVE","messageCode":"a","sendUserId":"kim","contents":"c"})");
    EXPECT_TRUE(bridge.heard.isEmpty());
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre("shown"));
    EXPECT_EQ(StoredNotes(), "a ");
    EXPECT_TRUE(CSubscribeMgr::GetInstance().IsSubscribed("kim"));
    EXPECT_FALSE(notes.HandlePushQueued(KelPush::SendChatEvent, {}, {}));
}

TEST_F(MessagePush, ChangesTheNote) {
    Receive("a");
    Push(KelPush::ReadMessageEvent, R"({"messageCode":"a","readUserId":"lee","readDate":5})");
    SettleDbJobs();
    EXPECT_FALSE(GetState("a") & kMessageRead) << "somebody else has read it";
    Push(KelPush::ReadMessageEvent, R"({"messageCode":"a","readUserId":"me","readDate":5})");
    SettleDbJobs();
    EXPECT_TRUE(GetState("a") & kMessageRead);
    Push(KelPush::RetrieveMessageEvent, R"({"messageCode":"a"})");
    SettleDbJobs();
    EXPECT_TRUE(GetState("a") & kMessageRetrieved);
    Push(KelPush::DeleteMessageEvent, R"({"messageCode":"a"})");
    Push(KelPush::DeleteMessageEvent, "[1]");
    SettleDbJobs();
    EXPECT_EQ(StoredNotes(), "");
    EXPECT_EQ(TakeHeard().size(), 5);
}

TEST_F(MessagePush, OfAReaderOutlivesTheLateAnswerToTheSender) {
    Ask(&CMessageHandler::sendMessage, R"({"receivers":[{"list":[{"key":"kim"}]}]})");
    Push(KelPush::SendMessageEvent, R"({"eventType":"SEND","messageCode":"a","sendUserId":"me",
                                        "receivers":[{"list":[{"key":"kim","readDate":0}]}]})");
    Push(KelPush::ReadMessageEvent, R"({"messageCode":"a","readUserId":"kim","readDate":5})");
    Answer("SendMessage", R"({"messageCode":"a"})");
    EXPECT_EQ(JsonGetString(Store().GetMessageRow("a"), "receivers"),
              R"([{"list":[{"key":"kim","readDate":5}]}])");
}

TEST_F(MessagePush, BringsBackNoNoteThatIsGone) {
    const std::string note = R"({"eventType":"SEND","messageCode":"a","sendUserId":"me"})";
    for (const int end : {KelPush::DeleteMessageEvent, KelPush::RetrieveMessageEvent}) {
        Push(end, R"({"eventId":5,"messageCode":"a"})");
        Push(KelPush::SendMessageEvent, note);
        Ask(&CMessageHandler::sendMessage, "{}");
        Answer("SendMessage", R"({"messageCode":"a"})");
        EXPECT_EQ(StoredNotes(), "");
        Store().Exec("DELETE FROM messageEvents");
    }
    Store().DeleteMessage("a");  // the server has told of no end
    Push(KelPush::SendMessageEvent, note);
    SettleDbJobs();
    EXPECT_EQ(StoredNotes(), "a ");
}

TEST_F(MessagePush, ThatDoesNotSayWhetherTheUserSentItIsLookedUp) {
    Push(KelPush::SendMessageEvent, R"({"messageCode":"a","contents":"c"})");
    SettleDbJobs();
    EXPECT_EQ(StoredNotes(), "a ");
    Answer("SyncMessage", R"({"lastEventId":5,"events":[
        {"eventId":5,"eventType":"SEND","message":{"messageCode":"a","sendUserId":"me"}}]})");
    EXPECT_EQ(JsonToUtf8(Store().GetMailboxCounts()), R"({"inbox":0,"inboxUnread":0,"sent":1,"star":0})");
}
