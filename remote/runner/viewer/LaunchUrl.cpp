#include "remote/runner/viewer/LaunchUrl.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "remote/common/Origin.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr std::string_view kPrefix = "qzremote://";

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

}  // namespace rc
