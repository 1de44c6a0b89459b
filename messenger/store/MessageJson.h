// Notes as servers and pages write them, and the bits and texts that the note store keeps of them. Any
// thread.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

// What the user has to do with a note. Its row keeps the bits: whoever writes to themselves has both.
enum class MessageRole { None = 0, Send = 1, Receive = 2 };

MessageRole MessageRoleOfEventType(std::string_view eventType);  // "SEND" or "RECEIVE"
MessageRole MessageRoleOf(const Json::Value& note);              // by its "eventType"

// Bits of a note's state. Servers may send further ones, which are kept as they come.
enum MessageStateBit : int64_t {
    kMessageNew = 0x001,  // as its sender made it
    kMessageRead = 0x004,
    kMessageDated = 0x008,
    kMessageRetrieved = 0x010,  // taken back by its sender
    kMessageScheduled = 0x020,
    kMessageHasLink = 0x080,
    kMessageHasAttachments = 0x100,
    kMessageIndividual = 0x200,
    kMessageImportant = 0x400,
};

int64_t MessageStateFromJson(const Json::Value& note, MessageRole role);

// The state that a note is sent with.
int64_t ComputeNewNoteState(const Json::Value& note);

int64_t MessageScheduleDate(const Json::Value& note);  // 0 when it isn't scheduled

// A list as text for its column: "" for none, whether the list is empty, missing, or a text that says so.
std::string JsonToCompactString(const Json::Value& value);
