#include "remote/app/own_device/OwnDeviceApi.h"

#include "tests/remote/app/own_device/StandbyFixture.h"

using namespace std::chrono_literals;

namespace {

class OwnDeviceApiTest : public StandbyFixture {
protected:
    rc::HostTokens SignIn() {
        return Await(services_.api.RedeemPairCode(server_, "ABCD1234", "id/1", "사무실"));
    }
};

TEST_F(OwnDeviceApiTest, SignsInRegistersAndWaits) {
    const rc::HostTokens tokens = SignIn();
    EXPECT_EQ(tokens.GetDisplayName(), "김하나");
    EXPECT_EQ(tokens.server, kServer);
    EXPECT_TRUE(
        Await(services_.api.Register(server_, tokens, "id/1", "사무실", rc::OwnDeviceApi::Resume::Yes)));
    EXPECT_TRUE(backend_.requests.back().body->at("resume").AsBool());

    backend_.answers["wait"] = [](const auto&) {
        return FakeBackend::Reply{
            .json = {{"hostNonce", "n"}, {"viewer", rcjson::Object{{"deviceType", "ios"}}}}, .after = 34s};
    };
    const rc::WaitResult result = Await(services_.api.Wait(server_, tokens, "id/1"));
    EXPECT_EQ(result.hostNonce, "n");
    EXPECT_EQ(result.GetViewerLabel(), "iPhone");
    EXPECT_EQ(rc::WaitResult{.name = std::string(10'000, 'x')}.GetViewerLabel(), QString(40, 'x'));
    EXPECT_EQ(backend_.requests.back().path, "/api/remote/own-hosts/id%2F1/wait");
    EXPECT_EQ(backend_.requests.back().accessToken, tokens.accessToken);
}

TEST_F(OwnDeviceApiTest, SaysWhyTheBackendRefuses) {
    const rc::HostTokens tokens = SignIn();
    struct Case {
        rcjson::Object json;
        std::string code;
        std::optional<std::chrono::seconds> retryAfter;
    };
    for (const auto& [json, code, retryAfter] : std::vector<Case>{
             {{{"error", rcjson::Value()}, {"code", "too_many"}, {"retryAfterSec", 7}}, "too_many", 7s},
             {{{"error", 3}, {"code", "hidden"}, {"retryAfterSec", 0}}, "", {}},
         }) {
        backend_.answers["refresh"] = [&](const auto&) {
            return FakeBackend::Reply{.status = 429, .json = json};
        };
        try {
            Await(services_.api.Refresh(server_, tokens));
            FAIL() << "It took a refusal for an answer";
        } catch (const rc::OwnDeviceApiException& refusal) {
            EXPECT_EQ(refusal.status, 429);
            EXPECT_EQ(refusal.code, code);
            EXPECT_EQ(refusal.retryAfter, retryAfter);
        }
    }
}

TEST_F(OwnDeviceApiTest, TellsSilenceFromALostLine) {
    const rc::HostTokens tokens = SignIn();
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.after = 1h}; };
    EXPECT_THROW(Await(services_.api.Wait(server_, tokens, "id")), rc::ApiTimeout);
    backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.failure = "dns"}; };
    EXPECT_THROW(Await(services_.api.Wait(server_, tokens, "id")), rc::ApiNetworkFailure);
}

}  // namespace
