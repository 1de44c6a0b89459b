#include "messenger/channels/ChannelSyncHandler.h"

// Not there yet: nothing plans a retry.
void CChannelSyncHandler::BeginRosterRun(RosterScope) {}

void CChannelSyncHandler::StartRosterFill(RosterScope scope) {
    BeginRosterRun(scope);
}
