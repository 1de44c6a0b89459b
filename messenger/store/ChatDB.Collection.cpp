// What a room's collection is made of: the chats that may carry a photo, a file, a link or a vote.

#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"

namespace {

const std::string kShown =
    "SELECT chatCode, sendUserId, sendDate, contents, additional, chatType, localPath FROM chats WHERE "
    "channelCode=?1" +
    MembershipWindowClause("?1", "?2") +
    " AND COALESCE(state, 0) <> -1 AND NOT (COALESCE(chatType, 0) > 0 AND (chatType & " +
    std::to_string(kChatSystem | kChatBurn) + ") <> 0)";

std::string ClauseOf(CollectionFilter filter) {
    switch (filter) {
        case CollectionFilter::Attachments:
            return kHasAdditionalSql + " AND ((chatType > 0 AND (chatType & " +
                   std::to_string(kChatPhoto | kChatFile) + ") <> 0) OR contents LIKE '%📎 %')";
        case CollectionFilter::Links:
            return "contents LIKE '%http%'";
        case CollectionFilter::Votes:
            return kHasAdditionalSql + " AND additional LIKE '%vote%'";
    }
    return "0";
}

}  // namespace

std::optional<std::vector<CollectionRow>> CChatDB::QueryCollectionChats(std::string_view channelCode,
                                                                        std::string_view userId,
                                                                        CollectionFilter filter) {
    std::vector<CollectionRow> rows;
    SqlStatement chats = PrepareQuery(kShown + " AND " + ClauseOf(filter));
    chats.BindAll(channelCode, userId);
    while (chats.NextRow()) {
        const std::string_view sender = chats.GetText(1);
        rows.push_back({.chatCode = std::string(chats.GetText(0)),
                        .sendUserId = chats.IsNull(1) ? std::nullopt : std::optional<std::string>(sender),
                        .sendDate = chats.GetInt64(2),
                        .contents = std::string(chats.GetText(3)),
                        .additional = std::string(chats.GetText(4)),
                        .chatType = chats.GetInt64(5),
                        .localPath = std::string(chats.GetText(6))});
    }
    return chats.IsComplete() ? std::optional(std::move(rows)) : std::nullopt;
}
