// A thread in project.db has a copy of the chat that it is about. When that chat is deleted, disappears or
// is purged from chats.db, by whatever road, its text must leave the thread, too.
//
// The chat is written down in the transaction that removes it, by a trigger when its row goes, and a job on
// the Project lane works that off behind it: at once, or, when the program ends between the two or project.db
// can't be written, at the next opening or sign-in.
#pragma once

#include <json/value.h>

#include <string_view>

class CChatDB;

// For the chat store's constructor.
void InstallGoneChats(CChatDB& store);

// Project lane: works off what is written down.
void ForgetGoneChats();

// For whoever has marked a chat as deleted, stored or not, and for a new one that disappears: its thread and
// its pin may not know what it is. A trigger would have to look at every chat that is stored.
void NoteGoneChat(CChatDB& store, std::string_view channelCode, std::string_view chatCode);

// The user has left the room, or it is gone: its threads go as well, with what was said there.
void NoteLeftRoom(CChatDB& store, std::string_view channelCode);

// Events of threads with what chats.db knows of their chats: it may know better that one is deleted or
// disappears, and then its text isn't to be stored. Any thread.
Json::Value CompleteThreadEvents(Json::Value events);
