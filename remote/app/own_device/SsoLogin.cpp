#include "remote/app/own_device/SsoLogin.h"

#include <array>

namespace rc {

namespace {

constexpr std::array kErrorNames = {"cancelled", "browser",     "timeout",         "forbidden",
                                    "disabled",  "unavailable", "invalidCallback", "exchange"};

std::string Describe(SsoLoginError error, const std::string& detail) {
    const std::string name = kErrorNames.at(static_cast<size_t>(error));
    return "SsoLoginException(" + name + (detail.empty() ? "" : " " + detail) + ")";
}

}  // namespace

SsoLoginException::SsoLoginException(SsoLoginError error, std::string detail)
    : std::runtime_error(Describe(error, detail)), error(error), detail(std::move(detail)) {}

// Not built yet.
Task<HostTokens> SsoLogin::Run(RemoteServer) {
    throw SsoLoginException(SsoLoginError::Unavailable, "not built yet");
}

}  // namespace rc
