// How long nobody may be at the machine before the user counts as away. What the user has chosen holds over
// the company's number of minutes. UI thread.
#pragma once

#include <json/value.h>

// The key of the user's own setting, which pages write as the text of {"enabled", "idleMinutes"}.
inline constexpr char kAwaySetting[] = "away";

// 0 or less: never.
int GetAwayMinutes();

// For pages: the user's own setting, or one like it with the company's minutes.
Json::Value BuildAwaySetting();
