// Searching a room. SQL leaves out what no search shows; the keyword is compared here, since messages are
// HTML.

#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSearchTerm.h"

namespace {

constexpr int kEmoticonPicture = 2 | kChatEmoticon;

// The dates stand in conditions that no index answers: the rows then come in their order, and reading can
// stop when the page is full.
const std::string kFindable =
    "SELECT chatCode, contents, sendUserId, sendDate FROM chats WHERE channelCode=?1" +
    MembershipWindowClause("?1", "?2") +
    " AND (?3 = '' OR sendUserId = ?3) AND (?4 < 0 OR sendDate >= ?4) AND (?5 < 0 OR sendDate < ?5)"
    " AND COALESCE(state, 0) = 0 AND NOT (COALESCE(chatType, 0) > 0 AND (chatType & " +
    std::to_string(kChatSystem | kChatDateLine | kChatBurn) + ") <> 0) AND COALESCE(chatType, 0) <> " +
    std::to_string(kEmoticonPicture);
const std::string kWithText = " AND COALESCE(chatType, 0) <> " + std::to_string(kChatEmoticon);

}  // namespace

ChatSearchResult CChatDB::SearchChatsInRoom(std::string_view channelCode, const ChatSearchFilter& filter,
                                            std::string_view userId, int limit) {
    ChatSearchResult result;
    const ChatSearchTerm term(QString::fromStdString(filter.keyword));
    const bool hasFilter = !filter.senderId.empty() || filter.fromDate >= 0 || filter.toDate >= 0;
    if (channelCode.empty() || limit < 1 || (term.IsEmpty() && !hasFilter)) return result;

    const bool fromChat = !filter.beforeChatCode.empty();
    SqlStatement chats = PrepareQuery(kFindable + (term.IsEmpty() ? "" : kWithText) +
                                      (fromChat ? " AND chatCode < ?6" : "") + " ORDER BY chatCode DESC");
    chats.BindAll(channelCode, userId, filter.senderId, filter.fromDate, filter.toDate);
    if (fromChat) chats.Bind(6, filter.beforeChatCode);
    while (chats.NextRow()) {
        if (!term.IsEmpty()) {
            const std::string_view contents = chats.GetText(1);
            if (!term.Matches(QString::fromUtf8(contents.data(), contents.size()))) continue;
        }
        if (static_cast<int>(result.messages.size()) == limit) {
            result.hasMore = true;
            result.nextCursor = result.messages[limit - 1]["id"].asString();
            break;
        }
        Json::Value& message = result.messages.append(Json::objectValue);
        message["id"] = std::string(chats.GetText(0));
        message["text"] = std::string(chats.GetText(1));
        message["user"] = std::string(chats.GetText(2));
        message["sendDate"] = Json::Int64(chats.GetInt64(3));
    }
    result.failed = !result.hasMore && !chats.IsComplete();
    return result;
}
