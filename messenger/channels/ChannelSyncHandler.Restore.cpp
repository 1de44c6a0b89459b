#include "messenger/channels/ChannelSyncHandler.h"

// Not there yet: a room that isn't known here stays so.
void CChannelSyncHandler::RestoreChannelFromServer(const QString&, Done done) {
    done(false);
}
