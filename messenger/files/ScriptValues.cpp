#include "messenger/files/ScriptValues.h"

#include <QRegularExpression>
#include <QStringList>
#include <charconv>
#include <cmath>
#include <limits>

#include "messenger/common/Text.h"
#include "messenger/common/WhiteSpace.h"

namespace {

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kFirstWithExponent = 1e21;
constexpr double kFirstInexact = 9e15;  // integers beyond may have lost digits

// "0x1F", "0o17" or "0b11"; 0 for any other text.
int BaseOf(const QString& text) {
    if (text.size() < 3 || text[0] != '0') return 0;
    switch (text[1].toLower().unicode()) {
        case 'x':
            return 16;
        case 'o':
            return 8;
        case 'b':
            return 2;
        default:
            return 0;
    }
}

double ReadDigits(QStringView digits, int base) {
    double number = 0;
    for (const QChar digit : digits) {
        bool isDigit = false;
        const int value = QString(digit).toInt(&isDigit, base);
        if (!isDigit) return kNotANumber;
        number = number * base + value;
    }
    return number;
}

// As printf does, but in any language that the desktop may have.
template <typename... Format>
QString Write(double number, Format... format) {
    char text[64];
    const auto end = std::to_chars(std::begin(text), std::end(text), number, format...).ptr;
    return QString::fromLatin1(text, end - text);
}

QString DisplayReal(double number) {
    const bool isInteger = number == std::trunc(number) && std::abs(number) < kFirstWithExponent;
    if (isInteger) return Write(number, std::chars_format::fixed, 0);
    const QString text = Write(number, std::chars_format::general, 15);
    return text.toDouble() == number ? text : Write(number, std::chars_format::general, 17);
}

}  // namespace

bool IsTruthy(const Json::Value& value) {
    if (value.isString()) return value != "";
    return value.isArray() || value.isObject() || value.asBool();
}

double StringToNumber(const QString& text) {
    static const QRegularExpression decimal("^[+-]?(\\d++(\\.\\d*+)?|\\.\\d++)([eE][+-]?\\d++)?\\z");
    const QString trimmed = TrimUnicodeSpace(text);
    if (trimmed.isEmpty()) return 0;
    if (trimmed == "Infinity" || trimmed == "+Infinity") return kInfinity;
    if (trimmed == "-Infinity") return -kInfinity;
    if (const int base = BaseOf(trimmed)) return ReadDigits(QStringView(trimmed).sliced(2), base);
    return decimal.match(trimmed).hasMatch() ? trimmed.toDouble() : kNotANumber;
}

double JsonToNumber(const Json::Value& value) {
    if (value.isString()) return StringToNumber(Utf8ToCStringJson(value.asString()));
    if (!value.isArray()) return value.isObject() ? kNotANumber : value.asDouble();
    if (value.empty()) return 0;
    return value.size() == 1 && !value[0].isBool() ? JsonToNumber(value[0]) : kNotANumber;
}

QString JsonValueToDisplayText(const Json::Value& value) {
    if (value.isNull()) return "null";
    if (value.isObject()) return "[object Object]";
    if (value.type() == Json::realValue) return DisplayReal(value.asDouble());
    if (!value.isArray()) return Utf8ToCStringJson(value.asString());
    QStringList items;
    for (const Json::Value& item : value) items += item.isNull() ? QString() : JsonValueToDisplayText(item);
    return items.join(',');
}

Json::Value NormalizedJsonNumber(double number) {
    const bool isInteger = number == std::floor(number) && std::abs(number) < kFirstInexact;
    return isInteger ? Json::Value(static_cast<Json::Int64>(number)) : Json::Value(number);
}

Json::Value JsonNumberOrNull(const Json::Value& value) {
    if (value.isNull() || value == "") return {};
    const double number = JsonToNumber(value);
    return std::isfinite(number) ? NormalizedJsonNumber(number) : Json::Value();
}
