#include "messenger/net/HttpClient.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"

namespace {

// Also from an absolute URL: the server is always that of Open().
std::string GetTarget(const QString& path) {
    const std::string target = CStringToUtf8String(path);
    if (path.startsWith('/')) return target;
    const std::optional<HttpUrl> url = SplitUrl(target);
    return url ? url->target : "/" + target;
}

std::string GetBody(const CHttpRequest& request) {
    if (request.method == HttpMethod::Get || request.method == HttpMethod::Delete) return {};
    if (!request.rawBody.empty() || request.body.isNull()) return request.rawBody;
    return JsonToUtf8(request.body);
}

CHttpResponse MakeResponse(HttpAnswer answer) {
    CHttpResponse response;
    response.status = answer.status;
    response.body = ParseJsonUtf8(answer.body);
    response.rawBody = std::move(answer.body);
    response.error = Utf8StringToCString(answer.failure.text);
    return response;
}

}  // namespace

bool CHttpClient::Open(const QString& baseUrl) {
    const std::optional<HttpUrl> url = SplitUrl(CStringToUtf8String(baseUrl));
    origin_ = url ? url->origin : "";
    return url || baseUrl.isEmpty();
}

uint32_t CHttpClient::Send(const CHttpRequest& request, HttpCallback onAnswer) {
    const uint32_t id = nextRequestId_++;
    waiting_[id] = std::move(onAnswer);
    send_(MakeHttpRequest(request), [this, id, client = anchor_.GetTarget()](HttpAnswer answer) {
        PostToUi(client,
                 [this, id, response = MakeResponse(std::move(answer))] { OnComplete(id, response); });
    });
    return id;
}

HttpRequest CHttpClient::MakeHttpRequest(const CHttpRequest& request) const {
    HttpHeaderMap headers = request.headers;
    headers.insert({{"Content-Type", "application/json; charset=utf-8"}, {"Accept", "application/json"}});
    if (!accessToken_.isEmpty()) headers.insert({"Authorization", "Bearer " + accessToken_});

    HttpRequest sent;
    sent.method = GetHttpMethodName(request.method);
    sent.origin = origin_;
    sent.target = GetTarget(request.path);
    for (const auto& [name, value] : headers) {
        sent.headers.emplace_back(CStringToUtf8String(name), CStringToUtf8String(value));
    }
    sent.body = GetBody(request);
    if (request.noRedirect) sent.redirects = HttpRequest::Redirects::HandOver;
    return sent;
}

void CHttpClient::OnComplete(uint32_t id, const CHttpResponse& response) {
    const auto waiting = waiting_.extract(id);
    if (!waiting) {
        DebugLog(QString("[Http] 핸들러 없음 — 응답 폐기 (id=%1, status=%2)").arg(id).arg(response.status));
    } else if (waiting.mapped()) {
        waiting.mapped()(response);
    }
}

void CHttpClient::CancelAll() {
    waiting_.clear();
}

void CHttpClient::Reset() {
    CancelAll();
    accessToken_.clear();
    refreshToken_.clear();
}

void CHttpClient::SetTokens(const QString& accessToken, const QString& refreshToken) {
    refreshToken_ = refreshToken;
    SetAccessToken(accessToken);
}

void CHttpClient::SetAccessToken(const QString& accessToken) {
    if (accessToken == accessToken_) return;
    accessToken_ = accessToken;
    if (onTokenChanged_ && !accessToken.isEmpty()) onTokenChanged_(accessToken);
}
