#include <QCoreApplication>
#include <stdexcept>

#include "messenger/common/Json.h"
#include "tests/messenger/bridge/BridgeFixture.h"

TEST_F(BridgeTest, AnswersUnderTheNameThatTheRequestGives) {
    const QString info = R"(({"deviceType":"pc","platform":"windows"}))";
    for (const auto& [callbackId, name] : std::vector<std::pair<QString, QString>>{
             {R"("c17")", "_c17Resolve"},
             {"42", "_42Resolve"},
             {"true", "_trueResolve"},
             {"null", "_getAppInfoResolve"},
             {R"({"a":1})", "_getAppInfoResolve"},
             {R"("\"](alert(1))//\\\u2028")", "_\"](alert(1))//\\\u2028Resolve"}}) {
        EXPECT_EQ(CallsAfter(R"({"action":"getAppInfo","_callbackId":)" + callbackId + "}"),
                  QStringList(name + info));
    }
    EXPECT_EQ(CallsAfter(R"({"action":"getAppInfo"})"), QStringList("_getAppInfoResolve" + info));
}

TEST_F(BridgeTest, RejectsAnActionThatItDoesNotKnow) {
    EXPECT_EQ(CallsAfter(R"({"action":"fooBar"})"),
              QStringList(R"(_fooBarReject({"action":"fooBar","errorCode":-404,)"
                          R"("errorMessage":"Unhandled action: fooBar"}))"));
    EXPECT_EQ(
        CallsAfter(R"({"action":7,"_callbackId":"k9"})"),
        QStringList(R"(_k9Reject({"action":"","errorCode":-404,"errorMessage":"Unhandled action: "}))"));
}

TEST_F(BridgeTest, KnowsAPreviewAsWell) {
    EXPECT_EQ(CallsAfter(R"({"action":"previewFile"})"),
              QStringList(R"(_previewFileReject({"errorCode":-1,"errorMessage":"not connected"}))"));
}

TEST_F(BridgeTest, IgnoresWhatIsNoRequest) {
    for (const char* text : {"", "null", "[]", "\"getAppInfo\"", "1", "{\"action\":"}) {
        EXPECT_EQ(CallsAfter(text), QStringList()) << text;
    }
}

TEST_F(BridgeTest, RejectsARequestWhoseCommandThrowsAndGoesOn) {
    extensions.AddCommand("wrongKind", [](const JsRequestContext&, const Json::Value& request) {
        std::ignore = request["count"].asInt();
    });
    extensions.AddCommand("odd", [](const JsRequestContext&, const Json::Value&) { throw 1; });

    EXPECT_EQ(CallsAfter(R"({"action":"wrongKind","_callbackId":"1","count":"many"})"),
              QStringList(R"(_1Reject({"errorCode":-1}))"));
    EXPECT_EQ(CallsAfter(R"({"action":"odd","_callbackId":"2"})"),
              QStringList(R"(_2Reject({"errorCode":-1}))"));

    Bridge().Resolve({.action = "later"}, true);
    EXPECT_EQ(TakeCalls(), QStringList("_laterResolve(true)"));
}

TEST_F(BridgeTest, RefusesARequestThatNobodyWillAnswerAnyMore) {
    std::vector<JsRequestContext> kept;
    extensions.AddCommand("later", [&](const JsRequestContext& context, const Json::Value&) {
        kept = {context, context.WithoutCallbackId()};
    });
    extensions.AddCommand("silent", [](const JsRequestContext&, const Json::Value&) {});
    EXPECT_EQ(CallsAfter(R"({"action":"silent","_callbackId":"1"})"), QStringList());

    const QString refusal = R"(_2Reject({"errorCode":-1,"errorMessage":"session changed"}))";
    EXPECT_EQ(CallsAfter(R"({"action":"later","_callbackId":"2"})"), QStringList());
    kept.pop_back();
    QCoreApplication::processEvents();
    EXPECT_EQ(TakeCalls(), QStringList());
    kept.clear();
    QCoreApplication::processEvents();
    EXPECT_EQ(TakeCalls(), QStringList(refusal));

    CallsAfter(R"({"action":"later","_callbackId":"3"})");
    Bridge().Resolve(kept.back(), true);
    kept.clear();
    QCoreApplication::processEvents();
    EXPECT_EQ(TakeCalls(), QStringList("_laterResolve(true)"));
}

TEST_F(BridgeTest, KeepsTheRequestsApartThatRunInsideOneAnother) {
    JsRequestContext late;
    extensions.AddCommand("outer", [&](const JsRequestContext& context, const Json::Value&) {
        late = context;
        Bridge().DispatchMessage(R"({"action":"jsLog","_callbackId":"inner"})");
        Bridge().Resolve(context, "now");
    });
    EXPECT_EQ(CallsAfter(R"({"action":"outer","_callbackId":"c1"})"),
              QStringList({"_innerResolve(true)", R"(_c1Resolve("now"))"}));

    Bridge().Resolve(late, "late");
    Bridge().Resolve(late.WithoutCallbackId(), "named");
    EXPECT_EQ(TakeCalls(), QStringList({R"(_c1Resolve("late"))", R"(_outerResolve("named"))"}));
}

TEST_F(BridgeTest, KeepsThePopupsOwnCallbackId) {
    Bridge().DispatchWithContext({.sourceWindow = 5, .callbackId = "popup"},
                                 R"({"action":"jsLog","_callbackId":"other"})");
    EXPECT_EQ(TakeCalls(), QStringList("_popupResolve(true)"));
}

TEST_F(BridgeTest, PrefersItsOwnCommandToAnExtensions) {
    extensions.AddCommand("jsLog", [&](const JsRequestContext&, const Json::Value&) { FAIL(); });
    EXPECT_EQ(CallsAfter(R"({"action":"jsLog"})"), QStringList("_jsLogResolve(true)"));
}

TEST_F(BridgeTest, AsksTheWindowForWhatThePageWants) {
    for (const auto& [request, asked] :
         std::vector<std::pair<QString, QString>>{{R"("focusMainWindow")", "show"},
                                                  {R"("closeApp")", "hide"},
                                                  {R"("windowMinimize")", "minimize"},
                                                  {R"("windowMaximize")", "maximize"},
                                                  {R"("windowRestore")", "restore"},
                                                  {R"("setCaptionHeight","height":36)", "caption 36"},
                                                  {R"("mousemove","x":7,"y":2)", "move 7,2"},
                                                  {R"("mousedown","x":7,"y":2)", "press 7,2"},
                                                  {R"("windowToggleMaximize","y":2)", "toggle 2"}}) {
        EXPECT_EQ(CallsAfter(R"({"action":)" + request + "}"), QStringList()) << request.toStdString();
        EXPECT_EQ(std::exchange(window.asked, {}), QStringList(asked)) << request.toStdString();
    }
}
