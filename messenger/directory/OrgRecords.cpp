#include "messenger/directory/OrgRecords.h"

#include "messenger/common/Json.h"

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
    CRestJsonResponse::Parse(body);
    orgEventOffset = JsonGetInt64(body, "orgEventOffset");
    depts = JsonGetMember(body, "depts");
    users = JsonGetMember(body, "users");
    removedUserIds = JsonGetMember(body, "removedUserIds");
    removedDeptIds = JsonGetMember(body, "removedDeptIds");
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
    CRestJsonResponse::Parse(body);
    buddies = JsonGetMember(body, "buddies");
    removedBuddies = JsonGetMember(body, "removedBuddies");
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
    users = JsonGetMember(body, "users");
}
