// JSON as the remote-control program sends and keeps it: relay frames, the backend's answers, the calls
// between the runner and its screens. Reading never fails on the wrong kind; it gives the default. Any
// thread, but each value belongs to one at a time.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace rcjson {

class Value;
using Object = std::map<std::string, Value, std::less<>>;  // written in this order, by the bytes of the keys
using Array = std::vector<Value>;

enum class Kind { Null, Bool, Number, String, Object, Array };

class Value {
public:
    Value() = default;
    Value(std::same_as<bool> auto value) : content_(value) {}
    // Every number is kept as a double: whole ones are exact up to 2^53.
    template <typename Number>
    requires(std::is_arithmetic_v<Number> && !std::same_as<Number, bool>) Value(Number number)
        : content_(static_cast<double>(number)) {}
    Value(const char* text) : content_(std::string(text)) {}
    Value(std::string text) : content_(std::move(text)) {}
    Value(Object object) : content_(std::move(object)) {}
    Value(Array array) : content_(std::move(array)) {}

    Kind GetKind() const { return static_cast<Kind>(content_.index()); }
    bool IsObject() const { return GetKind() == Kind::Object; }
    bool IsBool() const { return GetKind() == Kind::Bool; }
    bool IsString() const { return GetKind() == Kind::String; }
    // A number without a fraction, within 2^53 of 0.
    bool IsInteger() const;

    bool AsBool(bool fallback = false) const;
    int64_t AsInt(int64_t fallback = 0) const;  // of what IsInteger() accepts
    double AsDouble(double fallback = 0) const;
    std::string AsString(const std::string& fallback = {}) const;
    const Object& AsObject() const;  // empty for another kind
    const Array& AsArray() const;    // likewise

    // An object's member; null when there is none, or when this isn't an object.
    const Value* Find(std::string_view key) const;

    // The same for a member: the fallback when it is missing.
    bool GetBool(std::string_view key, bool fallback = false) const;
    int64_t GetInt(std::string_view key, int64_t fallback = 0) const;
    std::string GetString(std::string_view key, const std::string& fallback = {}) const;
    const Object& GetObject(std::string_view key) const;
    const Array& GetArray(std::string_view key) const;

    bool operator==(const Value&) const = default;

private:
    std::variant<std::monostate, bool, double, std::string, Object, Array> content_;
};

// The whole text as one value; false when it isn't that, or nests more than 32 levels deep.
bool Parse(std::string_view text, Value& value);

// One line without blanks. Bytes outside ASCII stay as they are.
std::string Serialize(const Value& value);

}  // namespace rcjson
