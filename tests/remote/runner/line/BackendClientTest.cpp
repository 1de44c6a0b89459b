#include "remote/runner/line/BackendClient.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <vector>

#include "remote/common/Text.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"

using namespace std::chrono_literals;
using Connection = LocalServer::Connection;
using testing::HasSubstr;

namespace rc {
namespace {

std::string MakeAnswer(const std::string& body, const std::string& statusAndHeaders = "200 OK") {
    return "HTTP/1.1 " + statusAndHeaders + "\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
}

class BackendClientTest : public testing::Test {
protected:
    BackendClientTest() { Authority::GetTrusted(); }

    BackendClient::OnResult Take() {
        return [this](const ExchangeResult& result) { result_ = result; };
    }
    std::string WaitForError() {
        EXPECT_TRUE(WaitUntil([&] { return result_.has_value(); }));
        return std::exchange(result_, {}).value_or(ExchangeResult{}).error;
    }
    std::string Exchange(const std::string& baseUrl) {
        client_.BackendExchange(baseUrl, "n", Take());
        return WaitForError();
    }

    std::optional<ExchangeResult> result_;
    BackendClient client_;
};

TEST_F(BackendClientTest, AsksEachQuestionInItsOwnWay) {
    Connection::Request request;
    const LocalServer server([&](Connection& connection) {
        request = connection.ReadRequest();
        connection.Write(MakeAnswer("", "401 Unauthorized"));
    });
    const std::string version = "\"appVersion\":\"" + AppVersionString() + "\"";

    client_.BackendExchange(server.GetOrigin() + "/x/", "n1", Take());
    EXPECT_EQ(WaitForError(), "세션 인증 실패 — 메신저에서 원격제어를 다시 시작하세요");
    EXPECT_THAT(request.head, testing::StartsWith("POST /x/api/remote/exchange HTTP/1.1\r\n"));
    EXPECT_THAT(request.head, HasSubstr("User-Agent: qz-remote-host/1.0\r\n"));
    EXPECT_THAT(request.head, HasSubstr("Content-Type: application/json; charset=utf-8\r\n"));
    EXPECT_THAT(request.head, HasSubstr("Accept: application/json\r\n"));
    EXPECT_EQ(request.body, "{" + version + ",\"nonce\":\"n1\"}");

    client_.BackendGuestExchange(server.GetOrigin(), "123456", Take());
    EXPECT_EQ(WaitForError(), "접속 코드가 맞지 않거나 만료되었습니다 — 상담원에게 다시 확인해 주세요");
    EXPECT_THAT(request.head, testing::StartsWith("POST /api/remote/guest-exchange "));
    EXPECT_EQ(request.body, "{" + version + ",\"code\":\"123456\",\"os\":\"windows\"}");

    client_.BackendGuestHosts(server.GetOrigin(), Take());
    EXPECT_EQ(WaitForError(), "세션 인증 실패 — 메신저에서 원격제어를 다시 시작하세요");
    EXPECT_THAT(request.head, testing::StartsWith("POST /api/remote/guest-hosts "));
    EXPECT_EQ(request.body, "{" + version + ",\"os\":\"windows\"}");
}

TEST_F(BackendClientTest, SendsNoSecretToAnAddressThatIsNotPlainHttps) {
    const char* const kNotHttps = "BE 주소는 자격정보 없는 HTTPS 주소여야 합니다";
    for (const auto& [url, error] :
         std::vector<std::pair<std::string, std::string>>{{"host.example", "BE 주소 형식 오류"},
                                                          {"http://localhost:1", kNotHttps},
                                                          {"https://kim@localhost:1", kNotHttps},
                                                          {"https://localhost:1/?a=b", kNotHttps},
                                                          {"https://localhost:1/#a", kNotHttps}}) {
        EXPECT_EQ(Exchange(url), error) << url;
    }
}

TEST_F(BackendClientTest, SaysWhatWentWrongOnTheLine) {
    struct Case {
        std::string answer;
        std::string error;
    };
    const std::string whole(256 << 10, ' ');
    for (const auto& [answer, error] : std::vector<Case>{
             {MakeAnswer("", "302 Found\r\nLocation: https://localhost:1/"), "BE 오류 응답(302)"},
             {MakeAnswer(whole), "BE 응답 파싱 실패"},
             {MakeAnswer(whole + " "), "BE 응답 과대"},
             {"HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n{", "BE 응답 읽기 실패"},
             {"", "BE 응답 수신 실패"}}) {
        const LocalServer server([&](Connection& connection) {
            connection.ReadRequest();
            if (!answer.empty()) connection.Write(answer);
            connection.SayGoodbye();
        });
        EXPECT_EQ(Exchange(server.GetOrigin()), error);
    }
    EXPECT_EQ(Exchange("https://localhost:1"), "BE 요청 전송 실패");
    for (const auto& certificate :
         {Authority::GetTrusted().Issue("other.example"),
          Authority::GetTrusted().Issue("localhost", Authority::Validity::Expired)}) {
        const LocalServer server([](Connection& connection) { connection.ReadRequest(); }, certificate);
        EXPECT_EQ(Exchange(server.GetOrigin()), "BE TLS 인증서 검증 실패");
    }
}

TEST_F(BackendClientTest, ForgetsACancelledQuestionAtOnceWhateverTheServerDoes) {
    std::atomic<int> requests = 0;
    const LocalServer silent([&](Connection& connection) {
        connection.ReadRequest();
        ++requests;
        connection.Read(1'000'000);
    });
    client_.BackendExchange(silent.GetOrigin(), "n", Take());
    EXPECT_TRUE(WaitUntil([&] { return requests == 1; }));
    client_.BackendExchange("nowhere", "n", Take());  // an answer that already waits for its turn

    const auto start = std::chrono::steady_clock::now();
    client_.Cancel();

    EXPECT_LT(std::chrono::steady_clock::now() - start, 50ms);
    EXPECT_FALSE(WaitUntil([&] { return result_.has_value(); }, 100ms));
}

}  // namespace
}  // namespace rc
