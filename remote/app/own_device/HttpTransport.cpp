#include <curl/curl.h>

#include "platform/net/HttpReply.h"
#include "remote/app/own_device/OwnDeviceApi.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr size_t kLongestReply = 256 << 10;

const char* NameFailure(int code) {
    switch (code) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return "dns";
        case CURLE_COULDNT_CONNECT:
            return "connect";
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CACERT_BADFILE:
            return "tls";
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
            return "closed";
        default:
            return "other";
    }
}

HttpRequest MakeHttpRequest(const ApiRequest& request, std::shared_ptr<std::string> reply) {
    HttpRequest http = {.method = request.method, .origin = request.origin, .target = request.path};
    http.headers = {{"Accept", "application/json"}, {"Connection", "close"}};
    if (!request.accessToken.empty()) {
        http.headers.emplace_back("Authorization", "Bearer " + request.accessToken);
    }
    if (request.body) {
        http.headers.emplace_back("Content-Type", "application/json; charset=utf-8");
        http.body = rcjson::Serialize(*request.body);
    }
    // Elsewhere, nobody may learn a token.
    http.redirects = HttpRequest::Redirects::HandOver;
    http.limits = {.connect = 10s, .whole = request.limit};
    http.writeBody = [reply = std::move(reply)](const HttpAnswer&, std::string_view bytes) {
        return reply->append(bytes).size() <= kLongestReply;
    };
    return http;
}

std::optional<std::chrono::seconds> GetRetryAfter(const HttpAnswer& answer) {
    const std::string_view text = answer.GetHeader("retry-after");
    bool isNumber = false;
    const int seconds = QByteArray(text.data(), static_cast<qsizetype>(text.size())).toInt(&isNumber);
    if (!isNumber || seconds < 1) return {};
    return std::chrono::seconds(seconds);
}

Task<ApiResponse> Exchange(std::shared_ptr<HttpPool> pool, ApiRequest request) {
    // A firewall may have dropped a kept one without a word, and would swallow a whole wait.
    pool->ForgetConnections();
    const auto reply = std::make_shared<std::string>();
    HttpRequest http = MakeHttpRequest(request, reply);
    const HttpAnswer answer = co_await Send(*pool, std::move(http));
    if (answer.status == 0) {
        if (answer.failure.code == CURLE_OPERATION_TIMEDOUT) throw ApiTimeout();
        throw ApiNetworkFailure(NameFailure(answer.failure.code));
    }
    ApiResponse response = {.status = answer.status, .retryAfter = GetRetryAfter(answer)};
    rcjson::Value json;
    if (rcjson::Parse(*reply, json) && json.IsObject()) response.json = std::move(json);
    co_return response;
}

}  // namespace

ApiTransport MakeHttpTransport() {
    return [pool = std::make_shared<HttpPool>()](ApiRequest request) {
        return Exchange(pool, std::move(request));
    };
}

}  // namespace rc
