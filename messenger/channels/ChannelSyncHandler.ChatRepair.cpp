#include "messenger/channels/ChannelSyncHandler.h"

#include "messenger/common/Log.h"

// Not there yet: nothing plans one, and a page's request is refused.

void CChannelSyncHandler::RunAutoChatRepair() {}

void CChannelSyncHandler::OnManualChatRepair(Done done) {
    DebugLog("[ChatRepair] 수동 repair 불가");
    done(false);
}
