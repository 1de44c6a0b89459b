#include <atomic>

#include "messenger/common/Config.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/store/DBQueue.h"
#include "messenger/windows/WindowBounds.h"
#include "tests/messenger/windows/PopupFixture.h"

using namespace std::chrono_literals;

// How often freed memory was given back.
static std::atomic<int> trims = 0;

extern "C" int malloc_trim(size_t) noexcept {
    return ++trims;
}

namespace {

class PopupWindowPool : public PopupFixture {};

}  // namespace

TEST_F(PopupWindowPool, ShowsAWindowWhenItsPageHasDrawnAndTheSameOneWhenAskedAgain) {
    CChildFrame& frame = Open(Room("r1"));
    EXPECT_TRUE(frame.isVisible()) << "else the page would never draw";
    EXPECT_TRUE(frame.testAttribute(Qt::WA_DontShowOnScreen));
    pages[0]->CompleteNavigation();
    EXPECT_FALSE(frame.IsRevealed());
    pages[0]->Draw();
    EXPECT_TRUE(frame.IsRevealed());
    EXPECT_FALSE(frame.testAttribute(Qt::WA_DontShowOnScreen));

    PopupRequest again = Room("r1");
    again.title = "new name";
    EXPECT_EQ(&Open(again), &frame);
    EXPECT_EQ(frame.windowTitle(), "new name");
    EXPECT_NE(&Open(Room("r2")), &frame);
}

TEST_F(PopupWindowPool, ShowsAPageThatDoesNotDraw) {
    CChildFrame& frame = Open(Room("r1"));
    pages[0]->CompleteNavigation({.error = LoadError::Other});
    clock.Advance(1s);
    EXPECT_TRUE(frame.IsRevealed());
}

TEST_F(PopupWindowPool, LoadsAPageAgainThatTheServerCouldNotGive) {
    Open(Room("r1"));
    const auto isLoadedAgainAfter = [&](const NavigationResult& result) {
        const QUrl address = pages[0]->address;
        pages[0]->CompleteNavigation(result);
        clock.Advance(5s);
        return pages[0]->address != address;
    };
    EXPECT_TRUE(isLoadedAgainAfter({.httpStatus = 503}));
    EXPECT_TRUE(isLoadedAgainAfter({.error = LoadError::Other}));
    EXPECT_FALSE(isLoadedAgainAfter({}));
    EXPECT_FALSE(isLoadedAgainAfter({.error = LoadError::Cancelled})) << "a link to a file";
    pages[0]->address = QUrl("https://front.example/a-link");
    EXPECT_FALSE(isLoadedAgainAfter({.httpStatus = 503}));
}

TEST_F(PopupWindowPool, TellsAPageWhatItIsForWhenItIsThereAndNothingBefore) {
    Open(Room("r1")).ExecuteScript("too early");
    pages[0]->CompleteNavigation();
    ASSERT_EQ(pages[0]->scripts.size(), 1);
    EXPECT_TRUE(pages[0]->scripts[0].contains(R"("channelCode":"r1")"));
    EXPECT_EQ(pages[0]->documentScripts.back().second, R"(window._kelInitData={"channelCode":"r1"};)");
    pool.PostToAll("{}");
    EXPECT_EQ(pages[0]->posts, QStringList("{}"));
}

TEST_F(PopupWindowPool, WorksWithAPageThatNeverEndsLoading) {
    CChildFrame& frame = Open(Room("r1"));
    pages[0]->StartDocument();
    clock.Advance(3s);
    EXPECT_TRUE(frame.IsRevealed());
    pool.PostToAll("{}");
    EXPECT_EQ(pages[0]->posts, QStringList("{}"));
    EXPECT_EQ(pages[0]->scripts.filter("initPage").size(), 1);
}

TEST_F(PopupWindowPool, GivesMemoryBackOnceAfterSeveralWindowsHaveClosed) {
    for (const char* code : {"r1", "r2"}) Open(Room(code));
    clock.Advance(10s);
    trims = 0;
    for (const char* code : {"r1", "r2"}) {
        pool.CloseWindow(PopupWindowType::Chat, code);
        clock.Advance(2s);
    }
    clock.Advance(10s);
    WaitForPendingDbJobs(10'000);
    EXPECT_EQ(trims, 1);
}

TEST_F(PopupWindowPool, PassesRequestsOnInTheNameOfTheirWindow) {
    const CChildFrame& first = Open(Room("r1"));
    const CChildFrame& second = Open(Room("r2"));
    EXPECT_NE(first.GetId(), second.GetId());
    pages[1]->SendMessage(R"({"action":"sendChat"})");
    EXPECT_EQ(bridge.TakeHeard(),
              QStringList(QString(R"(request from window %1 {"action":"sendChat"})").arg(second.GetId())));
    EXPECT_EQ(pool.FindByHwnd(second.GetId()), &second);
    EXPECT_EQ(pool.FindWindowType(second.GetId()), PopupWindowType::Chat);
}

TEST_F(PopupWindowPool, ForgetsAWindowThatItsPageClosesAndTellsAllPages) {
    const WindowId id = Open(Room("a'b")).GetId();
    pages[0]->SendMessage(R"({"action":"closeWindow","_callbackId":"1"})");
    EXPECT_EQ(bridge.TakeHeard(),
              QStringList(R"(script if(window._onPopupClosed)window._onPopupClosed("a'b"))"));
    EXPECT_EQ(pool.FindWindow(PopupWindowType::Chat, "a'b"), nullptr);
    EXPECT_EQ(pool.FindByHwnd(id), nullptr);
    EXPECT_EQ(pool.FindWindowType(id), std::nullopt);
}

TEST_F(PopupWindowPool, PutsAWindowWhereTheLastOneOfItsPageWasAndFurtherOnesBesideIt) {
    const auto open = [&](const QString& code) -> CChildFrame& {
        CChildFrame& frame = Open(Room(code));
        frame.Reveal();
        return frame;
    };
    CChildFrame& first = open("r1");
    EXPECT_EQ(first.GetBounds(), PlaceInTheMiddle({480, 640}, *first.screen()));
    first.setGeometry(QRect(20, 30, 400, 400) + kWindowRim);
    first.close();

    EXPECT_EQ(open("r2").GetBounds(), QRect(20, 30, 400, 400));
    CChildFrame& beside = open("r3");
    EXPECT_EQ(beside.GetBounds(), QRect(48, 58, 400, 400));
    EXPECT_EQ(pool.ListWindowsOfType(PopupWindowType::Chat), QStringList({"r2", "r3"}));
    beside.close();
    EXPECT_EQ(open("r3").GetBounds(), QRect(48, 58, 400, 400)) << "not a step further each time";
}

TEST_F(PopupWindowPool, ShowsOutsidePagesThatNobodyTrusts) {
    PopupRequest request{.type = PopupWindowType::Url, .key = "1", .page = "HTTPS://outside.example/"};
    Open(request);
    EXPECT_EQ(pages[0]->address, QUrl("HTTPS://outside.example/"));
    EXPECT_FALSE(pages[0]->isTrusted);

    request = {.type = PopupWindowType::Url,
               .key = "2",
               .page = "header.html",
               .contentUrl = "https://outside.example/"};
    Open(request);
    EXPECT_TRUE(pages[1]->isTrusted);
    EXPECT_EQ(pages[2]->address, QUrl("https://outside.example/"));
    EXPECT_FALSE(pages[2]->isTrusted);
}

TEST_F(PopupWindowPool, LeavesOutAVersionOnlyWhenTheServerLacksThePageItWasAskedFor) {
    std::map<QString, QString> config = {{"FRONTEND_VERSION", "ver-9"}};
    ProvideConfig({.get = [&](const QString& key) { return config[key]; },
                   .set = [&](const QString& key, const QString& value) { config[key] = value; }});
    Open(Room("r1"));
    const QUrl address = pages[0]->address;
    EXPECT_TRUE(address.path().endsWith("/ver-9/chat.html"));
    pages[0]->address = QUrl("https://front.example/a-dead-link");
    pages[0]->CompleteNavigation({.httpStatus = 404});
    EXPECT_EQ(GetEffectiveFrontendVersion(), "ver-9");

    pages[0]->address = address;
    pages[0]->CompleteNavigation({.httpStatus = 404});
    EXPECT_FALSE(pages[0]->address.path().contains("ver-9"));
    pages[0]->CompleteNavigation({.httpStatus = 404});
    EXPECT_EQ(GetEffectiveFrontendVersion(), "ver-9") << "the page is nowhere";
    ProvideConfig({});
}

TEST_F(PopupWindowPool, OpensNoWindowWhenNobodyAnswersItsPage) {
    pool.SetBridge(nullptr);
    EXPECT_FALSE(pool.OpenWindow(Room("r1")));
    EXPECT_TRUE(pages.empty());
}
