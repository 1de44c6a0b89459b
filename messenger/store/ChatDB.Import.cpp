// Rows of a previous program's data files.

#include "messenger/store/ChatDB.h"
#include "messenger/store/PreviousData.h"
#include "messenger/store/StoreJson.h"

namespace {

// For a room that the server may not know any more: its list must not delete it. The second member tells it
// from one that the server itself has archived.
constexpr char kArchive[] = R"({"legacyArchive":true,"isImported":true})";

}  // namespace

bool CChatDB::ImportChatRow(const ImportedChat& chat) {
    return ExecBound(
               "INSERT INTO chats (chatCode, channelCode, sendUserId, contents, sendDate, chatType, state, "
               "additional) SELECT ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8 WHERE NOT EXISTS (SELECT 1 FROM chatEvents "
               "WHERE command = 'DEL' AND channelCode = ?2 AND chatCode = ?1) ON CONFLICT DO NOTHING",
               chat.chatCode, chat.channelCode, chat.sendUserId, RestoreBreaks(chat.contents),
               LeadingNumber(chat.sendDate), LeadingNumber(chat.chatType), LeadingNumber(chat.state),
               chat.additional) >= 0;
}

// A room that isn't there, but from which somebody has gone, is one that the user has left.
bool CChatDB::ImportChannelRow(const ImportedChannel& channel) {
    return ExecBound(
               "INSERT INTO channels (channelCode, channelName, masterChannelName, channelType, "
               "lastChatDate, lastChatContents, unreadCount, state, additional) "
               "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, iif(EXISTS (SELECT 1 FROM channelMembers "
               "WHERE channelCode = ?1 AND unregistDate > 0), NULL, ?9)) ON CONFLICT DO NOTHING",
               channel.channelCode, RestoreBreaks(channel.channelName),
               RestoreBreaks(channel.masterChannelName), channel.channelType,
               LeadingNumber(channel.lastChatDate), RestoreBreaks(channel.lastChatContents),
               channel.unreadCount, LeadingNumber(channel.state), kArchive) >= 0;
}
