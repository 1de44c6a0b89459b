#include "messenger/sync/SyncSeqEngine.h"

// Not there yet: a flow that leaves its way ends without success.

void CSyncSeqEngine::OnIncrementalDisabled(const FlowPtr& flow) {
    FinishFlow(flow, SyncSeqResult::Failed);
}

void CSyncSeqEngine::OnMembershipChanged(const FlowPtr& flow) {
    FinishFlow(flow, SyncSeqResult::Failed);
}

void CSyncSeqEngine::MarkInactive(const FlowPtr& flow) {
    FinishFlow(flow, SyncSeqResult::Failed);
}
