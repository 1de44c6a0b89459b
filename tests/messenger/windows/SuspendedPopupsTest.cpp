// The suspend-on-close mode: closed windows are lent to the next requests.

#include <QCoreApplication>
#include <QEvent>
#include <QPointer>
#include <tuple>

#include "tests/messenger/windows/PopupFixture.h"

using namespace std::chrono_literals;

namespace {

class SuspendedPopups : public PopupFixture {
protected:
    SuspendedPopups() { pool.SetSuspendOnCloseMode(true); }

    // Its page is there and can be seen.
    CChildFrame& Show(const PopupRequest& request) {
        CChildFrame& frame = Open(request);
        FakePageHost& page = GetPage(frame);
        page.StartDocument();
        page.CompleteNavigation();
        page.Draw();
        EXPECT_TRUE(frame.IsRevealed());
        return frame;
    }
    FakePageHost& GetPage(const CChildFrame& frame) {
        for (FakePageHost* page : pages) {
            if (page->window == frame.GetId()) return *page;
        }
        throw std::logic_error("the window has no page");
    }
    QString GetShownRooms() { return pool.ListWindowsOfType(PopupWindowType::Chat).join(' '); }
};

}  // namespace

TEST_F(SuspendedPopups, LendsAClosedWindowToTheNextRoomWithoutAnythingOfTheOldOne) {
    CChildFrame& frame = Show(Room("r1"));
    const WindowId oldId = frame.GetId();
    frame.close();
    EXPECT_FALSE(frame.isVisible());
    EXPECT_EQ(pages[0]->address, QUrl("about:blank"));
    EXPECT_TRUE(pages[0]->isSuspended);
    EXPECT_EQ(GetShownRooms(), "");
    EXPECT_EQ(bridge.TakeHeard(),
              QStringList(R"(script if(window._onPopupClosed)window._onPopupClosed("r1"))"));

    EXPECT_EQ(&Open(Room("r2")), &frame);
    EXPECT_NE(frame.GetId(), oldId) << "a late answer to the old page must not reach the new one";
    pages[0]->Draw();
    EXPECT_FALSE(frame.IsRevealed()) << "the empty page has drawn, and the room isn't there yet";
    EXPECT_FALSE(pages[0]->isSuspended);
    EXPECT_EQ(pages[0]->documentScripts.back().second, R"(window._kelInitData={"channelCode":"r2"};)");
    pages[0]->StartDocument();
    pages[0]->CompleteNavigation();
    pages[0]->Draw();
    EXPECT_TRUE(frame.IsRevealed());
    EXPECT_FALSE(frame.testAttribute(Qt::WA_DontShowOnScreen));
    EXPECT_EQ(pages.size(), 1);
}

TEST_F(SuspendedPopups, ReopensEachWindowWhereItWasUnlessTheRequestHasAPlace) {
    CChildFrame& left = Show(Room("left"));
    CChildFrame& right = Show(Room("right"));
    left.SetBounds({10, 20, 400, 400}, {});
    right.SetBounds({300, 30, 410, 410}, {});
    left.close();
    right.close();
    EXPECT_EQ(&Open(Room("left")), &left);
    EXPECT_EQ(left.GetBounds(), QRect(10, 20, 400, 400));

    PopupRequest dropped = Room("r3");
    dropped.placement = QRect(100, 110, 420, 420);
    EXPECT_EQ(&Open(dropped), &right);
    EXPECT_EQ(right.GetBounds(), QRect(128, 138, 420, 420)) << "beside the other one";
}

TEST_F(SuspendedPopups, LendsAWindowAsLargeAsTheNextPageNeedsIt) {
    Show(Room("r1")).close();
    PopupRequest room = Room("r2");
    room.initData = R"({"minWidth":600,"minHeight":500})";
    CChildFrame& frame = Open(room);
    EXPECT_EQ(pages.size(), 1);
    EXPECT_EQ(frame.minimumSize(), QSize(600, 500).grownBy(kWindowRim));
    EXPECT_EQ(frame.GetBounds().width(), 600);
}

TEST_F(SuspendedPopups, LendsOnlyWhatSuitsTheRequest) {
    const auto request = [](PopupWindowType type, const QString& key, const QString& page) {
        return PopupRequest{.type = type, .key = key, .page = page, .size = {400, 400}};
    };
    for (const auto& [closed, opened, isLent] : std::vector<std::tuple<PopupRequest, PopupRequest, bool>>{
             {request(PopupWindowType::Issue, "1", "issue.html"),
              request(PopupWindowType::Issue, "2", "issue.html"), true},
             {request(PopupWindowType::Other, "1", "memoList.html"),
              request(PopupWindowType::Other, "2", "other.html"), false},
             {request(PopupWindowType::Panel, "panel_a", "index.html"),
              request(PopupWindowType::Panel, "panel_b", "index.html"), false},
             {request(PopupWindowType::Panel, "panel_c", "index.html"),
              request(PopupWindowType::Panel, "panel_c", "index.html"), true},
             {request(PopupWindowType::Url, "1", "https://outside.example/"),
              request(PopupWindowType::Url, "1", "https://outside.example/"), false}}) {
        pages.clear();
        Open(closed);
        pool.CloseWindow(closed.type, closed.key);
        Open(opened);
        EXPECT_EQ(pages.size(), isLent ? 1 : 2) << opened.page.toStdString() << opened.key.toStdString();
        pool.DestroyAll();
    }
}

TEST_F(SuspendedPopups, ShowsNothingThatWasAskedForBeforeTheUserSignedOut) {
    Show(Room("r1"));
    Open(Room("r2"));
    CChildFrame& lent = Show(Room("r3"));
    lent.close();
    pages[2]->hangs = true;
    Open(Room("r4"));
    pool.SuspendAllForLogout();
    pages[2]->EndHanging();
    for (FakePageHost* page : pages) {
        page->Draw();
        EXPECT_EQ(page->address, QUrl("about:blank"));
        EXPECT_FALSE(page->GetWidget()->isVisible());
    }
    clock.Advance(2min);
    EXPECT_EQ(GetShownRooms(), "");

    Show(Room("r5"));
    EXPECT_EQ(GetShownRooms(), "r5");
    EXPECT_EQ(pages.size(), 3) << "all three windows were there to be lent";
}

TEST_F(SuspendedPopups, OpensARoomInAnotherWindowWhenTheHiddenOneDoesNotAnswer) {
    CChildFrame& dead = Show(Room("r1"));
    dead.close();
    bridge.TakeHeard();
    pages[0]->hangs = true;
    EXPECT_EQ(&Open(Room("r2")), &dead);
    EXPECT_EQ(&Open(Room("r2")), &dead) << "asked again meanwhile";
    clock.Advance(1s);
    CChildFrame& frame = *pool.FindWindow(PopupWindowType::Chat, "r2");
    EXPECT_NE(&frame, &dead);
    EXPECT_EQ(GetShownRooms(), "r2");
    EXPECT_EQ(bridge.TakeHeard(), QStringList()) << "the room hasn't been closed";

    pages[0]->EndHanging();
    EXPECT_EQ(&Open(Room("r3")), &dead) << "it answers again";
}

TEST_F(SuspendedPopups, DestroysAClosedWindowWhosePageHangsAfterAMinute) {
    CChildFrame& frame = Show(Room("r1"));
    const QPointer<CChildFrame> hung = &frame;
    pages[0]->hangs = true;
    frame.close();
    EXPECT_NE(&Open(Room("r1")), &frame) << "nobody waits for it";
    clock.Advance(1min);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(hung);
    EXPECT_EQ(GetShownRooms(), "r1");
}

TEST_F(SuspendedPopups, ReplacesALentWindowThatHangsButOnlyOnce) {
    for (const char* room : {"a", "b"}) Show(Room(room));
    pool.SuspendAllForLogout();
    bridge.TakeHeard();
    CChildFrame& first = Open(Room("r1"));
    GetPage(first).hangs = true;
    clock.Advance(8s);
    CChildFrame& second = Open(Room("r1"));
    EXPECT_NE(&second, &first);
    EXPECT_EQ(bridge.TakeHeard(), QStringList()) << "for the pages it is still the same window";
    GetPage(second).hangs = true;
    clock.Advance(8s);
    EXPECT_EQ(GetShownRooms(), "");
    EXPECT_EQ(bridge.TakeHeard().size(), 1);
}

TEST_F(SuspendedPopups, GivesUpAPageThatDoesNotComeThoughItsProcessAnswers) {
    Open(Room("r1"));
    clock.Advance(89s);
    EXPECT_EQ(GetShownRooms(), "r1") << "the server may be slow";
    clock.Advance(1s);
    EXPECT_EQ(GetShownRooms(), "");
    EXPECT_EQ(bridge.TakeHeard().size(), 1) << "the pages know that it is closed";
}

TEST_F(SuspendedPopups, BringsBackAPageWhoseProcessHasEnded) {
    CChildFrame& frame = Open(Room("r1"));
    const QUrl address = pages[0]->address;
    pages[0]->address.clear();
    pages[0]->FailProcess();
    EXPECT_EQ(pages[0]->address, address) << "while it was awaited";
    pages[0]->CompleteNavigation();
    pages[0]->Draw();
    pages[0]->FailProcess();
    EXPECT_EQ(pages[0]->reloads, 1) << "while it was shown";

    frame.close();
    pages[0]->hangs = true;
    Open(Room("r2"));
    pages[0]->FailProcess();
    EXPECT_EQ(pages.size(), 2) << "while it was asked whether it was alive";
    EXPECT_EQ(GetShownRooms(), "r2");
}

TEST_F(SuspendedPopups, LetsGoOfHiddenWindowsWithTheMode) {
    const QPointer<CChildFrame> hidden = &Show(Room("r1"));
    hidden->close();
    Show(Room("r1")).close();
    Show(Room("r1"));
    Show(Room("r2")).close();
    pool.SetSuspendOnCloseMode(false);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_TRUE(hidden);
    EXPECT_EQ(GetShownRooms(), "r1");
    hidden->close();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(hidden);
}
