#include "messenger/channels/ChannelSyncHandler.h"

// Not there yet: nothing plans a retry.
void CChannelSyncHandler::BeginRosterRun(RosterScope) {}
