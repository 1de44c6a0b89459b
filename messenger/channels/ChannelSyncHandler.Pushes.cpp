#include "messenger/channels/ChannelSyncHandler.h"

// Not there yet: the pages hear of the push, but nothing is stored.
bool CChannelSyncHandler::OnPush(int, const Json::Value&) {
    return false;
}
