#include "messenger/chat/ChatRequests.h"

#include "messenger/common/Json.h"

Json::Value SendChatRequest::ToJson() const {
    Json::Value body;
    body["channelCode"] = channelCode;
    body["sendUserId"] = sendUserId.toStdString();
    body["contents"] = contents;
    if (chatType != 0) body["chatType"] = chatType;
    if (additional.isObject()) body["additional"] = additional;
    return body;
}

void CSendChatResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    chatCode = JsonGetString(body, "chatCode");
    dateTime = JsonGetInt64(body, "dateTime");
}

Json::Value BuildReadChatRequest(const std::string& channelCode, const QString& readUserId) {
    Json::Value body;
    body["channelCode"] = channelCode;
    body["readUserId"] = readUserId.toStdString();
    return body;
}

Json::Value BuildDeleteChatRequest(const std::string& channelCode, const std::string& chatCode,
                                   const QString& deleteUserId) {
    Json::Value body;
    body["channelCode"] = channelCode;
    body["chatCode"] = chatCode;
    body["deleteUserId"] = deleteUserId.toStdString();
    return body;
}

Json::Value BuildForwardedRequest(const Json::Value& request, const QString& userId) {
    Json::Value body = request;
    body.removeMember("action");
    if (!userId.isEmpty() && JsonGetString(body, "userId").empty()) body["userId"] = userId.toStdString();
    return body;
}

void CReadChatResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    dateTime = JsonGetInt64(body, "dateTime");
}
