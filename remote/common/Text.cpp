#include "remote/common/Text.h"

#include <algorithm>

namespace rc {

namespace {

constexpr size_t kCodeDigits = 6;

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

}  // namespace rc
