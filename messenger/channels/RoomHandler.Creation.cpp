// New rooms.

#include <algorithm>

#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "messenger/store/StoreJson.h"

namespace {

// The server has found a room with these members and names it instead of making another.
constexpr int kAlreadyExists = 100003;

Json::Value BuildMakeChannelRequest(const NewChannel& channel, const std::string& ownUserId) {
    Json::Value body;
    body["channelName"] = channel.channelName.toStdString();
    body["sendUserId"] = ownUserId;
    body["users"] = channel.users;
    if (!channel.channelType.empty()) body["channelType"] = channel.channelType;
    if (channel.additional.isObject()) body["additional"] = channel.additional;
    if (channel.forceCreate) body["forceCreate"] = true;
    return body;
}

// What is known of the room before the server describes it. Of one that was there already, only what can't be
// wrong.
Json::Value DescribeMadeRoom(const NewChannel& channel, const std::string& channelCode,
                             const std::string& ownUserId, bool isNew) {
    Json::Value room;
    room["channelCode"] = channelCode;
    room["channelType"] = channel.channelType.empty() ? "DM" : channel.channelType;
    room["members"] = Json::arrayValue;
    for (const Json::Value& userId : channel.users)
        room["members"].append(Json::objectValue)["userId"] = userId;
    if (!isNew) return room;
    room["masterUserId"] = ownUserId;
    if (channel.channelName.isEmpty()) return room;
    room["channelName"] = "";
    room["masterChannelName"] = channel.channelName.toStdString();
    return room;
}

Json::Value ArrayOf(const Json::Value& element) {
    Json::Value array;
    array.append(element);
    return array;
}

}  // namespace

void CRoomHandler::createChatRoom(const JsRequestContext& context, const Json::Value& request) {
    Json::Value members;
    members.append(GetOwnUserId().toStdString());
    members.append(JsonGetString(request, "userId"));
    // On the lane: a room that the user has just left is no longer theirs.
    AskStore<CChatDB>(
        GetSession(),
        [members](CChatDB& store) {
            return store.FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly);
        },
        [this, context, members](const std::string& known) {
            if (known.empty()) return MakeChannel(context, {.users = members});
            Json::Value answer = SuccessAnswer();
            answer["channelCode"] = known;
            Answer(context, answer);
        });
}

void CRoomHandler::createGroupChatRoom(const JsRequestContext& context, const Json::Value& request) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    const Json::Value& given = JsonGetMember(request, "userIds");
    Json::Value users = given.isArray() ? given : Json::Value(Json::arrayValue);
    if (std::find(users.begin(), users.end(), ownUserId) == users.end()) users.append(ownUserId);
    MakeChannel(context, {.users = users,
                          .channelType = "GROUP",
                          .channelName = JsonGetCString(request, "channelName"),
                          .forceCreate = JsonGetBool(request, "forceCreate")});
}

void CRoomHandler::MakeChannel(const JsRequestContext& context, const NewChannel& channel) {
    // Pages wait for the server's answer under the action's own name. Only a request that can't be sent is
    // refused as any other one.
    const auto answerTo = std::make_shared<JsRequestContext>(context);
    router_->SendRaw(
        KelCommand::MakeChannel, BuildMakeChannelRequest(channel, GetOwnUserId().toStdString()),
        InSession([=, this](const Json::Value& reply) { OnMakeChannelResponse(*answerTo, channel, reply); }),
        InSession([=, this](int code, const QString& message) { Refuse(*answerTo, code, message); }));
    *answerTo = context.WithoutCallbackId();
}

void CRoomHandler::OnMakeChannelResponse(const JsRequestContext& context, const NewChannel& channel,
                                         const Json::Value& reply) {
    const int errorCode = GetJsonErrorCode(reply);
    const std::string channelCode = JsonGetString(reply, "channelCode");
    const bool isNew = errorCode == 0;
    if (!isNew && (errorCode != kAlreadyExists || channelCode.empty())) {
        return Refuse(context, errorCode, JsonGetCString(reply, "errorMessage"));
    }
    if (!channelCode.empty()) StoreMadeRoom(channel, reply);
    CSubscribeMgr::GetInstance().AddBatch(channel.users, Subscribe::Now);

    Json::Value answer = SuccessAnswer();
    answer["channelCode"] = channelCode;
    const auto resolve = [=, this] { Answer(context, answer); };
    if (channelCode.empty()) return resolve();
    const QString code = QString::fromStdString(channelCode);
    router_->SendRaw(KelCommand::GetChannelInfo, BuildGetChannelInfoRequest(GetOwnUserId(), code),
                     InSession([=, this](const Json::Value& info) {
                         const Json::Value room = ReadChannelInfo(info);
                         if (IsErrorCodeZero(info) && !room.isNull()) {
                             channelCache_.Merge(code, room);
                             // One that was there already may not be stored here.
                             PostStoreJob<CChatDB>([=](CChatDB& store) {
                                 if (!store.ChannelExists(channelCode))
                                     store.UpsertChannelJson(ArrayOf(room));
                             });
                             bridge_->EmitKelPush("MakeChannelEvent", room);
                         }
                         resolve();
                     }),
                     InSession([resolve](int, const QString&) { resolve(); }));
}

void CRoomHandler::StoreMadeRoom(const NewChannel& channel, const Json::Value& reply) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    const std::string channelCode = JsonGetString(reply, "channelCode");
    const bool isNew = IsErrorCodeZero(reply);
    const Json::Value room = DescribeMadeRoom(channel, channelCode, ownUserId, isNew);
    channelCache_.Merge(QString::fromStdString(channelCode), room);
    sync_.CountAsListed(channelCode);
    PostStoreJob<CChatDB>([=](CChatDB& store) {
        if (isNew) store.UpsertChannelJson(ArrayOf(room));
        for (const Json::Value& member : room["members"]) {
            store.AddMember(channelCode, JsonGetString(member, "userId"), 0);
        }
        store.InsertChatEventIfAbsent(JsonGetInt64(reply, "eventId"), "MakeChannelEvent", channelCode, "",
                                      ownUserId, JsonNumberMember(reply, "dateTime"));
    });
}
