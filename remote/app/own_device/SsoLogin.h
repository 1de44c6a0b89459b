// One sign-in in the user's browser, which comes back to a port of this PC with a code (RFC 7636, S256). UI
// thread.
#pragma once

#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

#include "platform/Task.h"
#include "remote/app/own_device/OwnDeviceApi.h"
#include "remote/app/own_device/OwnDeviceState.h"

namespace rc {

std::string GetName(SsoLoginError error);  // for the log: "cancelled"

struct SsoLoginException : std::runtime_error {
    explicit SsoLoginException(SsoLoginError error, std::string detail = {});

    const SsoLoginError error;
    const std::string detail;  // may be empty
};

struct Pkce {
    std::string verifier;
    std::string challenge;

    static Pkce Generate();
    static std::string ChallengeOf(const std::string& verifier);
};

// So many random bytes as base64url.
std::string RandomToken(int bytes);

class SsoLogin {
public:
    using OpenBrowser = std::function<Task<bool>(std::string url)>;
    SsoLogin(OwnDeviceApi& api, OpenBrowser openBrowser) : api_(api), openBrowser_(std::move(openBrowser)) {}

    // Once. Throws SsoLoginException.
    Task<HostTokens> Run(RemoteServer server);

    // Run() then ends at once, wherever it waits.
    void Cancel() { cancelled_.Fire(); }
    bool IsCancelled() const { return cancelled_.HasFired(); }

    // For after a cancellation: the backend may still be issuing a login that nobody wants any more. Keep
    // this object until then.
    Task<> RevokeLateTokens();

private:
    template <typename Value>
    Task<Value> OrCancel(Shared<Value> step);
    Task<HostTokens> Exchange(std::string code, std::string verifier, std::string redirectUri);

    OwnDeviceApi& api_;
    const OpenBrowser openBrowser_;
    Signal cancelled_;
    RemoteServer server_;
    std::optional<Shared<HostTokens>> exchange_;
    Tasks tasks_;
};

}  // namespace rc
