#include "remote/runner/line/BackendClient.h"

#include <curl/curl.h>

#include <chrono>
#include <optional>
#include <utility>

#include "platform/UiThread.h"
#include "platform/net/HttpPool.h"
#include "remote/common/Log.h"
#include "remote/common/Origin.h"
#include "remote/common/Text.h"

using namespace std::chrono_literals;

namespace rc {

namespace {

constexpr size_t kLongestReply = 256 << 10;
constexpr char kSessionDenied[] = "세션 인증 실패 — 메신저에서 원격제어를 다시 시작하세요";
constexpr char kCodeDenied[] = "접속 코드가 맞지 않거나 만료되었습니다 — 상담원에게 다시 확인해 주세요";

// What is wrong with the backend's address; nothing for a good one.
std::string CheckBaseUrl(const std::string& baseUrl, const std::optional<HttpUrlParts>& parts) {
    if (!parts) return "BE 주소 형식 오류";
    const bool isPlain = baseUrl.find_first_of("?#@\\\r\n") == std::string::npos;
    return parts->isSecure && isPlain ? "" : "BE 주소는 자격정보 없는 HTTPS 주소여야 합니다";
}

std::string DescribeFailure(const HttpAnswer::Failure& failure) {
    if (failure.code == CURLE_URL_MALFORMAT) return "요청 생성 실패";
    if (failure.code == CURLE_WRITE_ERROR) return "BE 응답 과대";
    if (failure.status != 0) return "BE 응답 읽기 실패";
    Log(LogLevel::Error, "exchange %s 실패 gle=%d", failure.isSent ? "recv" : "send", failure.code);
    if (failure.code == CURLE_PEER_FAILED_VERIFICATION) return "BE TLS 인증서 검증 실패";
    return failure.isSent ? "BE 응답 수신 실패" : "BE 요청 전송 실패";
}

}  // namespace

struct BackendClient::Question {
    UiAnchor anchor;
    HttpPool pool;
};

BackendClient::BackendClient() = default;
BackendClient::~BackendClient() = default;

void BackendClient::Cancel() {
    question_.reset();
}

void BackendClient::BackendExchange(const std::string& baseUrl, const std::string& nonce, OnResult onResult) {
    PostBackendJson(baseUrl, "/api/remote/exchange", {{"nonce", nonce}}, std::move(onResult));
}

void BackendClient::BackendGuestExchange(const std::string& baseUrl, const std::string& connectCode,
                                         OnResult onResult) {
    PostBackendJson(baseUrl, "/api/remote/guest-exchange", {{"code", connectCode}, {"os", kOperatingSystem}},
                    std::move(onResult));
}

void BackendClient::BackendGuestHosts(const std::string& baseUrl, OnResult onResult) {
    PostBackendJson(baseUrl, "/api/remote/guest-hosts", {{"os", kOperatingSystem}}, std::move(onResult));
}

void BackendClient::PostBackendJson(const std::string& baseUrl, const std::string& path, rcjson::Object body,
                                    OnResult onResult) {
    question_ = std::make_unique<Question>();
    const auto finish = [this, receiver = question_->anchor.GetTarget(),
                         onResult = std::move(onResult)](ExchangeResult result) {
        PostToUi(receiver, [this, onResult, result = std::move(result)] {
            Cancel();  // its connection has served
            onResult(result);
        });
    };
    const std::optional<HttpUrlParts> base = SplitHttpUrl(baseUrl);
    if (std::string problem = CheckBaseUrl(baseUrl, base); !problem.empty()) {
        return finish({.error = std::move(problem)});
    }

    const char* denied = body.contains("code") ? kCodeDenied : kSessionDenied;
    body["appVersion"] = AppVersionString();
    const auto reply = std::make_shared<std::string>();
    question_->pool.Send({.method = "POST",
                          .origin = "https://" + base->host + ":" + std::to_string(base->port),
                          .target = base->path + path,
                          .headers = {{"User-Agent", "qz-remote-host/1.0"},
                                      {"Content-Type", "application/json; charset=utf-8"},
                                      {"Accept", "application/json"}},
                          .body = rcjson::Serialize(body),
                          .redirects = HttpRequest::Redirects::HandOver,
                          .limits = {.connect = 20s, .silence = 15s, .whole = 50s},
                          .writeBody =
                              [reply](const HttpAnswer&, std::string_view bytes) {
                                  if (reply->size() + bytes.size() > kLongestReply) return false;
                                  reply->append(bytes);
                                  return true;
                              }},
                         [finish, reply, denied](const HttpAnswer& answer) {
                             finish(answer.status == 0
                                        ? ExchangeResult{.error = DescribeFailure(answer.failure)}
                                        : ReadExchangeReply(answer.status, std::move(*reply), denied));
                         });
}

}  // namespace rc
