#include "remote/common/Text.h"

#include <algorithm>
#include <charconv>

namespace rc {

namespace {

constexpr size_t kCodeDigits = 6;
constexpr std::string_view kHttps = "https://";
constexpr std::string_view kUnsafe = " \"<>\\^`{|}\x7F";

// 1 to 65535 in decimal digits; 0 for anything else.
int ParsePort(std::string_view text) {
    int port = 0;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), port);
    const bool isNumber = parsed.ec == std::errc() && parsed.ptr == text.data() + text.size();
    return isNumber && port >= 1 && port <= 0xFFFF ? port : 0;
}

}  // namespace

std::string AppVersionString() {
    return "0.1.39+40";
}

std::string ToLowerAscii(std::string_view text) {
    std::string lower(text);
    for (char& character : lower) {
        if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
    }
    return lower;
}

QString MakeReadable(const std::string& name) {
    constexpr QStringView kUnseenLetters = u"\u115F\u1160\u3164\uFFA0";
    QString text = QString::fromStdString(name).simplified();
    text.removeIf([=](QChar character) {
        const QChar::Category category = character.category();
        return category == QChar::Other_Format || category == QChar::Other_Control ||
               kUnseenLetters.contains(character);
    });
    return text.simplified();
}

std::string TruncateForLog(std::string_view text) {
    constexpr size_t kShown = 8;
    return text.size() <= kShown ? std::string(text) : std::string(text.substr(0, kShown)) + "…";
}

std::optional<std::string> CompactConnectCode(std::string_view text) {
    std::string digits;
    for (const char character : ToLowerAscii(text)) {
        if (std::string_view("\t\r\n -_").find(character) != std::string_view::npos) continue;
        digits += character == 'i' || character == 'l' ? '1' : character == 'o' ? '0' : character;
    }
    const bool isNumber = digits.size() <= kCodeDigits && std::ranges::all_of(digits, IsDigit);
    return isNumber ? std::optional(digits) : std::nullopt;
}

std::string NormalizeConnectCode(std::string_view text) {
    const std::string digits = CompactConnectCode(text).value_or("");
    return digits.size() == kCodeDigits ? digits : "";
}

bool SplitHttpUrl(std::string_view url, HttpUrlParts& parts) {
    const size_t schemeEnd = url.find("://");
    if (schemeEnd == std::string_view::npos) return false;
    const std::string_view scheme = url.substr(0, schemeEnd);
    if (scheme != "https" && scheme != "http") return false;
    parts.isSecure = scheme == "https";
    parts.port = parts.isSecure ? 443 : 80;

    const std::string_view rest = url.substr(schemeEnd + 3);
    const size_t authorityEnd = std::min(rest.find('/'), rest.size());
    std::string_view host = rest.substr(0, authorityEnd);
    const size_t colon = host.rfind(':');
    if (colon != std::string_view::npos && host.find(']') == std::string_view::npos) {
        parts.port = ParsePort(host.substr(colon + 1));
        if (parts.port == 0) return false;
        host = host.substr(0, colon);
    }
    parts.host = host;
    const std::string_view path = rest.substr(authorityEnd);
    parts.path = path.substr(0, path.find_last_not_of('/') + 1);
    return !parts.host.empty();
}

bool ParseHttpUrl(std::string_view candidate, std::string_view reference) {
    const bool isSafe = std::ranges::all_of(candidate, [](unsigned char character) {
        return character >= 0x20 && kUnsafe.find(character) == std::string_view::npos;
    });
    if (!isSafe || !candidate.starts_with(kHttps)) return false;
    const std::string_view rest = candidate.substr(kHttps.size());
    const std::string_view authority = rest.substr(0, rest.find_first_of("/?#"));
    if (authority.find('@') != std::string_view::npos) return false;
    HttpUrlParts own, others;
    return SplitHttpUrl(std::string(kHttps) + std::string(authority), own) &&
           SplitHttpUrl(reference, others) && ToLowerAscii(own.host) == ToLowerAscii(others.host);
}

}  // namespace rc
