// JSON between the server and the columns of the stores. Servers write a number now as a number, now as a
// text: these readers take both, the getters of messenger/common/Json.h take one. Any thread.
#pragma once

#include <json/value.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>

class SqlStatement;

// A text unchanged, a number as the digits of its integer part, anything else empty.
std::string JsonValueToText(const Json::Value& value);

// A number without its fraction, the number that a text begins with, anything else 0.
int64_t JsonValueToNumber(const Json::Value& value);

// The same for a member. A missing one reads as "" and 0.
std::string JsonTextMember(const Json::Value& object, const char* member);
int64_t JsonNumberMember(const Json::Value& object, const char* member);

// A member as text for a placeholder, without copying it: the object must stay until the statement has run.
void BindTextMember(SqlStatement& statement, int index, const Json::Value& object, const char* member);

// For columns that tell a missing member from an empty one: what is neither a text nor a number is NULL.
void BindTextOrNull(SqlStatement& statement, int index, const Json::Value& object, const char* member);
std::optional<int64_t> JsonNumberOrNull(const Json::Value& object, const char* member);

// Binds an element of an array; false passes it over. What it binds must stay until the next call.
using BindElement = std::function<bool(SqlStatement& statement, const Json::Value& element)>;

// Runs the statement for each element of an array. The number of rows written, -1 when any of them failed.
// The others are written all the same.
int WriteRows(SqlStatement& statement, const Json::Value& array, const BindElement& bind);

bool JsonHasNonNull(const Json::Value& object, const char* member);

// For a writer of arrays that gets only one.
Json::Value JsonArrayOf(Json::Value element);

// The number that a text begins with: blanks, a sign, digits. 0 when there is none.
int64_t LeadingNumber(std::string_view text);

// An object kept in a text column: an empty one unless the text begins with "{" and is one.
Json::Value ParseJsonObjectText(std::string_view text);

// An object for a text column, characters outside ASCII as \u escapes. Null and an empty object become "".
std::string JsonToCompactText(const Json::Value& value);
