// What a chat says of itself: its kind, and the text that stands for it in lists.
//
// A disappearing chat is deleted when one of its deadlines passes. Until then no list shows its contents,
// only kBurnPlaceholderText.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>

#include "messenger/store/ChatRecords.h"

// Bits of a chat's type.
enum ChatTypeBit : int64_t {
    kChatPhoto = 2,
    kChatEmoticon = 4,
    kChatFile = 8,
    kChatSystem = 32,
    kChatDateLine = 64,
    kChatHtml = 8192,
    kChatBurn = 32768,
};

constexpr bool IsBurnChat(int64_t chatType) {
    return chatType > 0 && (chatType & kChatBurn) != 0;
}

inline constexpr int kChatDeleted = -1;  // the state of a chat that is only a tombstone

inline constexpr char kBurnPlaceholderText[] = "🔥 자동 삭제 메시지";

// The type of a chat object, which servers and pages give as a number or as a name ("TEXT", "FILE").
int64_t ChatTypeFromJson(const Json::Value& chat);

// What a room list shows of a chat object.
std::string ChatPreviewText(const Json::Value& chat);

// What a room's pins name. One may be the chat's code alone.
std::string ChatCodeOfPin(const Json::Value& pin);

// The room that a room event is about, and one of the members that it lists.
std::string ChannelCodeOfEvent(const Json::Value& event);
MemberRow MemberRowFromJson(const Json::Value& member);
