// What a page wants to find, and what the UI thread knows of it.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "messenger/common/SearchText.h"

struct SearchRequest {
    std::string requestId;
    int queryGeneration = 0;
    QString query;
    std::vector<std::string> types;  // "people", "rooms", "chat", "note", "file"
    std::string channelCode;         // only in this room; empty: everywhere
    std::string senderId;            // only from this user
    std::optional<int64_t> from, to;
    bool sortRelevance = false;                  // else the newest first
    std::map<std::string, std::string> cursors;  // by type: where the last answer ended
    int limit = 20;

    // Why it can't be answered; empty when it can.
    std::string errorCode;
    QString errorMessage;

    bool Wants(const std::string& type) const;
};
SearchRequest ParseSearchRequest(const Json::Value& request);

struct PersonCandidate {
    std::string userId, name, deptId, deptName, positionName;
};

struct RoomCandidate {
    std::string channelCode, title, roomType;
    int64_t lastChatDate = 0;
    SearchText key = {};  // of the title
};

struct SearchCandidates {
    std::vector<PersonCandidate> people;  // that match, the best first
    int peopleVersion = 0;                // of the directory when they were found
    std::vector<RoomCandidate> rooms;     // all of them; the search leaves out those that the user has left
};
