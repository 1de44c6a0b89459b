// What a handler works with: a bridge that writes down what the pages hear, a router whose servers the test
// plays, a clock that stands still, and the stores of an account when the test wants them.
//
//     class OrgSyncHandler : public HandlerFixture {
//     protected:
//         OrgSyncHandler() { Join(handler); }
//         CUserDirectory directory;
//         COrgSyncHandler handler{directory};
//     };
#pragma once

#include <gtest/gtest.h>

#include <QDir>

#include "messenger/common/ProcessState.h"
#include "messenger/page/ICommandHandler.h"
#include "messenger/store/DBMgr.h"
#include "platform/ManualClock.h"
#include "tests/messenger/net/FakeServers.h"
#include "tests/messenger/page/FakeJsBridge.h"
#include "tests/messenger/store/DbJobs.h"
#include "tests/messenger/store/TemporaryStore.h"

class HandlerFixture : public ::testing::Test {
protected:
    ~HandlerFixture() override {
        const QString folder = DBMgr::GetInstance().GetAccountFolder();
        DBMgr::GetInstance().CloseAccountStores();
        if (!folder.isEmpty()) QDir(folder).removeRecursively();
    }

    void Join(ICommandHandler& handler) {
        handler.SetBridge(&bridge);
        handler.SetRouter(&servers.router);
    }

    // From here on DBMgr gives this account's stores, empty at first. They are gone after the test.
    void OpenStores(const QString& userId) {
        UseTestKey();
        SetAccountUserId(userId);
        DBMgr::GetInstance().InitPath(userId);
    }

    // Lets time pass in a session that stays alive.
    void Wait(std::chrono::seconds time) {
        for (; time > std::chrono::seconds(0); time -= std::chrono::seconds(1)) {
            clock.Advance(std::chrono::seconds(1));
            while (servers.IsWaiting("noop")) servers.Answer("noop", "{}");
        }
        SettleDbJobs();
    }

    ManualClock clock;
    FakeServers servers;
    FakeJsBridge bridge;
};
