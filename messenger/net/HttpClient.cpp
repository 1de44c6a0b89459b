#include "messenger/net/HttpClient.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "platform/Clock.h"
#include "platform/UiThread.h"
#include "platform/net/HttpUrl.h"

using namespace std::chrono_literals;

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

QString DescribeFailure(const HttpAnswer::Failure& failure) {
    if (failure.status == 0) {
        return QString("HTTP 요청 실패: %1 (%2)").arg(failure.code).arg(Utf8StringToCString(failure.text));
    }
    if (failure.received < failure.expected) {
        return QString("응답 본문이 중간에 끊김: Content-Length %1 중 %2바이트 수신 (HTTP %3)")
            .arg(failure.expected)
            .arg(failure.received)
            .arg(failure.status);
    }
    return QString("응답 본문 수신 실패: %1 (HTTP %2, %3바이트까지 수신)")
        .arg(failure.code)
        .arg(failure.status)
        .arg(failure.received);
}

CHttpResponse MakeFailure(const QString& text) {
    CHttpResponse response;
    response.error = text;
    return response;
}

CHttpResponse MakeResponse(HttpAnswer answer) {
    if (answer.status == 0) return MakeFailure(DescribeFailure(answer.failure));
    CHttpResponse response;
    response.status = answer.status;
    response.body = ParseJsonUtf8(answer.body);
    response.rawBody = std::move(answer.body);
    return response;
}

}  // namespace

bool CHttpClient::Open(const QString& baseUrl) {
    const std::optional<HttpUrl> url = SplitUrl(CStringToUtf8String(baseUrl));
    origin_ = url ? url->origin : "";
    return url || baseUrl.isEmpty();
}

uint32_t CHttpClient::Send(CHttpRequest request, HttpCallback onAnswer) {
    ExpectUiThread();
    if (request.IsOverdue()) {
        DebugLog(QString("[HttpDeadline] 기한 경과 — 발사 안 함 (%1 %2, retry=%3)")
                     .arg(GetHttpMethodName(request.method), RedactUrlQuery(request.path),
                          request.isRetry ? "1" : "0"));
        if (onAnswer) onAnswer(MakeDeadlineResponse());
        return 0;
    }
    const uint32_t id = nextRequestId_++;
    HttpRequest sent = MakeHttpRequest(request);
    if (request.deadline != 0) WatchDeadlines();
    waiting_[id] = {std::move(request), std::move(onAnswer), accessToken_};

    const auto complete = [this, id, client = anchor_.GetTarget()](CHttpResponse response) {
        PostToUi(client, [this, id, response = std::move(response)]() mutable {
            OnComplete(id, std::move(response));
        });
    };
    if (sent.origin.empty()) {
        complete(MakeFailure("HTTP 세션이 초기화되지 않음"));
    } else {
        send_(std::move(sent), [complete](HttpAnswer answer) { complete(MakeResponse(std::move(answer))); });
    }
    return id;
}

HttpRequest CHttpClient::MakeHttpRequest(const CHttpRequest& request) const {
    HttpHeaderMap headers = request.headers;
    headers.insert({{"Content-Type", "application/json; charset=utf-8"},
                    {"Accept", "application/json"},
                    {"User-Agent", "Morvane-Talk/1.0"}});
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
    // The deadline timer answers in time; this only ends what nobody waits for any more.
    if (request.deadline != 0) {
        sent.limits.whole = std::chrono::milliseconds(request.deadline - TickMs()) + 2s;
    }
    return sent;
}

void CHttpClient::OnComplete(uint32_t id, CHttpResponse response) {
    auto found = waiting_.extract(id);
    if (!found) {
        DebugLog(QString("[Http] 핸들러 없음 — 응답 폐기 (id=%1, status=%2)").arg(id).arg(response.status));
        return;
    }
    WaitingRequest& waiting = found.mapped();
    if (!NeedsNewToken(waiting.request, response.status)) {
        waiting.Answer(std::move(response));
    } else if (waiting.accessToken != accessToken_) {
        // There has been a new one since the request was sent.
        Send(std::move(waiting.request), std::move(waiting.onAnswer));
    } else {
        HoldForRefresh(std::move(waiting), response);
    }
}

void CHttpClient::CancelAll() {
    ExpectUiThread();
    CancelRefresh();
    waiting_.clear();
}

void CHttpClient::Reset() {
    CancelAll();
    ForgetTokens();
}

void CHttpClient::ForgetTokens() {
    SecureWipeCString(accessToken_);
    SecureWipeCString(refreshToken_);
}

void CHttpClient::SetTokens(const QString& accessToken, const QString& refreshToken) {
    refreshToken_ = refreshToken;
    SetAccessToken(accessToken);
}

void CHttpClient::SetAccessToken(const QString& accessToken) {
    ExpectUiThread();
    if (accessToken == accessToken_) return;
    accessToken_ = accessToken;
    if (onTokenChanged_ && !accessToken.isEmpty()) onTokenChanged_(accessToken);
}
