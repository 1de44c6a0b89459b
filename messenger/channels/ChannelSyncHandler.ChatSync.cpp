#include "messenger/channels/ChannelSyncHandler.h"

// Not there yet: rooms come, their chats don't.
void CChannelSyncHandler::StartChatSync() {}
