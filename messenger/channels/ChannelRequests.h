// What the synchronisation of rooms and chats asks the server, and what it gets. Any thread.
//
// An event id is the server's number of a change; the last one received is the cursor from which the next
// page continues, 0 = from the beginning. A reply without a list has nothing new; one with something else in
// its place isn't ok.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <memory>

#include "messenger/net/KelResponses.h"

struct SyncChannelRequest {
    QString userId;
    int64_t cursor = 0;

    Json::Value ToJson() const;
};

struct CGetChannelListResponse : CKelResponseBase {
    std::shared_ptr<const Json::Value> events = std::make_shared<Json::Value>();  // null without a list
    int64_t lastEventId = 0;
    bool hasMore = false;
    bool snapshot = false;  // the pages list every room of the user, not only changes

    void Parse(Json::Value&& body);
};

// Chats of all rooms.
struct SyncChatRequest {
    QString userId;
    int64_t cursor = 0;

    Json::Value ToJson() const;
};

struct CGetChatListResponse : CKelResponseBase {
    // Shared: a page may have thousands. Empty when the answer has no list.
    std::shared_ptr<const Json::Value> events = std::make_shared<Json::Value>(Json::arrayValue);
    int64_t lastEventId = 0;
    bool hasMore = false;

    void Parse(Json::Value&& body);
};

Json::Value BuildGetChannelInfoRequest(const QString& userId, const QString& channelCode);
// The room out of its answer, with "members" and without the pins of deleted chats; null when there is none.
Json::Value ReadChannelInfo(const Json::Value& answer);
