#include "messenger/sync/SyncSeqEngine.h"

// Not there yet: every push goes the ordinary way.

bool CSyncSeqEngine::HandlePush(int, const Json::Value&, SyncPushCallbacks) {
    return false;
}

void CSyncSeqEngine::JudgePush(const PushPtr& push) {
    if (push->callbacks.deliver) push->callbacks.deliver();
}

void CSyncSeqEngine::ClearGapBuffer(StreamSlot& slot) {
    slot.gapBuffer.clear();
    slot.gapBytes = 0;
}
