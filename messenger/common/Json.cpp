#include "messenger/common/Json.h"

#include <json/reader.h>
#include <json/writer.h>
#include <simdjson.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <memory>
#include <sstream>

#include "messenger/common/Text.h"

namespace {

Json::StreamWriterBuilder MakeCompactJsonWriter() {
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    builder["emitUTF8"] = true;
    return builder;
}

void Fill(Json::Value& value, simdjson::dom::element read) {
    using Type = simdjson::dom::element_type;
    switch (read.type()) {
        case Type::OBJECT:
            value = Json::objectValue;
            for (const auto& [name, member] : simdjson::dom::object(read)) {
                Fill(*value.demand(name.data(), name.data() + name.size()), member);
            }
            break;
        case Type::ARRAY:
            value = Json::arrayValue;
            for (const simdjson::dom::element item : simdjson::dom::array(read)) Fill(value.append({}), item);
            break;
        case Type::STRING: {
            const std::string_view text = read;
            value = Json::Value(text.data(), text.data() + text.size());
            break;
        }
        case Type::INT64:
            value = Json::Int64(int64_t(read));
            break;
        case Type::UINT64:
            value = Json::UInt64(uint64_t(read));
            break;
        case Type::DOUBLE:
            value = double(read);
            break;
        case Type::BOOL:
            value = bool(read);
            break;
        case Type::NULL_VALUE:
            value = Json::nullValue;
    }
}

// Takes half the time of JsonCpp's own reader.
bool ReadStrictJson(std::string_view text, Json::Value& value, JsonMembers members) {
    constexpr size_t kLarge = 1 << 16;
    thread_local simdjson::dom::parser kept;
    simdjson::dom::parser passing;  // a parser never gives back the memory that its largest text took
    simdjson::dom::element root;
    if ((text.size() < kLarge ? kept : passing).parse(text.data(), text.size()).get(root)) return false;
    if (members.size() == 0 || !root.is_object()) return Fill(value, root), true;
    value = Json::objectValue;
    for (const auto& [name, member] : simdjson::dom::object(root)) {
        if (std::ranges::count(members, name)) Fill(value[std::string(name)], member);
    }
    return true;
}

// Of "\uD83D" and what follows it; 0 for any other beginning.
char16_t ReadEscapedUnit(std::string_view text) {
    if (text.size() < 6 || !text.starts_with("\\u")) return 0;
    const char* end = text.data() + 6;
    uint16_t unit = 0;
    return std::from_chars(end - 4, end, unit, 16).ptr == end ? unit : 0;
}

// Who cuts a text in the middle of an emoji leaves half a character, for which readers refuse all of it.
std::string ReplaceHalfCharacters(std::string_view text) {
    std::string whole;
    while (!text.empty()) {
        const char16_t unit = ReadEscapedUnit(text);
        const bool isPair =
            QChar::isHighSurrogate(unit) && QChar::isLowSurrogate(ReadEscapedUnit(text.substr(6)));
        const bool isHalf = QChar::isSurrogate(unit) && !isPair;
        const size_t size = std::min<size_t>(text.size(), isPair ? 12 : unit ? 6 : text[0] == '\\' ? 2 : 1);
        whole += isHalf ? "\\ufffd" : text.substr(0, size);
        text.remove_prefix(size);
    }
    return whole;
}

// Readers and writers are kept: making one takes longer than most texts.
std::unique_ptr<Json::CharReader> MakeStrictReader() {
    Json::CharReaderBuilder builder;
    builder["allowComments"] = false;
    builder["allowTrailingCommas"] = false;
    builder["failIfExtra"] = true;
    return std::unique_ptr<Json::CharReader>(builder.newCharReader());
}

// The reader gets what the fast one doesn't take: odd characters, large numbers and, if it allows them,
// comments and the like.
Json::Value ReadJson(std::string_view text, Json::CharReader& reader, JsonMembers members = {}) {
    if (text.empty()) return {};
    Json::Value value;
    if (ReadStrictJson(text, value, members)) return value;
    const std::string whole = ReplaceHalfCharacters(text);
    try {
        if (reader.parse(whole.data(), whole.data() + whole.size(), &value, nullptr)) return value;
    } catch (const Json::Exception&) {
        // Nested too deeply.
    }
    return {};
}

template <typename Integer>
Integer GetInteger(const Json::Value& value, Integer fallback) {
    if (!value.isIntegral()) return fallback;
    if (value.isUInt64() && !value.isInt64()) return fallback;
    const int64_t number = value.asInt64();
    const bool fits =
        number >= std::numeric_limits<Integer>::min() && number <= std::numeric_limits<Integer>::max();
    return fits ? static_cast<Integer>(number) : fallback;
}

}  // namespace

Json::Value ParseJsonUtf8(std::string_view text) {
    thread_local const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    return ReadJson(text, *reader);
}

Json::Value ParseJsonStrict(std::string_view text, JsonMembers members) {
    thread_local const std::unique_ptr<Json::CharReader> reader(MakeStrictReader());
    return ReadJson(text, *reader, members);
}

Json::Value ParseJsonText(const QString& text) {
    return ParseJsonUtf8(CStringToUtf8String(text));
}

std::string JsonToUtf8(const Json::Value& value) {
    thread_local const std::unique_ptr<Json::StreamWriter> writer(MakeCompactJsonWriter().newStreamWriter());
    thread_local std::ostringstream text;
    writer->write(value, &text);
    return std::move(text).str();  // and the stream is empty again
}

QString JsonToCString(const Json::Value& value) {
    return Utf8ToCStringJson(JsonToUtf8(value));
}

void AppendJsonString(std::string& json, std::string_view text) {
    static constexpr char kDigits[] = "0123456789abcdef";
    json += '"';
    for (const char byte : text) {
        if (0 <= byte && byte < ' ') {
            json.append("\\u00").append({kDigits[byte >> 4], kDigits[byte & 15]});
        } else {
            if (byte == '"' || byte == '\\') json += '\\';
            json += byte;
        }
    }
    json += '"';
}

QString JsStringLiteral(const QString& text) {
    QString literal = "\"";
    for (const QChar unit : text) {
        if (unit == '"' || unit == '\\') {
            literal += '\\';
            literal += unit;
        } else if (unit < ' ' || unit == QChar(0x2028) || unit == QChar(0x2029)) {
            literal += "\\u" + QString::number(unit.unicode(), 16).rightJustified(4, '0');
        } else {
            literal += unit;
        }
    }
    return literal + '"';
}

const Json::Value& JsonGetMember(const Json::Value& object, const char* member) {
    return object.isObject() ? object[member] : Json::Value::nullSingleton();
}

QString JsonGetCString(const Json::Value& object, const char* member, const QString& fallback) {
    const Json::Value& value = JsonGetMember(object, member);
    return value.isString() ? Utf8StringToCString(value.asString()) : fallback;
}

std::string JsonGetString(const Json::Value& object, const char* member, const std::string& fallback) {
    const Json::Value& value = JsonGetMember(object, member);
    return value.isString() ? value.asString() : fallback;
}

std::string JsonGetShortString(const Json::Value& object, const char* member, size_t maxBytes) {
    std::string text = JsonGetString(object, member);
    return text.size() <= maxBytes ? text : "";
}

int JsonGetInt(const Json::Value& object, const char* member, int fallback) {
    return GetInteger(JsonGetMember(object, member), fallback);
}

int64_t JsonGetInt64(const Json::Value& object, const char* member, int64_t fallback) {
    return GetInteger(JsonGetMember(object, member), fallback);
}

bool JsonGetBool(const Json::Value& object, const char* member, bool fallback) {
    const Json::Value& value = JsonGetMember(object, member);
    return value.isBool() ? value.asBool() : fallback;
}

double JsonGetDouble(const Json::Value& object, const char* member, double fallback) {
    const Json::Value& value = JsonGetMember(object, member);
    return value.isNumeric() ? value.asDouble() : fallback;
}

int GetJsonErrorCode(const Json::Value& answer) {
    return JsonGetMember(answer, "errorCode").isNull() ? 0 : JsonGetInt(answer, "errorCode", -1);
}

bool IsErrorCodeZero(const Json::Value& answer) {
    return GetJsonErrorCode(answer) == 0;
}

std::string JsonScalarToString(const Json::Value& value) {
    if (value.isString()) return value.asString();
    if (value.isUInt64()) return std::to_string(value.asUInt64());
    return value.isInt64() ? std::to_string(value.asInt64()) : "";
}

Json::Value JsonGetDataObject(const Json::Value& message, const char* key) {
    const Json::Value& data = JsonGetMember(message, "data");
    if (data.isObject()) return data;
    const Json::Value parsed = data.isString() ? ParseJsonUtf8(data.asString()) : Json::Value();
    if (!parsed.isNull() || !key) return parsed;
    return message.isObject() && message.isMember(key) ? message : Json::Value();
}

void JsonMergeUserInfo(Json::Value& record) {
    if (!JsonGetMember(record, "userInfo").isObject()) return;
    const Json::Value userInfo = record["userInfo"];
    for (const std::string& name : userInfo.getMemberNames()) {
        const Json::Value* own = record.find(name.data(), name.data() + name.size());
        if (!own || (own->isString() && own->asString().empty())) record[name] = userInfo[name];
    }
    record.removeMember("userInfo");
}
