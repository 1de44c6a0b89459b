// Reading JSON of any shape, and writing it compactly. Outside input is read through the getters, which give
// the default for a member that is missing or of another kind, and for anything that isn't an object. Any
// thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <initializer_list>
#include <string>
#include <string_view>

// A null value when the text isn't JSON. The strict one reads as pages do; the others also take comments, a
// comma too many and a text behind the value.
Json::Value ParseJsonUtf8(std::string_view text);
Json::Value ParseJsonText(const QString& text);
// Whoever needs only these members of an object has them in half the time, now and then with others.
using JsonMembers = std::initializer_list<std::string_view>;
Json::Value ParseJsonStrict(std::string_view text, JsonMembers members = {});

// One line, characters outside ASCII as themselves.
std::string JsonToUtf8(const Json::Value& value);
QString JsonToCString(const Json::Value& value);

// A string, for who writes JSON by hand because there is so much of it.
void AppendJsonString(std::string& json, std::string_view text);

// A JavaScript string literal in double quotes that says exactly this text, wherever a script holds it.
QString JsStringLiteral(const QString& text);

QString JsonGetCString(const Json::Value& object, const char* member, const QString& fallback = {});
std::string JsonGetString(const Json::Value& object, const char* member, const std::string& fallback = {});
// Empty when it is longer than this many bytes.
std::string JsonGetShortString(const Json::Value& object, const char* member, size_t maxBytes);
int JsonGetInt(const Json::Value& object, const char* member, int fallback = 0);  // 3.0 counts, 3.5 doesn't
int64_t JsonGetInt64(const Json::Value& object, const char* member, int64_t fallback = 0);
bool JsonGetBool(const Json::Value& object, const char* member, bool fallback = false);
double JsonGetDouble(const Json::Value& object, const char* member, double fallback = 0);

// The member itself, or a null value. Never throws, whatever `object` is.
const Json::Value& JsonGetMember(const Json::Value& object, const char* member);

// The "errorCode" of a server's answer: 0 when there is none, -1 when it isn't a number that an int holds.
int GetJsonErrorCode(const Json::Value& answer);
bool IsErrorCodeZero(const Json::Value& answer);

// A text unchanged, an integral number as its digits, anything else empty.
std::string JsonScalarToString(const Json::Value& value);

// A request's arguments: its "data" (an object, or a text that holds JSON), else the whole request when it
// has the member `key`.
Json::Value JsonGetDataObject(const Json::Value& message, const char* key = nullptr);

// Moves the members of "userInfo" up into the record, where the record lacks them or has an empty text.
void JsonMergeUserInfo(Json::Value& record);
