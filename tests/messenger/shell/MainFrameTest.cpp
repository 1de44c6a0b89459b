#include <gtest/gtest.h>

#include <QCoreApplication>

#include "messenger/login/CredentialStore.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/shell/CMainFrame.h"
#include "platform/FakeKeyring.h"
#include "tests/platform/web/FakePageHost.h"

namespace {

// The main window with a page that the test plays. No tray here: the test programs have no desktop.
class MainFrame : public ::testing::Test {
protected:
    FakePageHost* page_ = new FakePageHost;
    int exits_ = 0;
    FakeKeyring keyring_;
    CredentialStore credentials_{keyring_};
    CMainFrame frame_{std::unique_ptr<PageHost>(page_), credentials_, [this] { ++exits_; }};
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
