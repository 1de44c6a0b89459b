// What `script/bench chat` measures inside a process: bench/chat/run starts it, and measures the rest.
#pragma once

#include "messenger/store/ChatDB.h"

// The user of Histories.h signs in on a machine that knows nothing of him.
CChatDB& OpenNewAccount();

void PrintRow(const char* name, double ours, double bare);

void MeasureFirstSync();
void MeasureOpenRoom();
