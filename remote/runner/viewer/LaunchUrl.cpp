#include "remote/runner/viewer/LaunchUrl.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr std::string_view kPrefix = "qzremote://";
constexpr std::string_view kHostCharacters = "abcdefghijklmnopqrstuvwxyz0123456789-.";

bool IsDigit(char character) {
    return character >= '0' && character <= '9';
}
bool IsLetter(char character) {
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
}

// Cuts the text at the separator, which belongs to neither part; without one, all of it is the first.
std::string_view TakeUntil(std::string_view& text, std::string_view separators) {
    const size_t end = text.find_first_of(separators);
    const std::string_view part = text.substr(0, end);
    text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
    return part;
}

// The first value of that name. Pairs without "=" don't count.
std::string_view GetQueryParam(std::string_view query, std::string_view name) {
    while (!query.empty()) {
        const std::string_view pair = TakeUntil(query, "&");
        if (pair.starts_with(name) && pair.substr(name.size()).starts_with('=')) {
            return pair.substr(name.size() + 1);
        }
    }
    return {};
}

// The same, but a pair of that name without "=" hides those behind it.
std::optional<std::string_view> FindQueryParam(std::string_view query, std::string_view name) {
    while (!query.empty()) {
        std::string_view value = TakeUntil(query, "&");
        const bool hasValue = value.find('=') != std::string_view::npos;
        if (TakeUntil(value, "=") == name) return hasValue ? std::optional(value) : std::nullopt;
    }
    return {};
}

std::optional<std::string> PercentDecode(std::string_view text) {
    std::string decoded;
    while (!text.empty()) {
        decoded += text.front();
        text.remove_prefix(1);
        if (decoded.back() != '%') continue;
        uint8_t byte = 0;
        if (text.size() < 2 ||
            std::from_chars(text.data(), text.data() + 2, byte, 16).ptr != text.data() + 2) {
            return {};
        }
        decoded.back() = static_cast<char>(byte);
        text.remove_prefix(2);
    }
    return decoded;
}

std::string NormalizeOwnCode(std::string_view text) {
    constexpr size_t kSize = 8;
    std::string code;
    for (const char character : text) {
        if (std::string_view(" \t\r\n-").find(character) != std::string_view::npos) continue;
        if (!IsDigit(character) && !IsLetter(character)) return "";
        code += character >= 'a' ? static_cast<char>(character - 'a' + 'A') : character;
    }
    return code.size() == kSize ? code : "";
}

bool IsNonce(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char character) {
        return IsDigit(character) || IsLetter(character) || character == '-' || character == '_' ||
               character == '=';
    });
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
    std::string_view authority = afterScheme.substr(0, authorityEnd);
    if (authority.find('@') != std::string_view::npos) return {};
    const bool hasPort = authority.find(':') != std::string_view::npos;
    Address address{.scheme = ToLowerAscii(url.substr(0, schemeEnd)),
                    .host = ToLowerAscii(TakeUntil(authority, ":")),
                    .port = {},
                    .rest = afterScheme.substr(authorityEnd)};
    if (hasPort) address.port = authority;
    return address;
}

}  // namespace

bool IsLaunchUrl(std::string_view argument) {
    return argument.starts_with(kPrefix);
}

LaunchRequest ParseLaunchUrl(std::string_view url) {
    LaunchRequest request;
    if (!IsLaunchUrl(url)) return request;
    std::string_view query = url.substr(kPrefix.size());
    std::string_view kind = TakeUntil(query, "?");
    kind = kind.substr(0, kind.find_last_not_of('/') + 1);

    if (kind == "guest") {
        request.kind = LaunchKind::Guest;
        request.guestCode = NormalizeConnectCode(GetQueryParam(query, "code"));
    } else if (kind == "own") {
        request.kind = LaunchKind::Own;
        request.ownCode = NormalizeOwnCode(PercentDecode(GetQueryParam(query, "code")).value_or(""));
    } else if (kind == "view" || kind == "host") {
        const std::string_view nonce = GetQueryParam(query, "nonce");
        if (IsNonce(nonce)) request.nonce = nonce;
        request.kind = request.nonce.empty() ? LaunchKind::MissingNonce
                       : kind == "view"      ? LaunchKind::View
                                             : LaunchKind::Host;
    }
    return request;
}

ServerParam ParseServerParam(std::string_view url) {
    TakeUntil(url, "?");
    const auto value = FindQueryParam(TakeUntil(url, "#"), "be");
    if (!value) return {};
    const std::string baseUrl = NormalizeBackendBaseUrl(PercentDecode(*value).value_or(""));
    return {baseUrl.empty() ? ServerParam::State::Invalid : ServerParam::State::Valid, baseUrl};
}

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
