// The server's settings name an address, and the installation has one of its own: a sign-in finds the server
// at either.

#include <QFile>

#include "messenger/login/PortalLaunch.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/TrustedServers.h"
#include "tests/messenger/bridge/SignInFixture.h"
#include "tests/messenger/common/TemporarySettings.h"

using namespace std::chrono_literals;
using testing::IsEmpty;

namespace {

constexpr char kConfigured[] = "https://rest.example:443";
constexpr char kInstalled[] = "https://app.example:443";
constexpr char kForeignPage[] = "<html>";

class TwoAddresses : public SignInFixture {
protected:
    // Where the newest request went, which must be this one.
    std::string AskedAt(const std::string& name) {
        EXPECT_TRUE(servers.IsWaiting(name)) << name;
        return servers.lastHttp.origin;
    }
    Json::Value SettingsAskedSince() { return servers.GetWaiting("SyncConfig")["lastSyncTime"]; }

    const TemporarySettings settings_{"[server]\nrestUrl=https://app.example\n"};
};

}  // namespace

TEST_F(TwoAddresses, AreAskedInTurnWhicheverWayTheUserSignsIn) {
    CompleteLogin();
    Ask(R"({"action":"logout"})");
    struct Way {
        const char* request;
        const char* sent;
    };
    for (const auto& [request, sent] :
         std::vector<Way>{{R"({"action":"login","userId":"hana","password":"secret"})", "Login"},
                          {R"({"action":"autoLogin"})", "RefreshToken"},
                          {R"({"action":"checkPortalTicket"})", "LoginSso"},
                          {R"({"action":"ssoLogin","userId":"u1","refreshToken":"Q-1"})", "RefreshToken"}}) {
        SCOPED_TRACE(request);
        credentials.SaveCredentialUserId("u1");
        credentials.SaveRefreshToken("R-1");
        PendingPortalTicket() = "T-1";
        Ask(request);
        EXPECT_EQ(AskedAt(sent), kConfigured);
        servers.Answer(sent, kForeignPage);
        EXPECT_EQ(AskedAt(sent), kInstalled);
        servers.Answer(sent, R"({"errorCode":0,"userId":"u1","accessToken":"A","refreshToken":"R-2"})");
        EXPECT_EQ(AskedAt("SyncConfig"), kInstalled);
        EXPECT_EQ(SettingsAskedSince(), 0);
        TellSettings();
        GreetServer();
        AcceptHi();
        EXPECT_TRUE(kelClient.IsSignedIn());
        EXPECT_EQ(httpClient.GetOrigin(), kInstalled);

        servers.LoseConnection();
        Ask(R"({"action":"logout"})");
        TakeCalls();
    }
}

TEST_F(TwoAddresses, LeaveARefusalByTheServerAsItIs) {
    BeginLogin();
    servers.Answer("Login", R"({"errorCode":1001})", 401);
    EXPECT_FALSE(servers.IsWaiting("Login"));
    EXPECT_EQ(TakeCalls(), QStringList(R"(_loginReject({"errorCode":1001}))"));
}

TEST_F(TwoAddresses, TakeTheRequestForTheSettingsInTurnToo) {
    BeginLogin();
    AcceptPassword();
    EXPECT_EQ(AskedAt("SyncConfig"), kConfigured);
    servers.Fail("SyncConfig");
    EXPECT_EQ(AskedAt("SyncConfig"), kInstalled);
    servers.Fail("SyncConfig");
    EXPECT_FALSE(servers.IsWaiting("SyncConfig"));
    EXPECT_EQ(httpClient.GetOrigin(), kConfigured) << "neither has answered";
}

TEST_F(TwoAddresses, ServePagesAsTheSettingsSayOnceTheServerAnswersThereOrTheyNameAnother) {
    const auto signIn = [&](bool isConfiguredDown, const char* settings) {
        BeginLogin();
        EXPECT_EQ(AskedAt("Login"), kConfigured);
        if (isConfiguredDown) servers.Fail("Login");
        AcceptPassword();
        servers.Answer("SyncConfig", settings);
        return GetRestBaseUrl();
    };
    TurnToRestUrl("https://app.example");
    EXPECT_EQ(signIn(true, "{}"), "https://app.example");
    EXPECT_EQ(signIn(false, "{}"), "https://rest.example");
    TurnToRestUrl("https://app.example");
    EXPECT_EQ(signIn(true, R"({"configs":{"quorvel.rest.base-url":"https://right.example"}})"),
              "https://right.example");
}

TEST_F(TwoAddresses, LeaveASessionWhereItIsWhenAnotherSignInFails) {
    BeginLogin();
    servers.Fail("Login");
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    PendingPortalTicket() = "T-1";
    Ask(R"({"action":"checkPortalTicket"})");
    EXPECT_EQ(AskedAt("LoginSso"), kConfigured);
    EXPECT_EQ(httpClient.GetOrigin(), kInstalled);
    servers.Fail("LoginSso");
    servers.Fail("LoginSso");
    EXPECT_EQ(httpClient.GetOrigin(), kInstalled);
}

// The program refreshes tokens also while it signs in, and a sign-in waits for that.
TEST_F(TwoAddresses, AreAskedInTurnForANewTokenUnlessTheLineStands) {
    CompleteLogin();
    httpClient.JoinRefresh({});
    servers.Fail("RefreshToken");
    EXPECT_FALSE(servers.IsWaiting("RefreshToken"));
    servers.LoseConnection();
    clock.Advance(1s);
    servers.Fail("RefreshToken");
    EXPECT_EQ(AskedAt("RefreshToken"), kInstalled);
}

// Where the server has moved, the old one may still run, or a gateway answers for it. Neither knows the
// tokens.
TEST_F(TwoAddresses, KeepASessionWhoseServerIsSilentWhenTheOtherOneRefusesItsToken) {
    CompleteLogin();
    servers.LoseConnection();
    for (const auto& [body, status] : std::vector<std::pair<const char*, int>>{
             {R"({"message":"Forbidden"})", 403}, {"", 403}, {R"({"errorCode":-2})", 401}}) {
        SCOPED_TRACE(body);
        httpClient.JoinRefresh({});
        servers.Fail("RefreshToken");
        EXPECT_EQ(AskedAt("RefreshToken"), kInstalled);
        servers.Answer("RefreshToken", body, status);
        EXPECT_EQ(httpClient.GetOrigin(), kConfigured);
        ASSERT_FALSE(httpClient.GetRefreshToken().isEmpty()) << "signed out";
        httpClient.CancelAll();
    }

    Ask(R"({"action":"autoLogin"})");
    servers.Fail("RefreshToken");
    servers.Answer("RefreshToken", R"({"errorCode":-2})", 401);
    ASSERT_FALSE(httpClient.GetRefreshToken().isEmpty());

    Ask(R"({"action":"autoLogin"})");
    servers.Answer("RefreshToken", R"({"errorCode":-2})", 401);
    EXPECT_TRUE(httpClient.GetRefreshToken().isEmpty()) << "its own one has refused it";
}

TEST_F(TwoAddresses, AreTrustedForRemoteControlOnceTheServerHasAnsweredThere) {
    QFile file(GetTrustedServersPath());
    file.remove();
    BeginLogin();
    servers.Fail("Login");
    AcceptPassword();
    TellSettings();
    GreetServer();
    AcceptHi();
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), R"({"servers":["https://app.example:443"],"version":1})");
}

// A page signs in by itself in part: it asks for the code that a phone reads, say.
TEST_F(TwoAddresses, ServeThePageWhileNobodyIsSignedIn) {
    Ask(R"({"action":"httpRequest","requestTag":"t","url":"/api/auth/code"})");
    servers.Fail("/api/auth/code");
    EXPECT_EQ(AskedAt("/api/auth/code"), kInstalled);
    servers.Answer("/api/auth/code", R"({"code":"1"})");
    EXPECT_THAT(page.posts.join("").toStdString(), testing::HasSubstr(R"("code":"1")"));
}

TEST_F(TwoAddresses, GetNoPasswordWithoutHttps) {
    DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "http://rest.example");
    BeginLogin();
    EXPECT_EQ(AskedAt("Login"), kInstalled);
    servers.Fail("Login");
    EXPECT_FALSE(servers.IsWaiting("Login"));
}
