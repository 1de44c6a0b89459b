#include "messenger/store/ChatDB.h"

void CChatDB::InsertChatEventIfAbsent(int64_t eventId, std::string_view command, std::string_view channelCode,
                                      std::string_view chatCode, std::string_view sendUserId,
                                      int64_t sendDate) {
    if (eventId <= 0) return;
    Write(
        "INSERT OR IGNORE INTO chatEvents (eventId, command, channelCode, chatCode, sendUserId, sendDate) "
        "VALUES (?,?,?,?,?,?)",
        eventId, command, channelCode, chatCode, sendUserId, sendDate);
}
