#include <QCoreApplication>

#include "messenger/login/PortalLaunch.h"
#include "tests/messenger/shell/FrameFixture.h"

using MainFrame = FrameFixture;

TEST_F(MainFrame, AppearsWhenTheFirstPageHasComeToAnEndAndThenStaysWhereTheUserPutsIt) {
    EXPECT_FALSE(frame_.isVisible());
    page_->CompleteNavigation({.error = LoadError::Disconnected});
    EXPECT_TRUE(frame_.isVisible());

    frame_.hide();
    page_->CompleteNavigation();
    EXPECT_FALSE(frame_.isVisible());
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
