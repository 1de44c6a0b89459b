// Which chats can be found, by whom, and what they say as plain text. Chats and memberships are rows as
// CChatDB gives them to the search index. Any thread.
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

// Neither deleted, nor disappearing, nor one that only tells of the room.
bool IsIndexableChat(const Json::Value& chat);

// The user's row in a room's list of members; null when there is none. Whoever has no row sees nothing here.
bool IsActiveMember(const Json::Value& membership);

// Sent by the user, or since they have joined.
bool IsChatInMemberWindow(const Json::Value& membership, const Json::Value& chat, std::string_view userId);

// Both; false also for a chat that is missing.
bool IsChatAccessible(const Json::Value& chat, const Json::Value& membership, std::string_view userId);

// The text of a message without its markup, in one line. One of four such functions that differ on purpose:
// "Words" in docs/how-it-is-built.md compares them.
std::string StripHtmlTags(std::string_view html);

// The number of characters (code points), and the length in bytes of the first `count` of them.
size_t Utf8CharCount(std::string_view text);
size_t Utf8PrefixLength(std::string_view text, size_t count);
