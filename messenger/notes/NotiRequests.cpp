#include "messenger/notes/NotiRequests.h"

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/StoreJson.h"

Json::Value BuildSyncNotiRequest(const QString& userId, int64_t cursor) {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["reset"] = cursor == 0;
    body["notiEventOffset"] = Json::Int64(cursor);
    return body;
}

void CSyncNotiResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    hasMore = JsonGetBool(body, "hasMore");
    cursor = JsonGetInt64(body, "lastEventId");
    if (cursor <= 0) cursor = lastSyncTime;

    Json::Value list = TakeList(body, "events");
    for (const Json::Value& event : list) cursor = std::max(cursor, JsonNumberMember(event, "eventId"));
    for (Json::Value& noti : TakeList(body, "notiList")) {
        Json::Value& event = list.append(Json::objectValue);
        event["eventType"] = "ADD";
        event["noti"] = std::move(noti);
    }
    events = std::make_shared<Json::Value>(std::move(list));
}

Json::Value BuildReadNotiRequest(const QString& userId, const Json::Value& notiCodes) {
    Json::Value body = BuildReadAllNotiRequest(userId);
    body["notiCode"] = notiCodes;
    return body;
}

Json::Value BuildReadAllNotiRequest(const QString& userId) {
    Json::Value body;
    body["readUserId"] = userId.toStdString();
    return body;
}

Json::Value BuildDeleteNotiRequest(const QString& userId, const Json::Value& notiCodes, bool receive) {
    Json::Value body;
    body["deleteUserId"] = userId.toStdString();
    body["notiCode"] = notiCodes;
    body["receive"] = receive;
    return body;
}

void CReadAllNotiResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    dateTime = JsonGetInt64(body, "dateTime");
    eventId = JsonGetInt64(body, "eventId");
}
