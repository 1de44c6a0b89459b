#include "remote/common/Origin.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr std::string_view kHostCharacters = "abcdefghijklmnopqrstuvwxyz0123456789-.";
constexpr std::string_view kUnsafe = " \"<>\\^`{|}\x7F";

// 1 to 65535 in decimal digits; 0 for anything else.
int ParsePort(std::string_view text) {
    int port = 0;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), port);
    const bool isNumber = parsed.ec == std::errc() && parsed.ptr == text.data() + text.size();
    return isNumber && port >= 1 && port <= 0xFFFF ? port : 0;
}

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

    const std::string digits = address->port.value_or("");
    const int port = digits.empty() ? 443 : digits.size() <= kMaxPortDigits ? ParsePort(digits) : 0;
    return port != 0 ? "https://" + address->host + ":" + std::to_string(port) : "";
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

std::optional<HttpUrlParts> SplitHttpUrl(std::string_view url) {
    const size_t schemeEnd = url.find("://");
    if (schemeEnd == std::string_view::npos) return {};
    const std::string_view scheme = url.substr(0, schemeEnd);
    if (scheme != "https" && scheme != "http") return {};
    const bool isSecure = scheme == "https";
    int port = isSecure ? 443 : 80;

    const std::string_view rest = url.substr(schemeEnd + 3);
    const size_t authorityEnd = std::min(rest.find('/'), rest.size());
    std::string_view host = rest.substr(0, authorityEnd);
    const size_t colon = host.rfind(':');
    if (colon != std::string_view::npos && host.find(']') == std::string_view::npos) {
        port = ParsePort(host.substr(colon + 1));
        host = host.substr(0, colon);
    }
    if (host.empty() || port == 0) return {};
    const std::string_view path = rest.substr(authorityEnd);
    return HttpUrlParts{.isSecure = isSecure,
                        .host = std::string(host),
                        .port = port,
                        .path = std::string(path.substr(0, path.find_last_not_of('/') + 1))};
}

bool ParseHttpUrl(std::string_view candidate, std::string_view reference) {
    constexpr std::string_view kHttps = "https://";
    const bool isSafe = std::ranges::all_of(candidate, [](unsigned char character) {
        return character >= 0x20 && kUnsafe.find(character) == std::string_view::npos;
    });
    if (!isSafe || !candidate.starts_with(kHttps)) return false;
    // A query or a fragment ends the host, too.
    const std::string_view origin = candidate.substr(0, candidate.find_first_of("/?#", kHttps.size()));
    if (origin.find('@') != std::string_view::npos) return false;
    const auto own = SplitHttpUrl(origin), others = SplitHttpUrl(reference);
    return own && others && ToLowerAscii(own->host) == ToLowerAscii(others->host);
}

}  // namespace rc
