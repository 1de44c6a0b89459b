// What the organisation sync asks the server, and what it gets. A member of the answer that is missing or of
// another kind leaves its field as it was; lists are arrays or null. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>

#include "messenger/net/KelResponses.h"

struct CSyncOrgRequest {
    QString userId;
    int64_t lastSyncTime = 0;
    int64_t orgEventOffset = 0;
    QString userCursor;
    QString deptCursor;
    int batchSize = 1000;

    Json::Value ToJson() const;
};

struct CSyncOrgResponse : CKelResponseBase {
    int64_t orgEventOffset = 0;
    Json::Value depts;
    Json::Value users;
    Json::Value removedUserIds;
    Json::Value removedDeptIds;
    QString nextUserCursor;
    QString nextDeptCursor;
    bool hasMoreUsers = false;
    bool hasMoreDepts = false;
    bool fullResyncRequired = false;

    void Parse(Json::Value&& body);
};

// What an entry of the buddy list is, as it is stored and sent. Servers may also answer with letters.
enum BuddyType { kBuddyPerson = 0, kBuddyGroup = 1, kBuddyChannel = 2 };

struct CSyncBuddyRequest {
    QString userId;
    int64_t lastSyncTime = 0;
    int64_t buddyEventOffset = 0;

    Json::Value ToJson() const;
};

struct CSyncBuddyResponse : CKelResponseBase {
    Json::Value buddies;
    Json::Value removedBuddies;
    int64_t buddyEventOffset = 0;

    void Parse(Json::Value&& body);
};

Json::Value BuildGetUserInfoRequest(const QString& userId);
using CGetUserInfoResponse = CRestJsonResponse;

// Both lists are arrays of texts.
Json::Value BuildSubscribeRequest(const Json::Value& topics, const Json::Value& userIds);

struct CSubscribeResponse : CKelResponseBase {
    Json::Value users;

    void Parse(Json::Value&& body);
};
