#include "remote/common/Origin.h"

#include <algorithm>
#include <optional>

#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr std::string_view kHostCharacters = "abcdefghijklmnopqrstuvwxyz0123456789-.";

// The parts of "scheme://authority/…"; the scheme and the host in small letters.
struct Address {
    std::string scheme;
    std::string host;
    std::optional<std::string> port;
    std::string_view rest;  // path, query and fragment
};
std::optional<Address> SplitAddress(std::string_view url) {
    const size_t schemeEnd = url.find("://");
    if (schemeEnd == std::string_view::npos) return {};
    const std::string_view afterScheme = url.substr(schemeEnd + 3);
    const size_t authorityEnd = std::min(afterScheme.find_first_of("/?#"), afterScheme.size());
    const std::string_view authority = afterScheme.substr(0, authorityEnd);
    if (authority.find('@') != std::string_view::npos) return {};
    const size_t colon = authority.find(':');
    Address address{.scheme = ToLowerAscii(url.substr(0, schemeEnd)),
                    .host = ToLowerAscii(authority.substr(0, colon)),
                    .port = {},
                    .rest = afterScheme.substr(authorityEnd)};
    if (colon != std::string_view::npos) address.port = authority.substr(colon + 1);
    return address;
}

}  // namespace

std::string NormalizeBackendBaseUrl(std::string_view url) {
    constexpr size_t kMaxPortDigits = 5;
    const auto address = SplitAddress(url);
    if (!address || address->scheme != "https" || address->host.empty()) return "";
    if (address->host.find_first_not_of(kHostCharacters) != std::string::npos) return "";
    if (!address->rest.empty() && address->rest != "/") return "";

    int port = 443;
    if (address->port && !address->port->empty()) {
        const std::string& digits = *address->port;
        if (digits.size() > kMaxPortDigits || !std::ranges::all_of(digits, IsDigit)) return "";
        port = std::stoi(digits);
    }
    return port >= 1 && port <= 0xFFFF ? "https://" + address->host + ":" + std::to_string(port) : "";
}

std::string NormalizeOrigin(std::string_view url) {
    const auto address = SplitAddress(url);
    if (!address || address->host.empty()) return "";
    if (address->scheme != "https" && address->scheme != "http") return "";
    std::string port = address->port.value_or(address->scheme == "https" ? "443" : "80");
    if (port.empty() || !std::ranges::all_of(port, IsDigit)) return "";
    port.erase(0, std::min(port.find_first_not_of('0'), port.size() - 1));
    return address->scheme + "://" + address->host + ":" + port;
}

bool OriginMatches(std::string_view expected, std::string_view source) {
    if (expected.empty()) return source.empty() || source == "about:blank";
    const std::string origin = NormalizeOrigin(expected);
    return !origin.empty() && origin == NormalizeOrigin(source);
}

}  // namespace rc
