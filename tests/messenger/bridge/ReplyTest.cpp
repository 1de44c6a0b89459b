#include "messenger/common/Json.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "tests/messenger/bridge/BridgeFixture.h"

TEST_F(BridgeTest, CarriesAnyTextUnchanged) {
    const QString text = "%1 %2 \"따옴표\" \\ </script>\n\u2028 😀";
    Json::Value value;
    value["text"] = text.toStdString();
    Bridge().Resolve({.action = "chat"}, value);
    ASSERT_EQ(page.scripts.size(), 1);

    QJSEngine engine;
    engine.evaluate("window = {_chatResolve: value => got = value.text}");
    engine.evaluate(page.scripts[0]);
    EXPECT_EQ(engine.evaluate("got").toString(), text);
}

TEST_F(BridgeTest, TellsHowASignInAnswerFared) {
    for (const auto& [functions, outcome] :
         std::vector<std::pair<QString, QString>>{{"{_loginResolve: () => 1}", "OK"},
                                                  {"{}", "MISSING"},
                                                  {"{_loginResolve() { throw 'no' }}", "THREW:no"}}) {
        Bridge().Resolve({.action = "login"}, true);
        QJSEngine engine;
        engine.evaluate("window = " + functions);
        EXPECT_EQ(engine.evaluate(page.scripts.takeLast()).toString(), outcome);
    }
}

TEST_F(BridgeTest, SendsNothingElsewhereWhenTheWindowThatAskedIsGone) {
    const JsRequestContext main{.action = "do"};
    const JsRequestContext popup{.sourceWindow = 5, .callbackId = "1"};
    EXPECT_FALSE(Bridge().ResolveToSource(popup, true));
    EXPECT_FALSE(Bridge().RejectToSource(popup, true));
    EXPECT_FALSE(Bridge().PostToSource(popup, "{}"));
    EXPECT_EQ(page.scripts + page.posts, QStringList());

    EXPECT_TRUE(Bridge().ResolveToSource(main, true));
    EXPECT_TRUE(Bridge().PostToSource(main, "{}"));
    EXPECT_EQ(TakeCalls() + page.posts, QStringList({"_doResolve(true)", "{}"}));
}

TEST_F(BridgeTest, LetsGoOfThePageAndEndsTheSessionOnce) {
    struct Handler : ICommandHandler {
        void OnReset() override { ++resets; }
        void Call() { Answer({.action = "x"}, true); }
        int resets = 0;
    } handler;
    extensions.AddHandler(&handler);
    Bridge();
    handler.Call();
    EXPECT_EQ(TakeCalls(), QStringList("_xResolve(true)"));

    Bridge().Shutdown();
    handler.Call();
    EXPECT_EQ(CallsAfter(R"({"action":"getAppInfo"})"), QStringList());
    bridge.reset();
    EXPECT_EQ(handler.resets, 1);
}

TEST_F(BridgeTest, GivesDisappearingMessagesOnlyToAPageThatKnowsThem) {
    const Json::Value chat = ParseJsonUtf8(R"({"chatType":32770,"contents":"secret"})");
    extensions.AddCommand("ask", [&](const JsRequestContext& context, const Json::Value&) {
        Bridge().Resolve(context, chat);
        Bridge().ResolveInMain(context, chat);
        Bridge().PostToSource(context, JsonToCString(chat));
        Bridge().BroadcastEvent(JsonToCString(chat));
    });
    const auto heardSecrets = [&] {
        page.posts.clear();
        const QStringList calls = CallsAfter(R"({"action":"ask","_callbackId":1})");
        return (calls + page.posts).filter("secret");
    };
    WindowCapsRegistry& caps = WindowCapsRegistry::Instance();
    EXPECT_EQ(heardSecrets(), QStringList());
    caps.SetWindowBurnCaps(kMainWindow, "doc", WindowCapsRegistry::BurnCaps::Yes);
    EXPECT_EQ(heardSecrets().size(), 4);
    caps.Forget(kMainWindow);
}
