// The commands that nobody has built yet. Each refuses; whoever builds one takes it out of here.

#include "messenger/notes/MessageHandler.h"
#include "messenger/notes/NotiHandler.h"

#define UNBUILT(handler, command)                                                \
    void handler::command(const JsRequestContext& context, const Json::Value&) { \
        Refuse(context, -404, "not supported: " #command);                       \
    }

UNBUILT(CMessageHandler, sendMessage)
UNBUILT(CMessageHandler, syncMessage)
UNBUILT(CMessageHandler, readMessage)
UNBUILT(CMessageHandler, readAllMessages)
UNBUILT(CMessageHandler, deleteMessage)
UNBUILT(CMessageHandler, retrieveMessage)
UNBUILT(CMessageHandler, getMessageDetail)
UNBUILT(CMessageHandler, getMessageCounts)
UNBUILT(CMessageHandler, searchMessageListByUser)
UNBUILT(CMessageHandler, openMessageSendWindow)

UNBUILT(CNotiHandler, syncNoti)
UNBUILT(CNotiHandler, getNotiCounts)
UNBUILT(CNotiHandler, loadMoreNotis)
UNBUILT(CNotiHandler, readNoti)
UNBUILT(CNotiHandler, readAllNotis)
UNBUILT(CNotiHandler, deleteNoti)
