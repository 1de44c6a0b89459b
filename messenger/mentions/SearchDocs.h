// What of a chat or a note can be found by its words. A document without texts is none: it only says that an
// earlier one of its key must go. Any thread.
#pragma once

#include <json/value.h>

#include <array>
#include <string>

#include "messenger/store/AssistRecords.h"

// What the chat says, and the names of its attachments. The row is CChatDB's; null when the chat is gone.
std::array<SearchDoc, 2> MakeChatDocs(const std::string& channelCode, const std::string& chatCode,
                                      const Json::Value& chat);

// The user has sent or received it, and it wasn't taken back. The row is CMessageDB's; null when the note is
// gone.
bool IsIndexableNote(const Json::Value& note);
SearchDoc MakeNoteDoc(const std::string& messageCode, const Json::Value& note);
