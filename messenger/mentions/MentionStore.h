// The chats that mention the user: finds them among the chats, remembers them and what the user has seen of
// them in assist.db, and answers the questions about them.
//
// Made for one job on the Assist lane. Writers need the caller's transaction on assist.db around them, unless
// they say otherwise.
#pragma once

#include <json/value.h>

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "messenger/store/AssistDB.h"
#include "messenger/store/ChatDB.h"

class CMentionStore {
public:
    CMentionStore(CAssistDB& assist, CChatDB& chats, std::string userId)
        : assist_(assist), chats_(chats), userId_(std::move(userId)) {}

    // ---- For the indexer. Chats and memberships are rows of the chat store, null when there is none.

    // Brings what is known of a chat in line with it. True when the user sees a change.
    bool ProjectChat(const std::string& channelCode, const std::string& chatCode, const Json::Value& chat,
                     const Json::Value& membership);

    // The user's membership in a room has changed: goes through its chats again, some at a time and each
    // time in a transaction of its own.
    struct RoomRejudgeCursor {
        int64_t lastRowid = 0;
        bool isScanDone = false;
        std::set<std::string> seenChatCodes = {};
        std::optional<std::vector<std::string>> pendingChatCodes = {};
    };
    enum class Rejudged { Some, All, Failed };
    Rejudged RejudgeRoom(const std::string& channelCode, const Json::Value& membership,
                         RoomRejudgeCursor& cursor, int limit, bool& hasChanged);

    // Everything is indexed anew. What the user has seen stays known.
    bool ClearChatProjections();

    // ---- For the pages' commands. Answers are those that the pages get.

    int64_t CountUnreviewed();
    Json::Value List(const MentionFilter& filter, const std::optional<MentionCursorKey>& cursor, int limit);
    Json::Value MarkReviewed(const MentionKey& key, const std::string& displayedVersion, int64_t reviewedAt);
    int MarkAllReviewed(const MentionFilter& filter, const MentionCursorKey& upTo, int64_t reviewedAt);
    Json::Value OpenSource(const MentionKey& key);

private:
    CAssistDB& assist_;
    CChatDB& chats_;
    const std::string userId_;
};
