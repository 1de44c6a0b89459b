#include "messenger/page/ClientSecurityPolicy.h"

#include "messenger/common/Json.h"
#include "tests/messenger/net/FakeServers.h"

namespace {

constexpr char kForbidden[] =
    R"({"clientSecurity":{"v":1,"status":"ok","device":"PC","items":{"devtools":" DENY "}}})";

class ClientSecurityPolicy : public ::testing::Test {
protected:
    ~ClientSecurityPolicy() override { ResetClientSecurityPolicy(); }

    void Fetch(const QString& userId) { FetchClientSecurityPolicy(servers.httpClient, userId); }
    void Answer(const std::string& json, int httpStatus = 200) {
        servers.Answer("GetClientConfig", json, httpStatus);
    }

    FakeServers servers;
};

}  // namespace

TEST_F(ClientSecurityPolicy, ForbidsByOnePreciseAnswerOnly) {
    EXPECT_TRUE(ParseClientSecurityPolicy(ParseJsonUtf8(kForbidden)));
    for (const auto& [part, other] :
         std::vector<std::pair<std::string, std::string>>{{"\"v\":1", "\"v\":2"},
                                                          {"\"ok\"", "\"OK\""},
                                                          {"\"PC\"", "\"pc\""},
                                                          {"\" DENY \"", "\"allow\""},
                                                          {"\" DENY \"", "true"},
                                                          {"{\"devtools\":\" DENY \"}", "\"deny\""}}) {
        std::string body = kForbidden;
        body.replace(body.find(part), part.size(), other);
        EXPECT_FALSE(ParseClientSecurityPolicy(ParseJsonUtf8(body))) << body;
    }
}

TEST_F(ClientSecurityPolicy, IsThatOfTheUserWhoIsSignedIn) {
    Fetch("u1");
    Answer(kForbidden);
    EXPECT_TRUE(IsDevtoolsDenied());

    Fetch("u1");
    EXPECT_TRUE(IsDevtoolsDenied()) << "until the answer says otherwise";
    Fetch("u2");
    EXPECT_FALSE(IsDevtoolsDenied());
    Answer(kForbidden);
    EXPECT_FALSE(IsDevtoolsDenied()) << "the answer for u1";
    Answer(kForbidden);
    EXPECT_TRUE(IsDevtoolsDenied());

    Fetch("u2");
    ResetClientSecurityPolicy();
    Answer(kForbidden);
    EXPECT_FALSE(IsDevtoolsDenied());
}

TEST_F(ClientSecurityPolicy, AllowsWhenTheServerFails) {
    Fetch("u1");
    Answer(kForbidden);
    Fetch("u1");
    Answer(kForbidden, 500);
    EXPECT_FALSE(IsDevtoolsDenied());
}
