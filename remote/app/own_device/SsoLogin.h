// One sign-in in the user's browser, which comes back to a port of this PC with a code (RFC 7636, S256). UI
// thread.
#pragma once

#include <functional>
#include <stdexcept>
#include <string>

#include "platform/Task.h"
#include "remote/app/own_device/OwnDeviceApi.h"
#include "remote/app/own_device/OwnDeviceState.h"

namespace rc {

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
    struct Ways {
        OwnDeviceApi& api;
        std::function<Task<bool>(std::string url)> openBrowser;

        // Takes tokens that come after a cancellation.
        std::function<void(const RemoteServer& server, const HostTokens& tokens)> revoke;
    };
    explicit SsoLogin(Ways ways) : ways_(std::move(ways)) {}

    // Once. Throws SsoLoginException.
    Task<HostTokens> Run(RemoteServer server);

    // Run() then ends at once, wherever it waits.
    void Cancel() { cancelled_.Fire(); }
    bool IsCancelled() const { return cancelled_.HasFired(); }

private:
    const Ways ways_;
    Signal cancelled_;
};

}  // namespace rc
