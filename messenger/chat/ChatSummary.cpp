#include "messenger/chat/ChatSummary.h"

#include <string_view>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"

namespace {

constexpr size_t kLongestQuote = 80;
constexpr size_t kFarthestQuoteId = 200;

constexpr std::pair<std::string_view, std::string_view> kEntities[] = {
    {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&#39;", "'"}, {"&nbsp;", " "}, {"&amp;", "&"}};

void ReplaceAll(std::string& text, std::string_view what, std::string_view with) {
    std::string replaced;
    size_t begin = 0;
    for (size_t found; (found = text.find(what, begin)) != std::string::npos; begin = found + what.size()) {
        replaced.append(text, begin, found - begin).append(with);
    }
    if (begin > 0) text = replaced.append(text, begin);
}

std::string RemoveTags(std::string_view html) {
    std::string text;
    bool isInTag = false;
    while (!html.empty()) {
        if (!isInTag && (html.starts_with("<br") || html.starts_with("</p>"))) {
            text += '\n';
            const size_t end = html.find('>');
            if (end == std::string_view::npos) break;
            html.remove_prefix(end + 1);
            continue;
        }
        const char next = html.front();
        html.remove_prefix(1);
        if (next == '<' || next == '>') {
            isInTag = next == '<';
        } else if (!isInTag) {
            text += next;
        }
    }
    return text;
}

// The attribute's value, looked for between two places; nothing without it.
std::optional<std::string> FindAttribute(const std::string& html, const std::string& name, size_t from,
                                         size_t to) {
    const std::string opening = name + "=\"";
    const size_t found = html.find(opening, from);
    if (found == std::string::npos || found > to) return {};
    const size_t begin = found + opening.size();
    return html.substr(begin, html.find('"', begin) - begin);
}

// What stands for a chat without a text.
std::string DescribeAttachment(const Json::Value& chat, const std::string& contents) {
    const int64_t type = ChatTypeFromJson(chat);
    if (type > 0 && (type & kChatFile)) {
        const Json::Value& additional = JsonGetMember(chat, "additional");
        const std::string name = JsonGetString(additional, "fileName", JsonGetString(additional, "name"));
        return name.empty() ? "[파일]" : "[파일: " + name + "]";
    }
    const bool isPhoto = (type > 0 && (type & kChatPhoto)) || contents.find("<img") != std::string::npos;
    return isPhoto ? "[사진]" : "";
}

}  // namespace

std::string DecodeHtmlEntities(const std::string& html) {
    std::string text = RemoveTags(html);
    for (const auto& [entity, character] : kEntities) ReplaceAll(text, entity, character);
    text.erase(text.find_last_not_of("\n\r \t") + 1);
    return text;
}

std::string TruncateUtf8(const std::string& text, size_t limit) {
    if (text.size() <= limit) return text;
    while (limit > 0 && (text[limit] & 0xC0) == 0x80) --limit;  // in the middle of a character
    return text.substr(0, limit) + "...";
}

// <div data-quote-id="…" data-quote-user="…"><div>quoted</div>…</div></div>reply
std::optional<QuoteBlock> ExtractQuoteBlock(const std::string& contents) {
    constexpr auto kNone = std::string::npos;
    if (!contents.starts_with("<div")) return {};
    const auto quoteId = FindAttribute(contents, "data-quote-id", 0, kFarthestQuoteId);
    if (!quoteId) return {};
    const size_t attribute = contents.find("data-quote-id=\"");
    const size_t tagEnd = contents.find('>', attribute);
    if (tagEnd == kNone || contents.compare(tagEnd + 1, 4, "<div") != 0) return {};
    const size_t bodyTagEnd = contents.find('>', tagEnd + 1);
    if (bodyTagEnd == kNone) return {};
    const size_t bodyEnd = contents.find("</div>", bodyTagEnd);
    if (bodyEnd == kNone) return {};
    constexpr std::string_view kBlockEnd = "</div></div>";
    const size_t blockEnd = contents.find(kBlockEnd, bodyEnd + 6);
    if (blockEnd == kNone) return {};
    return QuoteBlock{.quoteId = *quoteId,
                      .quoteUser = FindAttribute(contents, "data-quote-user", attribute, tagEnd).value_or(""),
                      .quotedBody = contents.substr(bodyTagEnd + 1, bodyEnd - bodyTagEnd - 1),
                      .reply = contents.substr(blockEnd + kBlockEnd.size())};
}

ChatSummary SummarizeChat(const Json::Value& chat) {
    ChatSummary summary;
    std::string text = JsonGetString(chat, "contents");
    if (const auto quote = ExtractQuoteBlock(text)) {
        summary.quoteSummary = TruncateUtf8(DecodeHtmlEntities(quote->quotedBody), kLongestQuote);
        summary.quoteId = quote->quoteId;
        summary.quoteUser = quote->quoteUser;
        text = quote->reply;
    }
    summary.summary = DecodeHtmlEntities(text);
    if (summary.summary.empty()) summary.summary = DescribeAttachment(chat, text);
    return summary;
}
