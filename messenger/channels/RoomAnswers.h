// What the pages read of rooms: the list of all, and one room whole. Out of what was known in memory when the
// page asked, completed from the store with what the server doesn't keep or what only chats tell. With many
// rooms, members or unread chats this takes its time, so the lanes do it.
#pragma once

#include <json/value.h>

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "messenger/channels/ChannelCache.h"
#include "messenger/store/ChatRecords.h"

class CChatDB;

struct KnownRooms {
    CChannelCache::Rooms rooms;
    std::shared_ptr<const CUserDirectory::Names> userNames;
    std::string ownUserId;
};

// What only the store knows of the rooms, read at once for all.
struct StoredRoomFacts {
    std::map<std::string, int> states;
    std::map<std::string, int64_t> pinnedDates;
    std::map<std::string, ReadOffsets> offsets;
    std::map<std::string, Json::Value> lastChats;  // those that the user may see
    std::map<std::string, int64_t> leaveDates;     // the user's own
    std::map<std::string, std::string> types;      // of the rooms that have none in memory, for the log
    // Of the rooms where memory still has pins of chats that are gone since.
    std::map<std::string, Json::Value> cleanedAdditionals;
};
StoredRoomFacts ReadStoredRoomFacts(CChatDB& store, const KnownRooms& known);

// {"channels": [...]}
Json::Value DescribeRoomList(const KnownRooms& known, const StoredRoomFacts& facts);

// No value for a room that is neither in memory nor in the store.
std::optional<Json::Value> DescribeRoom(CChatDB& store, const KnownRooms& known,
                                        const std::string& channelCode);
