#include "messenger/store/StoredJson.h"

#include <json/writer.h>

#include <charconv>
#include <cmath>
#include <limits>

#include "messenger/common/Json.h"

int64_t ParseLeadingInt64(std::string_view text) {
    const size_t start = text.find_first_not_of(" \t\n\v\f\r");
    if (start == std::string_view::npos) return 0;
    text.remove_prefix(start);
    const bool negative = text.front() == '-';
    if (text.front() == '+') {
        text.remove_prefix(1);
        if (text.starts_with('-')) return 0;
    }
    int64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc::result_out_of_range) return number;
    return negative ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
}

int64_t JsonValueToInt64(const Json::Value& value) {
    if (value.isInt64()) return value.asInt64();
    if (value.isString()) return ParseLeadingInt64(value.asString());
    if (!value.isDouble()) return 0;
    const double number = value.asDouble();
    return std::abs(number) < 0x1p63 ? static_cast<int64_t>(number) : 0;
}

int64_t JsonReadInt64(const Json::Value& object, const char* member) {
    return JsonValueToInt64(JsonGetMember(object, member));
}

std::string JsonValueToText(const Json::Value& value) {
    if (value.isString()) return value.asString();
    return value.isNumeric() ? std::to_string(JsonValueToInt64(value)) : "";
}

std::string JsonReadText(const Json::Value& object, const char* member) {
    return JsonValueToText(JsonGetMember(object, member));
}

bool JsonHasNonNull(const Json::Value& object, const char* member) {
    return !JsonGetMember(object, member).isNull();
}

Json::Value ParseJsonObjectText(const std::string& text) {
    Json::Value value = text.starts_with('{') ? ParseJsonUtf8(text) : Json::Value();
    return value.isObject() ? value : Json::Value(Json::objectValue);
}

std::string JsonToCompactText(const Json::Value& value) {
    static const Json::StreamWriterBuilder writer = [] {
        Json::StreamWriterBuilder builder;
        builder["indentation"] = "";
        return builder;
    }();
    if (value.isNull() || (value.isObject() && value.empty())) return "";
    return Json::writeString(writer, value);
}
