#include "messenger/sync/Replay.h"

namespace {

constexpr char kMark[] = "replay";  // among the store's named counters

}  // namespace

void BeginReplay(Database& store) {
    store.SetSyncVersion(1, kMark);
}

void EndReplay(Database& store) {
    if (IsReplaying(store)) store.ResetSyncVersion(kMark);
}

bool IsReplaying(Database& store) {
    return store.GetSyncVersion(kMark) > 0;
}
