// Rows of a previous program's data files.

#include "messenger/store/ChatDB.h"
#include "messenger/store/PreviousData.h"
#include "messenger/store/StoreJson.h"

bool CChatDB::ImportChatRow(const ImportedChat& chat) {
    return ExecBound(
               "INSERT INTO chats (chatCode, channelCode, sendUserId, contents, sendDate, chatType, state, "
               "additional) VALUES (?,?,?,?,?,?,?,?) ON CONFLICT(channelCode, chatCode) DO UPDATE SET "
               "sendUserId=excluded.sendUserId, contents=excluded.contents, sendDate=excluded.sendDate, "
               "chatType=excluded.chatType, state=excluded.state, additional=excluded.additional",
               chat.chatCode, chat.channelCode, chat.sendUserId, RestoreBreaks(chat.contents),
               LeadingNumber(chat.sendDate), LeadingNumber(chat.chatType), LeadingNumber(chat.state),
               chat.additional) >= 0;
}

bool CChatDB::ImportChannelRow(const ImportedChannel& channel) {
    return ExecBound(
               "INSERT INTO channels (channelCode, channelName, masterChannelName, channelType, "
               "lastChatDate, lastChatContents, unreadCount, state) VALUES (?,?,?,?,?,?,?,?) ON "
               "CONFLICT(channelCode) DO UPDATE SET channelName=excluded.channelName, "
               "masterChannelName=excluded.masterChannelName, channelType=excluded.channelType, "
               "lastChatDate=excluded.lastChatDate, lastChatContents=excluded.lastChatContents, "
               "unreadCount=excluded.unreadCount, state=excluded.state",
               channel.channelCode, RestoreBreaks(channel.channelName),
               RestoreBreaks(channel.masterChannelName), channel.channelType,
               LeadingNumber(channel.lastChatDate), RestoreBreaks(channel.lastChatContents),
               channel.unreadCount, LeadingNumber(channel.state)) >= 0;
}
