// Pieces of SQL on rows of `chats` that several topics of the chat store share. See also
// MembershipWindowClause().
#pragma once

#include <string>

#include "messenger/store/MembershipWindow.h"

// What ChatJson.h's IsBurnChat() says.
inline const std::string kIsBurnChatSql = "(chatType > 0 AND (chatType & 32768) <> 0)";

// Chats that say more than their contents do. They have an index, with this condition: a function in it,
// instr() say, would let every new chat be stored as one that can fail halfway (ChatUpsert.cpp).
inline const std::string kHasAdditionalSql = "additional <> '' AND additional <> '{}'";

// What lists show of a chat: NULL where it has no contents.
inline const std::string kChatPreviewSql =
    "CASE WHEN " + kIsBurnChatSql +
    " AND COALESCE(contents, '') <> '' THEN '🔥 자동 삭제 메시지' ELSE contents END";

// To begin a query on `room`, which has the `code` of every room with chats, and NULL. One step to each next
// room instead of reading the codes of all chats.
inline const std::string kWithRoomsOfChats =
    "WITH RECURSIVE room(code) AS (SELECT MIN(channelCode) FROM chats UNION ALL SELECT (SELECT "
    "MIN(channelCode) FROM chats WHERE channelCode > code) FROM room WHERE code IS NOT NULL) ";

// Which chats of a room are new to a user, to follow "WHERE channelCode=..."; the placeholders are those of
// MembershipWindowClause(). Deleted ones are: the count goes on telling what was sent.
inline std::string UnreadClause(const std::string& channel, const std::string& user) {
    return " AND sendDate > COALESCE((SELECT offsetDate FROM channelOffsets WHERE channelCode=" + channel +
           " AND userId=" + user + "), 0) AND sendUserId <> " + user +
           " AND (COALESCE(chatType, 0) & 32) = 0 AND NOT COALESCE(" + kIsBurnChatSql + ", 0)" +
           MembershipWindowClause(channel, user);
}
