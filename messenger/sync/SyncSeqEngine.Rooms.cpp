#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/common/Log.h"

// Not there yet: rooms can only be reconciled one by one.
void CSyncSeqEngine::RequestRoomsRound(Origin, RoundScope, Completion done) {
    DebugLog("[SyncSeq] 방들 맞추기 불가");
    if (done) done(SyncSeqResult::Failed);
}
