// What `script/bench chat` measures inside a process: bench/chat/run starts it, and measures the rest.
#pragma once

#include "messenger/store/ChatDB.h"

// A group with 100,000 chats that the user hasn't read.
void FillRoom(CChatDB& store);

// What has held the UI thread longest since the last time: one event, in ms.
double TakeLongestEvent();

void MeasureFirstSync();
void MeasureOpenRoom();
void MeasureRetention();
void MeasureRoomQuestions();
