// What a page wants to find, and what the UI thread knows of it.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "messenger/directory/UserDirectory.h"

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

// How many entries of a list a page wants: its "limit", 1 to 50. No value when that is anything else.
std::optional<int> ParseLimit(const Json::Value& request, int fallback);

// The room that a page is about: its "contextRef", a channelCode or an object with one. Empty without one.
std::string GetContextRoom(const Json::Value& request);

// Where the answer for one type ended, as a text that the page gives back to get the next part. Decoding
// gives null for a text that was made for another user or another search.
std::string EncodeCursor(const SearchRequest& request, const std::string& type, const std::string& userId,
                         Json::Value position);
Json::Value DecodeCursor(const SearchRequest& request, const std::string& type, const std::string& userId);

struct PersonCandidate {
    std::string userId, name, deptId, deptName, positionName;
};

struct RoomCandidate {
    std::string title;                        // empty: it is called after its members
    std::shared_ptr<const Json::Value> room;  // as CChannelCache keeps it
};

struct SearchCandidates {
    // Those who match, the best first: the part that the page asks for, and one more when there are more.
    std::vector<PersonCandidate> people;
    int peopleOffset = 0;   // so many better ones are left out
    int peopleVersion = 0;  // of the directory when they were found

    // By channelCode, all of them; the search leaves out those that the user has left.
    std::map<std::string, RoomCandidate> rooms;
    std::shared_ptr<const CUserDirectory::Names> names;
};

// The place in the list of people from which on the page wants them.
int GetPeopleOffset(const SearchRequest& request, const std::string& userId, int peopleVersion);
