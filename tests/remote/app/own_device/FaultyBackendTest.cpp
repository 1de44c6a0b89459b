// The backend fails for an hour, in all the ways that it can. Meanwhile the user reads why nobody reaches
// this PC, the backend isn't overrun, and afterwards this PC is within reach without anybody's help.
#include "platform/Clock.h"
#include "remote/app/own_device/OwnDeviceController.h"
#include "tests/remote/app/own_device/StandbyFixture.h"

using namespace std::chrono_literals;

namespace {

constexpr int kMostRequests = 400;  // a healthy hour has 120

struct Fault {
    const char* name;
    std::vector<std::string> requests;  // that fail
    FakeBackend::Reply reply;
    std::string message;

    friend void PrintTo(const Fault& fault, std::ostream* out) { *out << fault.name; }
};

const std::vector<std::string> kAll = {"register", "wait", "refresh"};
const rcjson::Object kOffer = {{"hostNonce", "nonce"}};

const Fault kFaults[] = {
    {"Gone", kAll, {.failure = "connect"}, "서버에 연결할 수 없어요 — 네트워크 오류 (connect)"},
    {"Silent", kAll, {.after = 24h}, "서버에 연결할 수 없어요 — 응답 없음"},
    {"AnswersAtOnce", {"wait"}, {}, ""},
    {"RefusesTheLogin", {"register", "wait"}, {.status = 401}, "서버에 연결할 수 없어요 — 인증 거부(401)"},
    {"ForbidsIt",
     kAll,
     {.status = 403},
     "이 계정은 원격제어 권한이 없어요. 관리자에게 원격 기능을 요청해 주세요."},
    {"HasItSwitchedOff", kAll, {.status = 404}, "서버에서 내 기기 원격이 꺼져 있어요."},
    {"HasAnotherOwner",
     kAll,
     {.status = 409},
     "같은 기기 ID 를 다른 계정이 쓰고 있어요. 잠시 뒤 다시 시도해요."},
    {"ForgetsTheDeviceAgain", {"wait"}, {.status = 410}, "서버에 연결할 수 없어요 — 서버 응답 410"},
    {"HasTooManyWaits", kAll, {.status = 429}, ""},
    {"IsTooNew", kAll, {.status = 426}, "서버에 연결할 수 없어요 — 서버 응답 426"},
    {"IsOverloaded", kAll, {.status = 503}, "서버에 연결할 수 없어요 — 서버 응답 503"},
    // Nobody notices before the login has to be renewed.
    {"AnswersNonsense", kAll, {}, "서버에 연결할 수 없어요 — 서버 응답 502"},
    {"RepeatsARequestToABusyRunner",
     {"wait"},
     {.json = kOffer},
     "다른 원격 세션이 진행 중이라 연결을 받지 못했어요."},
};

class FaultyBackendTest : public StandbyFixture, public ::testing::WithParamInterface<Fault> {
protected:
    void ExpectToSurviveTheHour() {
        const auto healthy = backend_.answers;
        for (const std::string& request : GetParam().requests) {
            backend_.answers[request] = [](const auto&) { return GetParam().reply; };
        }
        runner_.answers["startOwnDevice"] = rc::MethodAnswer::Error("BUSY", "");
        const size_t before = backend_.requests.size();
        RunFor(1h);
        EXPECT_LE(backend_.requests.size() - before, kMostRequests);
        EXPECT_EQ(GetMessage(), GetParam().message);

        backend_.answers = healthy;
        backend_.answers["wait"] = [](const auto&) { return FakeBackend::Reply{.json = kOffer}; };
        runner_.answers["startOwnDevice"] = rc::MethodAnswer::Success();
        runner_.calls.clear();
        RunFor(2min);
        EXPECT_TRUE(runner_.calls.contains("startOwnDevice"));
    }
};

TEST_P(FaultyBackendTest, IsSurvivedFromTheStart) {
    StoreLogin();
    Start();
    ExpectToSurviveTheHour();
}

TEST_P(FaultyBackendTest, IsSurvivedWhileThisPcWaits) {
    StoreLogin();
    Start();
    RunFor(1min);
    EXPECT_EQ(GetPhase(), rc::OwnDevicePhase::Waiting);
    ExpectToSurviveTheHour();
}

INSTANTIATE_TEST_SUITE_P(Backend, FaultyBackendTest, testing::ValuesIn(kFaults));

}  // namespace
