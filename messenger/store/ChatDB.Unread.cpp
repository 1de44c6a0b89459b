// How far everybody has read, what is left to read, and the line that room lists show for each room.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatSql.h"

namespace {

std::string CountUnreadSql(const std::string& channel, const std::string& user) {
    return "(SELECT COUNT(*) FROM chats WHERE channelCode=" + channel + UnreadClause(channel, user) + ")";
}

// The row of a room's newest chat that the user may see.
std::string NewestVisibleSql(const std::string& channel, const std::string& user) {
    return "(SELECT rowid FROM chats WHERE channelCode=" + channel + MembershipWindowClause(channel, user) +
           " ORDER BY chatCode DESC LIMIT 1)";
}

}  // namespace

void CChatDB::UpsertChannelOffset(std::string_view channelCode, std::string_view userId, int64_t offsetDate) {
    Write(
        "INSERT INTO channelOffsets (channelCode, userId, offsetDate) VALUES (?,?,?) "
        "ON CONFLICT (channelCode, userId) DO UPDATE SET offsetDate=excluded.offsetDate "
        "WHERE excluded.offsetDate > channelOffsets.offsetDate",
        channelCode, userId, offsetDate);
}

ReadOffsets CChatDB::GetChannelOffsets(std::string_view channelCode) {
    ReadOffsets offsets;
    SqlStatement query = PrepareQuery("SELECT userId, offsetDate FROM channelOffsets WHERE channelCode=?");
    query.BindAll(channelCode);
    while (query.NextRow()) offsets[std::string(query.GetText(0))] = query.GetInt64(1);
    return offsets;
}

std::map<std::string, ReadOffsets> CChatDB::GetAllChannelOffsets() {
    std::map<std::string, ReadOffsets> offsets;
    SqlStatement query = PrepareQuery("SELECT channelCode, userId, offsetDate FROM channelOffsets");
    while (query.NextRow()) {
        offsets[std::string(query.GetText(0))][std::string(query.GetText(1))] = query.GetInt64(2);
    }
    return offsets;
}

std::string CChatDB::GetAllOffsetsJson() {
    SqlStatement query = PrepareQuery("SELECT channelCode, userId, offsetDate FROM channelOffsets");
    std::string offsets = "[";
    while (query.NextRow()) {
        offsets += offsets.size() == 1 ? R"({"channelCode":)" : R"(,{"channelCode":)";
        AppendJsonString(offsets, query.GetText(0));
        offsets += R"(,"offsetDate":)" + std::to_string(query.GetInt64(2)) + R"(,"userId":)";
        AppendJsonString(offsets, query.GetText(1));
        offsets += '}';
    }
    return offsets + "]";
}

std::optional<CChatDB::ReadState> CChatDB::GetLastSendDateAndOffset(std::string_view channelCode,
                                                                    std::string_view userId) {
    SqlStatement query = PrepareQuery(
        "SELECT (SELECT MAX(sendDate) FROM chats WHERE channelCode=?1), "
        "(SELECT offsetDate FROM channelOffsets WHERE channelCode=?1 AND userId=?2)");
    if (!query.BindAll(channelCode, userId).NextRow() || query.IsNull(0) || query.IsNull(1)) return {};
    return ReadState{query.GetInt64(0), query.GetInt64(1)};
}

int CChatDB::CountUnread(std::string_view channelCode, std::string_view userId) {
    if (channelCode.empty() || userId.empty()) return 0;
    static const std::string kCount = "SELECT " + CountUnreadSql("?1", "?2");
    SqlStatement query = PrepareQuery(kCount);
    return query.BindAll(channelCode, userId).NextRow() ? query.GetInt(0) : 0;
}

Json::Value CChatDB::GetChannelSummariesJson(std::string_view userId) {
    static const std::string kSummaries =
        "SELECT channelCode, lastChat, lastChat AS lastChatContents, lastChatType, lastChatState, "
        "lastChatDate, unreadCount FROM (SELECT room.channelCode, COALESCE(" +
        kChatPreviewSql +
        ", room.lastChatContents, '') AS lastChat, COALESCE(chatType, 0) AS lastChatType, "
        "COALESCE(chats.state, 0) AS lastChatState, "
        "CAST(COALESCE(sendDate, room.lastChatDate, 0) AS INTEGER) AS lastChatDate, " +
        CountUnreadSql("room.channelCode", "?1") +
        " AS unreadCount FROM channels room LEFT JOIN chats ON chats.rowid = " +
        NewestVisibleSql("room.channelCode", "?1") + ")";
    return QueryJson(kSummaries, userId);
}

Json::Value CChatDB::GetLastVisibleChatsJson(std::string_view userId) {
    static const std::string kLastChats =
        kWithRoomsOfChats + "SELECT channelCode, COALESCE(" + kChatPreviewSql +
        ", '') AS lastChat, COALESCE(chatType, 0) AS lastChatType, COALESCE(state, 0) AS lastChatState, "
        "COALESCE(sendDate, 0) AS lastChatDate FROM room JOIN chats ON chats.rowid = " +
        NewestVisibleSql("room.code", "?1");
    return QueryJson(kLastChats, userId);
}
