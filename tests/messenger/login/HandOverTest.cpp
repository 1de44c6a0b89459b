// A login that isn't saved, on its way to the process that an update starts.

#include "messenger/common/Instance.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/sync/SyncSeqEngine.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/page/HandlerFixture.h"
#include "tests/platform/FakeKeyring.h"

namespace {

class HandOver : public HandlerFixture {
protected:
    HandOver() {
        Join(handler);
        UseTestKey();
        DBMgr::GetInstance().OpenCommonStore();
        DBMgr::GetInstance().SetConfig("quorvel.rest.base-url", "https://rest.example");
    }
    ~HandOver() override { DBMgr::GetInstance().ResetServerConfig(); }

    void SignIn() {
        handler.Login(ParseJsonText(R"({"userId":"hana","password":"secret"})"));
        servers.Answer("Login", R"({"userId":"u1","accessToken":"A","refreshToken":"R-1"})");
    }
    void Begin() {
        argument.reset();
        handler.GetRestartResumeCredential([this](const QString& given) { argument = given; });
    }
    QString End() {
        EXPECT_TRUE(WaitUntil([this] { return argument.has_value(); }));
        return argument.value_or("");
    }

    FakeKeyring keyring;
    CredentialStore credentials{keyring};
    CUserDirectory directory;
    CSyncSeqEngine syncEngine{servers.router};
    CLoginHandler handler{servers.kelClient, servers.httpClient, directory, credentials, syncEngine};
    std::optional<QString> argument;
};

}  // namespace

TEST_F(HandOver, WaitsForTokensThatAreOnTheirWay) {
    Begin();
    EXPECT_EQ(End(), "") << "nobody is signed in";
    SignIn();
    handler.RefreshAccessToken([](TokenRefresh) {});
    Begin();
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A","refreshToken":"R-2"})");
    const std::optional<ResumeLogin> login = TakeRestartResumeLogin(keyring, {End()});
    ASSERT_TRUE(login);
    EXPECT_EQ(login->userId, "hana");
    EXPECT_EQ(login->refreshToken, "R-2");

    // The keyring takes its time, and new tokens come meanwhile.
    Begin();
    handler.RefreshAccessToken([](TokenRefresh) {});
    servers.Answer("RefreshToken", R"({"userId":"u1","accessToken":"A","refreshToken":"R-3"})");
    EXPECT_EQ(TakeRestartResumeLogin(keyring, {End()}).value_or(ResumeLogin()).refreshToken, "R-3");
}

TEST_F(HandOver, LeavesNothingOfAUserWhoIsSignedOutMeanwhile) {
    SignIn();
    Begin();
    handler.Logout({});
    EXPECT_EQ(End(), "");
    EXPECT_TRUE(WaitUntil([this] { return !keyring.Holds(MakeRestartCredentialName()); }));
}

TEST_F(HandOver, LeavesASavedLoginWhereItIs) {
    SignIn();
    credentials.SaveCredentialUserId("hana");
    credentials.SaveRefreshToken("R-1");
    Begin();
    EXPECT_EQ(End(), "");
}
