// JSON as the pages' scripts take it. What a chat carries was written by them, and in years of versions: a
// number may stand there as a text, and what counts as "there is none" is what a script takes for false. Any
// thread.
#pragma once

#include <json/value.h>

#include <QString>

// As in a script's condition: null, false, 0 and an empty text are false.
bool IsTruthy(const Json::Value& value);

// As a script's Number(value): not a number (NaN) for what doesn't say one.
double JsonToNumber(const Json::Value& value);
double StringToNumber(const QString& text);

// As a script's String(value).
QString JsonValueToDisplayText(const Json::Value& value);

// An integer where the number is one, so that no ".0" is written.
Json::Value NormalizedJsonNumber(double number);
// The same for any value; null where it says no finite number.
Json::Value JsonNumberOrNull(const Json::Value& value);
