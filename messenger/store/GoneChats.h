// A thread in project.db has a copy of the chat that it is about. When that chat is deleted, disappears or
// is purged from chats.db, by whatever road, its text must leave the thread, too.
//
// Triggers write the chat down in the transaction that removes it, and a job on the Project lane works that
// off behind it: at once, or, when the program ends between the two or project.db can't be written, at the
// next opening or sign-in.
#pragma once

#include <json/value.h>

#include <string_view>

class CChatDB;

// For the chat store's constructor.
void InstallGoneChats(CChatDB& store);

// Project lane: works off what is written down.
void ForgetGoneChats();

// For a deleted chat that may not be stored, and for a new one that disappears: a thread may know it all the
// same, and not what it is. Triggers would have to look at every new chat.
void NoteGoneChat(CChatDB& store, std::string_view channelCode, std::string_view chatCode);

// Events of threads with what chats.db knows of their chats: it may know better that one is deleted or
// disappears, and then its text isn't to be stored. Any thread.
Json::Value CompleteThreadEvents(Json::Value events);
