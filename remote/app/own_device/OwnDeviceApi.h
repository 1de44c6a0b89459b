// What this PC asks the backend so that its user can reach it. Each call is one request, and nothing is asked
// a second time here: whoever calls decides by what is thrown. UI thread.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

#include "platform/Task.h"
#include "remote/app/core/RemoteServer.h"
#include "remote/app/own_device/HostTokens.h"
#include "remote/app/own_device/QrPairing.h"
#include "remote/common/Json.h"

namespace rc {

// ---- The way to the backend, which a test takes in its own hands

struct ApiRequest {
    std::string method;  // "POST"
    std::string origin;  // "https://host:443"
    std::string path;
    std::string accessToken{};  // empty: without
    std::optional<rcjson::Object> body{};
    std::chrono::seconds limit{15};  // from sending to the last byte
};

struct ApiResponse {
    int status = 200;
    rcjson::Value json = rcjson::Object();  // an empty object when the body isn't one
    std::optional<std::chrono::seconds> retryAfter{};
};

// Throws ApiTimeout or ApiNetworkFailure.
using ApiTransport = std::function<Task<ApiResponse>(ApiRequest request)>;

ApiTransport MakeHttpTransport();

// ---- What goes wrong

// The backend refuses.
struct OwnDeviceApiException : std::runtime_error {
    OwnDeviceApiException(int status, std::string code,
                          std::optional<std::chrono::seconds> retryAfter = std::nullopt);

    const int status;
    const std::string code;  // the backend's own; may be empty
    const std::optional<std::chrono::seconds> retryAfter;
};

struct ApiTimeout : std::runtime_error {
    ApiTimeout() : std::runtime_error("timeout") {}
};

struct ApiNetworkFailure : std::runtime_error {
    using std::runtime_error::runtime_error;  // what(): "dns", "connect", "tls", "closed", "other"
};

// ---- The requests

// Who wants to see this PC, when anybody does.
struct WaitResult {
    std::string hostNonce{};   // begins the session; a secret, empty when nobody came
    std::string deviceType{};  // "android", "ios", "pc", "mac"
    std::string name{};
    bool unregistered = false;  // the user has taken this PC off his list
    bool superseded = false;    // a later wait for the same device has taken the place of this one

    QString GetViewerLabel() const;  // may be empty
};

class OwnDeviceApi {
public:
    explicit OwnDeviceApi(ApiTransport transport = MakeHttpTransport()) : transport_(std::move(transport)) {}

    // ---- Signing in

    // For the browser, which comes back to the redirect address.
    static std::string GetLoginStartUrl(const RemoteServer& server, const std::string& challenge,
                                        const std::string& redirectUri, const std::string& state);
    Task<HostTokens> ExchangeCode(RemoteServer server, std::string code, std::string verifier,
                                  std::string redirectUri);

    Task<HostTokens> RedeemPairCode(RemoteServer server, std::string code, std::string deviceId,
                                    std::string name);
    Task<QrPairTicket> StartQrPair(RemoteServer server, std::string name);
    Task<QrPairStatus> GetQrPairStatus(RemoteServer server, QrPairTicket ticket);

    Task<HostTokens> Refresh(RemoteServer server, HostTokens tokens);
    Task<> Logout(RemoteServer server, HostTokens tokens);

    // ---- Being one of the user's devices

    enum class Resume { No, Yes };  // also when the user has taken this PC off his list

    // False when he has, and it isn't to resume.
    Task<bool> Register(RemoteServer server, HostTokens tokens, std::string deviceId, std::string name,
                        Resume resume);
    Task<WaitResult> Wait(RemoteServer server, HostTokens tokens, std::string deviceId);  // up to 35 s
    Task<> Unregister(RemoteServer server, HostTokens tokens, std::string deviceId);

private:
    Task<rcjson::Value> Send(ApiRequest request);
    Task<HostTokens> AskForTokens(ApiRequest request, std::optional<HostTokens> previous = std::nullopt);

    const ApiTransport transport_;
};

}  // namespace rc
