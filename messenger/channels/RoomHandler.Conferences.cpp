// Conferences: rooms that whoever knows their code and password may join, mostly for some days.

#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

constexpr char kConference[] = "CONFERENCE";
constexpr int64_t kDay = 86'400'000;

// The server's answer to somebody who is in the conference already.
constexpr int kHasJoined = 100003;

Json::Value DescribeConference(const Json::Value& request, const std::string& ownUserId) {
    const Json::Value& given = JsonGetMember(request, "additional");
    if (given.isObject()) return given;
    Json::Value additional;
    additional["hostUserId"] = ownUserId;
    const std::string password = JsonGetString(request, "password");
    if (!password.empty()) additional["password"] = password;
    const int days = JsonGetInt(request, "expireDays", 7);
    if (days > 0) additional["expireDate"] = Json::Int64(ServerNowMs() + days * kDay);
    return additional;
}

}  // namespace

void CRoomHandler::createConference(const JsRequestContext& context, const Json::Value& request) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    Json::Value users;
    users.append(ownUserId);
    MakeChannel(context, {.users = users,
                          .channelType = kConference,
                          .channelName = JsonGetCString(request, "channelName"),
                          .additional = DescribeConference(request, ownUserId)});
}

void CRoomHandler::joinConference(const JsRequestContext& context, const Json::Value& request) {
    Json::Value body;
    body["channelCode"] = JsonGetString(request, "channelCode");
    body["password"] = JsonGetString(request, "password");
    body["userId"] = GetOwnUserId().toStdString();
    const auto refuse = [=, this](int code, const QString& message) { Refuse(context, code, message); };
    // Not by AskServer(): one of the error codes is none here.
    router_->SendRaw(KelCommand::JoinConference, body, InSession([=, this](const Json::Value& reply) {
                         CKelResponseBase result;
                         result.Parse(reply);
                         if (!result.IsOk() && result.code != kHasJoined) {
                             return refuse(result.code, result.message);
                         }
                         Json::Value joined = reply;
                         if (JsonGetString(reply, "channelCode").empty()) {
                             joined["channelCode"] = body["channelCode"];
                         }
                         OnConferenceJoined(context, joined);
                     }),
                     InSession(refuse));
}

void CRoomHandler::OnConferenceJoined(const JsRequestContext& context, const Json::Value& joined) {
    const QString channelCode = JsonGetCString(joined, "channelCode");
    sync_.RestoreChannelFromServer(channelCode, InSession([=, this](bool ok) {
                                       if (ok) {
                                           CompleteConference(channelCode,
                                                              JsonGetString(joined, "channelName"));
                                           sync_.ShowNewRoom(channelCode);
                                       } else {
                                           sync_.OnRoomNotFetched();
                                       }
                                       // Pages wait for it under the action's own name.
                                       Answer(context.WithoutCallbackId(), joined);
                                   }));
}

void CRoomHandler::CompleteConference(const QString& channelCode, const std::string& name) {
    const Json::Value& known = *channelCache_.Find(channelCode);
    const std::string knownType = JsonGetString(known, "channelType");
    const std::string knownName = JsonGetString(known, "masterChannelName");
    Json::Value room;
    room["channelCode"] = channelCode.toStdString();
    room["channelType"] = knownType.empty() ? kConference : knownType;
    room["masterChannelName"] = knownName.empty() ? name : knownName;
    channelCache_.Merge(channelCode, room);
    PostStoreJob<CChatDB>([room, userId = GetOwnUserId().toStdString()](CChatDB& store) {
        Json::Value rooms;
        rooms.append(room);
        store.UpsertChannelJson(rooms);
        store.AddMember(JsonGetString(room, "channelCode"), userId, 0);
    });
}

void CRoomHandler::listConference(const JsRequestContext& context, const Json::Value&) {
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    AskServer(context, KelCommand::ListConference, body,
              [=, this](const Json::Value& reply) { Answer(context, reply); });
}

// Those who come are told of by a push, as in any room.
void CRoomHandler::inviteConference(const JsRequestContext& context, const Json::Value& request) {
    const Json::Value& userIds = JsonGetMember(request, "userIds");
    Json::Value body;
    body["channelCode"] = JsonGetString(request, "channelCode");
    body["userIds"] = userIds.isNull() ? Json::Value(Json::arrayValue) : userIds;
    body["sendUserId"] = GetOwnUserId().toStdString();
    AskServer(context, KelCommand::InviteConference, body,
              [=, this](const Json::Value& reply) { Answer(context, reply); });
}
