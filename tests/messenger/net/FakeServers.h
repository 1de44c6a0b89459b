// The organisation's servers in a test's hands, under a real session, REST client and router:
//
//     FakeServers servers;
//     servers.SignIn("u1");
//     handler.StartInitialSync();
//     servers.Answer("SyncOrg", R"({"depts":[...]})");
#pragma once

#include "messenger/net/KelClient.h"
#include "messenger/net/RequestRouter.h"
#include "tests/messenger/net/FakeNetwork.h"

class FakeServers : public FakeNetwork {
public:
    FakeServers() {
        httpClient.Open("https://rest.example");
        router.SetDefaultMode(RequestRoad::Rest);
        router.SetCommandMode(KelCommand::Subscribe, RequestRoad::Kel);
    }

    // Connects, and accepts HI. What that needed is not in the row of requests.
    void SignIn(const QString& userId) {
        router.SetUserId(userId);
        kelClient.HiAsync("kel.example", 7443, userId, "access", {});
        Connect();
        Answer("HI", "{}");
        TakeAsked();
    }

    KelClient kelClient{transport};
    CHttpClient httpClient{sendHttp};
    CRequestRouter router{kelClient, httpClient};
};
