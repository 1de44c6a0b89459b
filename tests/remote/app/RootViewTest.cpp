#include "tests/remote/app/RootViewTest.h"

#include <QApplication>

using rcjson::Object;

TEST_F(RootViewTest, OpensThePageOfTheBuiltInServerOnly) {
    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 1}, {"server", "https://other.example:443"}});
    EXPECT_TRUE(Shows("https://other.example:443"));
    EXPECT_FALSE(calls_.contains("attachViewer"));

    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 2}, {"server", kServer}});
    EXPECT_EQ(WaitForCall("attachViewer"),
              rcjson::Value(Object{{"gen", 2},
                                   {"url", "https://talk.example:443/static/qz/remote-viewer.html"},
                                   {"expectedOrigin", kServer},
                                   {"beBaseUrl", kServer}}));
}

TEST_F(RootViewTest, ShowsTheEndOfItsOwnSessionOnly) {
    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 2}});
    Tell("onViewerEvent", {{"gen", 1}, {"result", "peerEnded"}});
    EXPECT_FALSE(Shows("마쳤어요"));
    Tell("onViewerEvent", {{"gen", 2}, {"result", "injected"}});
    EXPECT_TRUE(Shows("원격제어 중"));
    Tell("onViewerEvent", {{"gen", 2}, {"result", "peerEnded"}});
    EXPECT_TRUE(Shows("마쳤어요"));
    EXPECT_FALSE(Shows("원격제어 중"));
}

TEST_F(RootViewTest, AsksForEachOfferOnceAndMakesRoomForIt) {
    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 1}});
    const double toolbar = WaitForCall("setViewerInset").GetInt("height");
    const Object offer = {{"kind", "ask"},   {"askId", 7},       {"fileCount", 2},
                          {"totalBytes", 3}, {"peer", "이두리"}, {"names", rcjson::Array{"<b>x</b>"}}};
    Tell("onFileEvent", offer);
    EXPECT_TRUE(Shows("이두리 님이 파일 2개"));
    EXPECT_GT(WaitForCall("setViewerInset").GetInt("height"), toolbar);

    FindButton("받기")->click();
    EXPECT_EQ(WaitForCall("respondFileAsk"), rcjson::Value(Object{{"askId", 7}, {"accept", true}}));
    EXPECT_FALSE(FindButton("받기"));

    Tell("onFileEvent", offer);
    Tell("onFileEvent", {{"kind", "askClosed"}, {"askId", 7}});
    EXPECT_FALSE(FindButton("받기"));
}

TEST_F(RootViewTest, ShowsATransferUntilItHasEnded) {
    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 1}});
    Object progress = {
        {"kind", "progress"}, {"token", "t"}, {"direction", "send"}, {"done", 1}, {"total", 2}};
    Tell("onFileEvent", progress);
    EXPECT_TRUE(Shows("보내고 있어요"));
    FindButton("취소")->click();
    WaitForCall("cancelFileTransfer");

    progress["outcome"] = "userCancelled";
    Tell("onFileEvent", progress);
    EXPECT_TRUE(Shows("취소했어요"));
    EXPECT_FALSE(FindButton("취소"));
    FindButton("닫기")->click();
    EXPECT_FALSE(Shows("취소했어요"));
}

TEST_F(RootViewTest, FollowsTheThemeOfTheDesktop) {
    const auto isDark = [&] { return view_->grab().toImage().pixelColor(5, 5).lightness() < 128; };
    EXPECT_FALSE(isDark());
    QApplication::setPalette(QPalette(Qt::black));
    EXPECT_TRUE(WaitUntil(isDark));
    QApplication::setPalette(QPalette());
    EXPECT_TRUE(WaitUntil([&] { return !isDark(); }));
}

TEST(RootView, IsFirstSeenWithTheViewerPageInItsPlace) {
    rc::MethodChannels channels;
    rc::MethodChannel::Reply onAttached;
    channels.scheme.GetRunnerEnd().SetHandler([&](const std::string& method, const auto&, auto reply) {
        if (method == "getInitialLaunch") {
            reply(rc::MethodAnswer::Success(Object{{"mode", "viewer"}, {"gen", 1}}));
        }
        if (method == "attachViewer") onAttached = reply;
    });
    bool hasShown = false;
    const rc::RootView view(channels, kServer, [&] { hasShown = true; });
    ASSERT_TRUE(WaitUntil([&] { return onAttached != nullptr; }));
    EXPECT_FALSE(hasShown);
    onAttached(rc::MethodAnswer::Success());
    EXPECT_TRUE(WaitUntil([&] { return hasShown; }));
}
