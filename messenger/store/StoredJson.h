// How the stores read members that servers and older versions write in several ways, and how JSON stands in a
// text column. Nothing here throws, whatever the value is. (messenger/common/Json.h reads strictly.) Any
// thread.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

// The decimal number a text begins with, after blanks and a sign; 0 when there is none.
int64_t ParseLeadingInt64(std::string_view text);

// A number, a real one truncated, or the number a text begins with; else 0.
int64_t JsonValueToInt64(const Json::Value& value);
int64_t JsonReadInt64(const Json::Value& object, const char* member);

// A text as it is, a number as its whole part in decimal; else "".
std::string JsonValueToText(const Json::Value& value);
std::string JsonReadText(const Json::Value& object, const char* member);

bool JsonHasNonNull(const Json::Value& object, const char* member);

// An object in any case: an empty one unless the text begins with "{" and parses to an object.
Json::Value ParseJsonObjectText(const std::string& text);

// One line with \u escapes for what isn't ASCII; "" for null and for an object without members. JsonToUtf8 is
// the other writer: which of them stored a text shows when it is compared.
std::string JsonToCompactText(const Json::Value& value);
