// The real session over the real line to the stand-in organisation: it comes back after every loss, loses
// nothing, stays out where it must, and never holds up the UI thread.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <memory>

#include "messenger/common/Instance.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/NetworkManager.h"
#include "messenger/net/ReconnectScheduler.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/net/trial/LongestGap.h"
#include "tests/trial_organisation/TrialOrganisation.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr std::chrono::milliseconds kSecond = 50ms;
constexpr int kKick = 0x0A10;

// Does with session and scheduler what the bridge and the login handler do.
class Messenger : private IKelSessionListener {
public:
    explicit Messenger(const TrialOrganisation& organisation) : kelPort_(organisation.GetKelPort()) {
        session_.SetListener(this);
        session_.SetOnAccessToken([this](const QString& token) { rest_.SetAccessToken(token); });
        rest_.Open(organisation.GetRestUrl());
    }

    void SignIn(const char* loginId) {
        Json::Value login;
        login["loginId"] = loginId;
        login["password"] = "trial";
        GetTokens("/api/auth/login", login, [this](const CLoginResponse& reply) {
            if (session_.IsConnected() || session_.IsLoggingIn()) session_.Disconnect("RELOGIN");
            scheduler_.Disable();
            scheduler_.Enable();
            SayHi(reply);
        });
    }
    void SignOut() { End("USER_LOGOUT"); }

    bool IsSignedIn() const { return session_.IsSignedIn(); }
    bool IsLoggingIn() const { return session_.IsLoggingIn(); }

    int failures = 0;
    std::vector<std::string> pushes;

private:
    void AutoLogin() {
        Json::Value refresh;
        refresh["refreshToken"] = rest_.GetRefreshToken().toStdString();
        GetTokens("/api/auth/refresh", refresh, [this](const CLoginResponse& reply) { SayHi(reply); });
    }
    void GetTokens(const char* path, const Json::Value& request, ResponseCallback<CLoginResponse> onOk) {
        rest_.Send<CLoginResponse>(CHttpRequest::MakePost(path, request), std::move(onOk),
                                   [this](int, const QString&) { OnFailure(); });
    }
    void SayHi(const CLoginResponse& login) {
        rest_.SetTokens(login.accessToken, login.refreshToken);
        session_.HiAsync("localhost", kelPort_, login.userId, login.accessToken,
                         [this](bool ok, const CHiResponse&) { ok ? scheduler_.OnSuccess() : OnFailure(); });
    }
    void OnFailure() {
        ++failures;
        scheduler_.OnFailure();
    }
    void End(const char* cause) {
        scheduler_.Disable();
        session_.Disconnect(cause);
    }

    void OnPush(int commandCode, const Json::Value& body) override {
        if (commandCode == kKick) return End("DUAL_KICK");
        pushes.push_back(JsonGetString(body, "contents"));
    }
    void OnConnectionState(KelConnection connection) override {
        if (connection == KelConnection::Up) scheduler_.OnConnectionUp();
        if (connection == KelConnection::Down) scheduler_.Schedule();
    }
    void OnTransportStatus(KelTransportState) override {}
    void OnTransportError(int) override {}

    const int kelPort_;
    HttpPool pool_;
    CHttpClient rest_{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        pool_.Send(std::move(request), std::move(onAnswer));
    }};
    NetworkThread network_;
    NetworkManager line_{network_, kSecond};
    KelClient session_{line_, kSecond};
    CReconnectScheduler scheduler_{[this] { AutoLogin(); }, kSecond};
};

class Session : public testing::Test {
protected:
    Session() {
        SetFault("");
        TakeSignIns();
    }
    ~Session() override {
        messenger.reset();
        EXPECT_LT(longestGap.GetMs(), 50);
    }

    void SignIn(const char* loginId = "hana") {
        messenger->SignIn(loginId);
        ASSERT_TRUE(WaitUntil([&] { return messenger->IsSignedIn(); }));
        TakeSignIns();
    }
    void BeginSignInAtSilentServer() {
        SetFault("silent");
        messenger->SignIn("hana");
        ASSERT_TRUE(WaitUntil([&] { return organisation.TakeHeard().contains("Kel connection"); }));
        SetFault("");
    }
    void WaitForFailure() {
        const int before = messenger->failures;
        EXPECT_TRUE(WaitUntil([&] { return messenger->failures > before; }));
    }

    void SetFault(const std::string& fault) {
        organisation.Do("/trial/faults", R"({"kel": ")" + fault + "\"}");
    }
    QStringList TakeSignIns() { return organisation.TakeHeard().filter("HI "); }

    LongestGap longestGap;
    TrialOrganisation& organisation = TrialOrganisation::Get();
    std::unique_ptr<Messenger> messenger = std::make_unique<Messenger>(organisation);
};

QString ReadSessionLog() {
    QString text;
    for (const QFileInfo& info : QDir(GetLogFolder()).entryInfoList({"session_*"})) {
        QFile file(info.filePath());
        if (file.open(QIODevice::ReadOnly)) text += file.readAll();
    }
    return text;
}

}  // namespace

TEST_F(Session, ComesBackByItselfWhateverTheServerDoes) {
    SignIn();
    for (const char* fault : {"silent", "closing", "HI unanswered", "HI refused"}) {
        SCOPED_TRACE(fault);
        SetFault(fault);
        organisation.Do("/trial/kel/stop");
        organisation.Do("/trial/kel/start");
        WaitForFailure();
        EXPECT_FALSE(messenger->IsSignedIn());

        SetFault("");
        EXPECT_TRUE(WaitUntil([&] { return messenger->IsSignedIn(); }));
    }
}

TEST_F(Session, ComesBackWhenTheServerWasGoneForAMinute) {
    SignIn();
    organisation.Do("/trial/kel/stop");
    Wait(60 * kSecond);
    EXPECT_GT(messenger->failures, 1);

    organisation.Do("/trial/kel/start");
    EXPECT_TRUE(WaitUntil([&] { return messenger->IsSignedIn(); }));
}

TEST_F(Session, HearsWhatTheServerSaysRightBeforeItCloses) {
    SignIn();
    for (int round = 0; round < 3; ++round) {
        messenger->pushes.clear();
        organisation.Do(
            "/trial/kel/push",
            R"({"user_ids": ["u1"], "command": 640, "body": {"contents": "last"}, "then_close": true})");
        EXPECT_TRUE(WaitUntil([&] { return !messenger->IsSignedIn(); }));
        EXPECT_THAT(messenger->pushes, ElementsAre("last"));
        EXPECT_TRUE(WaitUntil([&] { return messenger->IsSignedIn(); }));
    }
}

TEST_F(Session, BelongsToTheNewerOfTwoSignIns) {
    BeginSignInAtSilentServer();
    messenger->SignIn("duri");

    EXPECT_TRUE(WaitUntil([&] { return messenger->IsSignedIn(); }));
    Wait(10 * kSecond);
    EXPECT_TRUE(messenger->IsSignedIn());
    EXPECT_THAT(TakeSignIns(), ElementsAre("HI u2"));
    EXPECT_EQ(messenger->failures, 1) << "the older one";
}

TEST_F(Session, StaysOutAfterAKick) {
    SignIn();
    organisation.Do("/trial/kel/kick", R"({"user_id": "u1"})");
    EXPECT_TRUE(WaitUntil([&] { return !messenger->IsSignedIn(); }));
    Wait(10 * kSecond);

    EXPECT_THAT(TakeSignIns(), IsEmpty());
}

TEST_F(Session, StaysOutAfterASignOutWhileItConnects) {
    BeginSignInAtSilentServer();
    messenger->SignOut();
    Wait(10 * kSecond);

    EXPECT_FALSE(messenger->IsSignedIn() || messenger->IsLoggingIn());
    EXPECT_THAT(TakeSignIns(), IsEmpty());
}

TEST_F(Session, SendsNoTokenToAServerThatIsNotTheOneItClaimsToBe) {
    QFile settings(GetDataFilePath("app.ini"));
    ASSERT_TRUE(settings.open(QIODevice::WriteOnly));
    settings.write("[dev]\nsessionLog=1\n");
    settings.close();
    InitSessionLog();
    for (const auto& [fault, reason] :
         {std::pair("other host", "hostname mismatch"), std::pair("expired", "certificate has expired")}) {
        SetFault(fault);
        messenger->SignIn("hana");
        WaitForFailure();
        EXPECT_TRUE(ReadSessionLog().contains(QString("[Net] TLS 핸드셰이크 실패 (0) — ") + reason))
            << ReadSessionLog().toStdString();
    }
    EXPECT_THAT(TakeSignIns(), IsEmpty());
}

TEST_F(Session, CanBeEndedWhileTheServerIsSilent) {
    for (const char* fault : {"silent", "HI unanswered"}) {
        SetFault(fault);
        messenger->SignIn("hana");
        ASSERT_TRUE(WaitUntil([&] { return messenger->IsLoggingIn(); }));
        messenger = std::make_unique<Messenger>(organisation);
    }
}
