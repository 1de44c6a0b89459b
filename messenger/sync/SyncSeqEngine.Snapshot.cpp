#include "messenger/sync/SyncSeqEngine.h"
#include "messenger/common/Log.h"

// Not there yet: a stream without a usable cursor can't be brought up to date.
void CSyncSeqEngine::StartRefetch(const FlowPtr& flow) {
    DebugLog(QString("[SyncSeq] 다시 받기 불가 stream=%1").arg(StreamLogName(flow->stream)));
    FinishFlow(flow, SyncSeqResult::Failed);
}
