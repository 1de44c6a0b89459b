#include "messenger/mentions/SearchDocs.h"

#include <algorithm>
#include <string_view>

#include "messenger/common/Json.h"
#include "messenger/common/SearchText.h"
#include "messenger/common/Text.h"
#include "messenger/mentions/ChatRules.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/MessageJson.h"

namespace {

constexpr Json::ArrayIndex kMaxAttachments = 20;  // of each list
constexpr size_t kMaxName = 255;

// Behind a blank. The first member that is a text counts, whatever it says.
void AppendName(std::string& names, const Json::Value& attachment) {
    for (const char* member : {"fileName", "name", "originalFileName"}) {
        const Json::Value& value = JsonGetMember(attachment, member);
        if (!value.isString()) continue;
        const std::string text = value.asString();
        const std::string_view name = TrimBlanks(text);
        if (!name.empty() && name.size() <= kMaxName) names.append(names.empty() ? "" : " ").append(name);
        return;
    }
}

std::string AttachmentNames(const Json::Value& chat) {
    if ((JsonGetInt64(chat, "chatType") & (kChatFile | kChatPhoto)) == 0) return {};
    const Json::Value& additional = JsonGetMember(chat, "additional");
    std::string names;
    AppendName(names, additional);
    for (const char* member : {"files", "attachments"}) {
        const Json::Value& list = JsonGetMember(additional, member);
        if (!list.isArray()) continue;
        for (Json::ArrayIndex index = 0; index < std::min(list.size(), kMaxAttachments); ++index) {
            AppendName(names, list[index]);
        }
    }
    return names;
}

// With the blanks of a query: a phrase is found also where a line ends within it.
std::string MakeSearchable(const std::string& text) {
    return CollapseSearchSpaces(Utf8StringToCString(text)).toStdString();
}

SearchDoc MakeDoc(SearchDocKey key, const Json::Value& row) {
    return {.key = std::move(key),
            .senderId = JsonGetString(row, "sendUserId"),
            .timestamp = JsonGetInt64(row, "sendDate")};
}

}  // namespace

std::array<SearchDoc, 2> MakeChatDocs(const std::string& channelCode, const std::string& chatCode,
                                      const Json::Value& chat) {
    std::array docs = {MakeDoc({"chat", channelCode, chatCode}, chat),
                       MakeDoc({"file", channelCode, chatCode}, chat)};
    if (!chat.isObject() || !IsIndexableChat(chat)) return docs;
    auto& [message, file] = docs;
    message.body = MakeSearchable(StripHtmlTags(JsonGetString(chat, "contents")));
    file.title = MakeSearchable(AttachmentNames(chat));
    if (message.body == file.title) message.body.clear();  // the file is found already
    return docs;
}

bool IsIndexableNote(const Json::Value& note) {
    constexpr int64_t kSentOrReceived = 3;
    return note.isObject() && (JsonGetInt64(note, "state") & kMessageRetrieved) == 0 &&
           (JsonGetInt64(note, "messageType") & kSentOrReceived) != 0;
}

SearchDoc MakeNoteDoc(const std::string& messageCode, const Json::Value& note) {
    SearchDoc doc = MakeDoc({"note", "", messageCode}, note);
    if (!IsIndexableNote(note)) return doc;
    const std::string contents = JsonGetString(note, "contents");
    doc.title = MakeSearchable(JsonGetString(note, "title"));
    doc.body =
        MakeSearchable(StripHtmlTags(contents.empty() ? JsonGetString(note, "rtfContents") : contents));
    return doc;
}
