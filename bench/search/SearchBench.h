// The parts of this program, and what they share.
#pragma once

#include "messenger/store/ChatDB.h"

constexpr char kOwnUser[] = "me";
constexpr int kChats = 100'000;

// Chats of some hundred rooms, one in three with "회의 자료".
void FillChats(CChatDB& store);

// All chats, from an empty index on.
void MeasureIndex();

// What a room has collected.
void MeasureCollection();
