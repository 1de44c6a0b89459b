// Signing in and out as a page asks for it. The test plays the page and the servers, step by step:
//
//     BeginLogin();
//     AcceptPassword();
//     TellSettings();
//     GreetServer();
//     AcceptHi();
#pragma once

#include <gmock/gmock.h>

#include <QDir>

#include "messenger/store/DBMgr.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/bridge/BridgeFixture.h"
#include "tests/messenger/store/DbJobs.h"
#include "tests/messenger/store/TemporaryStore.h"

class SignInFixture : public BridgeTest {
protected:
    SignInFixture() {
        UseTestKey();
        DBMgr::GetInstance().OpenCommonStore();
        DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://rest.example");
        session.OnConfigReadable();
        Bridge();
    }
    ~SignInFixture() override {
        bridge.reset();
        const QString folder = DBMgr::GetInstance().GetAccountFolder();
        DBMgr::GetInstance().CloseAccountStores();
        DBMgr::GetInstance().ResetServerConfig();
        if (!folder.isEmpty()) QDir(folder).removeRecursively();
    }

    void Ask(const char* request) { page.SendMessage(request); }

    // The keyring answers.
    void LoadCredentials() {
        bool isLoaded = false;
        credentials.WhenLoaded([&] { isLoaded = true; });
        ASSERT_TRUE(WaitUntil([&] { return isLoaded; }));
    }

    // The steps of a sign-in, each up to what waits for an answer next.
    void BeginLogin() { Ask(R"({"action":"login","userId":"hana","password":"secret"})"); }
    void AcceptPassword(const std::string& userId = "u1") {
        servers.Answer("Login", R"({"userId":")" + userId + R"(","accessToken":"A-)" + userId +
                                    R"(","refreshToken":"R-)" + userId + "\"}");
    }
    void TellSettings() {
        servers.Answer(
            "SyncConfig",
            R"({"lastSyncTime":7,"configs":{"quorvel.server.bridge.host":"kel.example",)"
            R"("quorvel.server.bridge.port":"7443","quorvel.rest.base-url":"https://rest.example"}})");
        SettleDbJobs();  // the account's stores open
    }
    void GreetServer() { servers.Connect(); }
    void AcceptHi() { servers.Answer("HI", R"({"errorCode":0,"nick":"하나"})"); }

    // The synchronisation that begins then finds nothing new.
    void CompleteSync() {
        SettleDbJobs();
        for (const char* name : {"Subscribe", "SyncOrg", "SyncBuddy"}) servers.Answer(name, "{}");
        SettleDbJobs();
    }

    void CompleteLogin(const std::string& userId = "u1") {
        BeginLogin();
        AcceptPassword(userId);
        TellSettings();
        GreetServer();
        AcceptHi();
        ASSERT_TRUE(kelClient.IsSignedIn());
        CompleteSync();
        TakeCalls();
        page.posts.clear();
        window.asked.clear();
        servers.TakeAsked();
    }

    // The page of the window that this request opens.
    FakePageHost& OpenPopup(const QString& request) {
        Ask((R"({"action":"openWindow",)" + request + "}").toUtf8());
        SettleDbJobs();
        popupPages.back()->CompleteNavigation();
        TakeCalls();
        page.posts.clear();
        popupPages.back()->scripts.clear();
        return *popupPages.back();
    }

    // Whoever would sign in by himself would have begun by then.
    void ExpectNobodySignsInLater() {
        clock.Advance(std::chrono::minutes(10));
        EXPECT_FALSE(kelClient.IsConnected() || kelClient.IsLoggingIn());
        EXPECT_THAT(servers.TakeAsked(), testing::IsEmpty());
        EXPECT_EQ(TakeCalls(), QStringList());
    }

    ManualClock clock;
};
