// How pages name mentions: one of them, a place in their list, and which of them they want. Whatever a page
// sends is read here. Any thread.
#pragma once

#include <json/value.h>

#include <optional>
#include <string>

#include "messenger/store/AssistRecords.h"

// {"sourceType", "containerId", "sourceId"}, none of them empty.
std::optional<MentionKey> ParseMentionKey(const Json::Value& value);
Json::Value MentionKeyToJson(const MentionKey& key);

// {"state": "unreviewed", "channelCode", "senderId"}. What is missing or of another kind filters nothing.
MentionFilter ParseMentionFilter(const Json::Value& value);

// A page gives back the text that it got, or names the place itself: {"eventTime", "containerId",
// "sourceId"}.
std::string EncodeMentionCursor(const MentionCursorKey& cursor);
std::optional<MentionCursorKey> ParseMentionCursorKey(const Json::Value& value);
