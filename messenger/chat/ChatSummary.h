// Chats as plain text. Their contents are the HTML that the pages' editor makes; a chat that quotes another
// begins with a block that holds the quoted one. Texts are UTF-8. Any thread.
#pragma once

#include <json/value.h>

#include <optional>
#include <string>

// Line breaks and paragraphs end a line; all other tags vanish. One of four such functions that differ on
// purpose: "Words" in docs/how-it-is-built.md compares them.
std::string DecodeHtmlEntities(const std::string& html);

// At most this many bytes of it, and "..." where something is missing.
std::string TruncateUtf8(const std::string& text, size_t limit);

struct QuoteBlock {
    std::string quoteId;  // the quoted chat's code
    std::string quoteUser;
    std::string quotedBody;
    std::string reply;
};
// Nothing for contents that quote nothing.
std::optional<QuoteBlock> ExtractQuoteBlock(const std::string& contents);

struct ChatSummary {
    std::string summary;  // the text, or what stands for a file or a photo
    std::string quoteSummary;
    std::string quoteId;
    std::string quoteUser;
};
ChatSummary SummarizeChat(const Json::Value& chat);
