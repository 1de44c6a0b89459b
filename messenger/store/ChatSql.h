// Pieces of SQL on rows of `chats` that several topics of the chat store share. See also
// MembershipWindowClause().
#pragma once

#include <string>

// What ChatJson.h's IsBurnChat() says.
inline const std::string kIsBurnChatSql = "(chatType > 0 AND (chatType & 32768) <> 0)";

// What lists show of a chat: NULL where it has no contents.
inline const std::string kChatPreviewSql =
    "CASE WHEN " + kIsBurnChatSql +
    " AND COALESCE(contents, '') <> '' THEN '🔥 자동 삭제 메시지' ELSE contents END";
