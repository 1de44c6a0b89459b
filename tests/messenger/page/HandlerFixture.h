// What a handler works with: a bridge that writes down what the pages hear, a router whose servers the test
// plays, a clock that stands still, and the stores of an account when the test wants them.
//
//     class OrgSyncHandler : public HandlerFixture {
//     protected:
//         OrgSyncHandler() { Join(handler); }
//         CUserDirectory directory;
//         COrgSyncHandler handler{directory, servers.httpClient};
//     };
#pragma once

#include <gtest/gtest.h>

#include <QDir>
#include <string>
#include <vector>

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

    // The servers answer the oldest request of this name, and all that follows here has happened.
    void Answer(const std::string& name, const std::string& json, int httpStatus = 200) {
        servers.Answer(name, json, httpStatus);
        SettleDbJobs();
    }

    // What the pages have heard since the last time.
    std::vector<std::string> TakeHeard() {
        std::vector<std::string> heard;
        for (const QString& text : bridge.TakeHeard()) heard.push_back(text.toStdString());
        return heard;
    }

    // What the last page function was called with; null when none was.
    Json::Value TakeAnswer() {
        const QStringList heard = bridge.TakeHeard();
        return heard.isEmpty() ? Json::Value() : ParseJsonText(heard.back().section('(', 1).chopped(1));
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
