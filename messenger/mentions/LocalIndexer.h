// Keeps assist.db in step with the chats and notes of this machine: their texts for the search, and the chats
// that mention the user. It learns from the stores' queues what has changed, goes through all rows once, and
// begins anew when a store's file is another one.
//
// One for each sign-in. Step() runs on the Assist lane, one at a time; the rest is for the UI thread.
#pragma once

#include <atomic>
#include <string>
#include <utility>

#include "messenger/store/AssistDB.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"

class CLocalIndexer {
public:
    explicit CLocalIndexer(std::string userId) : userId_(std::move(userId)) {}

    struct StepResult {
        bool more = false;             // it has done something: call it again
        bool mentionsChanged = false;  // what the user sees of them
        bool writeFailed = false;      // or a read: the same work comes again with the next change
    };
    // One piece of the work, so that searches get in between.
    StepResult Step(CChatDB& chats, CMessageDB* notes, CAssistDB& assist);

    // The stores' files may have changed since the last steps. Only while no step is under way.
    void ForceCheckpointCheck();

    // "ready" once everything is indexed that was there, else "building".
    const char* GetIndexingState() const;

private:
    const std::string userId_;
};
