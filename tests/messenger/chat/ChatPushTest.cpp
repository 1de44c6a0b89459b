#include "messenger/net/KelCommands.h"
#include "tests/messenger/chat/ChatFixture.h"
#include "tests/messenger/store/DiskWaits.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

class ChatPush : public ChatFixture {
protected:
    void PushChat(const std::string& code, int sendDate, const std::string& members = "") {
        Push(KelPush::SendChatEvent, R"({"channelCode":"r","sendUserId":"kim","chatCode":")" + code +
                                         R"(","contents":")" + code + R"(","sendDate":)" +
                                         std::to_string(sendDate) + members + "}");
    }
};

TEST_F(ChatPush, StoresAChatAndMovesTheRoomsPreviewForwardOnly) {
    MakeRoom("r");
    PushChat("c2", 200);
    PushChat("c1", 100);
    EXPECT_EQ(StoredChats(), "c1=c1 c2=c2 ");
    EXPECT_EQ(CachedRoom("r"), "c2 @200 unread 0");
    EXPECT_EQ(StoredRoom("r"), "c2 @200 unread 0");
    EXPECT_EQ(SelectValues(Store(), "userId || offsetDate", "channelOffsets"), "kim200 ");

    PushChat("c3", 300, R"(,"chatType":32768)");
    EXPECT_EQ(CachedRoom("r"), "🔥 자동 삭제 메시지 @300 unread 0");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

// A large room tells of a thousand readers at once, and the pages' questions wait behind them.
TEST_F(ChatPush, IsStoredWithoutWaitingForTheDisk) {
    MakeRoom("r");
    SettleDbJobs();  // the stores have opened
    diskWaits = 0;
    for (int date = 100; date < 150; ++date) {
        Push(KelPush::ReadChatEvent,
             R"({"channelCode":"r","readUserId":"kim","readDate":)" + std::to_string(date) + "}");
    }
    EXPECT_EQ(SelectValues(Store(), "userId || offsetDate", "channelOffsets"), "kim149 ");
    EXPECT_LT(diskWaits, 25);  // other jobs wait now and then
}

TEST_F(ChatPush, FetchesARoomThatIsNotKnown) {
    PushChat("c1", 100);
    PushChat("c2", 200);
    EXPECT_EQ(StoredChats(), "c1=c1 c2=c2 ");
    EXPECT_EQ(servers.TakeAsked().size(), 2);
    const std::string room = R"({"errorCode":0,"channel":{"channelCode":"r","channelType":"GROUP",
        "channelName":"새 방","channelMemberList":[{"userId":"me","registDate":50},{"userId":"kim"}]}})";
    Answer("GetChannelInfo", room);
    Answer("GetChannelInfo", room);
    EXPECT_THAT(TakeHeard(), testing::Each(testing::StartsWith("MakeChannelEvent {")));
    EXPECT_EQ(Store().GetMemberRows("r")->at("me"), (MemberRow{50, 0}));
    EXPECT_EQ(StoredRoom("r"), "c2 @200 unread 0");
    EXPECT_EQ(CachedRoom("r"), "c2 @200 unread 0");

    PushChat("c3", 300);
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(ChatPush, KeepsWhatItKnowsOfARoomWhoseMembersAreMissing) {
    MakeRoom("r");
    Store().SetUnreadCount("r", 2);
    Store().Exec("DELETE FROM channelMembers WHERE userId='me'");
    Store().SetMemberLeft("r", "kim");
    channelCache.Clear();
    PushChat("c1", 100);
    Answer("GetChannelInfo", R"({"channelCode":"r","members":[{"userId":"me","registDate":50},
                                                              {"userId":"kim","registDate":50}]})");
    EXPECT_EQ(StoredRoom("r"), "c1 @100 unread 2");
    EXPECT_EQ(JsonGetString(Store().GetChannelJson("r"), "channelName"), "방");
    EXPECT_EQ(SelectValues(Store(), "userId", "channelMembers WHERE unregistDate=0"), "me ");

    for (const char* answer : {R"({"errorCode":3,"channelCode":"x"})", "{}"}) {
        Push(KelPush::SendChatEvent, R"({"channelCode":"x","chatCode":"c1"})");
        TakeHeard();
        Answer("GetChannelInfo", answer);
        EXPECT_THAT(TakeHeard(), IsEmpty());
        EXPECT_EQ(CachedRoom("x"), "none");
    }
}

TEST_F(ChatPush, KeepsADeletionThatComesBeforeTheRoom) {
    PushChat("c1", 100);
    Push(KelPush::DeleteChatEvent, R"({"channelCode":"r","chatCode":"c1"})");
    Answer("GetChannelInfo", R"({"channelCode":"r","members":[{"userId":"me","registDate":50}]})");
    EXPECT_EQ(StoredRoom("r"), "c1 @100 unread 0");
    EXPECT_EQ(SelectValues(Store(), "chatCode || ' ' || state", "chats"), "c1 -1 ");
}

// It would show the text again: at the end of a synchronisation, and of a repair.
TEST_F(ChatPush, KeepsADeletionThatComesBeforeAnOlderPageOfChats) {
    MakeRoom("r");
    const std::vector<std::function<void()>> runs = {[&] { channels.StartChannelSync(); },
                                                     [&] { channels.OnManualChatRepair([](bool) {}); }};
    for (const auto& run : runs) {
        run();
        SettleDbJobs();
        Answer("SyncChannel", "{}");
        Push(KelPush::DeleteChatEvent, R"({"channelCode":"r","chatCode":"c1"})");
        Answer("SyncChat", R"({"lastEventId":10,"events":[{"eventId":10,"eventType":"ADD","chat":
            {"channelCode":"r","chatCode":"c1","sendUserId":"kim","sendDate":100,"contents":"a"}}]})");
        Wait(5s);
        Answer("SyncChannel", "{}");
        Answer("SyncChat", R"({"lastEventId":11,"events":[
            {"eventId":11,"eventType":"DEL","chat":{"channelCode":"r","chatCode":"c1"}}]})");
        EXPECT_EQ(SelectValues(Store(), "chatCode || ' ' || state", "chats"), "c1 -1 ");
        Wait(60s);
        EXPECT_FALSE(servers.IsWaiting("SyncChannel")) << "once is enough";
    }
}

// The room's own push comes right before its first chat.
TEST_F(ChatPush, DoesNotAskForARoomThatIsOnItsWayIntoTheStore) {
    PostDbJob(DBQueue::Lane::Chat, [] {
        Store().UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"r"}])"));
        Store().AddMember("r", "me", 1);
    });
    PushChat("c1", 100);
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(ChatPush, AnnouncesADirectRoomWithItsFirstChat) {
    MakeRoom("r", "dm");
    channelCache.Merge("r", ParseJsonUtf8(R"({"members":[]})"));
    PushChat("c1", 100);
    PushChat("c2", 200);
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(MakeChannelEvent {"channelCode":"r"})"));
    EXPECT_EQ(JsonToUtf8((*channelCache.Find("r"))["members"]), R"([{"userId":"me"}])");
}

TEST_F(ChatPush, ChangesAStoredChat) {
    MakeRoom("r");
    PushChat("c1", 100);
    PushChat("c2", 200);
    const std::string c1 = R"({"channelCode":"r","chatCode":"c1",)";
    const std::string c2 = R"({"channelCode":"r","chatCode":"c2",)";
    Push(KelPush::ModChatEvent, c1 + R"("sendDate":100,"contents":"old"})");
    EXPECT_EQ(StoredRoom("r") + CachedRoom("r"), "c2 @200 unread 0c2 @200 unread 0");
    Push(KelPush::ModChatEvent, c2 + R"("sendDate":200,"contents":"new"})");
    EXPECT_EQ(StoredRoom("r") + CachedRoom("r"), "new @200 unread 0new @200 unread 0");
    EXPECT_EQ(StoredChats(), "c1=old c2=new ");

    Push(KelPush::ReactionChatEvent, c1 + R"("reactions":[1]})");
    Push(KelPush::VoteEvent, c1 + R"("vote":1})");
    Push(KelPush::CloseVoteEvent, c1 + R"("vote":2})");
    Push(KelPush::CloseVoteEvent, c1 + R"("other":3})");
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c1")),
              R"({"edited":true,"reactions":[1],"vote":2})");

    Push(KelPush::DeleteChatEvent, c1 + R"("sendDate":100})");
    EXPECT_EQ(SelectValues(Store(), "chatCode || state", "chats"), "c1-1 c20 ");
    for (const int date : {300, 250, 0}) {
        Push(KelPush::ReadChatEvent,
             R"({"channelCode":"r","readUserId":"lee","readDate":)" + std::to_string(date) + "}");
    }
    EXPECT_EQ(SelectValues(Store(), "userId || offsetDate", "channelOffsets"), "kim200 lee300 ");
    EXPECT_FALSE(Push(KelPush::TypingChatEvent, c1 + "}"));
}

TEST_F(ChatPush, OfAnyShapeDoesNoHarm) {
    for (int code = 0x0280; code <= 0x0287; ++code) {
        for (const char* body :
             {"[1]", "7", "null", R"({"channelCode":"r"})", R"({"channelCode":[],"chatCode":{}})",
              R"({"channelCode":"r","chatCode":"c","sendDate":"x","contents":{},"vote":null})"}) {
            Push(code, body);
        }
    }
    EXPECT_EQ(Store().GetLastError(), "");
}
