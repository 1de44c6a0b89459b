#include "messenger/net/TransferClient.h"

#include <curl/curl.h>

#include <algorithm>
#include <utility>

#include "messenger/common/Text.h"
#include "messenger/net/ServerAddress.h"
#include "platform/net/HttpUrl.h"

namespace {

constexpr int kTokenRunOut = 401;
constexpr int kExpectationFailed = 417;

// Whoever refuses a request at once, for its token or its size, may close then: the answer is lost with what
// is still being sent.
bool MayBeRefusal(const HttpAnswer& answer) {
    const int status = GetHttpStatus(answer);
    return status == kTokenRunOut || (status == 0 && answer.failure.code == CURLE_SEND_ERROR);
}

// Hosts are the same in any letter case, and with a dot at their end.
std::string NormalizeOrigin(std::string origin) {
    std::transform(origin.begin(), origin.end(), origin.begin(), [](unsigned char c) { return tolower(c); });
    const size_t port = origin.rfind(':');
    if (port != std::string::npos && port > 0 && origin[port - 1] == '.') origin.erase(port - 1, 1);
    return origin;
}

}  // namespace

std::optional<HttpRequest> CTransferClient::MakeRequest(const std::string& method,
                                                        const QString& address) const {
    HttpRequest request;
    request.method = method;
    request.headers = {{"User-Agent", "Morvane-Talk/1.0"}};
    const std::string text = CStringToUtf8String(address);
    if (text.starts_with("/")) {
        request.origin = httpClient_.GetOrigin();
        request.target = text;
        if (request.origin.empty()) return {};
        return request;
    }
    std::optional<HttpUrl> url = SplitUrl(text);
    if (!url) return {};
    request.origin = std::move(url->origin);
    request.target = std::move(url->target);
    return request;
}

CTransferClient::Id CTransferClient::Send(std::function<HttpRequest()> make,
                                          std::function<void(const HttpAnswer&)> onAnswer, Token token) {
    ExpectUiThread();
    const Id id = ++lastId_;
    transfers_[id] = {.make = std::move(make), .onAnswer = std::move(onAnswer), .token = token};
    Begin(id);
    return id;
}

void CTransferClient::Cancel(Id id) {
    ExpectUiThread();
    const auto cancelled = transfers_.extract(id);
    if (cancelled) network_.cancel(cancelled.mapped().request);
}

void CTransferClient::Begin(Id id) {
    Transfer& transfer = transfers_.at(id);
    HttpRequest request = transfer.make();
    const bool getsToken = transfer.token == Token::ForOwnServers && IsOwnServer(request.origin);
    transfer.accessToken = getsToken ? httpClient_.GetAccessToken() : QString();
    if (!transfer.accessToken.isEmpty()) {
        request.headers.emplace_back("Authorization", "Bearer " + CStringToUtf8String(transfer.accessToken));
    }
    // Whoever refuses it again can say so before he gets the body.
    if (transfer.asksFirst && request.readBody) request.headers.emplace_back("Expect", "100-continue");
    transfer.request =
        network_.send(std::move(request), [this, id, client = anchor_.GetTarget()](HttpAnswer answer) {
            PostToUi(client, [this, id, answer = std::move(answer)] { OnAnswer(id, answer); });
        });
}

void CTransferClient::OnAnswer(Id id, const HttpAnswer& answer) {
    const auto found = transfers_.find(id);
    if (found == transfers_.end()) return;
    Transfer& transfer = found->second;
    // Some old proxies refuse the question itself.
    if (GetHttpStatus(answer) == kExpectationFailed && std::exchange(transfer.asksFirst, false)) {
        return Begin(id);
    }
    if (!MayBeRefusal(answer) || transfer.accessToken.isEmpty() || transfer.isRepeated) {
        return Finish(id, answer);
    }
    transfer.isRepeated = transfer.asksFirst = true;
    if (transfer.accessToken != httpClient_.GetAccessToken()) return Begin(id);  // there is a new one already
    httpClient_.JoinRefresh([=, this, client = anchor_.GetTarget()](bool refreshed) {
        if (!client.IsAlive() || !transfers_.count(id)) return;
        refreshed ? Begin(id) : Finish(id, answer);
    });
}

void CTransferClient::Finish(Id id, const HttpAnswer& answer) {
    const auto transfer = transfers_.extract(id);
    transfer.mapped().onAnswer(answer);
}

bool CTransferClient::IsOwnServer(const std::string& origin) const {
    const std::string asked = NormalizeOrigin(origin);
    if (asked == NormalizeOrigin(httpClient_.GetOrigin())) return true;
    for (const QString& known : {GetRestBaseUrl(), GetInstalledRestUrl()}) {
        const auto url = SplitUrl(CStringToUtf8String(known));
        if (url && asked == NormalizeOrigin(url->origin)) return true;
    }
    return false;
}

int GetHttpStatus(const HttpAnswer& answer) {
    return answer.status ? answer.status : answer.failure.status;
}

QString DescribeTransferFailure(const HttpAnswer& answer) {
    const int status = GetHttpStatus(answer);
    if (answer.status) return QString("HTTP %1").arg(status);
    const QString problem = Utf8StringToCString(answer.failure.text);
    return status ? QString("HTTP %1, %2").arg(status).arg(problem) : problem;
}
