// The chats that mention the user: finds them among the chats, remembers them and what the user has seen of
// them in assist.db, and answers the questions about them.
//
// Made for one job on the Assist lane.
#pragma once

#include <json/value.h>

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "messenger/store/AssistDB.h"
#include "messenger/store/ChatRecords.h"

class CChatDB;

class CMentionStore {
public:
    CMentionStore(CAssistDB& assist, CChatDB& chats, std::string userId)
        : assist_(assist), chats_(chats), userId_(std::move(userId)) {}

    // ---- Rows of the chat store, by their keys: null for what isn't stored. No value when they couldn't be
    // read.

    using ChatRows = std::map<ChatKey, Json::Value>;
    std::optional<ChatRows> LoadChats(const std::vector<ChatKey>& keys);
    static ChatRows MapChats(Json::Value rows);                 // those that were read in another way
    using MembershipRows = std::map<std::string, Json::Value>;  // the user's own, by room
    std::optional<MembershipRows> LoadMembershipWindows(const std::set<std::string>& channelCodes);

    // ---- For the indexer

    // Brings what is known of a chat in line with it. In the caller's CAssistDB::WriteBatch().
    void ProjectChat(const std::string& channelCode, const std::string& chatCode, const Json::Value& chat,
                     const Json::Value& membership);

    // The user's membership in a room has changed: goes through its chats again, some at a time and each
    // time in a batch of its own.
    struct RoomRejudgeCursor {
        int64_t lastRowid = 0;
        std::set<std::string> seenChatCodes = {};
        std::optional<std::vector<std::string>> pendingChatCodes = {};  // known ones that haven't been seen
    };
    enum class Rejudged { Some, All, Failed };
    Rejudged RejudgeRoom(const std::string& channelCode, const Json::Value& membership,
                         RoomRejudgeCursor& cursor, size_t limit);

    // Whether any of these has changed what the user sees.
    bool HasChanged() const { return hasChanged_; }

    // ---- For the pages' commands. Answers are those that the pages get.

    int64_t CountUnreviewed();
    Json::Value List(const MentionFilter& filter, const std::optional<MentionCursorKey>& cursor, int limit);
    Json::Value MarkReviewed(const MentionKey& key, const std::string& displayedVersion, int64_t reviewedAt);
    // All or none: the number of them.
    int MarkAllReviewed(const MentionFilter& filter, const MentionCursorKey& upTo, int64_t reviewedAt);
    Json::Value OpenSource(const MentionKey& key);

private:
    std::optional<ChatRows> LoadNextToRejudge(const std::string& channelCode, RoomRejudgeCursor& cursor,
                                              size_t limit);

    CAssistDB& assist_;
    CChatDB& chats_;
    const std::string userId_;
    bool hasChanged_ = false;
};
