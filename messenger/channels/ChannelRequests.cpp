#include "messenger/channels/ChannelRequests.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"

namespace {

// A server with nothing new may leave the list out. Anything else in its place is a reply that can't be read:
// to go on behind it would mean that its events never come.
template <typename Response>
void TakeEvents(Json::Value& body, Response& response) {
    const Json::Value& events = JsonGetMember(body, "events");
    if (events.isArray()) {
        response.events = std::make_shared<Json::Value>(std::move(body["events"]));
    } else if (!events.isNull()) {
        response.code = -1;
    }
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

void CGetChannelListResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    TakeEvents(body, *this);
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

void CGetChatListResponse::Parse(Json::Value&& body) {
    CKelResponseBase::Parse(body);
    TakeEvents(body, *this);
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
    // The server may go on naming chats that are gone, with their texts.
    CChatDB* const store = DBMgr::GetInstance().Get<CChatDB>();
    if (store && channel.isMember("additional"))
        store->CleanPins(JsonGetString(channel, "channelCode"), channel["additional"]);
    return channel;
}
