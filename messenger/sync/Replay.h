// A repair goes the ordinary way, beside the sync engine, and receives everything from the very first change
// on. Until it is through, things are stored as they once were, while the engine's cursors say that all is
// there. So the store has a mark meanwhile: a connection that finds one knows that a repair was cut off
// (CSyncSeqEngine::FetchAnewAfterCutOffRepairs()).
//
// On the lane of the store.
#pragma once

#include "messenger/store/Database.h"

void BeginReplay(Database& store);
void EndReplay(Database& store);  // it is through
bool IsReplaying(Database& store);
