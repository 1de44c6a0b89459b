// Keeps assist.db in step with the chats and notes of this machine: their texts for the search, and the chats
// that mention the user. It learns from the stores' queues what has changed, goes through all rows once, and
// begins anew when a store's file is another one.
//
// One for each sign-in. Step() runs on the Assist lane, one at a time; the rest is for the UI thread.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "messenger/mentions/MentionStore.h"
#include "messenger/store/AssistDB.h"
#include "messenger/store/MessageDB.h"

class CChatDB;

class CLocalIndexer {
public:
    explicit CLocalIndexer(std::string userId) : userId_(std::move(userId)) {}

    struct StepResult {
        bool more = false;             // it has done something: call it again
        bool mentionsChanged = false;  // what the user sees of them
        bool writeFailed = false;      // or a read: the same work comes again with the next change
    };
    // One piece of the work, so that searches get in between. The last one of a long run gives the memory
    // back that the stores have taken for it.
    StepResult Step(CChatDB& chats, CMessageDB* notes, CAssistDB& assist);

    // The stores' files may have changed since the last steps. Only while no step is under way.
    void ForceCheckpointCheck();

    // "ready" once everything is indexed that was there, else "building".
    const char* GetIndexingState() const { return isReady_ ? "ready" : "building"; }

private:
    // A step does the first of these that has anything to do.
    enum class Work { None, Done, Failed };
    Work StepChats(CChatDB& chats, CAssistDB& assist, CMentionStore& mentions);
    Work DrainChatDirty(CChatDB& chats, CAssistDB& assist, CMentionStore& mentions);
    Work DrainMemberDirty(CChatDB& chats, CMentionStore& mentions);
    Work BackfillChats(CChatDB& chats, CAssistDB& assist, CMentionStore& mentions);
    Work StepNotes(CMessageDB& notes, CAssistDB& assist);
    Work DrainNoteDirty(CMessageDB& notes, CAssistDB& assist);
    Work BackfillNotes(CMessageDB& notes, CAssistDB& assist);

    // How far the rows of a store have been gone through.
    struct Progress {
        int64_t rowid = 0;
        bool isDone = false;
    };
    static Progress Behind(const Json::Value& rows, Progress before);

    struct Source {
        const char* checkpoint;
        const char* file;
        const char* logPrefix;
        std::vector<std::string> docTypes;
        bool isChecked = false;
        Progress backfill = {};
    };
    Work CheckCheckpoint(Source& source, Database& store, CAssistDB& assist);
    Work BeginAnew(const Source& source, const std::string& generation, CAssistDB& assist);
    Work Backfill(Source& source, Progress next, CAssistDB& assist, const std::function<void()>& index);

    const std::string userId_;
    Source chats_ = {"chat", "chat.db", "", {"chat", "file"}};
    Source notes_ = {"message", "message.db", "note ", {"note"}};
    std::atomic<bool> isReady_ = false;
    int steps_ = 0;  // since there was nothing to do

    // Rooms that the user has joined or left: the memberships of those that haven't been gone through yet.
    struct MemberBatch {
        std::vector<IndexDirtyKey> keys;
        CMentionStore::MembershipRows rooms;
        CMentionStore::RoomRejudgeCursor cursor = {};  // in the first of them
    };
    std::optional<MemberBatch> memberBatch_;
};
