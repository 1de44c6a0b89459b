#include "messenger/notes/MessageRequests.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/MessageJson.h"

namespace {

Json::Value MakeList(const std::vector<std::string>& texts) {
    Json::Value list = Json::arrayValue;
    for (const std::string& text : texts) list.append(text);
    return list;
}

}  // namespace

Json::Value BuildSendMessageRequest(const Json::Value& note, const QString& sendUserId) {
    Json::Value body = note;
    for (const char* member : {"action", "_callbackId", "scheduleDate", "scheduledDate"}) {
        body.removeMember(member);
    }
    body["messageCode"] = "";  // the server gives it one
    body["sendUserId"] = sendUserId.toStdString();
    for (const char* text : {"title", "contents"}) body[text] = JsonGetString(note, text);
    for (const char* flag : {"important", "individual"}) body[flag] = JsonGetBool(note, flag);
    if (!JsonGetMember(note, "receivers").isArray()) body["receivers"] = Json::arrayValue;
    body["state"] = Json::Int64(ComputeNewNoteState(note));
    const int64_t date = JsonGetInt64(note, "scheduledDate", JsonGetInt64(note, "scheduleDate"));
    if (date > 0) body["scheduledDate"] = Json::Int64(date);
    return body;
}

void CSendNoteResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    messageCode = JsonGetString(body, "messageCode");
    dateTime = JsonGetInt64(body, "dateTime");
    syncSeq = JsonGetMember(body, "syncSeq");
}

Json::Value SyncMessageRequest::ToJson() const {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["reset"] = cursor == 0;
    body["messageEventOffset"] = Json::Int64(cursor);
    body["metaOnly"] = true;
    body["limit"] = 500;
    return body;
}

void CGetNoteListResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    cursor = JsonGetInt64(body, "lastEventId");
    const bool hasEvents = !JsonGetMember(body, "events").isNull();
    events = std::make_shared<Json::Value>(TakeList(body, hasEvents ? "events" : "noteList"));
    hasMore = JsonGetBool(body, "hasMore") && !events->empty();
}

Json::Value BuildReadMessageRequest(const std::string& readUserId, const Json::Value& notes) {
    Json::Value body;
    body["readUserId"] = readUserId;
    body["messageList"] = notes;
    return body;
}

Json::Value BuildDeleteMessageRequest(const QString& userId, const std::vector<std::string>& messageCodes,
                                      bool receive) {
    Json::Value body;
    body["deleteUserId"] = userId.toStdString();
    body["messageCodeList"] = MakeList(messageCodes);
    body["receive"] = receive;
    return body;
}

Json::Value BuildRetrieveMessageRequest(const QString& userId, const std::string& messageCode) {
    Json::Value body;
    body["retrieveUserId"] = userId.toStdString();
    body["messageCodeList"] = MakeList({messageCode});
    return body;
}

Json::Value BuildGetMessageContentsRequest(const std::vector<std::string>& messageCodes) {
    Json::Value body;
    body["messageCodes"] = MakeList(messageCodes);
    return body;
}
