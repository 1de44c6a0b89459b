// What the chat store takes and gives besides JSON (ChatDB.h).
#pragma once

#include <json/value.h>

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// Times are Unix milliseconds of the server's clock, codes and ids are UTF-8.

// One member of a room. Whoever left has unregistDate above 0.
struct MemberRow {
    int64_t registDate = 0;
    int64_t unregistDate = 0;

    bool IsActive() const { return unregistDate == 0; }
    bool operator==(const MemberRow&) const = default;
};
using MemberRowMap = std::map<std::string, MemberRow>;  // by user id

enum class OwnMembership { Unreadable = -1, NoMember = 0, Member = 1 };

using ChatKey = std::pair<std::string, std::string>;  // channelCode, chatCode

using ReadOffsets = std::map<std::string, int64_t>;  // of one room, by user

// A room as the server has it, with all of its chats from `authoritativeFrom` on.
struct RoomSnapshot {
    int64_t authoritativeFrom = 0;
    int64_t takenAt = 0;  // server time before the first page was asked for: what came later isn't in it
    Json::Value items, reads, tombstones;
};

// What one apply of the room list's stream or of a room's stream has changed. Appliers only add to it.
struct RoomChangeSet {
    bool roomsChanged = false;
    bool chatsChanged = false;
    // Room codes, each once:
    std::vector<std::string> affectedRooms;
    std::vector<std::string> leftRooms;
    std::vector<std::string> rejoinedRooms;  // the user is back in them
    std::vector<std::string> destroyedRooms;
    std::vector<std::string> revivedDirectRooms;  // a chat brought them back
    std::vector<std::string>
        roomsToRestore;  // chats came for them, but they or the own member row are missing
    std::vector<std::string> deletedChatCodes;  // in order, repeats kept
};

// What a list of chat events did. With `failed` set, the cursor must not pass them.
struct ChatEventApply {
    uint32_t eventsWritten = 0;
    uint32_t chatsWritten = 0;
    bool failed = false;
    std::vector<std::string> rejoinedDmRooms;
    std::vector<std::string> missingRooms;
    std::vector<std::string> deletedChatCodes;
};

// The same for a list of room events.
struct ChannelEventApply {
    uint32_t channelsWritten = 0;
    uint32_t membersWritten = 0;
    bool failed = false;
    bool tookUserBack = false;  // into a room, whose earlier chats are deleted
};

struct ChatSearchFilter {
    std::string keyword;
    std::string senderId;        // empty: anybody
    int64_t fromDate = -1;       // inclusive; below 0: no bound
    int64_t toDate = -1;         // exclusive; below 0: no bound
    std::string beforeChatCode;  // the last page's nextCursor
};

struct ChatSearchResult {
    Json::Value messages = Json::arrayValue;  // {"id", "text", "user", "sendDate"}, newest first
    bool hasMore = false;
    std::string nextCursor;  // empty unless hasMore
    bool failed = false;     // then nothing found doesn't mean that nothing is there
};

// Which chats may carry something that a room's collection shows. What they carry, the reader finds out.
enum class CollectionFilter { Attachments, Links, Votes };

struct CollectionRow {
    std::string chatCode = {};
    std::optional<std::string> sendUserId = {};
    int64_t sendDate = 0;
    std::string contents = {};
    std::string additional = {};  // JSON, as it is stored
    int64_t chatType = 0;
    std::string localPath = {};  // where this machine has the chat's file; empty when it hasn't
};
