#include "remote/common/Json.h"

#include <locale.h>
#include <stdlib.h>

#include <charconv>
#include <cmath>

#include "remote/common/Text.h"

namespace rcjson {

namespace {

constexpr double kLargestExactInteger = 9007199254740992;  // 2^53
constexpr double kLargestPlainNumber = 9e15;               // from here on they are written with an exponent
constexpr int kMaxDepth = 32;

bool IsHighSurrogate(uint32_t unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}
bool IsLowSurrogate(uint32_t unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}

void AppendUtf8(std::string& text, uint32_t point) {
    if (point < 0x80) {
        text += static_cast<char>(point);
    } else if (point < 0x800) {
        text += {static_cast<char>(0xC0 | point >> 6), static_cast<char>(0x80 | (point & 0x3F))};
    } else if (point < 0x10000) {
        text += {static_cast<char>(0xE0 | point >> 12), static_cast<char>(0x80 | (point >> 6 & 0x3F)),
                 static_cast<char>(0x80 | (point & 0x3F))};
    } else {
        text += {static_cast<char>(0xF0 | point >> 18), static_cast<char>(0x80 | (point >> 12 & 0x3F)),
                 static_cast<char>(0x80 | (point >> 6 & 0x3F)), static_cast<char>(0x80 | (point & 0x3F))};
    }
}

// Whatever the user's locale takes for a decimal point.
double ToDouble(const std::string& number) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(number.c_str(), nullptr, plain);
}

class Parser {
public:
    explicit Parser(std::string_view text) : rest_(text) {}

    bool ParseWhole(Value& value) {
        if (!ParseValue(value, 0)) return false;
        SkipBlanks();
        return rest_.empty();
    }

private:
    bool ParseValue(Value& value, int depth) {
        SkipBlanks();
        if (depth > kMaxDepth || rest_.empty()) return false;
        switch (rest_.front()) {
            case '"': {
                std::string text;
                if (!ParseString(text)) return false;
                value = std::move(text);
                return true;
            }
            case '[':
                return ParseArray(value, depth);
            case '{':
                return ParseObject(value, depth);
            case 't':
                value = true;
                return Take("true");
            case 'f':
                value = false;
                return Take("false");
            case 'n':
                value = Value();
                return Take("null");
            default:
                return ParseNumber(value);
        }
    }

    bool ParseArray(Value& value, int depth) {
        Array array;
        Take("[");
        if (!TakeAfterBlanks("]")) {
            do {
                if (!ParseValue(array.emplace_back(), depth + 1)) return false;
            } while (TakeAfterBlanks(","));
            if (!TakeAfterBlanks("]")) return false;
        }
        value = std::move(array);
        return true;
    }

    bool ParseObject(Value& value, int depth) {
        Object object;
        Take("{");
        if (!TakeAfterBlanks("}")) {
            do {
                std::string key;
                SkipBlanks();
                if (!ParseString(key) || !TakeAfterBlanks(":")) return false;
                if (!ParseValue(object[std::move(key)], depth + 1)) return false;
            } while (TakeAfterBlanks(","));
            if (!TakeAfterBlanks("}")) return false;
        }
        value = std::move(object);
        return true;
    }

    bool ParseNumber(Value& value) {
        const std::string_view begin = rest_;
        Take("-");
        if (!Take("0") && !TakeDigits()) return false;
        if (Take(".") && !TakeDigits()) return false;
        if (Take("e") || Take("E")) {
            if (!Take("+")) Take("-");
            if (!TakeDigits()) return false;
        }
        // A digit after a leading zero is left over, and no separator.
        const double number = ToDouble(std::string(begin.substr(0, begin.size() - rest_.size())));
        value = number;
        return std::isfinite(number);
    }

    bool ParseString(std::string& text) {
        if (!Take("\"")) return false;
        while (!rest_.empty()) {
            const char next = rest_.front();
            rest_.remove_prefix(1);
            if (next == '"') return true;
            if (static_cast<unsigned char>(next) < 0x20) return false;
            if (next != '\\') {
                text += next;
            } else if (!ParseEscape(text)) {
                return false;
            }
        }
        return false;
    }

    bool ParseEscape(std::string& text) {
        constexpr std::string_view kNames = "\"\\/bfnrt";
        constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
        if (rest_.empty()) return false;
        const size_t known = kNames.find(rest_.front());
        if (known == std::string_view::npos) return ParseCodeUnits(text);
        text += kMeanings[known];
        rest_.remove_prefix(1);
        return true;
    }

    // One \uXXXX, or two that are one character. Half a pair becomes U+FFFD.
    bool ParseCodeUnits(std::string& text) {
        uint32_t unit;
        if (!ParseCodeUnit(unit)) return false;
        if (IsHighSurrogate(unit) && rest_.starts_with("\\u")) {
            const std::string_view second = rest_;
            uint32_t low;
            Take("\\");
            if (!ParseCodeUnit(low)) return false;
            if (IsLowSurrogate(low)) {
                unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
            } else {
                rest_ = second;
            }
        }
        AppendUtf8(text, IsHighSurrogate(unit) || IsLowSurrogate(unit) ? 0xFFFD : unit);
        return true;
    }

    bool ParseCodeUnit(uint32_t& unit) {
        constexpr size_t kDigits = 4;
        if (!Take("u") || rest_.size() < kDigits) return false;
        const char* end = rest_.data() + kDigits;
        const auto parsed = std::from_chars(rest_.data(), end, unit, 16);
        if (parsed.ec != std::errc() || parsed.ptr != end) return false;
        rest_.remove_prefix(kDigits);
        return true;
    }

    bool TakeDigits() {
        size_t count = 0;
        while (count < rest_.size() && rc::IsDigit(rest_[count])) ++count;
        rest_.remove_prefix(count);
        return count > 0;
    }

    void SkipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }

    bool Take(std::string_view expected) {
        if (!rest_.starts_with(expected)) return false;
        rest_.remove_prefix(expected.size());
        return true;
    }
    bool TakeAfterBlanks(std::string_view expected) {
        SkipBlanks();
        return Take(expected);
    }

    std::string_view rest_;
};

void AppendNumber(std::string& json, double number) {
    char digits[32];
    const bool isPlain = number == std::floor(number) && std::abs(number) < kLargestPlainNumber;
    const auto written =
        isPlain ? std::to_chars(std::begin(digits), std::end(digits), static_cast<int64_t>(number))
                : std::to_chars(std::begin(digits), std::end(digits), number, std::chars_format::general, 17);
    json.append(digits, written.ptr);
}

void AppendString(std::string& json, std::string_view text) {
    constexpr std::string_view kEscaped = "\b\t\n\f\r\"\\";
    constexpr std::string_view kNames = "btnfr\"\\";
    constexpr char kDigits[] = "0123456789abcdef";
    json += '"';
    for (const char character : text) {
        if (const size_t known = kEscaped.find(character); known != std::string_view::npos) {
            json += {'\\', kNames[known]};
        } else if (static_cast<unsigned char>(character) < 0x20) {
            json += "\\u00";
            json += {kDigits[character >> 4], kDigits[character & 15]};
        } else {
            json += character;
        }
    }
    json += '"';
}

void Append(std::string& json, const Value& value) {
    switch (value.GetKind()) {
        case Kind::Null:
            json += "null";
            break;
        case Kind::Bool:
            json += value.AsBool() ? "true" : "false";
            break;
        case Kind::Number:
            AppendNumber(json, value.AsDouble());
            break;
        case Kind::String:
            AppendString(json, value.AsString());
            break;
        case Kind::Object: {
            char separator = '{';
            for (const auto& [key, member] : value.AsObject()) {
                json += separator;
                AppendString(json, key);
                json += ':';
                Append(json, member);
                separator = ',';
            }
            json += value.AsObject().empty() ? "{}" : "}";
            break;
        }
        case Kind::Array: {
            char separator = '[';
            for (const Value& element : value.AsArray()) {
                json += separator;
                Append(json, element);
                separator = ',';
            }
            json += value.AsArray().empty() ? "[]" : "]";
            break;
        }
    }
}

// What a value of this kind holds, else the fallback.
template <typename Content, typename Variant>
const Content& ContentOr(const Variant& content, const Content& fallback) {
    const Content* found = std::get_if<Content>(&content);
    return found ? *found : fallback;
}

const Value& FindOrNull(const Value& object, std::string_view key) {
    static const Value null;
    const Value* member = object.Find(key);
    return member ? *member : null;
}

}  // namespace

bool Value::IsInteger() const {
    const double* number = std::get_if<double>(&content_);
    return number && *number == std::floor(*number) && std::abs(*number) <= kLargestExactInteger;
}

bool Value::AsBool(bool fallback) const {
    return ContentOr(content_, fallback);
}
int64_t Value::AsInt(int64_t fallback) const {
    return IsInteger() ? static_cast<int64_t>(std::get<double>(content_)) : fallback;
}
double Value::AsDouble(double fallback) const {
    return ContentOr(content_, fallback);
}
std::string Value::AsString(const std::string& fallback) const {
    return ContentOr(content_, fallback);
}
const Object& Value::AsObject() const {
    static const Object none;
    return ContentOr(content_, none);
}
const Array& Value::AsArray() const {
    static const Array none;
    return ContentOr(content_, none);
}

const Value* Value::Find(std::string_view key) const {
    const Object& object = AsObject();
    const auto found = object.find(key);
    return found == object.end() ? nullptr : &found->second;
}

bool Value::GetBool(std::string_view key, bool fallback) const {
    return FindOrNull(*this, key).AsBool(fallback);
}
int64_t Value::GetInt(std::string_view key, int64_t fallback) const {
    return FindOrNull(*this, key).AsInt(fallback);
}
std::string Value::GetString(std::string_view key, const std::string& fallback) const {
    return FindOrNull(*this, key).AsString(fallback);
}
const Object& Value::GetObject(std::string_view key) const {
    return FindOrNull(*this, key).AsObject();
}
const Array& Value::GetArray(std::string_view key) const {
    return FindOrNull(*this, key).AsArray();
}

bool Parse(std::string_view text, Value& value) {
    return Parser(text).ParseWhole(value);
}

std::string Serialize(const Value& value) {
    std::string json;
    Append(json, value);
    return json;
}

}  // namespace rcjson
