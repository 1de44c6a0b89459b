#include "messenger/directory/OrgRecords.h"

#include <utility>

#include "messenger/common/Json.h"

namespace {

// Null for whatever isn't an array.
Json::Value TakeArray(Json::Value& body, const char* member) {
    return JsonGetMember(body, member).isArray() ? std::move(body[member]) : Json::Value();
}

}  // namespace

Json::Value CSyncOrgRequest::ToJson() const {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["lastSyncTime"] = Json::Int64(lastSyncTime);
    body["orgEventOffset"] = Json::Int64(orgEventOffset);
    body["userCursor"] = userCursor.toStdString();
    body["deptCursor"] = deptCursor.toStdString();
    body["batchSize"] = batchSize;
    return body;
}

void CSyncOrgResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    orgEventOffset = JsonGetInt64(body, "orgEventOffset");
    depts = TakeArray(body, "depts");
    users = TakeArray(body, "users");
    removedUserIds = TakeArray(body, "removedUserIds");
    removedDeptIds = TakeArray(body, "removedDeptIds");
    nextUserCursor = JsonGetCString(body, "nextUserCursor");
    nextDeptCursor = JsonGetCString(body, "nextDeptCursor");
    hasMoreUsers = JsonGetBool(body, "hasMoreUsers");
    hasMoreDepts = JsonGetBool(body, "hasMoreDepts");
    fullResyncRequired = JsonGetBool(body, "fullResyncRequired");
}

Json::Value CSyncBuddyRequest::ToJson() const {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["lastSyncTime"] = Json::Int64(lastSyncTime);
    body["buddyEventOffset"] = Json::Int64(buddyEventOffset);
    return body;
}

void CSyncBuddyResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    buddies = TakeArray(body, "buddies");
    removedBuddies = TakeArray(body, "removedBuddies");
    buddyEventOffset = JsonGetInt64(body, "buddyEventOffset");
}

Json::Value BuildGetUserInfoRequest(const QString& userId) {
    Json::Value body;
    body["userId"] = userId.toStdString();
    return body;
}

Json::Value BuildSubscribeRequest(const Json::Value& topics, const Json::Value& userIds) {
    Json::Value body;
    body["topic"] = topics;
    body["targetType"] = "USER";
    body["targetList"] = userIds;
    return body;
}

void CSubscribeResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    users = TakeArray(body, "users");
}
