// Answers of a server gone mad: real ones, damaged at random. Runs for five seconds, or for as many as
// MORVANE_FUZZ_SECONDS says. What it finds shows as a crash, a sanitizer's report or an exception.

#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/net/KelResponses.h"
#include "messenger/net/ResponseHandlers.h"
#include "platform/net/WireFrame.h"

namespace {

const std::vector<std::string> kAnswers = {
    R"({"errorCode":0,"userId":"u1","loginId":"u1","sessionKey":"s","accessToken":"T2","userInfo":{"a":1},"nick":"김"})",
    R"({"resultCode":0,"resultMsg":"ok","lastSyncTime":1800000000000,"nowTime":"1800000000000"})",
    R"({"errorCode":0,"configs":[{"key":"k","value":"v","category":"c"},{"key":"k","value":"w"}],"lastSyncTime":1})",
    R"({"errorCode":-2,"errorMessage":"x","accessToken":"a","refreshToken":"r","syncCache":{"v":1,"domains":["noti"]}})",
    R"({"errorCode":0,"userName":"n","loginStatus":"OK","candidates":[{"userId":"u"}],"configs":{"a":"b"}})"};

const std::vector<std::string> kOddities = {"null",
                                            "true",
                                            "-1",
                                            "1e999",
                                            "0.5",
                                            "18446744073709551615",
                                            "-9223372036854775809",
                                            "[",
                                            "]",
                                            "{",
                                            "}",
                                            "\"",
                                            ",",
                                            ":",
                                            "\\u0000",
                                            "\\ud800",
                                            "\xFF\xFE",
                                            "\xEF\xBB\xBF",
                                            R"("errorCode":)",
                                            R"("nowTime":)",
                                            R"("configs":)",
                                            std::string(2000, '[')};

class Damage {
public:
    explicit Damage(unsigned seed) : random_(seed) {}

    template <typename Item>
    const Item& PickOne(const std::vector<Item>& items) {
        return items[Number(items.size() - 1)];
    }

    void Apply(std::string& text) {
        for (size_t times = Number(4); times > 0; --times) {
            const size_t at = Number(text.size());
            const size_t length = Number(12);
            switch (Number(3)) {
                case 0:
                    text.replace(at, length, PickOne(kOddities));
                    break;
                case 1:
                    text.erase(at, length);
                    break;
                case 2:
                    text.insert(at, text.substr(Number(text.size()), length));
                    break;
                default:
                    if (at < text.size()) text[at] = static_cast<char>(Number(255));
            }
        }
    }

    size_t Number(size_t highest) { return std::uniform_int_distribution<size_t>(0, highest)(random_); }

private:
    std::mt19937 random_;
};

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
    using std::chrono::steady_clock;
    const char* seconds = std::getenv("MORVANE_FUZZ_SECONDS");
    const auto end = steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 5);

    for (unsigned seed = 1; steady_clock::now() < end; ++seed) {
        SCOPED_TRACE(seed);
        Damage damage(seed);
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
    }
}
