#include "messenger/bridge/DesktopHandler.h"

#include "tests/messenger/page/HandlerFixture.h"

namespace {

class DesktopHandler : public HandlerFixture {
protected:
    using Command = void (CDesktopHandler::*)(const JsRequestContext&, const Json::Value&);

    DesktopHandler() { Join(handler); }

    std::string AnswerTo(Command command, const std::string& request) {
        (handler.*command)({.callbackId = "1"}, ParseJsonUtf8(request));
        return JsonToUtf8(TakeAnswer());
    }

    CDesktopHandler handler;
};

}  // namespace

TEST_F(DesktopHandler, ShakesTheWindowAndSaysWhyItDidnt) {
    const auto shake = &CDesktopHandler::windowShake;
    EXPECT_EQ(AnswerTo(shake, R"({"amplitudePx":9,"durationMs":800})"), R"({"ok":true,"reason":"ok"})");
    bridge.window.shakeResult = ShakeResult::Maximized;
    EXPECT_EQ(AnswerTo(shake, "{}"), R"({"ok":false,"reason":"maximized"})");
    EXPECT_EQ(bridge.window.asked, QStringList({"shake 9 px 800 ms", "shake 0 px 0 ms"}));
}

TEST_F(DesktopHandler, ShowsABannerUntilTheShakeIsStoppedOrTheUserSignsOut) {
    const auto banner = &CDesktopHandler::pokeBanner;
    const auto isShowing = [&] {
        return AnswerTo(banner, R"({"text":"b","retextOnly":true,"holdWhileIdle":true})") == R"({"ok":true})";
    };
    EXPECT_EQ(AnswerTo(banner, "{}"), R"({"ok":false,"reason":"invalid"})");
    EXPECT_EQ(AnswerTo(banner, R"({"text":"b","retextOnly":true})"), R"({"ok":false,"reason":"invalid"})");
    EXPECT_EQ(AnswerTo(banner, R"({"text":"b","retextOnly":true,"holdWhileIdle":true})"),
              R"({"ok":true,"reason":"not_showing"})");

    EXPECT_EQ(AnswerTo(banner, R"({"text":"a"})"), R"({"ok":true})");
    EXPECT_TRUE(isShowing());
    EXPECT_EQ(AnswerTo(&CDesktopHandler::windowShake, R"({"stop":true})"),
              R"({"ok":true,"reason":"stopped"})");
    EXPECT_FALSE(isShowing());

    AnswerTo(banner, R"({"text":"a"})");
    handler.Reset();
    EXPECT_FALSE(isShowing());
}

TEST_F(DesktopHandler, TellsHowOpeningAnAddressWent) {
    EXPECT_EQ(AnswerTo(&CDesktopHandler::openExternalUrl, R"({"url":"ftp://a"})"),
              R"({"browser":"default","errorCode":-2,"success":false})");
}
