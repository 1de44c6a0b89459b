// The search over everything that this machine has: people, rooms, chats, notes and files. It asks no server.
//
// People and rooms come as candidates from the UI thread, which knows them; the rest is found in assist.db
// and looked at once more in the stores themselves, for what is gone or hidden meanwhile. Made for one
// request, in a job on the Assist lane.
#pragma once

#include <json/value.h>

#include <atomic>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "messenger/mentions/SearchRequest.h"
#include "messenger/store/AssistDB.h"
#include "messenger/store/MessageDB.h"

class CChatDB;

class CLocalSearchProvider {
public:
    struct Stores {
        CAssistDB& assist;
        CChatDB& chats;
        CMessageDB* notes;  // may be missing
    };
    CLocalSearchProvider(Stores stores, std::string userId, std::string indexingState)
        : stores_(stores), userId_(std::move(userId)), indexingState_(std::move(indexingState)) {}

    // The pages' answer: a group for each type. {"cancelled": true} when the flag was set on the way.
    Json::Value Run(const SearchRequest& request, const SearchCandidates& candidates,
                    const std::atomic<bool>* isCancelled = nullptr);

private:
    Json::Value SearchPeople(const SearchRequest& request, const SearchCandidates& candidates);
    Json::Value SearchRooms(const SearchRequest& request, const SearchCandidates& candidates);
    Json::Value SearchFullText(const SearchRequest& request, const std::string& type,
                               const SearchCandidates& candidates, const std::atomic<bool>* isCancelled);

    // For each document a text that changes when its source does; empty when the user may not see it any
    // more.
    std::vector<std::string> ChatSourceVersions(std::span<const SearchDoc> docs);
    std::vector<std::string> NoteSourceVersions(std::span<const SearchDoc> docs);

    std::string GetRoomTitle(const RoomCandidate& room, const SearchCandidates& candidates) const;

    const Stores stores_;
    const std::string userId_;
    const std::string indexingState_;
};
