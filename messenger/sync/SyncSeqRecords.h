// What the sync engine and its adapters speak of: streams of server changes that are numbered one by one, the
// envelopes that say which numbers a push carries, and what an apply has changed.
//
// A domain ("noti", "msg", "sentread", "uch" = the list of rooms) is one stream, whose key is its name; only
// "room" has a stream for each room, with the key "room/" + channel code.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/ChatRecords.h"
#include "messenger/store/Database.h"

enum class SyncSeqResult {
    Ok,
    Failed,
    Dropped,  // the connection ended before the work did
};

std::string MakeStreamKey(const std::string& domain, const std::string& room = {});
std::string StreamDomain(const std::string& stream);
std::string StreamRoomCode(const std::string& stream);  // empty for a stream that is no room's

// For log lines: these shorten what names a room or a generation of the server's.
QString StreamLogName(const std::string& stream);
QString ShortGen(const std::string& gen);

// One entry of a push's or a send reply's "syncSeq": it carries the changes `from` to `to` of the stream, in
// this generation of the server's numbers.
struct SyncSeqEnvelope {
    std::string domain;
    std::string room;
    std::string gen;
    int64_t from = 0;
    int64_t to = 0;
};
// Leaves out what can't be used.
std::vector<SyncSeqEnvelope> ParseSyncSeqEnvelopes(const Json::Value& list);
std::string EnvelopeStreamKey(const SyncSeqEnvelope& envelope);

// An envelope against the stream's cursor, which is missing for a stream that we don't know.
enum class EnvelopeVerdict {
    Covered,      // the store has all of it
    Next,         // follows what the store has
    Gap,          // something before it is missing
    Undecidable,  // ask the server
};
EnvelopeVerdict JudgeEnvelope(const std::optional<SyncStreamRow>& cursor, const SyncSeqEnvelope& envelope);

// What one apply has changed, for those who show it. Lists may repeat an entry.
struct SyncSeqAfter {
    std::vector<std::string> deletedNoteContents;  // HTML: their thumbnails can go

    bool roomsChanged = false;                      // rooms or memberships
    bool chatsChanged = false;                      // chats, read offsets or memberships
    std::vector<std::string> roomListTouchedRooms;  // by the list of rooms: each is to be reconciled itself
    std::vector<std::string> affectedRooms;         // touched or left
    std::vector<std::string> roomsWithChatChanges;
    std::vector<std::string> destroyedRooms;
    std::vector<std::string> revivedDirectRooms;  // the user had left, a newer chat brought them back
    std::vector<std::string> roomsToRestore;      // the store lacks them or the own member row
    std::vector<std::string> deletedChatCodes;

    bool IsEmpty() const;
};
// What an applier of the chat store reports, for an apply of the list of rooms or of one room.
void MergeRoomListChanges(const RoomChangeSet& changes, SyncSeqAfter& after);
void MergeRoomChanges(const RoomChangeSet& changes, const std::string& room, SyncSeqAfter& after);

// A whole stream as the server has it, put together from all pages.
struct SyncSeqSnapshot : RoomSnapshot {  // authoritativeFrom, takenAt, items, reads, tombstones
    std::string room;                    // empty for a stream that is no room's
    std::string gen;
    int64_t baseSeq = 0;  // the last change that it contains
    std::string mrv;      // the server's own mark, which goes back to it with the cursor
};

// What the server answers in place of a page, or in the case of MembershipChanged with the last one.
namespace SyncSeqError {
constexpr int MembershipChanged = -52;  // the user left the room, or came back into it
constexpr int SnapshotExpired = -48;
constexpr int IncrementalOff = -46;  // the server no longer numbers the domain
constexpr int TokenExpired = -45;
constexpr int NotInRoom = -44;
}  // namespace SyncSeqError

// ---- Reading the server's JSON

// From 0 to 2^63 - 2, as an integer or as its digits. No value for anything else, 5.0 included.
std::optional<int64_t> JsonToSeq(const Json::Value& value);
// A member that is there and not null, but no such number.
bool JsonSeqOutOfRange(const Json::Value& object, const char* member);
bool AnyItemSeqOutOfRange(const Json::Value& items);  // their "seq" and "iv"

int JsonErrorCode(const Json::Value& reply);  // -1 also when there is none
// Null unless the member is an array with nothing but objects.
const Json::Value* JsonGetObjectArray(const Json::Value& object, const char* member);

int64_t JsonItemVersion(const Json::Value& item);  // "iv", else "seq", else 0
bool IsGoneItem(const Json::Value& item);          // nothing is left of it to apply
bool IsChannelKindItem(const Json::Value& item);   // concerns the room itself, not a chat
