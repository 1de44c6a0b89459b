// What the user does with chats that are there.

#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "tests/messenger/chat/ChatFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

// In the room "r", "c1" was sent at 100 and "c2" at 200.
class ChangeChat : public ChatFixture {
protected:
    ChangeChat() {
        MakeRoom("r");
        PushChat("c1", 100);
        PushChat("c2", 200);
    }
    ~ChangeChat() override { CBurnCaptureGuard::Instance().ReleaseAll(); }

    void PushChat(const std::string& code, int sendDate) {
        Push(KelPush::SendChatEvent, R"({"channelCode":"r","sendUserId":"kim","chatCode":")" + code +
                                         R"(","contents":")" + code + R"(","sendDate":)" +
                                         std::to_string(sendDate) + "}");
    }
    static std::string StoredStates() { return SelectValues(Store(), "chatCode || ' ' || state", "chats"); }
    std::string CachedPins(const char* member) {
        return JsonToUtf8(JsonGetMember(JsonGetMember(*channelCache.Find("r"), "additional"), member));
    }
};

TEST_F(ChangeChat, DeletesForEverybodyOnceTheServerHas) {
    CBurnCaptureGuard::Instance().Acquire("r", "c1", 1000);
    const std::string request = R"({"action":"deleteChat","channelCode":"r","chatCode":"c1"})";
    for (const auto& [answer, status] : {std::pair(R"({"errorCode":7,"errorMessage":"늦음"})", 200),
                                         std::pair("<html>", 200), std::pair("", 0)}) {
        Ask(&CChatHandler::deleteChat, request);
        EXPECT_THAT(servers.TakeAsked(),
                    ElementsAre(R"(DeleteChat {"channelCode":"r","chatCode":"c1","deleteUserId":"me",)"
                                R"("deviceType":"PC"})"));
        Answer("DeleteChat", answer, status);
        EXPECT_THAT(TakeHeard(), ElementsAre(testing::StartsWith("_1Reject(")));
    }
    EXPECT_EQ(StoredStates(), "c1 0 c2 0 ");
    EXPECT_TRUE(CBurnCaptureGuard::Instance().IsActive());

    SetServerClock(5000);
    Ask(&CChatHandler::deleteChat, request);
    Answer("DeleteChat", "{}");
    ResetServerClock();
    EXPECT_EQ(StoredStates(), "c1 -1 c2 0 ");
    EXPECT_FALSE(CBurnCaptureGuard::Instance().IsActive());
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(
            R"(DeleteChatEvent {"channelCode":"r","chatCode":"c1","deleteDate":5000,"deleteUserId":"me",)"
            R"("sendDate":100,"state":-1})",
            R"(_1Resolve({"errorCode":0}))"));
}

// The answer may be faster than the line.
TEST_F(ChangeChat, StaysDeletedWhenAnEditFromBeforeComesLate) {
    Ask(&CChatHandler::deleteChat, R"({"channelCode":"r","chatCode":"c2"})");
    Answer("DeleteChat", "{}");
    Push(KelPush::ModChatEvent,
         R"({"channelCode":"r","chatCode":"c2","sendDate":200,"contents":"new","state":0})");
    EXPECT_EQ(StoredStates(), "c1 0 c2 -1 ");
}

TEST_F(ChangeChat, DeletesHereAloneAndShowsTheChatBefore) {
    CBurnCaptureGuard::Instance().Acquire("r", "c2", 1000);
    const auto remove = [this](const std::string& code) {
        Ask(&CChatHandler::deleteChatLocal, R"({"channelCode":"r","chatCode":")" + code + R"("})",
            "deleteChatLocal");
    };
    const std::string done = R"(_deleteChatLocalResolve({"errorCode":0}))";
    PushChat("c3", 300);
    remove("c2");
    EXPECT_THAT(TakeHeard(), ElementsAre(done));
    EXPECT_FALSE(CBurnCaptureGuard::Instance().IsActive());
    remove("c3");
    EXPECT_THAT(TakeHeard(), ElementsAre(done, R"(DeleteChatLocalEvent {"channelCode":"r","lastChat":"c1",)"
                                               R"("lastChatDate":100,"lastChatState":0,"lastChatType":0})"));
    EXPECT_EQ(CachedRoom("r") + ", " + StoredRoom("r"), "c1 @100 unread 0, c1 @100 unread 0");
    BreakWrites(Store(), "chats", "DELETE");
    remove("c1");
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Reject({"errorCode":-2,"errorMessage":"local chat update failed"}))"));
    MendWrites(Store());
    remove("c1");
    EXPECT_EQ(CachedRoom("r") + ", " + StoredRoom("r"), " @0 unread 0,  @0 unread 0");
    EXPECT_EQ(StoredChats(), "");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(ChangeChat, ShowsNoChatAgainThatIsDeletedHere) {
    Ask(&CChatHandler::deleteChatLocal, R"({"channelCode":"r","chatCode":"c2"})");
    PushChat("c2", 200);
    EXPECT_EQ(StoredChats(), "c1=c1 ");
    EXPECT_EQ(StoredRoom("r"), "c1 @100 unread 0");
}

TEST_F(ChangeChat, ShowsAChatThatComesWhileTheLastOneIsDeletedHere) {
    chats.deleteChatLocal({}, ParseJsonUtf8(R"({"channelCode":"r","chatCode":"c2"})"));
    PushChat("c3", 300);
    EXPECT_EQ(CachedRoom("r") + ", " + StoredRoom("r"), "c3 @300 unread 0, c3 @300 unread 0");
}

TEST_F(ChangeChat, KeepsTheReactionsAndVotesThatTheServerAnswers) {
    const std::string chat = R"("channelCode":"r","chatCode":"c1")";
    const std::string asked = R"({"_callbackId":"1",)" + chat;
    Ask(&CChatHandler::toggleReaction, R"({"action":"toggleReaction","_callbackId":"1",)" + chat + "}");
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre("ReactionChat " + asked + R"(,"deviceType":"PC","userId":"me"})"));
    Answer("ReactionChat", R"({"errorCode":0,"reactions":{"👍":["me"]}})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0,"reactions":{"👍":["me"]}}))"));

    Ask(&CChatHandler::toggleVote, "{" + chat + R"(,"userId":"kim"})");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre("ToggleVote {" + chat + R"(,"userId":"kim"})"));
    Answer("ToggleVote", R"({"vote":1})");
    Ask(&CChatHandler::closeVote, "{" + chat + "}");
    Answer("CloseVote", R"({"vote":2})");
    Ask(&CChatHandler::toggleVote, "{" + chat + "}");
    Answer("ToggleVote", "{}");
    Ask(&CChatHandler::toggleVote, "{" + chat + "}");
    Answer("ToggleVote", R"({"errorCode":3,"vote":4})");
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c1")), R"({"reactions":{"👍":["me"]},"vote":2})");
}

// What is on its way may be from before, and set the change back.
TEST_F(ChangeChat, HasFetchedOnceMoreWhatIsBeingFetched) {
    SetCurrentUserId("me");
    engine.OnHiResponse(ParseJsonUtf8(R"({"v":1,"domains":["uch","room"]})"));
    const auto countFetched = [this] {
        return std::ranges::count_if(servers.TakeAsked(),
                                     [](auto& request) { return request.starts_with("GetCommDiff"); });
    };
    const auto answerNothingNew = [this] {
        Answer("GetCommDiff", R"({"errorCode":0,"d":"uch","g":"g","events":[]})");
        Answer("GetCommDiff", R"({"errorCode":0,"d":"room","s":"r","g":"g","events":[]})");
    };
    for (const auto& [command, name] : std::vector<std::pair<Command, const char*>>{
             {&CChatHandler::pinMessage, "PinMessage"}, {&CChatHandler::modChat, "ModChat"}}) {
        for (const char* stream : {"uch", "room/r"}) {
            Store().PutSyncStream({.stream = stream, .gen = "g", .seq = 5, .state = "LIVE"}, 1);
        }
        engine.Reconcile("uch");
        SettleDbJobs();
        engine.CheckRoom("r");
        SettleDbJobs();
        Ask(command, R"({"channelCode":"r","chatCode":"c1","contents":"new"})");
        Answer(name, R"({"errorCode":0})");
        EXPECT_EQ(countFetched(), 2);
        answerNothingNew();
        EXPECT_EQ(countFetched(), 2) << name;
        answerNothingNew();
        EXPECT_EQ(countFetched(), 0);
    }
    SetCurrentUserId({});
}

// Each answer is the whole new state, and the first could come last.
TEST_F(ChangeChat, AsksForOneChangeOfARoomAfterTheOther) {
    for (const char* reaction : {"👍", "🎉"}) {
        Ask(&CChatHandler::toggleReaction,
            std::string(R"({"channelCode":"r","chatCode":"c1","reaction":")") + reaction + R"("})");
    }
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(testing::HasSubstr("👍")));
    Answer("ReactionChat", "", 0);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(testing::HasSubstr("🎉")));
}

// Both have the whole state, and here only the push has both reactions.
TEST_F(ChangeChat, KeepsAReactionThatOvertakesTheAnswerToTheUsersOwn) {
    const auto react = [&](const std::string& pushed) {
        const std::string chat = R"({"channelCode":"r","chatCode":"c1")";
        Ask(&CChatHandler::toggleReaction, chat + "}");
        if (!pushed.empty()) Push(KelPush::ReactionChatEvent, chat + R"(,"reactions":)" + pushed + "}");
        Answer("ReactionChat", R"({"reactions":{"👍":["me"]}})");
    };
    channels.StartChannelSync();
    SettleDbJobs();
    Answer("SyncChannel", "{}");
    Answer("SyncChat", "{}");
    react("");
    react(R"({"👍":["me"]})");
    EXPECT_FALSE(servers.IsWaiting("SyncChannel"));
    react(R"({"👍":["me","kim"]})");
    EXPECT_TRUE(servers.IsWaiting("SyncChannel"));

    engine.OnHiResponse(ParseJsonUtf8(R"({"v":1,"domains":["uch","room"]})"));
    react(R"({"👍":["me","lee"]})");
    EXPECT_TRUE(servers.IsWaiting("GetCommSnapshot"));
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c1")), R"({"reactions":{"👍":["me","lee"]}})");
}

// Not every server that numbers its changes pushes them to whoever has made them.
TEST_F(ChangeChat, KeepsTheUsersOwnReactionsWithoutAPush) {
    engine.OnHiResponse(ParseJsonUtf8(R"({"v":1,"domains":["uch","room"]})"));
    for (int i = 0; i < 2; ++i) {  // it is taken back before the answer
        Ask(&CChatHandler::toggleReaction, R"({"channelCode":"r","chatCode":"c1"})");
    }
    Answer("ReactionChat", R"({"reactions":{"👍":["me"]}})");
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c1")), R"({"reactions":{"👍":["me"]}})");
    Answer("ReactionChat", R"({"reactions":{}})");
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c1")), R"({"reactions":{}})");
}

// The line may be faster than the answer.
TEST_F(ChangeChat, KeepsAReactionThatComesBeforeTheServerHasAnsweredTheSender) {
    Ask(&CChatHandler::sendChat, R"({"channelCode":"r","contents":"c3","additional":{"vote":{}}})");
    PushChat("c3", 300);
    Push(KelPush::ReactionChatEvent, R"({"channelCode":"r","chatCode":"c3","reactions":{"👍":["kim"]}})");
    Answer("SendChat", R"({"chatCode":"c3","dateTime":300})");
    EXPECT_EQ(JsonToUtf8(Store().GetChatAdditional("r", "c3")), R"({"reactions":{"👍":["kim"]}})");
}

TEST_F(ChangeChat, NeverComplainsThatNobodySeesTheUserWriting) {
    Ask(&CChatHandler::typingChat, R"({"action":"typingChat","channelCode":"r"})");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(TypingChat {"channelCode":"r"})"));
    Answer("TypingChat", R"({"errorCode":5})");
    servers.LoseConnection();
    Ask(&CChatHandler::typingChat, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":5}))", R"(_1Resolve({"errorCode":0}))"));
}

TEST_F(ChangeChat, PinsForEverybody) {
    Ask(&CChatHandler::pinMessage,
        R"({"action":"pinMessage","channelCode":"r","chatCode":"c1","scope":"Me"})");
    Answer("PinMessage", R"({"pinnedMessages":[{"chatCode":"c1"}]})");
    EXPECT_EQ(CachedPins("pinnedMessages"), R"([{"chatCode":"c1"}])");
    Ask(&CChatHandler::unpinMessage, R"({"action":"unpinMessage","channelCode":"r","chatCode":"c1"})");
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(R"(PinMessage {"channelCode":"r","chatCode":"c1","userId":"me"})",
                            R"(UnpinMessage {"channelCode":"r","chatCode":"c1"})"));
    Answer("UnpinMessage", "{}");  // without the new state, the old one stays
    EXPECT_EQ(JsonToUtf8(Store().GetChannelAdditional("r")), R"({"pinnedMessages":[{"chatCode":"c1"}]})");
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_1Resolve({"pinnedMessages":[{"chatCode":"c1"}]}))", "_1Resolve({})"));
}

TEST_F(ChangeChat, PinsForTheUserAloneWithoutAskingTheServer) {
    const auto change = [this](Command command, const std::string& code) {
        (chats.*command)({}, ParseJsonUtf8(R"({"channelCode":"r","scope":"me","contents":"글","chatCode":")" +
                                           code + R"("})"));
    };
    const auto codes = [](const Json::Value& pins) {
        std::string text;
        for (const Json::Value& pin : pins) {
            text += (pin.isString() ? pin.asString() : JsonGetString(pin, "chatCode")) + " ";
        }
        return text;
    };
    Store().SetChannelAdditional("r", ParseJsonUtf8(R"({"topic":"가을","localPins":["c0",7]})"));
    for (const char* code : {"c1", "c2", "c0", "c1"}) change(&CChatHandler::pinMessage, code);
    SettleDbJobs();
    const Json::Value pins = Store().GetChannelAdditional("r")["localPins"];
    EXPECT_EQ(codes(pins), "c0  c1 c2 ");
    EXPECT_EQ(pins[2]["contents"], "글");
    EXPECT_GT(pins[2]["pinnedDate"].asInt64(), 0);

    change(&CChatHandler::unpinMessage, "c0");
    change(&CChatHandler::unpinMessage, "c9");
    change(&CChatHandler::unpinMessage, "c2");
    SettleDbJobs();
    const Json::Value additional = Store().GetChannelAdditional("r");
    EXPECT_EQ(codes(additional["localPins"]), " c1 ");
    EXPECT_EQ(additional["topic"], "가을");
    EXPECT_EQ(CachedPins("localPins"), JsonToUtf8(additional["localPins"]));
    EXPECT_EQ(TakeAnswer()["localPins"], additional["localPins"]);
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    TakeHeard();
    Ask(&CChatHandler::pinMessage, R"({"channelCode":"not listed yet","chatCode":"c1","scope":"me"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(testing::HasSubstr("Reject")));
}

TEST_F(ChangeChat, PinsNoTextThatDisappears) {
    Push(KelPush::SendChatEvent,
         R"({"channelCode":"r","chatCode":"c3","chatType":32769,"contents":"비밀","sendDate":300})");
    Ask(&CChatHandler::pinMessage, R"({"channelCode":"r","chatCode":"c3","scope":"me","contents":"비밀"})");
    Ask(&CChatHandler::pinMessage, R"({"channelCode":"r","chatCode":"c3","contents":"비밀"})");
    EXPECT_EQ(servers.GetWaiting("PinMessage")["contents"], "🔥 자동 삭제 메시지");
    TakeHeard();
    // Somebody else has pinned another one, with its text.
    Push(KelPush::SendChatEvent, R"({"channelCode":"r","chatCode":"c4","chatType":32769,"sendDate":400})");
    Answer("PinMessage", R"({"pinnedMessages":[{"chatCode":"c4","contents":"비밀"}]})");
    const std::string room = JsonToUtf8(Store().GetChannelAdditional("r"));
    for (const std::string& text : {room, TakeHeard().at(0)}) {
        EXPECT_THAT(text, testing::HasSubstr("🔥 자동 삭제 메시지"));
        EXPECT_THAT(text, testing::Not(testing::HasSubstr("비밀")));
    }
}

TEST_F(ChangeChat, StoresAnEditThatTheServerTookAndTellsTheWindows) {
    const std::string edit =
        R"({"channelCode":"r","chatCode":"c2","contents":"고침","additional":{"agent":null}})";
    for (const char* refusal : {R"({"errorCode":7,"errorMessage":"no"})", "{}"}) {
        Ask(&CChatHandler::modChat, edit);
        TakeHeard();
        Answer("ModChat", refusal);
        EXPECT_THAT(TakeHeard(), ElementsAre(testing::StartsWith("_1Reject({\"errorCode\":")));
        EXPECT_EQ(StoredChats(), "c1=c1 c2=c2 ");
    }
    Ask(&CChatHandler::modChat, edit);
    Answer("ModChat", R"({"errorCode":0,"dateTime":300})");
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(ModChatEvent {"additional":{"agent":null},"channelCode":"r","chatCode":"c2",)"
                            R"("contents":"고침","modDate":300,"modUserId":"me","sendDate":200})",
                            R"(_1Resolve({"dateTime":300,"errorCode":0}))"));
    EXPECT_EQ(StoredChats(), "c1=c1 c2=고침 ");
    EXPECT_EQ(CachedRoom("r"), "고침 @200 unread 0");
}

TEST_F(ChangeChat, TellsNobodyOfTheNewTextOfAChatThatIsDeletedMeanwhile) {
    Ask(&CChatHandler::modChat, R"({"channelCode":"r","chatCode":"c2","contents":"고침"})");
    Push(KelPush::DeleteChatEvent, R"({"channelCode":"r","chatCode":"c2"})");
    TakeHeard();
    Answer("ModChat", R"({"errorCode":0})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_1Resolve({"errorCode":0}))"));
}
