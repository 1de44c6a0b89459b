// The main window with pages that the test plays. No tray here: the test programs have no desktop.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "messenger/bridge/ServerSession.h"
#include "messenger/login/CredentialStore.h"
#include "messenger/shell/MainFrame.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/ManualClock.h"
#include "tests/platform/FakeKeyring.h"
#include "tests/platform/web/FakePageHost.h"

class FrameFixture : public ::testing::Test {
protected:
    std::unique_ptr<PageHost> CreatePage() {
        auto page = std::make_unique<FakePageHost>();
        pages_.push_back(page.get());
        return page;
    }

    ManualClock clock_;
    std::vector<FakePageHost*> pages_;  // the main page, then the error page if there was reason for one
    int exits_ = 0;
    FakeKeyring keyring_;
    CredentialStore credentials_{keyring_};
    ServerSession session_;
    CPopupWindowPool popups_{[this] { return CreatePage(); }};
    CNotificationFrame toast_{[this] { return CreatePage(); }};
    CMainFrame frame_{
        [this] { return CreatePage(); }, session_, credentials_, popups_, toast_, [this] { ++exits_; }};
    FakePageHost* page_ = pages_.front();
};
