#include "messenger/net/KelCommands.h"
#include "tests/messenger/chat/ChatFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

class ReadChat : public ChatFixture {
protected:
    ReadChat() {
        MakeRoom("r");
        PushChat("c1", 100);
    }

    void PushChat(const std::string& code, int sendDate) {
        Push(KelPush::SendChatEvent, R"({"channelCode":"r","sendUserId":"kim","contents":"a","chatCode":")" +
                                         code + R"(","sendDate":)" + std::to_string(sendDate) + "}");
    }
    void Read() { Ask(&CChatHandler::readChat, R"({"channelCode":"r"})"); }
    int TakeAskedCount() { return static_cast<int>(servers.TakeAsked().size()); }
};

TEST_F(ReadChat, TellsTheServerAndAllWindowsThenTheRoomIsRead) {
    Store().SetUnreadCount("r", 1);
    Read();
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Answer("ReadChat", R"({"dateTime":120})");
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Resolve({"channelCode":"r"}))",
                            R"(ReadChatEvent {"channelCode":"r","readDate":120,"readUserId":"me"})"));
    EXPECT_EQ(StoredRoom("r"), "a @100 unread 0");

    servers.TakeAsked();
    Read();
    EXPECT_EQ(TakeAskedCount(), 0);
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"channelCode":"r"}))"));
}

// The page marks a chat as read in the moment in which it hears of it.
TEST_F(ReadChat, CountsAChatThatIsStillOnItsWayIntoTheStore) {
    Read();
    Answer("ReadChat", R"({"dateTime":120})");
    servers.TakeAsked();
    chats.OnPush(KelPush::SendChatEvent,
                 ParseJsonUtf8(R"({"channelCode":"r","chatCode":"c2","sendUserId":"kim","sendDate":200})"));
    Read();
    EXPECT_EQ(TakeAskedCount(), 1);
}

TEST_F(ReadChat, MakesOneRequestOfAllThatComeMeanwhile) {
    for (int i = 0; i < 4; ++i) Read();
    EXPECT_EQ(TakeAskedCount(), 1);
    EXPECT_EQ(TakeHeard().size(), 3);
    PushChat("c2", 200);
    Answer("ReadChat", R"({"dateTime":120})");
    EXPECT_EQ(TakeAskedCount(), 1);
    Read();
    Answer("ReadChat", R"({"dateTime":220})");  // covers the one that has come meanwhile
    EXPECT_EQ(TakeAskedCount(), 0);
}

TEST_F(ReadChat, IsEnoughHereForARoomThatOnlyAnEarlierProgramKnew) {
    channelCache.SetAdditional("r", "isImported", true);
    Store().SetUnreadCount("r", 1);
    for (const int status : {0, 403, 504}) {
        Read();
        servers.Answer("ReadChat", "", status);
        EXPECT_EQ(StoredRoom("r"), "a @100 unread 1") << "the server may know it after all";
    }
    TakeHeard();
    Read();
    Answer("ReadChat", R"({"errorCode":100001})");
    EXPECT_EQ(StoredRoom("r"), "a @100 unread 0");
    EXPECT_EQ(TakeHeard().front(), R"(_1Resolve({"channelCode":"r"}))");
}

TEST_F(ReadChat, CanBeAskedAgainAfterAFailureAndAfterASignOut) {
    Read();
    Answer("ReadChat", R"({"errorCode":5})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Reject({"errorCode":5}))"));
    servers.TakeAsked();

    Read();
    EXPECT_EQ(TakeAskedCount(), 1);
    chats.Reset();  // the answer never comes
    Read();
    EXPECT_EQ(TakeAskedCount(), 1);
}
