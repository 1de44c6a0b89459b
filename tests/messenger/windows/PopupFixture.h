// The popups, with pages that the test plays and a bridge that writes down what they ask and hear.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "messenger/store/DBMgr.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/ManualClock.h"
#include "tests/messenger/page/FakeJsBridge.h"
#include "tests/platform/web/FakePageHost.h"

class PopupFixture : public ::testing::Test {
protected:
    PopupFixture() {
        DBMgr::GetInstance().SetUserConfig("childWindow.chat.bounds", "");  // where another test left it
        pool.SetBridge(&bridge);
    }

    CChildFrame& Open(const PopupRequest& request) {
        EXPECT_TRUE(pool.OpenWindow(request));
        return *pool.FindWindow(request.type, request.key);
    }
    static PopupRequest Room(const QString& code) {
        return {.type = PopupWindowType::Chat,
                .key = code,
                .page = "chat.html",
                .initData = R"({"channelCode":")" + code + "\"}",
                .size = {480, 640}};
    }

    ManualClock clock;
    FakeJsBridge bridge;
    std::vector<FakePageHost*> pages;  // in the order in which they were made; gone with their windows
    CPopupWindowPool pool{[this] {
        auto page = std::make_unique<FakePageHost>();
        pages.push_back(page.get());
        return page;
    }};
};
