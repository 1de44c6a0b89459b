#include "messenger/directory/OrgRecords.h"

#include "messenger/common/Json.h"

namespace {

// Null for whatever isn't an array.
const Json::Value& GetArray(const Json::Value& body, const char* member) {
    const Json::Value& value = JsonGetMember(body, member);
    return value.isArray() ? value : Json::Value::nullSingleton();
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

void CSyncOrgResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    orgEventOffset = JsonGetInt64(body, "orgEventOffset");
    depts = GetArray(body, "depts");
    users = GetArray(body, "users");
    removedUserIds = GetArray(body, "removedUserIds");
    removedDeptIds = GetArray(body, "removedDeptIds");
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

void CSyncBuddyResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    buddies = GetArray(body, "buddies");
    removedBuddies = GetArray(body, "removedBuddies");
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

void CSubscribeResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    users = GetArray(body, "users");
}
