#include "messenger/directory/OrgSyncHandler.h"

void COrgSyncHandler::Reset() {
    orgLoaded_ = false;
    depts_.clear();
    childDepts_.clear();
    usersByDept_.clear();
    subscribedDepts_.clear();

    ++runId_;
    deltaInFlight_ = false;
    deltaPending_ = false;
    lastRunEnd_ = 0;

    ++fullFetchGeneration_;
    fullFetchRunning_ = false;
    receivedUsers_.clear();
    receivedDepts_.clear();
    guard_ = {};

    heldBuddies_.reset();
    orgSyncDone_ = false;
    buddyReplyArrived_ = false;
}
