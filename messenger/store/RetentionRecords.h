// What the organisation's retention policy deleted on this machine, filled by the stores batch by batch.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>

// Rows deleted, and the range of their send dates in Unix milliseconds.
struct PurgeStats {
    int count = 0;
    int64_t oldest = 0;
    int64_t newest = 0;

    void Add(int64_t sendDate) {
        if (count == 0 || sendDate < oldest) oldest = sendDate;
        if (count == 0 || sendDate > newest) newest = sendDate;
        ++count;
    }
};

struct RetentionRoomState {
    std::string channelCode;  // empty: no room in progress
    PurgeStats stats;
    int64_t readOffset = -1;  // only when unread chats stay

    bool lastBatchDone = false;  // then these two hold what the room shows now
    Json::Value lastChat;
    int unreadCount = 0;

    int unpinned = 0;
    bool additionalChanged = false;
    Json::Value additional;
};
