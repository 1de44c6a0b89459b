#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "messenger/net/HttpClient.h"
#include "messenger/net/KelResponses.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/net/trial/LongestGap.h"
#include "tests/trial_organisation/TrialOrganisation.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// A signed-in client that refreshes its token, and signs out, as the login handler does.
class Rest : public testing::Test {
protected:
    Rest() {
        organisation.Do("/trial/faults", "{}");
        client.Open(organisation.GetRestUrl());
        client.SetRefreshRunner([this](CHttpClient::RefreshCallback onDone) { Refresh(std::move(onDone)); });
        client.SetOnRefreshRefused([this] {
            client.Reset();
            heard.push_back("signed out");
        });
        SignIn();
        organisation.TakeHeard();
    }
    ~Rest() override { EXPECT_LT(longestGap.GetMs(), 50); }

    void SignIn() {
        Json::Value login;
        login["loginId"] = "hana";
        login["password"] = "trial";
        client.Send<CLoginResponse>(
            CHttpRequest::MakePost("/api/auth/login", login),
            [this](const CLoginResponse& reply) { client.SetTokens(reply.accessToken, reply.refreshToken); },
            [](int, const QString& text) { FAIL() << text.toStdString(); });
        ASSERT_TRUE(WaitUntil([this] { return !client.GetAccessToken().isEmpty(); }));
    }
    void Refresh(CHttpClient::RefreshCallback onDone) {
        Json::Value refresh;
        refresh["refreshToken"] = client.GetRefreshToken().toStdString();
        client.Send<CRefreshTokenResponse>(
            CHttpRequest::MakePost("/api/auth/refresh", refresh),
            [this, onDone](const CRefreshTokenResponse& reply) {
                client.SetTokens(reply.accessToken, reply.refreshToken);
                onDone(TokenRefresh::Done);
            },
            [onDone](int code, const QString&) {
                onDone(code == 401 ? TokenRefresh::Refused : TokenRefresh::Failed);
            });
    }

    void Send(int requests) {
        CHttpRequest request = CHttpRequest::MakePost("/api/comm/anything", Json::objectValue);
        request.replayOn401 = true;
        for (int number = 0; number < requests; ++number) {
            client.Send(request, [this](const CHttpResponse& response) {
                heard.push_back(response.status ? std::to_string(response.status)
                                                : response.error.toStdString());
            });
        }
    }
    std::vector<std::string> WaitForAnswers(size_t count) {
        WaitUntil([&] { return heard.size() >= count; });
        return heard;
    }

    LongestGap longestGap;
    TrialOrganisation& organisation = TrialOrganisation::Get();
    HttpPool pool;
    CHttpClient client{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        pool.Send(std::move(request), std::move(onAnswer));
    }};
    std::vector<std::string> heard;
};

}  // namespace

TEST_F(Rest, AnswersTenCallsAfterOneRefreshWhenTheTokenRunsOutInTheirMiddle) {
    Send(5);
    organisation.Do("/trial/rest/expire_tokens");
    Send(5);
    EXPECT_EQ(WaitForAnswers(10), std::vector<std::string>(10, "200"));
    EXPECT_EQ(organisation.TakeHeard().count("POST /api/auth/refresh"), 1);
}

TEST_F(Rest, SignsOutWhenTheTokenIsNotRefreshed) {
    organisation.Do("/trial/rest/expire_tokens");
    organisation.Do("/trial/faults", R"({"rest": {"/api/auth/refresh": 401}})");
    Send(1);
    EXPECT_THAT(WaitForAnswers(2), ElementsAre("signed out", "401"));
}

TEST_F(Rest, TakesNoAnswerThatIsCutShort) {
    organisation.Do("/trial/faults", R"({"rest": {"/api/comm/": "cut short"}})");
    Send(1);
    EXPECT_THAT(WaitForAnswers(1),
                ElementsAre("응답 본문이 중간에 끊김: Content-Length 16 중 8바이트 수신 (HTTP 200)"));
}

TEST_F(Rest, SendsNoTokenToAServerThatIsNotTheOneItClaimsToBe) {
    for (const char* host : {"elsewhere", "expired"}) {
        client.Open(organisation.GetRestUrl().replace("localhost", QString(host) + ".localhost"));
        Send(1);
    }
    EXPECT_THAT(WaitForAnswers(2), Each(StartsWith("HTTP 요청 실패: 60 ")));
    EXPECT_THAT(organisation.TakeHeard(), IsEmpty());
}
