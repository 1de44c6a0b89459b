#include <gmock/gmock.h>

#include "messenger/common/ProcessState.h"
#include "platform/ManualClock.h"
#include "tests/messenger/bridge/BridgeFixture.h"
#include "tests/messenger/common/DebugLogOf.h"

namespace {

// Takes the pushes of one code, as a feature does.
class Handler : public ICommandHandler {
public:
    std::vector<std::string> pushes;
    bool OnPush(int commandCode, const Json::Value& body) override {
        if (commandCode != KelPush::ModTodoEvent) return false;
        if (body == "odd") throw 1;
        pushes.push_back(JsonToUtf8(body));
        return true;
    }
};

class Push : public BridgeTest {
protected:
    Push() { extensions.AddHandler(&handler); }
    ~Push() override { bridge.reset(); }  // which handlers outlive

    // What the pages hear of this push: the events, without their frame.
    QStringList EventsOf(int code, const std::string& body) {
        Bridge().OnPush(code, ParseJsonUtf8(body));
        return std::exchange(page.posts, {}).replaceInStrings(R"(,"event":"kelPush"})", "}");
    }

    Handler handler;
};

}  // namespace

TEST_F(Push, ReachesThePagesUnderItsNameWhateverItsShape) {
    for (const auto& [code, body, event] : std::vector<std::tuple<int, std::string, QString>>{
             {KelPush::TypingChatEvent, R"({"a":1})", R"({"command":"TypingChatEvent","data":{"a":1}})"},
             {KelPush::NotificationEvent, R"({"notiCode":"n"})",
              R"({"command":"NotificationEvent","data":{"notiCode":"n"}})"},
             {KelPush::SendMessageEvent, "[1]", R"({"command":"SendMessageEvent","data":[1]})"},
             {KelPush::AddChannelMemberEvent, "", R"({"command":"AddChannelMemberEvent","data":null})"},
             {0x7777, R"({"command":"Own"})", R"({"command":"Own","data":{"command":"Own"}})"},
             {0x7777, "[1]", R"({"command":30583,"data":[1]})"}}) {
        EXPECT_EQ(EventsOf(code, body), QStringList(event)) << code;
    }
}

TEST_F(Push, IsAppliedByItsHandlerAndShownUnlessPagesHaveNoNameForIt) {
    EXPECT_EQ(EventsOf(KelPush::ModTodoEvent, R"({"a":1})").size(), 1);
    EXPECT_EQ(EventsOf(KelPush::ModTodoEvent, R"("odd")").size(), 1);
    EXPECT_EQ(EventsOf(0x0384, R"({"a":2})"), QStringList());
    EXPECT_EQ(handler.pushes, std::vector<std::string>{R"({"a":1})"});
}

TEST_F(Push, TellsThePagesWhatTheyCannotKnow) {
    userDirectory.UpsertUser("u2", ParseJsonUtf8(R"({"userInfo":{"userName":"두리"}})"));
    session.GetChannelCache().Merge("r", ParseJsonUtf8(R"({"members":[{},{},{}]})"));
    SetCurrentUserId("u1");
    for (const auto& [code, body, expected] : std::vector<std::tuple<int, std::string, std::string>>{
             {KelPush::SendChatEvent, R"({"sendUserId":"u2"})",
              R"({"sendUserId":"u2","sendUserName":"두리","unreadCount":0})"},
             {KelPush::SendChatEvent, R"({"sendUserId":"u2","sendUserName":"D","unreadCount":7})",
              R"({"sendUserId":"u2","sendUserName":"D","unreadCount":7})"},
             {KelPush::SendChatEvent, R"({"channelCode":"r"})", R"({"channelCode":"r","unreadCount":2})"},
             {KelPush::AddChannelMemberEvent, R"({"users":["u2",{"userId":"u1"},7]})",
              R"({"selfReadded":true,"users":["u2",{"userId":"u1"},7]})"},
             {KelPush::RemoveChannelMemberEvent, R"({"users":["u2"]})",
              R"({"selfRemoved":false,"users":["u2"]})"},
             {KelPush::SendMessageEvent, R"({"eventType":"RECEIVE","messageType":9})",
              R"({"eventType":"RECEIVE","messageType":2,"state":0})"}}) {
        Bridge().OnPush(code, ParseJsonUtf8(body));
        EXPECT_EQ(JsonToUtf8(ParseJsonText(page.posts.takeLast())["data"]), expected);
    }
    SetCurrentUserId({});
}

TEST_F(Push, OfPresenceBecomesOneKindOfEvent) {
    const QString update = R"({"command":"presenceUpdate","data":{"users":[%1]}})";
    for (const auto& [code, body, events] : std::vector<std::tuple<int, std::string, QStringList>>{
             {KelPush::Nick,
              R"({"command":"Nick","userId":"u","nick":"n"})",
              {update.arg(R"({"nick":"n","userId":"u"})")}},
             {KelPush::Nick, R"({"command":"nick","userId":"u","nick":"n"})", {}},
             {KelPush::MobileICN,
              R"({"userId":"u","mobileIcon":2})",
              {update.arg(R"({"mobileIcon":2,"userId":"u"})")}},
             {KelPush::IconEvent, R"({"userId":"u"})", {}},
             {KelPush::IconEvent, R"({"icon":1})", {}},
             {KelCommand::Subscribe,
              R"({"users":[{"userId":"u","icon":0}]})",
              {update.arg(R"({"icon":0,"userId":"u"})")}},
             {KelCommand::Publish,
              R"({"userId":"u","icon":2,"secret":1})",
              {update.arg(R"({"icon":2,"userId":"u"})")}},
             {KelCommand::Publish,
              R"({"command":"Photo","users":[{"userId":"u","photoVersion":3}]})",
              {update.arg(R"({"photoVersion":3,"userId":"u"})")}},
             {KelCommand::Publish,
              R"({"command":"Photo","userId":"u"})",
              {R"({"command":"Photo","data":{"command":"Photo","userId":"u"}})"}},
             {KelCommand::Publish, "[1]", {}}}) {
        EXPECT_EQ(EventsOf(code, body), events) << body;
    }
}

TEST_F(Push, OfANewPhotoLetsPagesAskForItAgain) {
    userDirectory.UpsertUser("u", {});
    userDirectory.SetPhotoNotFound("u", true);
    const std::string news = R"({"command":"SetPhoto","userId":"u","photoVersion":1})";
    EXPECT_EQ(EventsOf(KelCommand::Publish, news).first(), R"({"event":"photoUpdated","userId":"u"})");
    EXPECT_EQ(EventsOf(KelCommand::Publish, news).size(), 1);
}

TEST_F(Push, OfARemoteSessionLeavesItsSecretsOutOfTheLog) {
    ManualClock clock;
    const std::string log = DebugLogOf(clock, [this] {
        EventsOf(KelPush::RemoteSessionEvent,
                 R"({"sessionCode":"hidden","offers":[{"Nonce":"hidden"}],"state":"waiting"})");
    });
    EXPECT_THAT(log, testing::HasSubstr("waiting"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("hidden")));
}
