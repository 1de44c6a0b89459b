#include "messenger/channels/ChannelRequests.h"

#include "messenger/common/Json.h"

namespace {

// A server with nothing new may leave the list out. Anything else in its place is a reply that can't be read:
// to go on behind it would mean that its events never come.
bool HasReadableEvents(const Json::Value& body) {
    const Json::Value& events = JsonGetMember(body, "events");
    return events.isNull() || events.isArray();
}

}  // namespace

Json::Value SyncChannelRequest::ToJson() const {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["reset"] = cursor == 0;
    if (cursor > 0) body["channelEventOffset"] = cursor;
    body["limit"] = 200;
    return body;
}

void CGetChannelListResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    const Json::Value& list = JsonGetMember(body, "events");
    if (list.isArray()) events = std::make_shared<Json::Value>(list);
    if (!HasReadableEvents(body)) code = -1;
    lastEventId = JsonGetInt64(body, "lastEventId");
    hasMore = JsonGetBool(body, "hasMore");
    snapshot = JsonGetBool(body, "snapshot");
}

Json::Value SyncChatRequest::ToJson() const {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["channelCode"] = "";
    body["reset"] = false;
    if (cursor > 0) body["chatEventOffset"] = cursor;
    return body;
}

void CGetChatListResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    const Json::Value& list = JsonGetMember(body, "events");
    if (list.isArray()) events = std::make_shared<Json::Value>(list);
    if (!HasReadableEvents(body)) code = -1;
    lastEventId = JsonGetInt64(body, "lastEventId");
    // A number counts here too.
    hasMore = JsonGetBool(body, "hasMore") || JsonGetDouble(body, "hasMore") != 0;
}

Json::Value BuildGetChannelInfoRequest(const QString& userId, const QString& channelCode) {
    Json::Value body;
    body["userId"] = userId.toStdString();
    body["channelCode"] = channelCode.toStdString();
    return body;
}

Json::Value ReadChannelInfo(const Json::Value& answer) {
    const Json::Value& inner = JsonGetMember(answer, "channel");
    Json::Value channel = inner.isObject() ? inner : answer;
    if (!channel.isObject()) return {};
    const Json::Value& members = JsonGetMember(channel, "channelMemberList");
    if (members.isArray() && !channel.isMember("members")) channel["members"] = Json::Value(members);
    return channel;
}
