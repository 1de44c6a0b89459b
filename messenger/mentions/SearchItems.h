// What a search has found, as pages show it: a title and a part of the text with the places of the query in
// them, and where a click leads. Any thread.
#pragma once

#include <json/value.h>

#include <QString>

#include "messenger/mentions/SearchRequest.h"
#include "messenger/store/AssistRecords.h"

Json::Value MakePersonItem(const PersonCandidate& person, int peopleVersion, const QString& query);

struct RoomHit {
    int rank;
    int64_t lastChatDate;
    const std::string* channelCode;
    QString title;
    const Json::Value* room;
};
Json::Value MakeRoomItem(const RoomHit& hit, const QString& query);

// A chat, a note or a file.
Json::Value MakeDocItem(const SearchDoc& doc, const QString& query);
