#include "remote/app/own_device/OwnDeviceApi.h"

#include <QUrl>
#include <QUrlQuery>

#include "platform/Clock.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr int kMalformed = 502;

std::string GetErrorCode(const rcjson::Value& answer) {
    for (const char* key : {"error", "code", "errorCode"}) {
        const rcjson::Value* code = answer.Find(key);
        if (code && code->GetKind() != rcjson::Kind::Null) return code->AsString();
    }
    return {};
}

std::string GetDevicePath(const std::string& deviceId) {
    const QByteArray id = QUrl::toPercentEncoding(QString::fromStdString(deviceId));
    return "/api/remote/own-hosts/" + id.toStdString();
}

ApiRequest Post(const RemoteServer& server, std::string path, rcjson::Object body) {
    return {.method = "POST", .origin = server.beBaseUrl, .path = std::move(path), .body = std::move(body)};
}

std::string Describe(int status, const std::string& code) {
    return "OwnDeviceApiException(" + std::to_string(status) + (code.empty() ? "" : " " + code) + ")";
}

}  // namespace

OwnDeviceApiException::OwnDeviceApiException(int status, std::string code,
                                             std::optional<std::chrono::seconds> retryAfter)
    : std::runtime_error(Describe(status, code)),
      status(status),
      code(std::move(code)),
      retryAfter(retryAfter) {}

QString WaitResult::GetViewerLabel() const {
    constexpr int kMaxName = 40;
    const QString label = MakeReadable(name).left(kMaxName);
    if (!label.isEmpty()) return label;
    if (deviceType == "android") return "Android";
    if (deviceType == "ios") return "iPhone";
    if (deviceType == "pc") return "PC";
    if (deviceType == "mac") return "Mac";
    return QString::fromStdString(deviceType);
}

Task<rcjson::Value> OwnDeviceApi::Send(ApiRequest request) {
    const ApiResponse response = co_await transport_(std::move(request));
    if (response.status >= 200 && response.status <= 299) co_return response.json;
    std::optional<std::chrono::seconds> retryAfter = response.retryAfter;
    const int64_t seconds = response.json.GetInt("retryAfterSec");
    if (seconds >= 1) retryAfter = std::chrono::seconds(seconds);
    throw OwnDeviceApiException(response.status, GetErrorCode(response.json), retryAfter);
}

// ---- Signing in

std::string OwnDeviceApi::GetLoginStartUrl(const RemoteServer& server, const std::string& challenge,
                                           const std::string& redirectUri, const std::string& state) {
    QUrlQuery query;
    const auto add = [&](const char* key, const std::string& value) {
        query.addQueryItem(key, QUrl::toPercentEncoding(QString::fromStdString(value)));
    };
    add("redirect_uri", redirectUri);
    add("state", state);
    add("code_challenge", challenge);
    add("code_challenge_method", "S256");
    return server.beBaseUrl + "/api/auth/remote-host/login/start?" +
           query.toString(QUrl::FullyEncoded).toStdString();
}

Task<HostTokens> OwnDeviceApi::AskForTokens(ApiRequest request, std::optional<HostTokens> previous) {
    const int64_t askedAtMs = UnixMs();
    const std::string server = request.origin;
    const rcjson::Value answer = co_await Send(std::move(request));
    const std::optional<HostTokens> tokens = HostTokens::FromResponse(answer, askedAtMs, previous, server);
    if (!tokens) throw OwnDeviceApiException(kMalformed, "malformed-token-response");
    co_return *tokens;
}

Task<HostTokens> OwnDeviceApi::ExchangeCode(RemoteServer server, std::string code, std::string verifier,
                                            std::string redirectUri) {
    const rcjson::Object body = {{"code", code}, {"codeVerifier", verifier}, {"redirectUri", redirectUri}};
    return AskForTokens(Post(server, "/api/auth/remote-host/login/token", body));
}

Task<HostTokens> OwnDeviceApi::RedeemPairCode(RemoteServer server, std::string code, std::string deviceId,
                                              std::string name) {
    const rcjson::Object body = {{"code", code},
                                 {"deviceId", deviceId},
                                 {"name", name},
                                 {"os", kOperatingSystem},
                                 {"appVersion", AppVersionString()}};
    return AskForTokens(Post(server, "/api/auth/remote-host/pair/redeem", body));
}

Task<QrPairTicket> OwnDeviceApi::StartQrPair(RemoteServer server, std::string name) {
    const rcjson::Object body = {{"name", name}, {"os", kOperatingSystem}};
    const rcjson::Value answer = co_await Send(Post(server, "/api/auth/remote-host/qr/initiate", body));
    const std::optional<QrPairTicket> ticket = QrPairTicket::FromResponse(answer);
    if (!ticket) throw OwnDeviceApiException(kMalformed, "malformed-qr-response");
    co_return *ticket;
}

Task<QrPairStatus> OwnDeviceApi::GetQrPairStatus(RemoteServer server, QrPairTicket ticket) {
    const rcjson::Object body = {{"qrSessionId", ticket.qrSessionId}, {"pcNonce", ticket.pcNonce}};
    const rcjson::Value answer = co_await Send(Post(server, "/api/auth/remote-host/qr/status", body));
    co_return QrPairStatus::FromResponse(answer);
}

Task<HostTokens> OwnDeviceApi::Refresh(RemoteServer server, HostTokens tokens) {
    const rcjson::Object body = {{"refreshToken", tokens.refreshToken}};
    return AskForTokens(Post(server, "/api/auth/remote-host/token/refresh", body), tokens);
}

Task<> OwnDeviceApi::Logout(RemoteServer server, HostTokens tokens) {
    const rcjson::Object body = {{"refreshToken", tokens.refreshToken}};
    co_await Send(Post(server, "/api/auth/remote-host/logout", body));
}

// ---- Being one of the user's devices

Task<bool> OwnDeviceApi::Register(RemoteServer server, HostTokens tokens, std::string deviceId,
                                  std::string name, Resume resume) {
    rcjson::Object body = {
        {"deviceId", deviceId}, {"name", name}, {"os", kOperatingSystem}, {"appVersion", AppVersionString()}};
    if (resume == Resume::Yes) body["resume"] = true;
    ApiRequest request = Post(server, "/api/remote/own-hosts/register", body);
    request.accessToken = tokens.accessToken;
    const rcjson::Value answer = co_await Send(std::move(request));
    co_return !answer.GetBool("unregistered");
}

Task<WaitResult> OwnDeviceApi::Wait(RemoteServer server, HostTokens tokens, std::string deviceId) {
    ApiRequest request = Post(server, GetDevicePath(deviceId) + "/wait", {});
    request.accessToken = tokens.accessToken;
    request.limit = 35s;
    const rcjson::Value answer = co_await Send(std::move(request));
    const rcjson::Value* viewer = answer.Find("viewer");
    const rcjson::Value who = viewer ? *viewer : rcjson::Value();
    co_return WaitResult{.hostNonce = answer.GetString("hostNonce"),
                         .deviceType = who.GetString("deviceType"),
                         .name = who.GetString("name"),
                         .unregistered = answer.GetBool("unregistered"),
                         .superseded = answer.GetBool("superseded")};
}

Task<> OwnDeviceApi::Unregister(RemoteServer server, HostTokens tokens, std::string deviceId) {
    ApiRequest request = {.method = "DELETE", .origin = server.beBaseUrl, .path = GetDevicePath(deviceId)};
    request.accessToken = tokens.accessToken;
    co_await Send(std::move(request));
}

}  // namespace rc
