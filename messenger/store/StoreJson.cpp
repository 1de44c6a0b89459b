#include "messenger/store/StoreJson.h"

#include <json/writer.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "messenger/common/Json.h"
#include "messenger/store/SqlStatement.h"

std::string JsonValueToText(const Json::Value& value) {
    if (value.isString()) return value.asString();
    return value.isNumeric() ? std::to_string(JsonValueToNumber(value)) : "";
}

int64_t JsonValueToNumber(const Json::Value& value) {
    if (value.isInt64()) return value.asInt64();
    if (value.isNumeric()) {
        const double number = value.asDouble();
        return std::abs(number) < 0x1p63 ? static_cast<int64_t>(number) : 0;
    }
    return value.isString() ? LeadingNumber(value.asString()) : 0;
}

std::string JsonTextMember(const Json::Value& object, const char* member) {
    return JsonValueToText(JsonGetMember(object, member));
}

int64_t JsonNumberMember(const Json::Value& object, const char* member) {
    return JsonValueToNumber(JsonGetMember(object, member));
}

void BindTextMember(SqlStatement& statement, int index, const Json::Value& object, const char* member) {
    const Json::Value& value = JsonGetMember(object, member);
    const char* begin = nullptr;
    const char* end = nullptr;
    if (value.isString() && value.getString(&begin, &end)) {
        statement.BindInPlace(index, std::string_view(begin, end - begin));
    } else {
        statement.Bind(index, JsonValueToText(value));
    }
}

void BindTextOrNull(SqlStatement& statement, int index, const Json::Value& object, const char* member) {
    const Json::Value& value = JsonGetMember(object, member);
    if (value.isString() || value.isNumeric()) {
        BindTextMember(statement, index, object, member);
    } else {
        statement.Bind(index, nullptr);
    }
}

std::optional<int64_t> JsonNumberOrNull(const Json::Value& object, const char* member) {
    const Json::Value& value = JsonGetMember(object, member);
    if (!value.isString() && !value.isNumeric()) return {};
    return JsonValueToNumber(value);
}

int WriteRows(SqlStatement& statement, const Json::Value& array, const BindElement& bind) {
    if (!statement) return -1;
    int written = 0;
    bool failed = false;
    for (const Json::Value& element : array) {
        if (!bind(statement, element)) continue;
        if (statement.Execute()) {
            ++written;
        } else {
            failed = true;
        }
    }
    return failed ? -1 : written;
}

bool JsonHasNonNull(const Json::Value& object, const char* member) {
    return !JsonGetMember(object, member).isNull();
}

Json::Value JsonArrayOf(Json::Value element) {
    Json::Value array = Json::arrayValue;
    array.append(std::move(element));
    return array;
}

int64_t LeadingNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    const bool negative = text.starts_with('-');
    if (text.starts_with('+') && text.substr(1, 1) != "-") text.remove_prefix(1);
    int64_t number = 0;
    if (std::from_chars(text.begin(), text.end(), number).ec == std::errc::result_out_of_range) {
        return negative ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
    }
    return number;
}

Json::Value ParseJsonObjectText(std::string_view text) {
    if (text.starts_with('{') && text != "{}") {
        Json::Value value = ParseJsonUtf8(text);
        if (value.isObject()) return value;
    }
    return Json::objectValue;
}

std::string JsonToCompactText(const Json::Value& value) {
    static const Json::StreamWriterBuilder builder = [] {
        Json::StreamWriterBuilder compact;
        compact["indentation"] = "";
        return compact;
    }();
    const bool isEmpty = value.isNull() || (value.isObject() && value.empty());
    return isEmpty ? "" : Json::writeString(builder, value);
}
