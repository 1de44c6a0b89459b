// Answers of a server gone mad: real ones, damaged at random. What this finds shows as a crash, a sanitizer's
// report or an exception.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/net/KelResponses.h"
#include "messenger/net/ResponseHandlers.h"
#include "platform/net/WireFrame.h"
#include "tests/Damage.h"

namespace {

const std::vector<std::string> kAnswers = {
    R"({"errorCode":0,"userId":"u1","loginId":"u1","sessionKey":"s","accessToken":"T2","userInfo":{"a":1},"nick":"김"})",
    R"({"resultCode":0,"resultMsg":"ok","lastSyncTime":1800000000000,"nowTime":"1800000000000"})",
    R"({"errorCode":0,"configs":[{"key":"k","value":"v","category":"c"},{"key":"k","value":"w"}],"lastSyncTime":1})",
    R"({"errorCode":-2,"errorMessage":"x","accessToken":"a","refreshToken":"r","syncCache":{"v":1,"domains":["noti"]}})",
    R"({"errorCode":0,"userName":"n","loginStatus":"OK","candidates":[{"userId":"u"}],"configs":{"a":"b"}})"};

template <typename... Responses>
void ReadAsEach(const CHttpResponse& answer) {
    (MakeKelResponseHandler<Responses>([](const Responses&) {})(answer.body), ...);
    (MakeHttpResponseHandler<Responses>([](const Responses&) {}, [](int, const QString&) {})(answer), ...);
}

void ReadAnswer(std::string_view body) {
    const CHttpResponse answer{
        .status = 200, .body = ParseJsonUtf8(body), .rawBody = std::string(body), .error = {}};
    ReadAsEach<CHiResponse, CLoginResponse, CRefreshTokenResponse, CSyncConfigResponse, CNoopResponse,
               CTimeResponse>(answer);
}

}  // namespace

TEST(Fuzz, NoAnswerOfAServerIsTooOddToBeRead) {
    Damage::RepeatWithSeeds([](Damage& damage) {
        std::string stream;
        for (int i = 0; i < 3; ++i) {
            std::string body = damage.PickOne(kAnswers);
            damage.Apply(body);
            stream += MakeWireFrame(0x0A01, i, body).value();
        }
        if (damage.Number(1)) damage.Apply(stream);

        std::string_view rest = stream;
        while (const std::optional<WireFrame> frame = ParseWireFrame(rest))
            ASSERT_NO_THROW(ReadAnswer(frame->body));
        ASSERT_TRUE(rest.size() < kWireHeaderSize || GetWireFrameSize(rest) > rest.size());
    });
}
