#include "messenger/net/ServerAddress.h"

#include "messenger/common/AppSettings.h"
#include "messenger/common/Config.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "platform/net/HttpUrl.h"

namespace {

constexpr char kConfigured[] = "quorvel.rest.base-url";
constexpr char kPassedOver[] = "client.rest.passed-over-url";  // that value, while the other address serves

bool IsSecure(const QString& url) {
    return url.startsWith("https://", Qt::CaseInsensitive);
}

std::string GetOrigin(const QString& url) {
    const std::optional<HttpUrl> parts = SplitUrl(CStringToUtf8String(url));
    return parts ? parts->origin : "";
}

// Whether it is the server's own answer to this client. Only a session's own server knows its tokens: another
// one, which it has left and which still runs, mustn't end it.
bool IsServersAnswer(const CHttpClient& client, const QString& url, const CHttpResponse& response) {
    const bool isOwnServer = client.GetAccessToken().isEmpty() || client.GetOrigin() == GetOrigin(url);
    return response.HasJsonResult() && (response.IsOk() || isOwnServer);
}

void AskAt(CHttpClient& client, const QString& url, const CHttpRequest& request,
           const HttpCallback& onAnswer) {
    const QString origin = QString::fromStdString(client.GetOrigin());
    client.Open(url);
    client.Send(request, [=, &client](const CHttpResponse& response) {
        if (IsServersAnswer(client, url, response)) client.Open(url);
        onAnswer(response);
    });
    client.Open(origin);  // for all others
}

void AskInTurn(CHttpClient& client, const QString& first, const CHttpRequest& request,
               const HttpCallback& onAnswer) {
    AskAt(client, first, request, [=, &client](const CHttpResponse& response) {
        const QString other = GetOtherRestUrl(first);
        if (IsServersAnswer(client, first, response) || other.isEmpty()) return onAnswer(response);
        DebugLog("[Server] 서버의 응답이 아님 → " + other);
        AskAt(client, other, request, [=, &client](const CHttpResponse& last) {
            const bool isBetter = IsServersAnswer(client, other, last) || response.HasJsonResult();
            onAnswer(isBetter ? last : response);
        });
    });
}

}  // namespace

QString GetRestBaseUrl() {
    const QString configured = GetConfiguredRestUrl();
    const bool isPassedOver = configured.isEmpty() || configured == GetConfig(kPassedOver);
    return isPassedOver ? GetInstalledRestUrl() : configured;
}

QString GetConfiguredRestUrl() {
    const QString configured = FirstCommaItem(GetConfig(kConfigured));
    return IsSecure(configured) || !IsSecure(GetInstalledRestUrl()) ? configured : QString();
}

QString GetInstalledRestUrl() {
    return AppSettings::Get().GetRestUrl();
}

QString GetOtherRestUrl(const QString& url) {
    for (const QString& other : {GetConfiguredRestUrl(), GetInstalledRestUrl()}) {
        if (IsSecure(other) && GetOrigin(other) != GetOrigin(url)) return other;
    }
    return {};
}

void TurnToRestUrl(const QString& url) {
    const QString configured = GetConfiguredRestUrl();
    const QString passedOver = url == configured ? QString() : configured;
    if (passedOver == GetConfig(kPassedOver)) return;
    DebugLog("[Server] 화면 주소 전환 → " + url);
    SetConfig(kPassedOver, passedOver);
}

void BeginSignIn(CHttpClient& client, const CHttpRequest& request, const HttpCallback& onAnswer) {
    const QString configured = GetConfiguredRestUrl();
    const QString first = configured.isEmpty() ? GetInstalledRestUrl() : configured;
    AskInTurn(client, first, request, [=, &client](const CHttpResponse& response) {
        if (response.HasJsonResult() && IsOpenAsConfigured(client)) TurnToRestUrl(configured);
        onAnswer(response);
    });
}

void SendSignInRequest(CHttpClient& client, const CHttpRequest& request, const HttpCallback& onAnswer) {
    AskInTurn(client, QString::fromStdString(client.GetOrigin()), request, onAnswer);
}

bool IsOpenAsConfigured(const CHttpClient& client) {
    return client.GetOrigin() == GetOrigin(GetConfiguredRestUrl());
}
