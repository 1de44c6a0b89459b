// A handler whose account has stores, and whose servers the test plays. What pages hear and the ready events
// stand in one row (TakeHeard()).
#pragma once

#include <gmock/gmock.h>

#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/SubscribeMgr.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/messenger/store/StoreTools.h"

class OrgSyncFixture : public HandlerFixture {
protected:
    OrgSyncFixture() {
        MakeHandler();
        OpenStores("me");
        servers.SignIn("me");
    }
    ~OrgSyncFixture() override {
        CSubscribeMgr::GetInstance().SetSubscriber(nullptr);
        CSubscribeMgr::GetInstance().Clear();
    }

    // As after a restart of the program: only the stores know what was.
    void MakeHandler() {
        handler.reset();
        directory.Clear();
        handler = std::make_unique<COrgSyncHandler>(directory, servers.httpClient);
        Join(*handler);
        handler->SetReadyCallback([this](const QString& name) { bridge.heard += name; });
        CSubscribeMgr::GetInstance().SetSubscriber(handler.get());
    }

    void StartSession() {
        handler->StartInitialSync();
        SettleDbJobs();
    }
    // A session whose organisation and buddy list have come.
    void Begin(const std::string& organisation = kOrganisation) {
        StartSession();
        Answer("SyncOrg", organisation);
        Answer("SyncBuddy", "{}");
        servers.TakeAsked();
        TakeHeard();
    }

    // The body of the SyncOrg request that waits.
    Json::Value GetOrgRequest() { return servers.GetWaiting("SyncOrg"); }
    OrgDB& GetOrgDB() { return *DBMgr::GetInstance().Get<OrgDB>(); }
    std::string GetStoredIds() {
        return SelectValues(GetOrgDB(), "deptId", "depts") + SelectValues(GetOrgDB(), "userId", "users");
    }

    static constexpr char kOrganisation[] = R"({"lastSyncTime":100,"orgEventOffset":7,
        "depts":[{"deptId":"d1","parentDept":"","deptName":"회사"},{"deptId":"d2","parentDept":"d1"}],
        "users":[{"userId":"me","deptId":"d2","userInfo":{"userName":"나"}},
                 {"userId":"kim","deptId":"d2","userInfo":{"userName":"김"}}]})";

    CUserDirectory directory;
    std::unique_ptr<COrgSyncHandler> handler;
};
