// The parts of this program, and what they share.
#pragma once

#include "messenger/store/ChatDB.h"

constexpr char kOwnUser[] = "me";
constexpr int kChats = 100'000;
constexpr char kPhrase[] = "회의 자료";  // that a third of them hold

// Chats of some hundred rooms, one in three with the phrase.
void FillChats(CChatDB& store);

// All chats, from an empty index on.
void MeasureIndex();

// What pages and typing users wait for meanwhile, and afterwards.
void MeasureQueries();

// What a room has collected.
void MeasureCollection();
