// What the local retention policy deleted: filled by the stores batch by batch, read by the retention
// handler.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

enum class PurgeScope { All, ReadOnly };  // ReadOnly: what the user has sent or read

struct PurgeStats {
    int count = 0;
    int64_t oldest = 0;  // send dates, in Unix milliseconds
    int64_t newest = 0;

    void Add(int64_t sendDate) {
        oldest = count == 0 ? sendDate : std::min(oldest, sendDate);
        newest = count == 0 ? sendDate : std::max(newest, sendDate);
        ++count;
    }
};

// One room while its old chats are deleted.
struct RetentionRoomState {
    std::string channelCode;
    PurgeStats stats = {};
    int64_t readOffset = -1;  // the user's, when only read chats may go
    int unpinned = 0;         // pins of deleted chats that went with them
    bool lastBatchDone = false;
};
