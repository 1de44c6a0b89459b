#include <QAction>
#include <QApplication>
#include <QScreen>
#include <algorithm>
#include <map>

#include "messenger/common/Config.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/windows/WindowBounds.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/shell/FrameFixture.h"

namespace {

class MainFrame : public FrameFixture {
protected:
    MainFrame() {
        ProvideConfig({.get = [this](const QString& key) { return config_[key]; },
                       .set = [this](const QString& key, const QString& value) { config_[key] = value; }});
    }
    ~MainFrame() override { ProvideConfig({}); }

    std::map<QString, QString> config_;
};

}  // namespace

TEST_F(MainFrame, AppearsWhenTheFirstPageHasComeToAnEndAndThenStaysWhereTheUserPutsIt) {
    EXPECT_FALSE(frame_.isVisible());
    page_->CompleteNavigation({.error = LoadError::Disconnected});
    EXPECT_TRUE(frame_.isVisible());

    frame_.hide();
    page_->CompleteNavigation();
    EXPECT_FALSE(frame_.isVisible());
}

TEST_F(MainFrame, AppearsWhereItWasLastAsFarAsThereIsAScreen) {
    for (const auto& [stored, place] : std::vector<std::pair<QString, QRect>>{
             {"-30,20,700,770", QRect(-30, 20, 700, 770)},
             {"10,20,300,770", QRect(10, 20, 455, 770)},
             {"300,20,600,770", QRect(196, 20, 600, 770)},
             {"10,20,5000,770", QRect(4, 20, 792, 770)},
             {"5000,20,700,770", PlaceInTheMiddle(QSize(1043, 760), *frame_.screen())},
             {"", PlaceInTheMiddle(QSize(1043, 760), *frame_.screen())}}) {
        config_["mainWindow.bounds"] = stored;
        frame_.EnterMainLayout();
        EXPECT_EQ(frame_.GetBounds(), place) << stored.toStdString();
        frame_.EnterLoginLayout();
        EXPECT_EQ(frame_.GetBounds().size(), QSize(430, 760)) << stored.toStdString();
    }
}

TEST_F(MainFrame, RemembersItsPlaceWhileItIsSeenInTheMainLayout) {
    page_->CompleteNavigation();
    const auto rememberedAfter = [&](const QRect& place) {
        config_.clear();
        frame_.setGeometry(place + kWindowRim);
        frame_.Minimize();
        return config_["mainWindow.bounds"];
    };
    EXPECT_EQ(rememberedAfter(QRect(10, 20, 430, 760)), "");  // the layout for signing in
    frame_.Restore();
    frame_.EnterMainLayout();
    EXPECT_EQ(rememberedAfter(QRect(10, 20, 500, 770)), "10,20,500,770");
    EXPECT_EQ(rememberedAfter(QRect(30, 40, 500, 770)), "");  // minimised already
}

TEST_F(MainFrame, RemembersWhereItBelongsWhileItShakes) {
    frame_.EnterMainLayout();
    page_->CompleteNavigation();
    frame_.setGeometry(QRect(100, 20, 500, 770) + kWindowRim);
    ASSERT_EQ(frame_.StartShake(20, 1000), ShakeResult::Ok);
    clock_.Advance(std::chrono::milliseconds(40));
    ASSERT_NE(frame_.GetBounds().x(), 100);
    frame_.Minimize();
    EXPECT_EQ(config_["mainWindow.bounds"], "100,20,500,770");
}

TEST_F(MainFrame, ShowsThePageWhereItsUpperEdgeResizesTheWindow) {
    config_["mainWindow.bounds"] = "0,0,600,770";
    frame_.EnterMainLayout();
    page_->CompleteNavigation();
    const auto pointerAt = [&](int x, int y) {
        page_->scripts.clear();
        frame_.OnPageMouseMove(x, y);
        return page_->scripts.isEmpty() ? "unchanged" : page_->scripts.last().section('\'', -2, -2);
    };
    EXPECT_EQ(pointerAt(300, 5), "unchanged");
    EXPECT_EQ(pointerAt(300, 4), "ns-resize");
    EXPECT_EQ(pointerAt(4, 4), "nwse-resize");
    EXPECT_EQ(pointerAt(595, 0), "nesw-resize");
    EXPECT_EQ(pointerAt(596, 0), "unchanged");
    EXPECT_EQ(pointerAt(596, 40), "");

    config_["zoomFactor"] = "1.5";  // the page is 400 of its own pixels wide
    EXPECT_EQ(pointerAt(395, 0), "nesw-resize");

    frame_.EnterLoginLayout();
    EXPECT_EQ(pointerAt(300, 0), "");
}

TEST_F(MainFrame, MinimisesWhenItIsClosedWithoutATrayAndComesBackForALaterStart) {
    page_->CompleteNavigation();
    frame_.close();
    EXPECT_TRUE(frame_.isVisible());
    EXPECT_TRUE(frame_.isMinimized());

    frame_.OnShowMainWnd();
    EXPECT_FALSE(frame_.isMinimized());
    EXPECT_EQ(exits_, 0);
}

TEST_F(MainFrame, ChangesItsTrayMenuBeforeADesktopMeasuresItAndNotWhileItIsOpen) {
    QWidget* menu = nullptr;
    const auto findMenu = [&] {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (window->inherits("QMenu") && !window->actions().isEmpty()) menu = window;
        }
        return menu != nullptr;
    };
    const auto offersMemos = [&] {
        return std::ranges::any_of(menu->actions(), [](const QAction* entry) {
            return entry->isVisible() && entry->text() == "메모 목록";
        });
    };
    page_->CompleteNavigation();
    ASSERT_TRUE(WaitUntil(findMenu)) << "the icon comes after the window";
    frame_.EnterMainLayout();
    EXPECT_FALSE(offersMemos());
    frame_.SetTrayMenuState({.memoList = true});
    EXPECT_TRUE(offersMemos());
    frame_.EnterLoginLayout();
    EXPECT_FALSE(offersMemos());

    frame_.EnterMainLayout();
    menu->show();
    frame_.SetTrayMenuState({.memoList = true});
    EXPECT_FALSE(offersMemos());
}

TEST_F(MainFrame, TellsThePageOfAPortalLaunchAndOfNoOtherUrl) {
    frame_.OnCopyData("s://elsewhere?t=1");
    EXPECT_TRUE(page_->posts.isEmpty());

    frame_.OnCopyData("s://open?t=1");
    EXPECT_EQ(page_->posts, QStringList{R"({"event":"kelPush","command":"portalLaunch","data":{}})"});
    EXPECT_EQ(PendingPortalTicket(), "1");
}

TEST_F(MainFrame, EndsOnceHoweverOftenItIsAsked) {
    frame_.RequestExit();
    frame_.RequestExit();
    EXPECT_EQ(exits_, 1);
    EXPECT_FALSE(frame_.isVisible());
}
