#include "messenger/store/ChatJson.h"
#include "tests/messenger/chat/ChatFixture.h"

using testing::ElementsAre;

// The room "r" with the chats c1, c2, ... of a colleague, sent at 10, 20, ...
class ChatLoading : public ChatFixture {
protected:
    ChatLoading() { MakeRoom("r"); }

    void AddChats(int count) {
        Json::Value chats;
        for (int number = 1; number <= count; ++number) {
            Json::Value& chat = chats.append(Json::objectValue);
            chat["channelCode"] = "r";
            chat["chatCode"] = "c" + std::to_string(number);
            chat["sendDate"] = number * 10;
            chat["sendUserId"] = "kim";
            chat["contents"] = "안녕";
        }
        Store().UpsertChatsJson(chats, "me");
    }

    // "< c2 c3 >": chats, and whether there is more before and after them, as the page learns it.
    std::string Read(Command command, const std::string& members) {
        Ask(command, R"({"channelCode":"r",)" + members + "}");
        const QString heard = bridge.TakeHeard().join(" ");
        const Json::Value answer = ParseJsonText(heard.section('(', 1).chopped(1));
        if (!heard.startsWith("_1Resolve(")) return heard.toStdString();
        std::string codes = answer["hasMoreBefore"].asBool() ? "< " : "";
        for (const Json::Value& chat : answer["chats"]) codes += chat["chatCode"].asString() + " ";
        return codes + (answer["hasMoreAfter"].asBool() || answer["hasMore"].asBool() ? ">" : "");
    }
};

TEST_F(ChatLoading, GivesWindowsThatFitTogether) {
    AddChats(6);
    using Handler = CChatHandler;
    for (const auto& [command, members, window] : std::vector<std::tuple<Command, std::string, std::string>>{
             {&Handler::getChatList, R"("limit":4)", "c6 c5 c4 c3 >"},
             {&Handler::getChatList, R"("limit":6)", "c6 c5 c4 c3 c2 c1 "},
             {&Handler::getChatList, R"("limit":2,"beforeDate":30)", "c2 c1 "},
             {&Handler::getChatList, R"("limit":2,"beforeDate":30,"beforeChatCode":"c5")", "c4 c3 >"},
             {&Handler::peekChatList, R"("limit":1)", "c6 >"},
             {&Handler::getChatWindowBefore, R"("beforeChatCode":"c4","limit":3)", "c1 c2 c3 "},
             {&Handler::getChatWindowBefore, R"("beforeChatCode":"c4","limit":2)", "< c2 c3 "},
             {&Handler::getChatWindowAfter, R"("afterChatCode":"c4","limit":2)", "c5 c6 "},
             {&Handler::getChatWindowAfter, R"("afterChatCode":"c4","limit":1)", "c5 >"},
             {&Handler::getChatAround, R"("chatCode":"c3","before":1,"after":1)", "< c2 c3 c4 >"},
             {&Handler::getChatAround, R"("chatCode":"c6","before":9,"after":9)", "c1 c2 c3 c4 c5 c6 "},
             {&Handler::getChatAround, R"("chatCode":"c35")", ""}}) {
        EXPECT_EQ(Read(command, members), window) << members;
    }
}

TEST_F(ChatLoading, TakesItsOwnLimitForOneThatMakesNoSense) {
    AddChats(60);
    const auto count = [&](Command command, const std::string& limit) {
        const std::string codes = Read(command, R"("limit":)" + limit);
        return std::count(codes.begin(), codes.end(), 'c');
    };
    EXPECT_EQ(count(&CChatHandler::getChatList, "-5"), 50);
    EXPECT_EQ(count(&CChatHandler::getChatList, "2147483647"), 60);
    EXPECT_EQ(count(&CChatHandler::peekChatList, "50"), 20);
}

TEST_F(ChatLoading, OpensARoomWhereTheUserGoesOnReading) {
    AddChats(6);
    const std::string limits = R"("beforeLimit":2,"afterLimit":3)";
    Store().UpsertChannelOffset("r", "me", 30);
    EXPECT_EQ(Read(&CChatHandler::getChatEntryWindow, limits), "< c2 c3 c4 c5 c6 ");
    Store().UpsertChannelOffset("r", "me", 60);
    EXPECT_EQ(Read(&CChatHandler::getChatEntryWindow, limits), "< c4 c5 c6 ");

    Store().DeleteChat("r", "c6");
    Ask(&CChatHandler::getChatEntryWindow, R"({"channelCode":"r","afterLimit":1})");
    Ask(&CChatHandler::getChatEntryWindow, R"({"channelCode":"__new"})");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(
            R"(_1Resolve({"afterCursor":{"chatCode":"c5","sendDate":50},"anchorChatCode":null,)"
            R"("beforeCursor":{"chatCode":"c5","sendDate":50},"channelCode":"r","chats":[)" +
                JsonToUtf8((*Store().GetChatsJson("r", 1, "me"))[0]) +
                R"(],"errorCode":0,"hasMoreAfter":false,"hasMoreBefore":true,"historyIncomplete":false,)"
                R"("readOffsetDate":60}))",
            R"(_1Resolve({"anchorChatCode":null,"channelCode":"__new","chats":[],"errorCode":0,)"
            R"("hasMoreAfter":false,"hasMoreBefore":false,"historyIncomplete":false,"readOffsetDate":0}))"));
}

TEST_F(ChatLoading, DoesNotCallARoomEmptyWhoseChatsMayStillCome) {
    const std::string isEmpty;
    const std::string notYet =
        R"(_1Reject({"domain":"chat","errorCode":1,"errorMessage":"chat sync not completed"}))";
    const std::string failed = R"(_1Reject({"errorCode":-1,"errorMessage":"chat sync failed"}))";
    const auto readAll = [&](const std::string& firstPage) {
        EXPECT_EQ(Read(&CChatHandler::getChatList, R"("limit":5)"), firstPage);
        EXPECT_EQ(Read(&CChatHandler::peekChatList, R"("limit":5)"), firstPage);
        EXPECT_EQ(Read(&CChatHandler::getChatList, R"("beforeChatCode":"c1")"), isEmpty);
    };
    readAll(isEmpty);
    channelCache.SetChatSyncing(true);
    readAll(notYet);
    channelCache.SetChatSyncing(false);
    channelCache.SetChatSyncIncomplete(true);
    readAll(isEmpty);  // nothing says that there are any
    channelCache.Merge("r", ParseJsonUtf8(R"({"lastChatDate":5})"));
    readAll(failed);
}

TEST_F(ChatLoading, TellsAFailedReadFromAnEmptyRoom) {
    Store().Exec("DROP TABLE chats");
    using Handler = CChatHandler;
    for (const auto& [command, members, code] : std::vector<std::tuple<Command, std::string, std::string>>{
             {&Handler::getChatList, R"("limit":5)", "-1"},
             {&Handler::peekChatList, R"("limit":5)", "-1"},
             {&Handler::getChatAround, R"("chatCode":"c1")", "-2"},
             {&Handler::getChatEntryWindow, R"("afterLimit":5)", "-2"},
             {&Handler::getChatWindowBefore, R"("beforeChatCode":"c1")", "-2"},
             {&Handler::getChatWindowAfter, R"("afterChatCode":"c1")", "-2"}}) {
        EXPECT_EQ(Read(command, members),
                  R"(_1Reject({"errorCode":)" + code + R"(,"errorMessage":"local chat query failed"}))")
            << members;
    }
}
