#include "messenger/mentions/ChatRules.h"

#include <algorithm>
#include <array>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"

namespace {

constexpr char kWhiteSpace[] = "\t\n\v\f\r ";

bool IsAsciiLetter(char character) {
    return (character >= 'a' && character <= 'z') || (character >= 'A' && character <= 'Z');
}

// People write "3 < 5", too.
bool BeginsTag(std::string_view text) {
    return text.size() > 1 && text[0] == '<' && (IsAsciiLetter(text[1]) || text[1] == '/' || text[1] == '!');
}

bool StartsWithTag(std::string_view text, std::string_view tag) {
    return text.size() >= tag.size() && std::equal(tag.begin(), tag.end(), text.begin(), [](char a, char b) {
               return a == (b >= 'A' && b <= 'Z' ? b - 'A' + 'a' : b);
           });
}

// What ends a line or a paragraph, and so a word.
bool EndsWord(std::string_view tag) {
    static constexpr std::array<std::string_view, 4> kLineEnds = {"<br", "</p", "</div", "</li"};
    return std::any_of(kLineEnds.begin(), kLineEnds.end(),
                       [&](std::string_view end) { return StartsWithTag(tag, end); });
}

std::string RemoveTags(std::string_view html) {
    const size_t lastEnd = html.rfind('>');
    std::string text;
    size_t copied = 0;
    for (size_t mark = html.find_first_of("<>"); mark != html.npos; mark = html.find_first_of("<>", mark)) {
        const std::string_view rest = html.substr(mark);
        const bool isTag = lastEnd != html.npos && mark < lastEnd && BeginsTag(rest);
        if (rest[0] == '<' && !isTag) {
            ++mark;
            continue;
        }
        text.append(html.substr(copied, mark - copied));
        if (isTag && EndsWord(rest)) text += ' ';
        mark = copied = mark + rest.find('>') + 1;
    }
    return text.append(html.substr(copied));
}

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
    size_t position = text.find(from);
    if (position == text.npos) return;
    std::string replaced;
    size_t copied = 0;
    for (; position != text.npos; position = text.find(from, copied)) {
        replaced.append(text, copied, position - copied).append(to);
        copied = position + from.size();
    }
    text = replaced.append(text, copied);
}

std::string CollapseBlanks(std::string_view text) {
    std::string collapsed;
    size_t begin = text.find_first_not_of(kWhiteSpace);
    while (begin != text.npos) {
        const size_t end = std::min(text.find_first_of(kWhiteSpace, begin), text.size());
        if (!collapsed.empty()) collapsed += ' ';
        collapsed.append(text, begin, end - begin);
        begin = text.find_first_not_of(kWhiteSpace, end);
    }
    return collapsed;
}

}  // namespace

bool IsIndexableChat(const Json::Value& chat) {
    constexpr int64_t kRoomNote = 6;
    constexpr int64_t kNotice = 99;
    const int64_t type = JsonGetInt64(chat, "chatType");
    return JsonGetInt64(chat, "state") == 0 && (type & (kChatSystem | kChatDateLine)) == 0 &&
           type != kRoomNote && type != kNotice && !IsBurnChat(type);
}

bool IsActiveMember(const Json::Value& membership) {
    return membership.isObject() && JsonGetInt64(membership, "unregistDate") == 0;
}

bool IsChatInMemberWindow(const Json::Value& membership, const Json::Value& chat, std::string_view userId) {
    if (!IsActiveMember(membership)) return false;
    const int64_t registDate = JsonGetInt64(membership, "registDate");
    return JsonGetString(chat, "sendUserId") == userId || registDate <= 0 ||
           JsonGetInt64(chat, "sendDate") >= registDate;
}

bool IsChatAccessible(const Json::Value& chat, const Json::Value& membership, std::string_view userId) {
    return chat.isObject() && IsIndexableChat(chat) && IsChatInMemberWindow(membership, chat, userId);
}

std::string StripHtmlTags(std::string_view html) {
    if (html.find('<') == html.npos) return std::string(html);
    static constexpr std::array<std::pair<std::string_view, std::string_view>, 6> kEntities = {
        {{"&nbsp;", " "}, {"&amp;", "&"}, {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&#39;", "'"}}};
    std::string text = RemoveTags(html);
    for (const auto& [entity, character] : kEntities) ReplaceAll(text, entity, character);
    return CollapseBlanks(text);
}

size_t Utf8CharCount(std::string_view text) {
    return std::count_if(text.begin(), text.end(), [](char byte) { return (byte & 0xC0) != 0x80; });
}

size_t Utf8PrefixLength(std::string_view text, size_t count) {
    for (size_t position = 0; position < text.size(); ++position) {
        const bool beginsCharacter = (text[position] & 0xC0) != 0x80;
        if (beginsCharacter && count-- == 0) return position;
    }
    return text.size();
}
